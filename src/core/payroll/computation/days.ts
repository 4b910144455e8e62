/** How much of a month a contract covers, and what one day of it is worth. */
import { dayParts } from '#shared/days';
import { toCents } from '#shared/money';
import { periodBounds } from '#shared/payroll/periods';
import type { DayCount, RulePack } from '../rules/packs';
import { roundHalfUpDiv } from './cents';
import type { CoveredDays, Terms } from './records';

/**
 * Cuts the contract to the month by comparing dates as text, which works because they are written
 * year first. An empty end date means the contract runs on.
 */
export function coveredDays(
  { startDate, endDate }: Pick<Terms, 'startDate' | 'endDate'>,
  period: string,
  convention: DayCount,
): CoveredDays {
  const { start, end, days } = periodBounds(period);
  const from = startDate > start ? startDate : start;
  const to = endDate && endDate < end ? endDate : end;
  // Both days now lie in one month, so their day numbers can be subtracted; the 1 counts the first
  // day too.
  const covered = from > to ? 0 : dayParts(to).date - dayParts(from).date + 1;
  if (convention === 'calendar-days') return { daysWorked: covered, daysInPeriod: days };
  // A full month is 30 whatever its length, and a part of one never exceeds that.
  return { daysWorked: covered === days ? 30 : Math.min(30, covered), daysInPeriod: 30 };
}

export function dailyRateCents(pack: RulePack, monthlyMajor: number, period: string): { cents: number; basis: string } {
  const monthly = toCents(monthlyMajor);
  if (pack.dailyRate === 'calendar') {
    const { days } = periodBounds(period);
    return { cents: roundHalfUpDiv(monthly, days), basis: `monthly ÷ ${days} calendar days` };
  }
  // Both sides are scaled by 100 to divide by a whole number: 300,000 × 100 ÷ 2167 gives 13,844
  // cents.
  return pack.dailyRate === 'working-21.67'
    ? { cents: roundHalfUpDiv(monthly * 100, 2167), basis: 'monthly ÷ 21.67 working days' }
    : { cents: roundHalfUpDiv(monthly, 30), basis: 'monthly ÷ 30' };
}
