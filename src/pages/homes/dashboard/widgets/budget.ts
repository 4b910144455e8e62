/** The year's budget, from whichever budget the company has. */
import type { BudgetWidget } from '#core/homes/dashboard/records';
import { screenMoney0, screenSigned0 } from '#pages/budget/words/money';
import { chartCard, type LegendItem } from '#pages/charts/card';
import { budgetV2YearChart, budgetYearChart } from '#pages/charts/cards/budget';
import { slotColor } from '#pages/charts/slots';
import { button } from '#pages/kit/button';
import { type Content, el } from '#pages/kit/el';
import { spacer } from '#pages/kit/layout';
import type { Tone } from '#pages/kit/tone';
import { now } from '#shared/clock';
import { dayParts, localDay } from '#shared/days';
import { joinPresent, plural } from '#shared/text';
import { isKeyOf } from '#shared/values';
import { centsFit, compact, pct } from '../figures';
import type { DashboardView, WidgetSize } from '../view';
import { bar, chip, figure, line, paceOf, ph, sub } from './pieces';

/**
 * Shared by both kinds of year chart through chartOptions().
 */
const CHART_HEIGHT = 136;

/**
 * The words and tone of a budget's status. One that is not listed here is shown as "Draft" without
 * a tone, by budgetV2Body().
 */
const STATUS: Record<string, [words: string, tone: Tone | '']> = {
  approved: ['Approved', 'ok'],
  proposed: ['With the owner', 'warn'],
  revising: ['Revising', ''],
};

/**
 * A bucket without an entry here is shown under its own key.
 */
const BUCKETS = { planned: 'Planned', operational: 'Operational', single: 'Lines' };

/** The fiscal year on show; the calendar's for a company without a budget. */
export function budgetYear({ d: { budget } }: DashboardView): number {
  // The current year is taken from the local day, so it turns at local midnight on New Year.
  return budget?.fiscalYear ?? dayParts(localDay(now())).year;
}

/** Spending that the figures leave out, as no rate was applied. */
function notCounted({ otherCurrencies }: BudgetWidget): string {
  // Currencies whose sum is zero are dropped: with USD at 0 and GBP at 12000 cents, only the GBP
  // sum is named. If none is left the answer is empty and the callers' joined line goes without
  // it.
  const others = Object.entries(otherCurrencies).filter(([, cents]) => cents !== 0);
  const sums = others.map(([currency, cents]) => screenMoney0(cents, currency));
  return sums.length > 0 ? `not counted: ${sums.join(', ')}` : '';
}

/**
 * Chooses among three bodies: a hint when there is no plan, budgetV2Body() for a budget by lines,
 * and otherwise the share of one yearly total. The check for a plan comes first, so the other two
 * can count on a budget being there.
 */
export function budgetBody(view: DashboardView, size: WidgetSize): Content {
  const { budget } = view.d;
  if (!budget?.hasPlan) {
    const missing = ph(`No budget set for FY${budgetYear(view)}`);
    // The invitation and its button lead to the budget module, so a company without that module
    // gets the bare placeholder.
    if (!view.has('budget')) return missing;
    return [
      missing,
      line('Plan the year by category in Budget — spend is matched from the ledger automatically.'),
      spacer(),
      button('Set a budget', { onClick: () => view.go('budget'), attributes: { class: 'tc-budget-edit' } }),
    ];
  }
  if (budget.v2) return budgetV2Body(view, budget, size);
  const { budgetCents, spentCents, expectedCents, projectedCents, currency, elapsed } = budget;
  const chart = chartOptions(view);
  // A fraction, not a percentage: 300000 cents spent of 1200000 gives 0.25. The bar and pct() are
  // both handed this form.
  const used = spentCents / budgetCents;
  const pace = paceOf(spentCents, expectedCents);
  // compact() is handed whole units, hence the division by 100, while centsFit() below gets the
  // cents as they are.
  const yearEnd = `${compact(projectedCents / 100, currency)} at year end (${pct(projectedCents / budgetCents)})`;
  // The large size draws the chart where the others have a bar. The bar takes its tone from the
  // pace, so it agrees with the chip above it. Once the whole year has elapsed, the legend drops
  // its entry for the projection.
  return [
    headRow(figure(pct(used), { large: size === 'l' }), `used of ${centsFit(budgetCents, currency, 16)}`, [
      pace.label,
      pace.tone,
    ]),
    line(
      joinPresent([
        `${pct(expectedCents / budgetCents)} expected by today`,
        `heading for ${yearEnd}`,
        notCounted(budget),
      ]),
    ),
    size === 'l'
      ? yearChart(view, (host) => budgetYearChart(host, budget, chart), spendLegend(elapsed >= 1))
      : bar(used, null, `${pct(used)} of the budget used`, pace.tone || 'neutral'),
  ];
}

/** The body for a budget by lines. */
function budgetV2Body(view: DashboardView, budget: BudgetWidget, size: WidgetSize): Content {
  const { v2, budgetCents, projectedCents, currency, elapsed, monthLabels } = budget;
  // budgetBody() calls this only when v2 is set; the check tells the compiler the same.
  if (!v2) return null;
  // Whole percent: 1100000 projected against 1000000 budgeted gives 110. A budget of zero gives 0
  // instead of a division by zero.
  const share = budgetCents > 0 ? Math.round((projectedCents * 100) / budgetCents) : 0;
  const over = v2.linesOver > 0 && `${plural(v2.linesOver, 'line')} over or heading over`;
  // Shows an amount below zero as zero, so a bucket overspent by 5000 cents reads as nothing left.
  // The signed delta on the same line still tells which way the bucket went.
  const noMinus = (cents: number) => screenMoney0(Math.max(0, cents), currency);
  // A reserve of zero is still named, since only null means that there is none. The two counts are
  // left out at zero.
  const notes = joinPresent([
    v2.reserveBalanceCents !== null && `reserve ${screenMoney0(v2.reserveBalanceCents, currency)}`,
    v2.needsNote > 0 && plural(v2.needsNote, 'line needs a note', 'lines need a note'),
    v2.movesWaiting > 0 && plural(v2.movesWaiting, 'move waiting', 'moves waiting'),
    notCounted(budget),
  ]);
  // The same figures under the names that the chart expects. The amounts stay in cents.
  const facts = {
    currency,
    elapsed,
    monthLabels,
    budgetMonthly: budget.monthlyBudgetCents,
    paidMonthly: budget.monthlyActualCents,
    projectedMinor: projectedCents,
    planToDateMinor: v2.planToDateCents,
  };
  // The headline is the projected total, not what was spent as in the plain body. One line follows
  // for each bucket, in the order given. The chart needs the large size and a year that has begun.
  return [
    headRow(
      figure(screenMoney0(projectedCents, currency), { large: size === 'l' }),
      joinPresent([`projected · ${share}% of ${screenMoney0(budgetCents, currency)}`, over]),
      STATUS[v2.status] ?? ['Draft', ''],
    ),
    ...v2.buckets.map(({ bucket, deltaCents, leftCents, needsCents }) => {
      const name = isKeyOf(bucket, BUCKETS) ? BUCKETS[bucket] : bucket;
      const rest = `left ${noMinus(leftCents)}, the rest of the year needs ${noMinus(needsCents)}`;
      return line(`${name} ${screenSigned0(deltaCents, currency)} · ${rest}`);
    }),
    notes && line(notes),
    size === 'l' && elapsed > 0 && yearChart(view, (host) => budgetV2YearChart(host, facts, chartOptions(view))),
  ];
}

function headRow(value: HTMLElement, words: string, [status, tone]: [string, Tone | '']): HTMLElement {
  return el('div', { class: 'db-headline' }, chip(status, tone), value, sub(words));
}

function chartOptions({ has, go }: DashboardView) {
  // A click on the chart opens the budget only where the company has that module. The wrapping
  // function keeps whatever the chart passes to onPick from reaching go() as a company or
  // parameters.
  return { height: CHART_HEIGHT, onPick: has('budget') ? () => go('budget') : undefined };
}

/** `draw` answers the chart's summary, which only a screen reader gives. */
function yearChart(
  { mcId }: DashboardView,
  draw: (host: HTMLElement) => string,
  legend: readonly LegendItem[] = [],
): HTMLElement {
  // The key holds the company's id, so the year charts of two companies do not share one. The card
  // has to exist before draw() runs, because the chart is drawn into its body and only then gives
  // the summary.
  const frame = chartCard({ key: `ov:${mcId}:year`, wrap: el('div', { class: 'db-chart' }), tableButton: false });
  frame.setSummary(draw(frame.body));
  frame.setLegend(legend);
  return frame.card;
}

function spendLegend(isOver: boolean): LegendItem[] {
  const total = slotColor('total');
  const lines: LegendItem[] = [
    { label: 'Spent', color: total },
    { label: 'Budget', color: slotColor('other'), kind: 'dash' },
  ];
  // At the end of the year the projection has nothing left to foretell, so it loses its entry.
  // Until then it shares the colour of "Spent" and differs by its dashes.
  return isOver ? lines : [...lines, { label: 'Projected', color: total, kind: 'dash' }];
}
