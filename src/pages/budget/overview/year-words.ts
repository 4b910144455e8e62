/** The words of a running year's figures and of its state banner, whole or seen through a season. */
import type { Basis, BudgetReport } from '#shared/budget/report/records';
import { pctOf } from '#shared/budget/words/formats';
import { dayParts, monthOf } from '#shared/days';
import { capitalize, joinPresent } from '#shared/text';
import { monthName } from '#shared/written-days';
import type { YearContext } from '../frame/context';
import { asOfWords, monthSpan, numWord } from '../words/days';
import { budgetMakeUp, ownLines, pushersWords } from '../words/lines';
import { mx, screenMoney0, screenMoney2, screenSigned0 } from '../words/money';
import { filterWord, isFiltered, monthsWords, seasonMonths } from '../words/seasons';

/**
 * Only what the wording reads, so a report can be worded without building a whole page context, as
 * the tests do.
 */
export type Year = Pick<YearContext, 'report' | 'detail' | 'season'>;

/**
 * The texts are finished here, currency included; the view only lays them out and passes the
 * optional marks on to the tile.
 */
export interface Figure {
  label: string;
  value: string;
  sub: string;
  lead?: boolean;
  bad?: boolean;
}

/** On the basis "incurred", an approved bill has been spent though it is not paid yet. */
export const SPENT_WORDS: Record<Basis, string> = { paid: 'bank, card and cash', incurred: 'paid and approved bills' };
/**
 * Approved bills are named only on the basis "paid". On "incurred" they already count as spent, so
 * naming them here would suggest they are counted twice.
 */
export const COMMITTED_WORDS: Record<Basis, string> = {
  paid: 'approved bills, orders, the payroll run',
  incurred: 'ordered, not yet received',
};
export const SPENT_VERBS: Record<Basis, string> = { paid: 'paid', incurred: 'spent' };

export function yearAsOf(year: Year): string {
  if (!isFiltered(year)) return asOfWords(year);
  // The as-of words follow other words here, so their capital is lowered. This relies on them
  // starting with exactly "As of"; other wording would pass through unchanged.
  const asOf = asOfWords(year, { bars: null }).replace('As of', 'as of');
  return `Season filter on: the months ${monthsWords(year)} only · ${asOf}`;
}

/**
 * Months without a budget are dropped before the span is written, so it covers only months in
 * which the plan expects money.
 */
function budgetedSpan({ months }: BudgetReport, keeps: (month: string) => boolean): string {
  return monthSpan(months.filter((each) => each.budget_minor > 0 && keeps(each.month)).map((each) => each.month));
}

/**
 * The month of the as-of day is excluded because it is not over yet: as of 2026-06-30 the span can
 * reach May at the latest. Months are compared as strings, so their text order must be the
 * calendar's order.
 */
function spanSoFar(report: BudgetReport): string {
  return budgetedSpan(report, (month) => month < monthOf(report.plan.as_of));
}

/**
 * Also leaves out the current month. The general words step in when no budgeted month is still to
 * come.
 */
function offFuture(report: BudgetReport): string {
  return budgetedSpan(report, (month) => month > monthOf(report.plan.as_of)) || 'the months to come';
}

/**
 * Explains which part of the plan is counted so far: the full months, then the days of the current
 * one. As of 2026-06-30, with a budget in June, the span is followed by the 30 days of that month.
 * If the current month has no budget, its days are left out. The off-season gets general words
 * instead of a count of days.
 */
function ptdWords({ report, season }: Year): string {
  const { as_of } = report.plan;
  const span = spanSoFar(report);
  if (season === 'off') return joinPresent([span, 'the off-season months so far'], ', ');
  const isBudgeted = report.months.some(({ month, budget_minor }) => month === monthOf(as_of) && budget_minor > 0);
  return joinPresent([span, isBudgeted && `${dayParts(as_of).date} days of ${monthName(as_of)}`], ' + ');
}

/** Money that is on no line was taken off nothing, so whoever reads what is left is told of it. */
export function leftWords({ plan, totals }: BudgetReport): string {
  const money = (minor: number) => screenMoney0(minor, plan.currency);
  // A negative need is shown as zero. The second part appears only when some money has no line, as
  // in "the projection needs €6,000 · €13,000 landed on no line".
  return joinPresent([
    `the projection needs ${money(Math.max(0, totals.needs_minor))}`,
    totals.unbudgeted_minor > 0 && `${money(totals.unbudgeted_minor)} landed on no line`,
  ]);
}

/**
 * The tiles appear in this order. Money left is shown without its sign, so once it is negative the
 * label changes to tell the reader. The projected share is taken of at least one minor unit, which
 * keeps a zero budget from being a divisor.
 */
function wholeYearFigures(report: BudgetReport): Figure[] {
  const { plan, totals } = report;
  const { budget_minor, spent_minor, committed_minor, plan_to_date_minor, left_minor, delta_minor } = totals;
  const ccy = plan.currency;
  const used = spent_minor + committed_minor;
  return [
    {
      label: 'Annual budget',
      value: screenMoney0(budget_minor, ccy),
      sub: budgetMakeUp(report, { reserve: true }),
      lead: true,
    },
    {
      label: `Spent · ${pctOf(spent_minor, budget_minor)}`,
      value: screenMoney0(spent_minor, ccy),
      sub: `${plan.basis}: ${SPENT_WORDS[plan.basis]}`,
    },
    {
      label: 'Committed',
      value: screenMoney0(committed_minor, ccy),
      sub: COMMITTED_WORDS[plan.basis],
    },
    {
      label: 'Plan to date',
      value: screenMoney2(plan_to_date_minor, ccy),
      sub: `${SPENT_VERBS[plan.basis]} + committed ${screenMoney0(used, ccy)} · ${screenSigned0(used - plan_to_date_minor, ccy)}`,
    },
    {
      label: left_minor < 0 ? 'Over the budget' : 'Left',
      value: screenMoney0(Math.abs(left_minor), ccy),
      sub: leftWords(report),
      bad: left_minor < 0,
    },
    {
      label: `Projected · ${pctOf(totals.projected_minor, Math.max(1, budget_minor))}`,
      value: screenMoney0(totals.projected_minor, ccy),
      sub: `${screenSigned0(delta_minor, ccy)} on the budget`,
      bad: delta_minor > 0,
    },
  ];
}

/**
 * Tells not only how much is committed but when it falls, since a season shows only some of the
 * year's months.
 */
function committedInSeason(report: BudgetReport): Figure {
  const { plan, totals, months } = report;
  const label = 'Committed';
  if (totals.committed_minor === 0) {
    return { label, value: screenMoney2(0, plan.currency), sub: `nothing dated in ${offFuture(report)} yet` };
  }
  // Only two entries are needed to tell one month from several. A first without a second means a
  // single month holds it all; otherwise the general words for the basis are used.
  const [first, second] = months.filter((month) => month.committed_minor > 0);
  const sub = first && !second ? `all of it dated in ${monthName(first.month)}` : COMMITTED_WORDS[plan.basis];
  return { label, value: screenMoney0(totals.committed_minor, plan.currency), sub };
}

/**
 * Spent has to stay second, because the tests read it by position. Unlike the whole-year figures,
 * the label "Left" does not change when the amount is negative; the amount keeps its sign here.
 */
function seasonFigures(year: Year): Figure[] {
  const { report, season } = year;
  const { budget_minor, spent_minor, plan_to_date_minor, left_minor, projected_minor, delta_minor } = report.totals;
  const ccy = report.plan.currency;
  const kept = filterWord(year);
  const verb = SPENT_VERBS[report.plan.basis];
  // For the off-season the spent tile names the months already over, such as "paid in Jan – Mar",
  // and falls back to the season's name when there are none. Other seasons are named directly.
  return [
    {
      label: `Budget · ${kept}`,
      value: screenMoney0(budget_minor, ccy),
      sub: `the plan’s months ${monthsWords(year)}`,
      lead: true,
    },
    {
      label: `Spent · ${kept}`,
      value: screenMoney0(spent_minor, ccy),
      sub: `${verb} in ${(season === 'off' && spanSoFar(report)) || `the ${kept} months`}`,
    },
    committedInSeason(report),
    { label: 'Plan to date', value: mx(plan_to_date_minor, ccy), sub: ptdWords(year) },
    { label: 'Left', value: screenMoney0(left_minor, ccy), sub: leftWords(report), bad: left_minor < 0 },
    {
      label: `Projected · ${kept}`,
      value: screenMoney0(projected_minor, ccy),
      sub: `${screenSigned0(delta_minor, ccy)} ${delta_minor > 0 ? 'on' : 'under'} the ${kept}’s budget`,
      bad: delta_minor > 0,
    },
  ];
}

/**
 * Both branches give the same kind of figures, so the view need not know which it got.
 */
export function yearFigures(year: Year): Figure[] {
  return isFiltered(year) ? seasonFigures(year) : wholeYearFigures(year.report);
}

/** " Fuel (+€12,400) push the year over.", to follow a sentence; empty while the year is within its budget. */
export function pushersSentence({ plan, totals, lines }: BudgetReport): string {
  // While the year is within its budget this is an empty string, which the return below passes on.
  // A caller can therefore append the result to its sentence without a check; the leading space is
  // part of the result.
  const pushers = totals.delta_minor > 0 ? pushersWords(ownLines(lines), plan.currency) : '';
  return pushers && ` ${capitalize(pushers)} push the year over.`;
}

/** Where the money stands against the plan line of the spend curve. The owner is also told how far what is paid lies from it. */
export function standingWords({ plan, totals }: BudgetReport, namesGap: boolean): string {
  // Spent money and spent plus committed are each measured against the plan line. With 400,000
  // paid, 900,000 committed and a plan of 600,000, paid money is below it, by €2,000 if the gap is
  // named, and the two together are €7,000 above.
  const { spent_minor: spent, committed_minor: committed, plan_to_date_minor: planned } = totals;
  const verb = SPENT_VERBS[plan.basis];
  const apart = (minor: number) => screenMoney0(Math.abs(minor - planned), plan.currency);
  // Spent money exactly on the plan line reads "below", while the sum of both, when exactly on it,
  // reads "above".
  const spentSide = `${namesGap ? `${apart(spent)} ` : ''}${spent <= planned ? 'below' : 'above'}`;
  const bothSide = `${apart(spent + committed)} ${spent + committed >= planned ? 'above' : 'below'}`;
  return `Today the plan line is at ${screenMoney0(planned, plan.currency)}. ${capitalize(verb)} money is ${spentSide} it; ${verb} + committed is ${bothSide} it.`;
}

/** What the state banner says under its counts. */
export function stateWords(year: Year): string {
  const { report, season } = year;
  const { plan, totals } = report;
  if (!isFiltered(year)) {
    // Above zero means more is spent and committed than the plan foresaw by now. Exactly zero is
    // worded as ahead, by nothing.
    const ahead = totals.spent_minor + totals.committed_minor - totals.plan_to_date_minor;
    const standing = `${screenMoney0(Math.abs(ahead), plan.currency)} ${ahead >= 0 ? 'ahead of' : 'behind'}`;
    return `${capitalize(SPENT_VERBS[plan.basis])} + committed is ${standing} the plan to date.${pushersSentence(report)}`;
  }
  // Matches one state exactly, so a line that is over only once its bills are paid is in neither
  // list. The head goes before the name where there is one.
  const namesOf = (state: string) =>
    ownLines(report.lines)
      .filter((line) => line.state === state)
      .map(({ head, name }) => joinPresent([head, name], ' '));
  const [over, willBeOver] = [namesOf('over'), namesOf('will_be_over')];
  // With four or more lines over, one sentence about the season replaces the list of names; three
  // are still named. The off-season lists them however many there are.
  if (season !== 'off' && over.length > 3) {
    return `The season is where the money goes: Operational lines spend their year in ${numWord(seasonMonths(year))} months.`;
  }
  // The last month the report holds, which under a season filter may come before the end of the
  // year.
  const lastMonth = monthName(report.months.at(-1)?.month ?? '');
  const sentences = [
    over.length > 0 && `Over: ${over.join(' and ')}.`,
    willBeOver.length > 0 && `Will be over by ${lastMonth}: ${willBeOver.join(', ')}.`,
  ];
  // Parts with no lines are false and drop out, so only the sentences that apply are joined.
  return joinPresent(sentences, ' ');
}
