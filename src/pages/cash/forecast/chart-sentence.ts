/** The paragraph under the balance chart, which says where each top-up counts. */

import type { CashAnswer, CashTopUp, CashZoom } from '#shared/cash/forecast';
import { sumBy, unique } from '#shared/collections';
import { joinPresent } from '#shared/text';
import { dayIn, dayLong, monthName } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import { bigFirm, coversWords, isoWeekOf, periodNumber } from '../words';
import { totalsOf } from './table';
import { topUpsInPeriods } from './top-ups';

/**
 * Days without planned money are skipped, so the range never starts at zero on their account, and
 * the date named is the first day that has some. Null when no day has any.
 */
function plannedWords({ periods, currency }: CashAnswer): string | null {
  const days = periods.filter(({ out_plan_minor }) => out_plan_minor !== 0);
  if (!days[0]) return null;
  const amounts = days.map(({ out_plan_minor }) => out_plan_minor);
  // `unique` merges an equal smallest and largest: days of 50000, 80000 and 50000 give two figures
  // joined by "to", while three days of 50000 give one.
  const range = unique([Math.min(...amounts), Math.max(...amounts)]).map((minor) => money2(minor, currency));
  return `the planned money out is ${range.join(' to ')} a day from ${dayLong(days[0].starts)}`;
}

function dueSentence({ amount_minor, due_on, covers, breakdown }: CashTopUp, answer: CashAnswer): string {
  // bigFirm is given rows with a `group`, which a breakdown lacks, so each row's `what` fills that
  // place.
  const payments = breakdown.map((row) => ({ ...row, group: row.what }));
  const largest = bigFirm(payments, answer, true);
  const purpose = joinPresent([coversWords(covers), largest], ', when ');
  return `The ${money0(amount_minor, answer.currency)} top-up counts on ${dayLong(due_on)}, its due date: it ${purpose}.`;
}

function byDay(answer: CashAnswer): string[] {
  const { periods, currency } = answer;
  // Needs at least one period. The firm sum runs over all of them but is named after the first
  // one's week, so the sentence holds while a daily answer stays within one ISO week.
  const week = isoWeekOf(periods[0].starts);
  const { firm } = totalsOf(periods);
  const firmOut =
    firm === 0 ? `No firm payment falls in ${week}` : `Firm payments in ${week}: ${money2(firm, currency)}`;
  return [
    `${joinPresent([firmOut, plannedWords(answer)], '; ')}.`,
    ...topUpsInPeriods(answer).map((topup) => dueSentence(topup, answer)),
  ];
}

/** A month's end can hide a week that dips below the floor. */
function byMonth({ first_below, basis_periods, topups_unit, opening, currency }: CashAnswer): string[] {
  const counts = 'Each top-up counts on its due date, as at Week and Day.';
  // `first_below` counts from 1, hence the step back to an index.
  const week = first_below === null ? undefined : basis_periods[first_below - 1];
  if (!week || topups_unit !== 'week') return [counts];
  // Sums what came in and went out up to and including that week, with the top-ups left out. An
  // opening of 100000 followed by weeks of -30000 and -50000 gives 20000 at the end of the second.
  const change = sumBy(
    basis_periods.slice(0, basis_periods.indexOf(week) + 1),
    (each) => each.in_firm_minor + each.in_option_minor - each.out_firm_minor - each.out_plan_minor,
  );
  const low = `${money2(opening.minor + change, currency)} on ${dayLong(week.ends)}`;
  return [
    counts,
    `Inside ${monthName(week.starts)} the week-${first_below} dip sits below the floor without a top-up (${low}): see Week.`,
  ];
}

function byWeek(answer: CashAnswer): string[] {
  const { topups, periods, currency } = answer;
  const booked = topups.flatMap((topup) => {
    // A due date outside the periods becomes week 0, which finds no period below, so that top-up
    // is dropped from the list.
    const week = periodNumber(answer, topup.due_on) ?? 0;
    const period = periods[week - 1];
    // `before` takes off just this period's own top-ups; those of earlier weeks stay in the
    // balance.
    return period ? { ...topup, week, before: period.balance_with_topups_minor - period.topup_in_minor } : [];
  });
  if (booked.length === 0) return ['A top-up counts in the balance on its due date at every zoom (day, week, month).'];
  const firstCover = Math.min(...topups.map(({ covers }) => covers.first));
  const isCovered = (week: number) => topups.some(({ covers }) => covers.first <= week && week <= covers.last);
  const list = booked.map(({ amount_minor, week }) => `+${money0(amount_minor, currency)} in week ${week}`);
  // Explains a top-up that falls in a week which no top-up covers. If the covers are weeks 2 to 3
  // and 6 to 8, one due in week 5 gets the extra sentence, while one due in week 1 does not, since
  // it comes before the first cover.
  const early = booked.filter(({ week }) => week > firstCover && !isCovered(week));
  return [
    `Each top-up counts on its due date: ${list.join(', ')}.`,
    ...early.map(
      ({ week, before, due_on, covers }) =>
        `Week ${week} itself needs nothing — no top-up needed: the balance stays at ${money2(before, currency)} ` +
        `before the ${dayIn(due_on)} top-up, which ${coversWords(covers, { short: true })}.`,
    ),
  ];
}

export function chartSentence(answer: CashAnswer, zoom: CashZoom): string {
  return { day: byDay, week: byWeek, month: byMonth }[zoom](answer).join(' ');
}
