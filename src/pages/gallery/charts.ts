/*
 * Lays out the gallery's charts on sample facts, so each kind can be seen with much, little or no
 * history. chartsSection makes three companies' facts and passes them to the ready-made cards,
 * while the year, month and sparkline cards are put together here from a frame and a drawing
 * function. Clicks that would open the ledger end in a toast, and the time window redraws itself
 * in place.
 */
import { chartCard } from '#pages/charts/card';
import { budgetPeriodChart, budgetV2YearChart, budgetYearChart } from '#pages/charts/cards/budget';
import { cashChartCard } from '#pages/charts/cards/cash';
import { categoryChartCard } from '#pages/charts/cards/category';
import { flowChartCard } from '#pages/charts/cards/flow';
import type { LedgerPick } from '#pages/charts/cards/state';
import { spark } from '#pages/charts/kinds/spark';
import { table } from '#pages/charts/kinds/table';
import { COLORS, slotColor } from '#pages/charts/slots';
import { windowControl } from '#pages/charts/window-control';
import { type TimeWindow, windowOf } from '#pages/charts/windows';
import { wholeMoney } from '#pages/charts/words';
import { el } from '#pages/kit/el';
import { grid, row, stack } from '#pages/kit/layout';
import { toast } from '#pages/kit/toast';
import type { ChartFacts } from '#shared/chart-facts';
import { cashSeries } from '#shared/chart-series/cash';
import { joinPresent } from '#shared/text';
import { SAMPLE_TODAY, SAMPLE_YEAR, sampleFacts } from './chart-samples';

/** Every kind of chart: for a company with a long history, one whose ledger is young, and one without a bank. */
export function chartsSection(): HTMLElement {
  const settled = { key: 'settled', facts: sampleFacts('2025-06-02', '2026-02-02'), openLedger };
  // Both banks start 46 days before the sample's today, so the charts have little to draw from.
  const young = { key: 'young', facts: sampleFacts('2026-09-03', '2026-09-03'), openLedger };
  // Keeps the dates of the young company and empties its banks, days and spending, to show a card
  // that has nothing to draw.
  const unbanked = { key: 'unbanked', facts: { ...young.facts, banks: [], days: [], spend: [] } };
  return stack(
    { gap: 4 },
    marked('settled', cashChartCard(settled)),
    grid(
      { columns: 2 },
      marked('settled', flowChartCard(settled)),
      marked('settled', categoryChartCard(settled)),
      marked('young', cashChartCard(young)),
      marked('young', flowChartCard(young)),
      yearCard('Spend through the year', (host) => budgetYearChart(host, SAMPLE_YEAR, { height: 200 })),
      yearCard('Paid through the year', (host) => budgetV2YearChart(host, SAMPLE_YEAR, { height: 200 })),
    ),
    windowSample(),
    periodCard(),
    grid(
      { columns: 3 },
      marked('young', categoryChartCard({ ...young, compact: true })),
      sparkCard(settled.facts),
      marked('unbanked', categoryChartCard({ ...unbanked, compact: true })),
    ),
  );
}

function openLedger({ dateFrom, dateTo, direction, category }: LedgerPick): void {
  toast(joinPresent([`Ledger from ${dateFrom} to ${dateTo}`, direction, category]));
}

/** The same card stands here for several companies, so each is marked with its own. */
function marked(company: string, card: HTMLElement): HTMLElement {
  // Sets `data-company` on the card itself and returns that same element, so the call can stand
  // inside the layout.
  card.dataset.company = company;
  return card;
}

/**
 * `draw` does two things: it fills the frame's body and returns the words for the summary. The
 * legend is fixed here, so both year charts must use these same three colours.
 */
function yearCard(title: string, draw: (host: HTMLElement) => string): HTMLElement {
  const frame = chartCard({ key: title, title, sub: 'EUR · 2026', tableButton: false });
  frame.setLegend([
    { label: 'So far', color: slotColor('total') },
    { label: 'Projected', color: slotColor('total'), kind: 'dash' },
    { label: 'Budget', color: COLORS.ref, kind: 'dash' },
  ]);
  frame.setSummary(draw(frame.body));
  return frame.card;
}

function periodCard(): HTMLElement {
  const { monthLabels, paidMonthly, budgetMonthly } = SAMPLE_YEAR;
  // Months count from zero, so 7 is August, the last month in SAMPLE_YEAR with any spending.
  const periods = monthLabels.map((long, month) => ({ label: long.slice(0, 3), long, soft: month === 7 }));
  // The chart takes whole euros, so 9,600,000 hundredths become 96,000.
  const actual = paidMonthly.map((minor) => minor / 100);
  const budget = budgetMonthly.map((minor) => minor / 100);
  // The default covers a month beyond the end of an array, where the lookup gives undefined.
  const money = (amount = 0) => wholeMoney(amount, 'EUR');
  const rows = periods.map(({ long }, month) => [long, money(actual[month]), money(budget[month])]);

  const frame = chartCard({ key: 'periods', title: 'Spend per month', sub: 'The current month is drawn faded' });
  frame.setLegend([
    { label: 'Spent', color: slotColor('total'), kind: 'bar' },
    { label: 'Budget', color: COLORS.ref, kind: 'dash' },
  ]);
  // Hands over two ways to draw the same months, as a chart and as a table. Both come from the
  // arrays above, so their numbers agree.
  frame.twin(
    (host) => budgetPeriodChart(host, { periods, actual, budget, ccy: 'EUR' }),
    (host) => table(host, [{ label: 'Month' }, { label: 'Spent', num: true }, { label: 'Budget', num: true }], rows),
  );
  return frame.card;
}

function windowSample(): HTMLElement {
  const plan = { start_month: 1 };
  const host = el('div');
  // Each change calls `draw` again with the new window and replaces the old control, so the latest
  // window lives only in this closure. A change of unit keeps the rest of the window.
  const draw = (window: TimeWindow) =>
    host.replaceChildren(
      windowControl({ window, plan, today: SAMPLE_TODAY, onChange: draw, onUnit: (unit) => draw({ ...window, unit }) }),
    );
  draw(windowOf('year', SAMPLE_TODAY, plan));
  return host;
}

function sparkCard(facts: ChartFacts): HTMLElement {
  // From 20 September to 19 October is 30 days with both ends counted, as the card's subtitle
  // says. Those dates are tied to SAMPLE_TODAY and must move with it.
  const { days, values, byBank } = cashSeries(facts, 'EUR', '2026-09-20', SAMPLE_TODAY);
  // Puts a label and its sparkline at the two ends of a row. The last sample begins with a null,
  // to show a line whose first day has no balance.
  const sample = (label: string, drawing: HTMLElement) => row({ justify: 'space-between' }, label, drawing);
  const frame = chartCard({ key: 'sparks', title: 'Sparklines', sub: 'EUR · the last 30 days', tableButton: false });
  frame.body.append(
    stack(
      { gap: 1 },
      sample('All banks', spark(values, { label: 'Cash in all banks', area: true, days, ccy: 'EUR' })),
      sample('Wise', spark(byBank[1]?.values ?? [], { label: 'Cash at Wise', slot: 2 })),
      sample('A new bank', spark([null, 1200], { label: 'Cash at a new bank' })),
    ),
  );
  return frame.card;
}
