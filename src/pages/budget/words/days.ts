/** Days and months as the budget's screens write them. */

import type { FiscalYear } from '#shared/budget/engine/calendar';
import type { PeriodSpan } from '#shared/budget/plan/records';
import { isInYear, withinYear } from '#shared/budget/plan/seasons';
import type { ReportPlan } from '#shared/budget/report/records';
import { span0250 } from '#shared/budget/words/screen-formats';
import { VAT_WORDS } from '#shared/budget/words/states';
import { nowIso } from '#shared/clock';
import { daysBetween, makeDay } from '#shared/days';
import { joinPresent, plural } from '#shared/text';
import { dateLong, dayLong, MONTH_NAMES, shortMonthName } from '#shared/written-days';
import { dayOf, type TimeZone, timeIn } from '#shared/zones';

const NUMBER_WORDS = 'no one two three four five six seven eight nine ten eleven twelve'.split(' ');

/** "Mon 19 Oct", with the year of a day that the plan's year does not hold: "Tue 5 Jan 2027". */
export function dayOnLine(iso: string, plan: FiscalYear): string {
  return isInYear(plan, iso) ? dayLong(iso) : dateLong(iso);
}

/** The plan's year up to today, or the whole of one that is over, as a filter of the ledger. */
export function yearSoFar(plan: FiscalYear & Pick<ReportPlan, 'as_of'>): { dateFrom: string; dateTo: string } {
  return { dateFrom: makeDay(plan.fiscal_year, plan.start_month, 1), dateTo: withinYear(plan.as_of, plan) };
}

/** From 1 to 12, of a fiscal month counted from 0. */
export function fiscalMonth(startMonth: number, index: number): number {
  return ((startMonth - 1 + index) % 12) + 1;
}

/** "October", of a fiscal month counted from 0. */
export function fiscalMonthName(startMonth: number, index: number): string {
  return MONTH_NAMES[fiscalMonth(startMonth, index) - 1] ?? '';
}

/** "Jan – Mar", or the one month alone; empty for none. */
export function monthSpan(months: readonly string[]): string {
  const [first, ...rest] = months.map(shortMonthName);
  return joinPresent([first, rest.at(-1)], ' – ');
}

/** "five"; digits above twelve. */
export function numWord(count: number): string {
  return NUMBER_WORDS[count] ?? String(count);
}

/** "Monaco", of "Europe/Monaco". */
export function placeOf(timeZone: string | null): string {
  return timeZone?.split('/').slice(1).join('/').replaceAll('_', ' ') ?? '';
}

/** "08:30": when the figures on screen were read. */
export function asOfTime({
  report: { plan },
  readAt,
}: {
  report: { plan: ReportPlan };
  readAt: string | null;
}): string {
  return timeIn(plan.as_of_at ?? readAt ?? nowIso(), plan.time_zone);
}

function isToday(at: string, timeZone: TimeZone): boolean {
  return dayOf(at, timeZone) === dayOf(nowIso(), timeZone);
}

/** "at 15:43", or "on Wed 6 Oct at 15:43" when that was not today. */
export function atWords(at: string, timeZone: TimeZone): string {
  const time = `at ${timeIn(at, timeZone)}`;
  return isToday(at, timeZone) ? time : `on ${dayLong(at, timeZone)} ${time}`;
}

interface AsOfOptions {
  /** Null leaves the bars unsaid. */
  bars?: string | null;
}

/** "As of Mon 19 Oct 2026, 08:30 Monaco · gross, VAT included · basis paid · bars by month". Views cut it at " · ". */
export function asOfWords(
  { report: { plan } }: { report: { plan: ReportPlan } },
  { bars = 'bars by month' }: AsOfOptions = {},
): string {
  const time = plan.as_of_at ? `, ${timeIn(plan.as_of_at, plan.time_zone)}` : '';
  const place = placeOf(plan.time_zone);
  const daysToGo = Math.max(0, daysBetween(plan.as_of, makeDay(plan.fiscal_year, plan.start_month, 1)));
  return joinPresent([
    joinPresent([`As of ${dateLong(plan.as_of)}${time}`, place], ' '),
    plan.elapsed_bp === 0 && `starts in ${plural(daysToGo, 'day')}`,
    VAT_WORDS,
    `basis ${plan.basis}`,
    bars,
  ]);
}

type Span = Pick<PeriodSpan, 'starts_on' | 'ends_on'>;

export function nightsOf({ starts_on, ends_on }: Span): number {
  return daysBetween(starts_on, ends_on);
}

/** "3–9 Jun" */
export function spanOf({ starts_on, ends_on }: Span): string {
  return span0250(starts_on, ends_on);
}
