/** The year month by month, as stacked bars and as figures. */

import { stack } from '#pages/charts/budget/stacked-bars';
import { colorOf, stackLegend, stackSummary, windowTotals } from '#pages/charts/budget/words';
import { chartCard } from '#pages/charts/card';
import { zoomKeys } from '#pages/charts/keys';
import { table } from '#pages/charts/kinds/table';
import { COLORS } from '#pages/charts/slots';
import { NOT_KNOWN } from '#pages/charts/words';
import { isInYear } from '#shared/budget/plan/seasons';
import type { Basis } from '#shared/budget/report/records';
import { unique } from '#shared/collections';
import { capitalize, joinWords } from '#shared/text';
import { dayLong, monthName } from '#shared/written-days';
import { isViewOnly, type SeriesAnswer, type SeriesView, type YearContext } from '../../frame/context';
import { seriesOf, whenKnown, whenRead } from '../../frame/kept-reads';
import { zoomTo } from '../../frame/windows';
import { spentTitle } from '../../lines/rows';
import { lwMonthNow } from '../../owner/zoom-words';
import { plainTable } from '../../parts/text';
import { mx, screenMoney0, screenMoney2 } from '../../words/money';
import { filterWord, isFiltered } from '../../words/seasons';
import { SPENT_VERBS } from '../year-words';
import { byDays } from '../zoom/window';
import { YEAR_BY_MONTH } from './year-series';

/**
 * The order of these columns must match the order of the cells in `cellsOf`; both tables rely on
 * it.
 */
const headingsWith = (spent: string) => ['Month', 'Plan', spent, 'Committed', 'Projected'];

/**
 * Derived from `monthsOf`, so a field added there is known here too.
 */
type Month = ReturnType<typeof monthsOf>[number];

/**
 * Turns the series from columns into one record a month. The arrays of `total` run parallel to
 * `buckets`, so one index reads them all. A missing paid amount stays null, which is written as
 * not known; the other amounts become zero.
 */
function monthsOf({ buckets, total }: SeriesView) {
  return buckets.map(({ from, to, when }, index) => ({
    name: monthName(from),
    from,
    to,
    when,
    plan: total.plan_minor[index] ?? 0,
    paid: total.paid_minor[index] ?? null,
    committed: total.committed_minor[index] ?? 0,
    projected: total.projected_minor[index] ?? 0,
  }));
}

export function monthsCard(ctx: YearContext): HTMLElement {
  const ccy = ctx.ccy();
  const spent = spentTitle(ctx.report.plan.basis);
  // The whole year gets the note on the current month and the table of months ahead; a filtered
  // one gets only the note on untouched months.
  const isWhole = !isFiltered(ctx);
  const title = isWhole ? 'Month by month' : `${capitalize(filterWord(ctx))} months`;
  const chart = chartCard({ key: `budget2:${ctx.mcId}:months`, title: `${title} · ${ccy}` });
  // The bars here are for the total, so each legend item takes the total's colour except the tick,
  // which is drawn in ink.
  chart.setLegend(
    stackLegend(spent).map((item) => ({ ...item, color: item.kind === 'tick' ? COLORS.ink : colorOf('total') })),
  );

  // Does nothing until the series is read. The key handler calls it through a closure, so it can
  // be bound now and pick up the real action later.
  let openNow = () => {};
  // The key zooms into the current month, so it is bound only when today falls in the plan's year.
  if (isInYear(ctx.report.plan, ctx.st.today)) zoomKeys(chart.body, { zoomIn: () => openNow() });

  whenRead(ctx, chart.body, seriesOf(ctx, YEAR_BY_MONTH), ({ view }) => {
    const months = monthsOf(view);
    // -1 when no month is in progress. `months[now]` is then undefined, and `writeNow` clears the
    // note instead of describing a month.
    const now = months.findIndex((month) => month.when === 'now');
    const onPick = (index: number) => zoomTo(ctx, view, index);
    const columns = headingsWith(spent).map((label, column) => ({ label, num: column > 0 }));
    // The table view writes the plan and the committed amounts with `screenMoney2`, unlike the
    // table of months ahead.
    const rows = months.map((month) => cellsOf(month, ccy, screenMoney2, screenMoney2));
    chart.setSummary(stackSummary(view, ccy, title, spent));
    if (isWhole) writeNow(ctx, chart, view, months[now]);
    else chart.setNote(untouchedWords(months, ccy));
    chart.twin(
      (host) => stack(host, { view, ccy, today: ctx.st.today, label: title, spent, selected: now, onPick }),
      (host) => table(host, columns, rows),
    );
    openNow = () => onPick(now);
    // The callback can run again on the same card, and without this a second table would be
    // appended below the first. `:scope >` limits the search to direct children.
    chart.card.querySelector(':scope > .b2-plain')?.remove();
    if (isWhole) chart.card.append(monthsAhead(view, months, { ccy, spent }));
  });
  return chart.card;
}

/**
 * The two formatters let one function serve both tables. A paid amount of zero is written as
 * money; only null is written as not known.
 */
function cellsOf(month: Month, ccy: string, plan: typeof screenMoney0, committed: typeof screenMoney0): string[] {
  const paid = month.paid === null ? NOT_KNOWN : screenMoney2(month.paid, ccy);
  return [month.name, plan(month.plan, ccy), paid, committed(month.committed, ccy), screenMoney2(month.projected, ccy)];
}

/**
 * Lists the current and coming months, then a row for the year.
 */
function monthsAhead(
  view: SeriesView,
  months: readonly Month[],
  { ccy, spent }: { ccy: string; spent: string },
): HTMLElement {
  const rows = months.filter((month) => month.when !== 'past').map((month) => cellsOf(month, ccy, screenMoney0, mx));
  // Totals of the full view. The past months are left out of the rows above but counted here, so
  // the year can be more than the rows shown.
  const { plan, paid, committed, projected } = windowTotals(view);
  const year = ['Year', screenMoney0(plan, ccy), mx(paid ?? 0, ccy), mx(committed, ccy), screenMoney2(projected, ccy)];
  // The last argument is the index of the year's row: after five months, indexes 0 to 4, it is 5.
  return plainTable(headingsWith(spent), [...rows, year], [rows.length]);
}

/** Notes the month in progress. Its payroll run is read apart, for the note says enough without it. */
function writeNow(ctx: YearContext, chart: ReturnType<typeof chartCard>, view: SeriesView, month?: Month): void {
  const ccy = ctx.ccy();
  const { basis } = ctx.report.plan;
  // Writes the whole note again from the days it is given. A view-only reader gets the words of
  // `lwMonthNow`, and the common ones if those come out empty.
  const write = (days: SeriesAnswer['days']) =>
    chart.setNote(
      (isViewOnly(ctx) && lwMonthNow({ view, days, ccy, spent: spentTitle(basis) })) ||
        nowWords(month, { basis, days, ccy }),
    );
  // The note stands before the days are asked for. Without a month in progress this call is also
  // the last.
  write(null);
  if (!month) return;
  // The second read covers only the days of this month, which keeps it small. Its other callback
  // puts back the note without a payroll run.
  whenKnown(
    seriesOf(ctx, byDays(ctx, month.from, month.to)),
    ({ days }) => write(days),
    () => write(null),
  );
}

function nowWords(
  month: Month | undefined,
  { basis, days, ccy }: { basis: Basis; days: SeriesAnswer['days']; ccy: string },
): string | null {
  if (!month) return null;
  const { name, from, to } = month;
  const verb = SPENT_VERBS[basis];
  // Null and zero read alike here: both give "nothing paid yet" or its like, with the verb of the
  // plan's basis.
  const paid = month.paid ? `${screenMoney0(month.paid, ccy)} ${verb}` : `nothing ${verb} yet`;
  // Takes the first payroll run whose day lies in the month, with the first and last days
  // included.
  const run = days?.find(({ kind, on }) => kind === 'payroll_run' && on >= from && on <= to);
  const among = run ? `, the payroll run on ${dayLong(run.on)} among it` : '';
  return `${name} has ${paid}: ${screenMoney0(month.committed, ccy)} is committed${among}. The dashed part is only what is still to come. Click ${name} for its days.`;
}

/**
 * Names the future months that have a plan but no commitment. A month without a plan is left out,
 * as there is nothing to project on it.
 */
function untouchedWords(months: readonly Month[], ccy: string): string | null {
  const ahead = months.filter(({ when, plan, committed }) => when === 'future' && plan > 0 && committed === 0);
  // Two distinct plans are enough to know whether the months agree. Plans of 5,000 and 5,000 give
  // one value, and the sentence adds "5,000 a month"; plans of 5,000 and 6,000 give two, and no
  // figure is added.
  const [plan, otherPlan] = unique(ahead.map((month) => month.plan));
  // No distinct plan means that no month qualified, so the note is cleared.
  if (plan === undefined) return null;
  const each = otherPlan === undefined ? ` (${screenMoney0(plan, ccy)} a month)` : '';
  return `${joinWords(ahead.map((month) => month.name))}: nothing paid or committed yet; each line projects them on its plan${each}.`;
}
