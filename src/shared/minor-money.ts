/** Writes money that is counted in hundredths. Its minus is never a hyphen. */
import { pad2 } from './days';
import { MINUS } from './money';
import { isKeyOf } from './values';

export const CURRENCY_SIGNS = { EUR: '€', GBP: '£', USD: 'US$', CHF: 'CHF ', '*': '{code} ' };

/** The digits of a number's whole part, without its sign, in groups of three. */
export function grouped(number: number, mark: string): string {
  return String(Math.trunc(Math.abs(number))).replace(/\B(?=(\d{3})+$)/g, mark);
}

export function symbol(currency = 'EUR'): string {
  const code = currency.toUpperCase();
  if (code !== '*' && isKeyOf(code, CURRENCY_SIGNS)) return CURRENCY_SIGNS[code];
  return CURRENCY_SIGNS['*'].replace('{code}', () => code);
}

/** "−€3,450". What rounds to nothing has no sign. */
export function money0(minor: number, currency = 'EUR'): string {
  const whole = Math.round(Math.abs(minor) / 100);
  return `${minor < 0 && whole > 0 ? MINUS : ''}${symbol(currency)}${grouped(whole, ',')}`;
}

/** "−€3,450.25" */
export function money2(minor: number, currency = 'EUR'): string {
  return `${minor < 0 ? MINUS : ''}${symbol(currency)}${unitsAndCents(minor, { thousands: ',', decimal: '.' })}`;
}

/** "3,450.25" in the given marks, without a sign. */
export function unitsAndCents(minor: number, marks: { thousands: string; decimal: string }): string {
  const size = Math.round(Math.abs(minor));
  const cents = size % 100;
  return `${grouped((size - cents) / 100, marks.thousands)}${marks.decimal}${pad2(cents)}`;
}
