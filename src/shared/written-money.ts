/**
 * How money is written, on every screen and paper. An amount is in main units (12.5) unless its name says otherwise, and
 * the budget's figures are hundredths in every currency.
 */
import { pad2 } from './days';
import { currencyDecimals, toCents } from './money';
import { pluralWord } from './text';
import { isKeyOf } from './values';

/** The typographic minus, as wide as a plus. */
export const MINUS = '−';

/** The budget's own signs, which its words hold. Other screens write the platform's. */
export const CURRENCY_SIGNS = { EUR: '€', GBP: '£', USD: 'US$', CHF: 'CHF ', '*': '{code} ' };

/** Making a format costs far more than using one, and a ledger writes thousands of amounts. */
const formats = new Map<string, Intl.NumberFormat>();

function formatOf(decimals: number, currency?: string, fewest = decimals): Intl.NumberFormat {
  const key = `${currency ?? ''}|${decimals}|${fewest}`;
  let format = formats.get(key);
  if (!format) {
    format = new Intl.NumberFormat('en-GB', {
      ...(currency && { style: 'currency', currency }),
      minimumFractionDigits: fewest,
      maximumFractionDigits: decimals,
      signDisplay: 'negative',
    });
    formats.set(key, format);
  }
  return format;
}

/** "1,234.50", the same on every computer. */
export function formatNumber(value: number, decimals = 2): string {
  return formatOf(decimals).format(value);
}

/** "1,234.5" or "1,234": with no more decimals than it needs. */
export function trimmedNumber(value: number, most = 3): string {
  return formatOf(most, undefined, 0).format(value);
}

/** A whole number with its thousands grouped: "1,500". */
export function formatCount(count: number): string {
  return formatNumber(count, 0);
}

/** The count with its word: "1 bank", "1,500 banks". */
export function counted(count: number, one: string, many?: string): string {
  return `${formatCount(count)} ${pluralWord(count, one, many)}`;
}

/** "1,234.50 EUR" */
export function formatAmount(amount: number, currency: string): string {
  return `${formatNumber(amount, currencyDecimals(currency))} ${currency}`.trim();
}

/** "€1,234.50", "-US$3.00" or "JP¥5,000"; null for a code that is not of three letters. */
export function inCurrency(amount: number, currency: string, decimals = usualDecimals(currency)): string | null {
  return /^[a-z]{3}$/i.test(currency) ? formatOf(decimals, currency.toUpperCase()).format(amount) : null;
}

/** As `inCurrency`. What is no currency's code stands before the figure: "EURO 1,234.50". */
export function inAnyCurrency(amount: number, currency: string, decimals = usualDecimals(currency)): string {
  return inCurrency(amount, currency, decimals) ?? `${currency} ${formatNumber(amount, decimals)}`;
}

/** A thousandth of a dinar is computed, but seldom worth its place. */
function usualDecimals(currency: string): number {
  return Math.min(currencyDecimals(currency), 2);
}

/** "1250.00 EUR", without thousands: in sentences that stand in papers and records. */
export function plainAmount(amount: number, currency: string | null): string {
  return `${amount.toFixed(currencyDecimals(currency))} ${currency ?? ''}`.trimEnd();
}

/** "EUR 1250.00", as the labels of attachments have it. */
export function codedAmount(amount: number, currency: string): string {
  return `${currency} ${amount.toFixed(currencyDecimals(currency))}`;
}

/** "$0.40" or "$1,500": what a service of Tolvik's costs, with cents below ten dollars. */
export function dollars(amount: number, decimals = amount < 10 ? 2 : 0): string {
  return `$${formatNumber(amount, decimals)}`;
}

/** "€1,250.00"; "1250.00 ?" when the code is not that of a currency. */
export function moneyWord(amount: number, currency: string | null, decimals?: number): string {
  return inCurrency(amount, currency ?? '', decimals) ?? plainAmount(amount, currency);
}

/** "1234.50", from hundredths: in fields and in files. */
export function plainHundredths(hundredths: number): string {
  return (hundredths / 100).toFixed(2);
}

/** "€950", "€4.5k" or "€2m", as a chart's axis has it, from hundredths. */
export function shortMinor(minor: number, currency: string): string {
  const sign = inCurrency(0, currency || 'EUR', 0)?.replace(/[\d.,\s]/g, '') ?? `${currency} `;
  return `${minor < 0 ? MINUS : ''}${sign}${shortFigure(Math.abs(minor))}`;
}

function shortFigure(hundredths: number): string {
  if (hundredths < 99_950) return String(Math.round(hundredths / 100));
  const tenthsOfThousand = Math.round(hundredths / 10_000);
  if (tenthsOfThousand < 10_000) return `${tenthsOfThousand / 10}k`;
  return `${Math.round(hundredths / 10_000_000) / 10}m`;
}

/** The digits of a number's whole part, without its sign, in groups of three. */
export function grouped(number: number, mark: string): string {
  return String(Math.trunc(Math.abs(number))).replace(/\B(?=(\d{3})+$)/g, mark);
}

export function symbol(currency = 'EUR'): string {
  const code = currency.toUpperCase();
  if (code !== '*' && isKeyOf(code, CURRENCY_SIGNS)) return CURRENCY_SIGNS[code];
  return CURRENCY_SIGNS['*'].replace('{code}', () => code);
}

/** "euros" or "USD", as it stands after "in" where an amount is asked for. */
export function currencyWord(currency: string): string {
  return currency === 'EUR' ? 'euros' : currency;
}

/** "−€3,450", from hundredths. What rounds to nothing has no sign. */
export function money0(hundredths: number, currency = 'EUR'): string {
  const whole = Math.round(Math.abs(hundredths) / 100);
  return `${hundredths < 0 && whole > 0 ? MINUS : ''}${symbol(currency)}${grouped(whole, ',')}`;
}

/** "−€3,450.25", from hundredths. */
export function money2(hundredths: number, currency = 'EUR'): string {
  const size = unitsAndCents(hundredths, { thousands: ',', decimal: '.' });
  return `${hundredths < 0 ? MINUS : ''}${symbol(currency)}${size}`;
}

/** As `money2`, from main units. */
export function money2FromUnits(amount: number, currency: string): string {
  return money2(toCents(amount), currency);
}

/** "3,450.25" in the given marks, without a sign. */
export function unitsAndCents(hundredths: number, marks: { thousands: string; decimal: string }): string {
  const size = Math.round(Math.abs(hundredths));
  const cents = size % 100;
  return `${grouped((size - cents) / 100, marks.thousands)}${marks.decimal}${pad2(cents)}`;
}
