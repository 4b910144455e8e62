/** To which year, season and day of a budget its money belongs. */
import { clamp } from '#shared/values';
import type { FiscalYear } from '../engine/calendar';
import { isPayment } from '../engine/figures';
import { isInYear, monthIndex } from '../plan/seasons';
import { globalOf } from './placement';
import type { MoneyItem, ReportInput } from './records';

/**
 * The whole year keeps all that belongs to it, also what was ordered before it began. A season goes by the item's day. A
 * payment from outside the year counts in the first or the last month.
 */
export function isInSeason({ plan, season }: ReportInput, mask: readonly boolean[], item: MoneyItem): boolean {
  if ((season ?? 'all') === 'all') return true;
  const month = monthIndex(plan.body, item.date);
  return mask[isPayment(item) ? clamp(month, 0, 11) : month] === true;
}

/** What is paid, owed or ordered belongs to the year that it is for, whenever that happened. */
export function belongsToYear(plan: FiscalYear, item: MoneyItem): boolean {
  return isInYear(plan, item.for_date || item.date);
}

/** The day that a bill is for: the start of its trip, or the day of the goods that came before it. */
export function billForDate(issued: string, periodStart?: string | null, orderDay?: string | null): string {
  return periodStart ?? (orderDay && orderDay < issued ? orderDay : issued);
}

/** The day that decides a payment's year: that of the counted bill which it settles. A transfer settles none. */
export function billDayOf(payment: MoneyItem, billDays: ReadonlyMap<string, string>): string | null {
  return (!globalOf(payment) && billDays.get(payment.settles ?? '')) || null;
}

/** Whether a span of days needs the item: for what happened in it, or for what is of it. */
export function concerns(
  { from, to }: { from: string; to: string },
  { date, for_date }: Pick<MoneyItem, 'date' | 'for_date'>,
): boolean {
  return (from <= date && date <= to) || Boolean(for_date && from <= for_date && for_date <= to);
}
