/** How much of a line's plan lies behind a given day. That day itself counts as gone. */
import { getOrCreate, range } from '#shared/collections';
import { daysInMonth } from '#shared/days';
import { clamp, isRecord } from '#shared/values';
import type { DatedItem } from '../plan/records';
import { civilOf, dayOf, type FiscalYear, keyIndex, planBounds, type YearMonth, yearBounds } from './calendar';
import { BAD_MONTHS, check12, isWholeIn, listOf, no } from './checks';
import { big, rhu, rhuBig, sumBig, sumExact } from './exact';

type PhasedLine = { monthly_minor: readonly number[]; dated?: readonly DatedItem[] | null };
type DayItem = [day: number, amount: bigint];

export function toDate(
  monthly: readonly number[],
  fiscalYear: number,
  startMonth: number,
  asOf: string,
): { plan_to_date_minor: number; plan_rest_minor: number } {
  const { start, end, keys } = yearBounds(fiscalYear, startMonth);
  const today = dayOf(asOf);
  const total = sumExact(monthly);
  if (today < start) return { plan_to_date_minor: 0, plan_rest_minor: total };
  if (today > end) return { plan_to_date_minor: total, plan_rest_minor: 0 };

  const [year, month, date] = civilOf(today);
  const index = keyIndex(keys, year, month);
  // Whole months before this one, plus the part of it that has run: on the 10th of a 30-day month
  // planned at 3000, that part is 1000.
  const gone = sumExact(monthly.slice(0, index)) + rhu(big(monthly[index] ?? 0) * big(date), daysInMonth(year, month));
  // The rest is what is left of the total, so the rounding above cannot make the two miss it.
  return { plan_to_date_minor: gone, plan_rest_minor: total - gone };
}

export function elapsed(
  fiscalYear: number,
  startMonth: number,
  asOf: string,
): { elapsed_days: number; year_days: number; elapsed_bp: number } {
  const { start, end } = yearBounds(fiscalYear, startMonth);
  const yearDays = end - start + 1;
  // A day before the year gives 0 and one after it the whole year. On day 73 of 365 the result is
  // 2000 bp.
  const gone = clamp(dayOf(asOf) - start + 1, 0, yearDays);
  return { elapsed_days: gone, year_days: yearDays, elapsed_bp: rhu(gone * 10_000, yearDays) };
}

/** The dated items that name a day, by the index of their fiscal month. */
export function dayItems(line: Pick<PhasedLine, 'dated'>, keys: readonly YearMonth[]): Map<number, DayItem[]> {
  const byMonth = new Map<number, DayItem[]>();
  for (const item of listOf(line, 'dated', true)) {
    if (!isRecord(item)) no('a dated item');
    if (typeof item.month !== 'string' || !/^\d{4}-(0[1-9]|1[0-2])$/.test(item.month)) no('dated month');
    const [year, month] = [Number(item.month.slice(0, 4)), Number(item.month.slice(5))];
    const index = keyIndex(keys, year, month);
    if (index < 0) no('a dated month outside the fiscal year', BAD_MONTHS);
    // Left to the evenly running part of its month, but only after the month itself has been
    // checked.
    if (item.day == null) continue;
    if (!isWholeIn(item.day, 1, daysInMonth(year, month))) no('a dated day outside its month', BAD_MONTHS);
    getOrCreate(byMonth, index, () => []).push([item.day, big(item.amount_minor)]);
  }
  return byMonth;
}

/** The line's plan up to and including a day: dated items fall on their days, the rest of a month runs evenly. */
export function ptdOf(line: PhasedLine, plan: FiscalYear): (day: number) => bigint {
  const { start, end, keys } = planBounds(plan);
  const monthly = check12(line.monthly_minor, 'monthly_minor');
  const items = dayItems(line, keys);
  // before[i] is the sum of the months that precede month i. It is worked out once, so that the
  // returned function need not add them up again for each day.
  const before = range(12).map((index) => sumBig(monthly.slice(0, index)));
  const total = sumBig(monthly);

  return (day) => {
    if (day < start) return 0n;
    if (day >= end) return total;
    const [year, month, date] = civilOf(day);
    const index = keyIndex(keys, year, month);
    const ofMonth = items.get(index) ?? [];
    const planned = big(monthly[index] ?? 0);
    const undated = planned - sumBig(ofMonth.map(([, amount]) => amount));
    // Otherwise the undated part would run backwards. A month with a negative plan is let through,
    // and the test runs only when a day in that month is asked for.
    if (planned >= 0n && undated < 0n) no('a month smaller than its dated items', BAD_MONTHS);
    const fallen = sumBig(ofMonth.filter(([on]) => on <= date).map(([, amount]) => amount));
    // With 3000 planned in a 30-day month and 600 of it dated on the 10th, the 9th gives 720 and
    // the 10th gives 600 + 800 = 1400.
    return (before[index] ?? 0n) + fallen + rhuBig(undated * big(date), big(daysInMonth(year, month)));
  };
}
