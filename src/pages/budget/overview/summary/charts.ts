/** The plain overview's two charts. They are drawn from the report alone, and a month leads to its payments. */
import { chartCard, empty } from '#pages/charts/card';
import { budgetV2YearChart } from '#pages/charts/cards/budget';
import { columns } from '#pages/charts/kinds/columns';
import { table } from '#pages/charts/kinds/table';
import { sumOfMonths } from '#pages/charts/series/budget';
import { COLORS, slotColor } from '#pages/charts/slots';
import type { BudgetReport } from '#shared/budget/report/records';
import { endOfMonth, monthOf, startOfMonth } from '#shared/days';
import { longMonthText, monthName } from '#shared/written-days';
import type { YearContext } from '../../frame/context';
import { screenMoney0, to100 } from '../../words/money';

/**
 * One colour for paid money in both charts. The projection uses it too and is told apart by its
 * dashes.
 */
const TOTAL = slotColor('total');
/**
 * Used by both the legend and the columns, so the two cannot come to show different colours.
 */
const COMMITTED_SLOT = 3;

/**
 * Adds the first and last day and the labels to each month of the report. The short label is a
 * single letter, the same for January, June and July, so the long name has to go along with it
 * wherever months must be told apart.
 */
function groupMonths({ months, plan }: BudgetReport) {
  return months.map((figures) => {
    const from = startOfMonth(figures.month);
    const long = longMonthText(from);
    const current = figures.month === monthOf(plan.as_of);
    return { ...figures, from, to: endOfMonth(from), short: long.charAt(0), long, current };
  });
}

/**
 * Turns a picked column into a ledger filter. The index must count the same months as the chart,
 * which holds because both come from `groupMonths`. With 14 October as the as-of day, September
 * opens from the 1st to the 30th, October from the 1st to the 14th, and November does nothing.
 */
function paymentsOpener(ctx: YearContext): (index: number) => void {
  const { as_of } = ctx.report.plan;
  const months = groupMonths(ctx.report);
  return (index) => {
    const month = months[index];
    if (!month || month.from > as_of) return;
    ctx.toLedger({ direction: 'out', dateFrom: month.from, dateTo: month.current ? as_of : month.to });
  };
}

/**
 * Returns a function that draws the table when it is given a host, the form `twin` takes beside
 * the chart's own. The first column is text and the others are set as numbers.
 */
function figuresTable(headings: readonly string[], rows: readonly string[][]): (host: HTMLElement) => void {
  const titles = headings.map((label, column) => ({ label, num: column > 0 }));
  return (host) => table(host, titles, rows);
}

/**
 * Compares two amounts with the plan to date: paid money, and spent plus committed. With 100,000
 * planned, 90,000 paid and 104,000 used, paid is below the line, "but" paid + committed is 4,000
 * above it.
 */
function standingWords({ plan, totals }: BudgetReport): string {
  const { paid_minor: paid, plan_to_date_minor: planned } = totals;
  // Together they are the same on either basis.
  const used = totals.spent_minor + totals.committed_minor;
  const money = (minor: number) => screenMoney0(to100(minor), plan.currency);
  // The comparisons bind tighter than `===`, so this asks whether both amounts lie on the same
  // side of the plan. If they do, the sentence joins them with "and".
  const link = paid <= planned === used <= planned ? 'and' : 'but';
  const distance = `${money(Math.abs(used - planned))} ${used >= planned ? 'above' : 'below'}`;
  return `Cumulative. Today the dotted budget line is at ${money(planned)}. Paid money is ${paid <= planned ? 'below' : 'above'} it, ${link} paid + committed is ${distance} it.`;
}

export function yearCard(ctx: YearContext): HTMLElement {
  const { report } = ctx;
  const { plan, totals } = report;
  const months = groupMonths(report);
  // The monthly lists share one order, so an index means the same month in the labels, the
  // amounts, `onPick` and the table rows. The elapsed part comes in basis points: 2,500 becomes
  // 0.25.
  const year = {
    currency: plan.currency,
    elapsed: plan.elapsed_bp / 10_000,
    monthLabels: months.map((month) => month.long),
    budgetMonthly: months.map((month) => month.budget_minor),
    paidMonthly: months.map((month) => month.paid_minor),
    planToDateMinor: totals.plan_to_date_minor,
    projectedMinor: totals.projected_minor,
  };
  const chart = chartCard({ key: `budget2:${ctx.mcId}:year`, title: `Spend through the year · ${plan.currency}` });
  chart.setLegend([
    { label: 'Paid', color: TOTAL },
    { label: 'Budget, phased by month', color: COLORS.ref, kind: 'dash' },
    { label: 'Projected: paid + committed + use still to come × rate', color: TOTAL, kind: 'dash' },
  ]);
  // The note speaks of today's place on the budget line, so it is left out before the year starts
  // and after it has ended.
  if (year.elapsed > 0 && year.elapsed < 1) chart.setNote(standingWords(report));

  const onPick = paymentsOpener(ctx);
  // Before the year starts a short text takes the chart's place. After that, what the chart
  // returns becomes the card's summary, so the summary is set when the chart is drawn and not
  // before.
  const drawChart = (host: HTMLElement) => {
    if (year.elapsed > 0) chart.setSummary(budgetV2YearChart(host, year, { onPick }));
    else empty(host, `${plan.fiscal_year} has not started yet`, 'The line starts on the first day of the fiscal year.');
  };
  // The last two columns are running totals. `index + 1` is the number of months to add up, so the
  // third row sums the first three.
  const rows = months.map(({ long, paid_minor }, index) => {
    const soFar = [year.paidMonthly, year.budgetMonthly].map((monthly) => sumOfMonths(monthly, index + 1));
    return [long, ...[paid_minor, ...soFar].map((minor) => screenMoney0(minor, plan.currency))];
  });
  chart.twin(drawChart, figuresTable(['Month', 'Paid', 'Paid so far', 'Budget so far'], rows));
  return chart.card;
}

/**
 * Sets each month's paid and committed money against its budget. Unlike `yearCard`, it writes
 * amounts in the currency from `ctx.ccy()`.
 */
export function monthCard(ctx: YearContext): HTMLElement {
  const ccy = ctx.ccy();
  const money = (minor: number) => screenMoney0(minor, ccy);
  const months = groupMonths(ctx.report);
  const chart = chartCard({ key: `budget2:${ctx.mcId}:months`, title: `Month by month · ${ccy}` });
  chart.setLegend([
    { label: 'Paid', color: TOTAL, kind: 'bar' },
    { label: 'Committed', color: slotColor(COMMITTED_SLOT), kind: 'bar' },
    { label: 'Budget for the month', color: COLORS.ref, kind: 'dash' },
  ]);
  // There is no such month when the as-of day falls outside the report's months, and the card then
  // has no note.
  const now = months.find((month) => month.current);
  if (now) chart.setNote(`${monthName(now.month)} so far: ${money(now.paid_minor)} of ${money(now.budget_minor)}.`);

  // The columns are drawn in whole currency units, so the minor amounts are divided by 100:
  // 125,000 becomes 1,250. The note and the table pass minor amounts to `money` and must not use
  // these values.
  const valuesOf = (field: 'paid_minor' | 'committed_minor' | 'budget_minor') =>
    months.map((month) => month[field] / 100);
  const onPick = paymentsOpener(ctx);
  // The current month is passed as soft, since its amounts are still growing and should not be
  // read like those of a finished month.
  const drawChart = (host: HTMLElement) =>
    columns(host, {
      periods: months.map(({ short, long, current }) => ({ label: short, long, soft: current })),
      series: [
        { key: 'paid', name: 'Paid', slot: 'total', values: valuesOf('paid_minor') },
        { key: 'committed', name: 'Committed', slot: COMMITTED_SLOT, values: valuesOf('committed_minor') },
      ],
      ref: { name: 'Budget', values: valuesOf('budget_minor') },
      ccy,
      height: 232,
      label: `Paid per period in ${ccy}`,
      onPick,
    });
  // The cells must follow the order of the headings given to `figuresTable` below, as nothing but
  // position ties them together.
  const rows = months.map((month) => [
    month.long,
    ...[month.paid_minor, month.committed_minor, month.budget_minor].map(money),
  ]);
  chart.twin(drawChart, figuresTable(['Period', 'Paid', 'Committed', 'Budget'], rows));
  return chart.card;
}
