/*
 * Turns a budget year's monthly amounts into running totals and draws them as lines, and draws
 * spend per period as columns. Two line builders take different facts but return the same
 * `YearLines` shape, so one drawing function serves both year charts. Their x axis counts months
 * gone, from 0 to 12, and today's point may fall between two whole months. Year amounts come in
 * hundredths and are divided by 100 before they are plotted or worded, while the period chart
 * passes its amounts on as they come.
 */
import { type ColumnPeriod, columns } from '#pages/charts/kinds/columns';
import { type LineSeries, line } from '#pages/charts/kinds/line';
import { budgetCumulative, sumOfMonths } from '#pages/charts/series/budget';
import type { Height } from '#pages/charts/sizing';
import { wholeMoney } from '#pages/charts/words';
import type { Values } from '#shared/chart-series/cash';
import { round2 } from '#shared/money';
import { clamp } from '#shared/values';

/**
 * `drawYear` shows the month ticks only when there are exactly twelve labels; with another number
 * the tick list is empty.
 */
type FiscalYear = {
  /** The share of the year that has gone, from 0 to 1. */
  elapsed: number;
  currency: string;
  /** The twelve months in fiscal order. */
  monthLabels: readonly string[];
};

export type BudgetYearFacts = FiscalYear & {
  monthlyActualCents: readonly number[];
  budgetCents: number;
  spentCents: number;
  /** The budget phased to today. */
  expectedCents: number;
  /** The year's end at today's pace. */
  projectedCents: number;
};

/**
 * The budget comes month by month here, so its line may bend, while `BudgetYearFacts` holds one
 * yearly sum that is spread evenly.
 */
export type BudgetV2YearFacts = FiscalYear & {
  budgetMonthly: readonly number[];
  paidMonthly: readonly number[];
  planToDateMinor: number;
  projectedMinor: number;
};

/** `onPick` gets the month's place in the fiscal year, from 0 to 11. */
type YearOptions = { height?: Height; onPick?(month: number): void };

/** The lines of a year: `xs` counts months, and `today` is the index of today's point while the year is under way. */
export type YearLines = { xs: number[]; today: number | null; series: LineSeries[] };

/**
 * Both ends are excluded: at exactly 0 or 1 there is no today's point, no projected line and no
 * marker.
 */
const isUnderWay = (elapsed: number) => elapsed > 0 && elapsed < 1;
/**
 * A point at the end of a month belongs to the month that has just ended: 6 gives month 5, while
 * 6.6 gives month 6. The clamp is for x = 0, which would otherwise give -1.
 */
const monthAt = (x: number) => clamp(Math.ceil(x) - 1, 0, 11);

function actualLine(name: string, values: Values): LineSeries {
  return { key: 'actual', name, slot: 'total', values, emphasis: true, quietUnknown: true };
}

function budgetLine(name: string, values: Values): LineSeries {
  return { key: 'budget', name, slot: 'other', values, ref: true };
}

/** Runs straight from today's point to the last, so that it is one unbroken line over the points between. */
function projectedLine(name: string, xs: number[], today: number, from: number, to: number): LineSeries {
  // The slope is measured from today's x, which need not be a whole month.
  const start = xs[today] ?? 0;
  const values = xs.map((x, index) => {
    // This check must come first. If today rounds to 12, today's point is also the last one, and
    // the division by `12 - start` below would be by zero.
    if (index === xs.length - 1) return to;
    if (index <= today) return index === today ? from : null;
    // With 70 at x = 6.6 and 124 at x = 12, the point at 7 is 70 + 54 × 0.4 / 5.4 = 74, and the
    // point at 8 is 84.
    return round2(from + ((to - from) * (x - start)) / (12 - start));
  });
  return { key: 'projected', name, slot: 'total', values, dash: true, quietUnknown: true };
}

export function spendLines({ monthlyActualCents, elapsed, budgetCents, projectedCents }: BudgetYearFacts): YearLines {
  const monthly = monthlyActualCents.map((cents) => cents / 100);
  const points = budgetCumulative(monthly, elapsed);
  // While the year is under way, the last point of `budgetCumulative` is taken as today's, so this
  // must be read before the closing point at 12 is added.
  const today = isUnderWay(elapsed) ? points.length - 1 : null;
  // The added 12 gives the budget and the projection a place to end; without it both would stop at
  // today.
  const xs = [...points.map(({ x }) => x), ...(today === null ? [] : [12])];
  // The added point has no partner in `points`, so its value is null and the spent line ends at
  // today.
  const spent = xs.map((_, index) => points[index]?.y ?? null);
  // The yearly budget is spread evenly and rounded to whole units of money: a budget of 1,200
  // stands at 660 when x is 6.6.
  const budget = xs.map((x) => Math.round(((budgetCents / 100) * x) / 12));

  const series = [actualLine('Spent', spent)];
  // Without a budget the line is left out instead of lying flat at zero, so a series has no fixed
  // place in the array; find it by its `key`.
  if (budgetCents > 0) series.push(budgetLine('Budget', budget));
  if (today !== null)
    series.push(projectedLine('Projected at today’s pace', xs, today, spent[today] ?? 0, projectedCents / 100));
  return { xs, today, series };
}

/** Draws spend through the year and answers the chart's summary. */
export function budgetYearChart(
  host: HTMLElement,
  facts: BudgetYearFacts,
  { height = 150, onPick }: YearOptions = {},
): string {
  const label = `Spend through the year in ${facts.currency}`;
  // Only a year under way ends in a projected point. In other cases the last point keeps its
  // ordinary month heading.
  const yearEnd = isUnderWay(facts.elapsed) ? 'The end of the year, at today’s pace' : undefined;
  drawYear(host, facts, spendLines(facts), { label, yearEnd, height, onPick });

  const money = (cents: number) => wholeMoney(cents / 100, facts.currency);
  const against =
    facts.budgetCents > 0
      ? ` of a ${money(facts.budgetCents)} budget; ${money(facts.expectedCents)} expected by today`
      : ', no budget set';
  const pace = isUnderWay(facts.elapsed) ? `; at today’s pace the year ends at ${money(facts.projectedCents)}` : '';
  return `${label}: ${money(facts.spentCents)} spent${against}${pace}.`;
}

/**
 * Unlike `spendLines`, this keeps all thirteen month ends, 0 to 12, whatever `elapsed` is, so the
 * phased budget spans the whole year.
 */
export function paidLines(facts: BudgetV2YearFacts): YearLines {
  const { budgetMonthly, paidMonthly, elapsed } = facts;
  // The rounding lets today merge with a month end that it falls on. At 0.55 it is 6.6 and makes a
  // fourteenth point; at 0.5 it is 6, which the `Set` below drops as a duplicate.
  const now = round2(elapsed * 12);
  const months = Array.from({ length: 13 }, (_, month) => month);
  // The numeric comparison is needed because the default sort compares numbers as text and would
  // put 10 before 2.
  const xs = isUnderWay(elapsed) ? [...new Set([...months, now])].sort((a, b) => a - b) : months;
  const today = isUnderWay(elapsed) ? xs.indexOf(now) : null;

  const paid = xs.map((x, index) => {
    if (elapsed <= 0 || x > now) return null;
    // Today's point takes the running month in full, since its payments so far are in that month's
    // sum: at 6.6 it adds seven months, not six.
    return sumOfMonths(paidMonthly, index === today ? Math.floor(x) + 1 : x) / 100;
  });
  // Every point but today's is the end of a whole month.
  const budget = xs.map((x, index) => (index === today ? facts.planToDateMinor : sumOfMonths(budgetMonthly, x)) / 100);

  const series = [actualLine('Paid', paid), budgetLine('Budget, phased by month', budget)];
  if (today !== null) series.push(projectedLine('Projected', xs, today, paid[today] ?? 0, facts.projectedMinor / 100));
  return { xs, today, series };
}

/** Draws what was paid through the year against the phased budget and answers the chart's summary. */
export function budgetV2YearChart(
  host: HTMLElement,
  facts: BudgetV2YearFacts,
  { height = 232, onPick }: YearOptions = {},
): string {
  const label = `Paid through the year in ${facts.currency}`;
  drawYear(host, facts, paidLines(facts), { label, height, onPick });

  const money = (minor: number) => wholeMoney(minor / 100, facts.currency);
  const clauses = [
    `${label}: ${money(sumOfMonths(facts.paidMonthly, 12))}`,
    `the budget phased to today is ${money(facts.planToDateMinor)}`,
    `the projection ends the year at ${money(facts.projectedMinor)}`,
  ];
  return `${clauses.join('; ')}.`;
}

function drawYear(
  host: HTMLElement,
  { currency, monthLabels }: FiscalYear,
  { xs, today, series }: YearLines,
  { label, yearEnd, height, onPick }: YearOptions & { label: string; yearEnd?: string },
): void {
  // A point's index is not its month once today's point sits among the others: with today at 6.6,
  // indexes 7 and 8 both belong to month 6. Headings and picks both go through here, so they name
  // the same month.
  const monthOfPoint = (index: number) => monthAt(xs[index] ?? 0);
  // The half places each initial in the middle of its month, between the points that start and end
  // it.
  const initials = monthLabels.map((name, month) => ({ i: month + 0.5, text: name.charAt(0) }));
  line(host, {
    series,
    ccy: currency,
    n: 13,
    xs,
    height,
    label,
    head(index) {
      if (index === 0) return 'The start of the year';
      if (index === today) return 'Today';
      if (yearEnd && index === xs.length - 1) return yearEnd;
      return `End of ${monthLabels[monthOfPoint(index)] ?? ''}`;
    },
    ticks: initials.length === 12 ? initials : [],
    marker: today === null ? null : { i: today, text: 'TODAY' },
    onPick: onPick && ((index) => onPick(monthOfPoint(index))),
  });
}

export type BudgetPeriodOptions = {
  periods: readonly ColumnPeriod[];
  actual: readonly number[];
  budget: readonly number[];
  ccy: string;
  height?: number;
  onPick?(index: number): void;
};

/** Draws spend per period as columns under the budget's step line. */
export function budgetPeriodChart(host: HTMLElement, { actual, budget, ...chart }: BudgetPeriodOptions): void {
  // The step line is dropped when no period has a budget above zero.
  columns(host, {
    ...chart,
    series: [{ key: 'spent', name: 'Spent', slot: 'total', values: actual }],
    ref: budget.some((amount) => amount > 0) ? { name: 'Budget', values: budget } : null,
    label: `Spend per period in ${chart.ccy}`,
  });
}
