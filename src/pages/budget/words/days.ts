/** Days and months as the budget's screens write them. */

import type { FiscalYear } from '#shared/budget/engine/calendar';
import { isInYear } from '#shared/budget/plan/seasons';
import type { ReportPlan } from '#shared/budget/report/records';
import { type TimeZone, timeIn } from '#shared/budget/words/formats';
import { format0250 } from '#shared/budget/words/screen-formats';
import { VAT_WORDS } from '#shared/budget/words/states';
import { nowIso } from '#shared/clock';
import { daysBetween, makeDay } from '#shared/days';
import { joinPresent } from '#shared/text';
import { monthName, shortMonthName } from '#shared/written-days';

const NUMBER_WORDS = 'no one two three four five six seven eight nine ten eleven twelve'.split(' ');

/** "Mon 19 Oct", of a day, or of an instant in a time zone. */
export function dayLongWord(iso: string, timeZone?: TimeZone): string {
  return format0250('day_long', iso, undefined, timeZone);
}

/** `dayLongWord`, with the year of a day that the plan's year does not hold: "Tue 5 Jan 2027". */
export function dayOnLine(iso: string, plan: FiscalYear): string {
  return isInYear(plan, iso) ? dayLongWord(iso) : `${dayLongWord(iso)} ${iso.slice(0, 4)}`;
}

/** "October", of a day or a month. */
export function monthWord(iso: string): string {
  return monthName(iso);
}

/** "Oct", of a day or a month. */
export function monWord(iso: string): string {
  return shortMonthName(iso);
}

/** "Jan – Mar", or the one month alone; empty for none. */
export function monthSpan(months: readonly string[]): string {
  const [first, ...rest] = months.map(monWord);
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
    joinPresent([`As of ${dayLongWord(plan.as_of)} ${plan.as_of.slice(0, 4)}${time}`, place], ' '),
    plan.elapsed_bp === 0 && `starts in ${daysToGo} days`,
    VAT_WORDS,
    `basis ${plan.basis}`,
    bars,
  ]);
}
