/** A pay period is a calendar month, written "YYYY-MM". */

import { monthName } from '#shared/written-days';
import { dayParts, daysInMonth, isDay, pad2 } from '../days';

/** By its form alone. */
export function isPeriod(value: unknown): value is string {
  return typeof value === 'string' && /^\d{4}-\d{2}$/.test(value);
}

export function periodBounds(period: string): { start: string; end: string; days: number } {
  const { year, month } = dayParts(period);
  const days = daysInMonth(year, month);
  return { start: `${period}-01`, end: `${period}-${pad2(days)}`, days };
}

/** A pay day of 31 is the last day of a shorter month. */
export function payDate(period: string, payDay: number): string {
  return `${period}-${pad2(Math.min(payDay, periodBounds(period).days))}`;
}

/** A payslip's or a settlement's number, with its month, stands in the reference of its payment. */
export function paidPeriod(words: string): string | null {
  const [, year, month] = /\bQZ[SY]-\w+-(\d{4})(\d{2})-/.exec(words) ?? [];
  return isDay(`${year}-${month}-01`) ? `${year}-${month}` : null;
}

/** "March 2026". A text that is no period is answered as it is. */
export function periodLabel(period: string): string {
  const month = monthName(period);
  return month ? `${month} ${period.slice(0, 4)}` : period;
}
