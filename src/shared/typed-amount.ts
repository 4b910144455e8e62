import { currencyDecimals, minorToHundredths } from './money';

/** The largest amount that can be typed, in minor units. */
const MAX_MINOR = 10 ** 13;

interface TypedOptions {
  /** Takes 0 too, as for a floor or a free item. */
  allowZero?: boolean;
  /** Takes the currency's own sign or code before or after the figure: "€1,200", "1200 EUR". */
  allowSign?: boolean;
}

/** An amount as a person types it ("1,234.5", "12,5", "1 000") in minor units; null unless it is above zero. */
export function typedMinor(text: string, currency: string, options: TypedOptions = {}): number | null {
  const decimals = currencyDecimals(currency);
  const compact = text.replace(/[\s'’_]/g, '');
  const figure = options.allowSign ? withoutSign(compact, currency) : compact;
  // Nobody groups thousands after a bare zero: "0,500" is a half, and must never be read as five hundred.
  const ungrouped = figure.startsWith('0,') ? figure : figure.replace(/,(?=\d{3}(?:\D|$))/g, '');
  const [, whole, fraction = ''] = /^(\d{1,13})(?:\.(\d+))?$/.exec(ungrouped.replace(',', '.')) ?? [];
  if (whole === undefined || fraction.length > decimals) return null;
  const minor = Number(whole + fraction.padEnd(decimals, '0'));
  return (minor > 0 || options.allowZero) && minor <= MAX_MINOR ? minor : null;
}

/** As `typedMinor`, in the hundredths that bills, orders and budgets count in every currency. */
export function typedHundredths(text: string, currency: string, options?: TypedOptions): number | null {
  const minor = typedMinor(text, currency, options);
  return minor === null ? null : minorToHundredths(minor, currency);
}

/** Tells also how to write "1.200,50" or "12.000", which are refused: a point stands before the cents alone. */
export function refusalOfAmount(sentence: string, typed: string): string {
  const [, whole, cents = ''] = /^[^\d-]*([1-9]\d{0,2}(?:\.\d{3})+)(,\d+)?\D*$/.exec(typed) ?? [];
  if (!whole) return sentence;
  return `${sentence.replace(/\.$/, '')}: write ${whole.replaceAll('.', ',')}${cents.replace(',', '.')}`;
}

/** Another currency's sign stays, so that "$100" is never booked as €100. */
function withoutSign(text: string, currency: string): string {
  const typed = text.toUpperCase();
  for (const sign of signsOf(currency.toUpperCase())) {
    if (typed.startsWith(sign)) return typed.slice(sign.length);
    if (typed.endsWith(sign)) return typed.slice(0, -sign.length);
  }
  return text;
}

/** The longest first: "USD", "US$", "$". */
function signsOf(currency: string): string[] {
  if (!/^[A-Z]{3}$/.test(currency)) return [];
  return (['code', 'symbol', 'narrowSymbol'] as const).flatMap((currencyDisplay) =>
    new Intl.NumberFormat('en-GB', { style: 'currency', currency, currencyDisplay })
      .formatToParts(0)
      .filter(({ type }) => type === 'currency')
      .map(({ value }) => value.toUpperCase()),
  );
}
