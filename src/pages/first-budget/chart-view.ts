/** The first budget in the window: the year as charts, and a bullet bar for each category. */

import { barLegend, figureRow, figureTile } from '#pages/budget/parts/figures';
import { labelled, note } from '#pages/budget/parts/text';
import { chartCard, empty, type LegendItem } from '#pages/charts/card';
import { budgetPeriodChart, budgetYearChart } from '#pages/charts/cards/budget';
import { table } from '#pages/charts/kinds/table';
import { COLORS, slotColor } from '#pages/charts/slots';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Child, type Content, el } from '#pages/kit/el';
import type { Column } from '#pages/kit/table';
import { muted, toned } from '#pages/kit/text';
import { betaPace } from '#shared/budget/by-category';
import { pctOf } from '#shared/budget/words/formats';
import { range, sum, sumBy } from '#shared/collections';
import { plural } from '#shared/text';
import { MINUS } from '#shared/written-money';
import type { Panel } from './context';
import { budgetInput, lineActions } from './editors';
import {
  type CategoryFigures,
  isUncategorized,
  money,
  monthLabels,
  notesSentence,
  type PeriodFigures,
  type Report,
} from './model';
import { categoryTable, HINTS, nameCell, onlyNamed, paceChip, progressBlock, track } from './parts';

/**
 * Shared by both charts, which stand side by side in one row.
 */
const CHART_HEIGHT = 232;
/** As the chart fades a period that is under way. */
const LIGHTER = `color-mix(in srgb, ${slotColor('total')} 38%, transparent)`;
const PERIODS_TITLE = { year: 'The year', quarter: 'Quarter by quarter', month: 'Month by month' };

/**
 * Puts the page together from one report, so all the cards speak of the same day. The progress
 * block is there only while no annual figure is set; after that its place holds false.
 */
export function chartView(panel: Panel): Child[] {
  const { report } = panel;
  return [
    totalsRow(report),
    report.totals.annualCents === 0 && progressBlock(panel),
    el('div', { class: 'b2-columns' }, yearCard(panel), periodCard(panel)),
    categoryCard(panel),
    note(notesSentence(report)),
  ];
}

/**
 * Six figures for the whole year. Without an annual budget, those that depend on it show a dash,
 * while spending and the projection are still written out.
 */
function totalsRow({ totals, plan: { currency } }: Report): HTMLElement {
  const { annualCents: annual, actualYtdCents: spent, projectedYearCents: projected } = totals;
  const hasBudget = annual > 0;
  // Goes below zero when more is spent than planned. With 100,000 planned and 130,000 spent it is
  // −30,000: the tile's title turns to "Over the budget" and the amount is written without its
  // sign.
  const left = hasBudget ? annual - spent : 0;
  // Spending in categories without a budget and spending with no category yet are shown as one
  // sum, in a warning tone once it is above zero.
  const apart = totals.unbudgetedCents + totals.uncategorizedCents;
  const written = (cents: number) => money(cents, currency);
  const ofBudget = (cents: number) => (hasBudget ? written(cents) : '—');
  // The percentage is added only when there is a budget to divide by.
  const shared = (label: string, cents: number) => (hasBudget ? `${label} · ${pctOf(cents, annual)}` : label);
  const ending = hasBudget ? toned(projected > annual ? 'bad' : 'ok', written(projected)) : written(projected);
  const row = figureRow([
    figureTile('Annual budget', ofBudget(annual), null, { lead: true, title: HINTS.annual }),
    figureTile(shared('Spent', spent), written(spent), null, { title: HINTS.spent }),
    figureTile('Expected by today', ofBudget(totals.expectedYtdCents), null, { title: HINTS.expected }),
    figureTile(left < 0 ? 'Over the budget' : 'Remaining', ofBudget(Math.abs(left)), null, {
      bad: left < 0,
    }),
    figureTile(shared('Projected year-end', projected), ending, null, { title: HINTS.projected }),
    figureTile('Unbudgeted', apart > 0 ? toned('warn', written(apart)) : written(apart), null, {
      title: HINTS.unbudgeted,
    }),
  ]);
  // The role makes the tiles one group, so that the name "Totals" has something to belong to.
  row.role = 'group';
  return labelled('Totals', row);
}

/** The payments of a period, up to the day that the report reaches. */
function openPeriod({ report, openLedger }: Panel, { from, to }: Pick<PeriodFigures, 'from' | 'to'>): void {
  // A month to come has none.
  if (from > report.asOf) return;
  // A period still under way is cut at the report's day: for June with a report of 15 June, the
  // ledger opens from the 1st to the 15th and leaves out anything dated later.
  openLedger({ dateFrom: from, dateTo: to < report.asOf ? to : report.asOf });
}

/**
 * The cumulative chart, with a table of the same figures behind it. Both draw on the one monthly
 * series, so they cannot disagree.
 */
function yearCard(panel: Panel): HTMLElement {
  const { mcId, report } = panel;
  const { plan, totals, elapsedFraction: elapsed, categories, periods, granularity, from, asOf } = report;
  const { currency } = plan;
  const labels = monthLabels(plan);
  // Index 0 is the first month of the fiscal year, not necessarily January. A category without a
  // figure for some month adds 0 there.
  const monthly = range(12).map((month) => sumBy(categories, (each) => each.monthlyActualCents[month] ?? 0));
  const chart = chartCard({
    key: `budget:${mcId}:year`,
    title: `Spend through the year · ${currency}`,
    sub: 'Cumulative · the dotted line is the budget, the dashed one where today’s pace ends the year',
  });
  // Keys appear just for lines that have a meaning: a budget line needs a budget, and a projection
  // needs a year that has begun and not ended.
  const legend: (LegendItem | false)[] = [
    { label: 'Spent', color: slotColor('total') },
    totals.annualCents > 0 && { label: 'Budget', color: COLORS.ref, kind: 'dash' },
    elapsed > 0 && elapsed < 1 && { label: 'Projected at today’s pace', color: slotColor('total'), kind: 'dash' },
  ];
  chart.setLegend(legend.filter((item) => item !== false));

  function drawChart(host: HTMLElement): void {
    // Before the year begins there is no pace to project from, so a message takes the chart's
    // place and no summary is set.
    if (elapsed <= 0) {
      empty(host, `${plan.fiscalYear} has not started yet`, 'The line starts on the first day of the fiscal year.');
      return;
    }
    const facts = {
      currency,
      budgetCents: totals.annualCents,
      spentCents: sum(monthly),
      expectedCents: totals.expectedYtdCents,
      projectedCents: totals.projectedYearCents,
      elapsed,
      monthLabels: labels,
      monthlyActualCents: monthly,
    };
    // With monthly periods, the month picked is also the index of its period. With quarters or a
    // single year it would point at the wrong one, so the ledger opens on the year to date
    // instead.
    const onPick = (month: number) =>
      openPeriod(panel, (granularity === 'month' && periods[month]) || { from, to: asOf });
    // budgetYearChart both draws and returns the summary, which is why the summary is set here and
    // not while the card is built.
    chart.setSummary(budgetYearChart(host, facts, { height: CHART_HEIGHT, onPick }));
  }
  const rows = labels.map((label, month) => {
    // The budget spread evenly over the months: of 120,000 a year, the third row shows 120,000 × 3
    // / 12 = 30,000. Rounding comes last, so the twelfth row is exactly the annual figure.
    const budget = Math.round((totals.annualCents * (month + 1)) / 12);
    const soFar = sum(monthly.slice(0, month + 1));
    const spent = monthly[month] ?? 0;
    return [label, money(spent, currency), money(soFar, currency), totals.annualCents ? money(budget, currency) : '—'];
  });
  const columns = ['Spent', 'Spent so far', 'Budget so far'].map((label) => ({ label, num: true }));
  // Takes two ways to show the same data, the chart and the table.
  chart.twin(drawChart, (host) => table(host, [{ label: 'Month' }, ...columns], rows));
  return chart.card;
}

/**
 * Spending against budget per period. The granularity picks the title, the wording of the legend
 * and the short labels, while the figures are used as the report gives them.
 */
function periodCard(panel: Panel): HTMLElement {
  const { mcId, report } = panel;
  const { plan, periods, granularity } = report;
  const { currency } = plan;
  const title = `${PERIODS_TITLE[granularity]} · ${currency}`;
  const chart = chartCard({ key: `budget:${mcId}:periods`, title });
  // Strictly between 0 and 1, so a period that is over or yet to come does not count. The legend
  // and the fading of the bars both use this test, so they agree.
  const isUnderWay = ({ elapsed }: PeriodFigures) => elapsed > 0 && elapsed < 1;
  const now = periods.find(isUnderWay);
  const hasBudget = periods.some(({ budgetCents }) => budgetCents > 0);
  const budgetWords = granularity === 'month' ? 'Monthly budget' : 'Budget per period';
  // The lighter colour is explained only when some period is under way, and the budget line only
  // when at least one period has a budget.
  const legend: (LegendItem | false | undefined)[] = [
    { label: 'Spent', color: slotColor('total'), kind: 'bar' },
    now && { label: `${now.label} so far (lighter)`, color: LIGHTER, kind: 'bar' },
    hasBudget && { label: budgetWords, color: COLORS.ref, kind: 'dash' },
  ];
  chart.setLegend(legend.filter((item) => item !== false && item !== undefined));
  // The chart in words, one phrase per period; the budget is left out where there is none, so
  // nobody hears "of 0".
  const spoken = periods.map(({ label, actualCents, budgetCents }) => {
    const budget = budgetCents > 0 ? ` of ${money(budgetCents, currency)}` : '';
    return `${label} ${money(actualCents, currency)}${budget}`;
  });
  chart.setSummary(`Spend per period in ${currency}: ${spoken.join('; ')}.`);

  // Keyed by granularity, so a new one needs an entry here as well as in PERIODS_TITLE. Months
  // shrink to their first letter to fit under narrow bars; June and July then both read "J", and
  // the full label goes along as long.
  const shortLabel = {
    month: ({ label }: PeriodFigures) => label.charAt(0),
    quarter: ({ key }: PeriodFigures) => key,
    year: ({ label }: PeriodFigures) => label,
  };
  chart.twin(
    (host) =>
      budgetPeriodChart(host, {
        periods: periods.map((period) => ({
          label: shortLabel[granularity](period),
          long: period.label,
          soft: isUnderWay(period),
        })),
        actual: periods.map(({ actualCents }) => actualCents / 100),
        budget: periods.map(({ budgetCents }) => budgetCents / 100),
        ccy: currency,
        height: CHART_HEIGHT,
        // A period that has not begun opens nothing, and neither does an index without a period.
        onPick(index) {
          const period = periods[index];
          if (period && period.elapsed > 0) openPeriod(panel, period);
        },
      }),
    (host) =>
      table(
        host,
        [{ label: 'Period' }, { label: 'Spent', num: true }, { label: 'Budget', num: true }],
        periods.map(({ label, actualCents, budgetCents }) => [
          label,
          money(actualCents, currency),
          budgetCents > 0 ? money(budgetCents, currency) : '—',
        ]),
      ),
  );
  return chart.card;
}

/**
 * Used for the rows and for the total, so both read alike. The bar gets plain cents, and its title
 * spells out the same three amounts in the currency.
 */
function bullet(spent: number, budget: number, expected: number, currency: string): HTMLElement {
  const [spentWords, budgetWords, expectedWords] = [spent, budget, expected].map((cents) => money(cents, currency));
  return track({
    spent,
    budget,
    expected,
    title: `Spent ${spentWords} of ${budgetWords} · expected ${expectedWords} by today`,
  });
}

/**
 * Either a bar that opens the ledger or advice on what is missing. The order of the tests matters:
 * payments without a category need one before a budget makes sense, and a budgeted line may still
 * have no annual figure. Past these tests annualCents is not zero, so the bar has something to
 * measure against.
 */
function barCell({ report, openLedger }: Panel, figures: CategoryFigures): Content {
  const { category, annualCents, actualYtdCents, expectedYtdCents, budgeted, txnCount } = figures;
  const { currency } = report.plan;
  if (isUncategorized(figures)) return muted(`Set a category for ${plural(txnCount, 'line')} in the ledger`);
  if (!budgeted) return muted('No budget — type a figure to track the pace →');
  if (annualCents === 0) return muted('Type the annual figure →');
  const written = (cents: number) => money(cents, currency);
  const spoken = `${category}: spent ${written(actualYtdCents)} of ${written(annualCents)}, ${written(expectedYtdCents)} expected by today. Open these payments in the ledger.`;
  const bar = bullet(actualYtdCents, annualCents, expectedYtdCents, currency);
  // Limited to this category and to the days the report covers, so the ledger lists the payments
  // behind the bar.
  const open = () => openLedger({ dateFrom: report.from, dateTo: report.asOf, category });
  // The button holds a drawing instead of text, so its label carries the figures and says what a
  // click does.
  return linkButton(bar, open, { attributes: { class: 'b2-bar-button', 'aria-label': spoken } });
}

/**
 * Spending exactly the budget leaves 0 and is not yet over it. No budget at all gives a dash, as a
 * remainder would have no meaning.
 */
function remaining(annual: number, spent: number, currency: string): Content {
  if (annual === 0) return muted('—');
  if (spent <= annual) return money(annual - spent, currency);
  // The difference is taken the positive way round and the minus put in front: with 50,000 planned
  // and 62,500 spent, 12,500 is written after the sign.
  const over = toned('bad', `${MINUS}${money(spent - annual, currency)}`);
  over.title = 'Over the annual budget';
  return over;
}

/**
 * The table of categories with its total row. Each total goes through the same helper as the cells
 * above it wherever one exists, so the dashes and warnings follow the same rules in both.
 */
function categoryCard(panel: Panel): HTMLElement {
  const { plan, totals } = panel.report;
  const { annualCents: annual, actualYtdCents: spent, expectedYtdCents: expected } = totals;
  const { currency } = plan;
  // Guards the division: a category without an annual figure shows a dash in place of a
  // percentage.
  const share = (part: number, whole: number) => (whole > 0 ? pctOf(part, whole) : muted('—'));
  const columns: Column<CategoryFigures>[] = [
    { title: 'Category', wrap: true, cell: (each) => nameCell(each), total: 'Total' },
    {
      title: 'Spent against budget',
      wrap: true,
      // The whole panel is passed and not just the figures, because the bar opens the ledger
      // through it.
      cell: (each) => barCell(panel, each),
      total: annual > 0 ? bullet(spent, annual, expected, currency) : muted('No budget set for this year yet'),
    },
    {
      title: 'Used',
      numeric: true,
      cell: (each) => share(each.actualYtdCents, each.annualCents),
      total: share(spent, annual),
    },
    {
      title: 'Spent',
      numeric: true,
      cell: (each) => money(each.actualYtdCents, currency),
      total: money(spent, currency),
    },
    {
      title: 'Budget / year',
      numeric: true,
      cell: onlyNamed((each) => budgetInput(panel, each), '—'),
      total: annual > 0 ? money(annual, currency) : '—',
    },
    {
      title: 'Remaining',
      numeric: true,
      // The total is worked out from the yearly sums and not by adding up the cells, some of which
      // are dashes.
      cell: (each) => remaining(each.annualCents, each.actualYtdCents, currency),
      total: remaining(annual, spent, currency),
    },
    { title: 'Pace', cell: (each) => paceChip(each.pace), total: paceChip(betaPace(annual, spent, expected)) },
    { title: 'Actions', titleHidden: true, cell: onlyNamed((each) => lineActions(panel, each)) },
  ];
  const actions = barLegend({ paid: 'Spent', tick: 'Expected by today' });
  // Adds the key for the budget to those for spending and the expected mark, so the legend covers
  // all three quantities in a bar.
  actions.append(el('span', {}, el('i', { class: 'fb-budget-key' }), 'Budget'));
  return card({ title: 'By category', actions, flush: true, class: 'fb-categories' }, categoryTable(panel, columns));
}
