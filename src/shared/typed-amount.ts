/**
 * What people type where a figure is asked for. Money is written as the app writes it, "€1,200.50", or with a decimal comma,
 * "€12,50". Three digits after a point are never cents: such a sum is refused, or read as thousands where it can mean nothing
 * else.
 */
import { currencyDecimals, hundredthsToMinor, minorToHundredths } from './money';

/** The largest amount that can be typed, in minor units. */
const MAX_MINOR = 10 ** 13;

/** Nobody groups thousands after a bare zero or four digits: "0,500" and "1234,567" hold no thousands. */
const COMMAS_GROUP = /^[1-9]\d{0,2}(,\d{3})+(\.\d+)?$/;
const POINTS_GROUP = /^[^\d-]*[1-9]\d{0,2}(\.\d{3})+(,\d+)?\D*$/;

interface TypedOptions {
  /** Takes 0 too, as for a floor or a free item. */
  allowZero?: boolean;
  /** Takes the currency's own sign and code before or after the figure: "€1,200", "1200 EUR", "€1,200 EUR". */
  allowSign?: boolean;
}

/** An amount as a person types it ("1,234.5", "12,5", "1 000") in minor units; null unless it is above zero. */
export function typedMinor(text: string, currency: string, options: TypedOptions = {}): number | null {
  const decimals = currencyDecimals(currency);
  const compact = text.replace(/[\s'’_]/g, '');
  const figure = options.allowSign ? withoutSign(compact, currency) : compact;
  const plain = COMMAS_GROUP.test(figure) ? figure.replaceAll(',', '') : figure.replace(',', '.');
  const [, whole, written = ''] = /^(\d{1,13})(?:\.(\d+))?$/.exec(plain) ?? [];
  // What is kept in hundredths is shown with two decimals even of a yen.
  const fraction = decimals === 0 && written === '00' ? '' : written;
  if (whole === undefined || fraction.length > decimals) return null;
  const minor = Number(whole + fraction.padEnd(decimals, '0'));
  return (minor > 0 || options.allowZero) && minor <= MAX_MINOR ? minor : null;
}

/**
 * As `typedMinor`, in the hundredths that bills, orders, invoices and budgets count in every currency. They cannot hold a
 * dinar's last digit.
 */
export function typedHundredths(text: string, currency: string, options?: TypedOptions): number | null {
  const minor = typedMinor(text, currency, options);
  const hundredths = minor === null ? null : minorToHundredths(minor, currency);
  return hundredths === null || hundredthsToMinor(hundredths, currency) !== minor ? null : hundredths;
}

/** As `typedMinor`, and also "1.200,50" and "12.000": for a sum that is shown again before it counts, or a whole number. */
export function typedInAnyMarks(text: string, currency: string, options?: TypedOptions): number | null {
  return typedMinor(text, currency, options) ?? typedMinor(inOurMarks(text), currency, options);
}

/** A share, a length or a litre's price. None runs into the thousands, so either mark stands before the decimals. */
export function typedRate(text: string): number | null {
  const figure = text.replace(/\s/g, '').replace(',', '.');
  return /^(\d+\.?\d*|\.\d+)$/.test(figure) ? Number(figure) : null;
}

/** Tells also how to write "1.200,50" or "12.000", which are refused: a point stands before the cents alone. */
export function refusalOfAmount(sentence: string, typed: string): string {
  if (!POINTS_GROUP.test(typed)) return sentence;
  return `${sentence.replace(/\.$/, '')}: write ${inOurMarks(typed).replace(/^\D+|\D+$/g, '')}`;
}

/** "1,200.50" for "1.200,50", whose points can only group. */
function inOurMarks(text: string): string {
  return POINTS_GROUP.test(text) ? text.replace(/[.,]/g, (mark) => (mark === '.' ? ',' : '.')) : text;
}

/** Another currency's sign stays, so that "$100" is never booked as €100. */
function withoutSign(text: string, currency: string): string {
  return signsOf(currency.toUpperCase()).reduce((typed, sign) => {
    if (typed.startsWith(sign)) return typed.slice(sign.length);
    return typed.endsWith(sign) ? typed.slice(0, -sign.length) : typed;
  }, text.toUpperCase());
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
