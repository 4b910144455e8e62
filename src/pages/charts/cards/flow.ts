/*
 * Draws money in and out per day, week or month, with the net, and offers the same buckets as a
 * table. The chosen unit sets both the size of a bucket and how far back the chart reaches, so
 * this card has no period switch. Currency and unit live in the state shared by the card's key,
 * and each repaint works out the dates and buckets again from them.
 */
import { flow } from '#pages/charts/kinds/flow';
import { table } from '#pages/charts/kinds/table';
import { type FlowUnit, flowSeries } from '#pages/charts/series/flow';
import { flowSummary } from '#pages/charts/series/summaries';
import { flowTableRows } from '#pages/charts/series/table-rows';
import { COLORS } from '#pages/charts/slots';
import { segSwitch } from '#pages/charts/switches';
import { addDays, addMonths, mondayOf, startOfMonth } from '#shared/days';
import { capitalize, joinPresent } from '#shared/text';
import { currencySwitch, follow, type MoneyCardOptions, moneyCardFrame, settleCurrency, stateOf } from './state';

const UNIT_CHOICES = [
  ['day', 'Days'],
  ['week', 'Weeks'],
  ['month', 'Months'],
] as const;

const FIGURE_COLUMNS = ['In', 'Out', 'Net'].map((label) => ({ label, num: true }));

/** The last 30 days, 13 weeks or 12 months, the current one included. */
export function flowPeriod(unit: FlowUnit, today: string): { from: string; to: string } {
  // The current unit counts as one, so each step back is one less than the total. From Wednesday 7
  // October 2026, weeks start on Monday 5 October less 84 days, 13 July. Weeks and months begin on
  // their first day, so only the last bucket can be partial.
  const firstDays = {
    day: addDays(today, -29),
    week: addDays(mondayOf(today), -12 * 7),
    month: addMonths(startOfMonth(today), -11),
  };
  return { from: firstDays[unit], to: today };
}

/** The company's money in and out per day, week or month. */
export function flowChartCard(options: MoneyCardOptions): HTMLElement {
  const { facts, height = 200, openLedger } = options;
  const state = stateOf(options.key);
  // The new unit must be stored before the repaint, because `flowPeriod` and `flowSeries` read it
  // from the state.
  const unitSwitch = segSwitch<FlowUnit>('Per day, week or month', UNIT_CHOICES, state.unit, (unit) => {
    state.unit = unit;
    repaint();
  });
  const frame = moneyCardFrame(options, 'flow', {
    title: 'Money in and out',
    tools: [currencySwitch(facts, options.key), unitSwitch],
  });
  const hint = openLedger && 'click a bar for its payments';
  // The line below the title, the note and the legend depend on neither currency nor unit, so they
  // are set once, outside `repaint`.
  frame.setSub(joinPresent(['In above the line, out below; the short bar is what was left', hint]));
  frame.setNote(
    'Own transfers between the company’s banks and currency exchanges are neither money in nor out — left out.',
  );
  frame.setLegend([
    { label: 'Money in', color: COLORS.in, kind: 'bar' },
    { label: 'Money out', color: COLORS.out, kind: 'bar' },
    { label: 'Net', color: COLORS.ink, kind: 'line' },
  ]);

  function repaint(): void {
    const ccy = settleCurrency(facts, state);
    const { from, to } = flowPeriod(state.unit, facts.today);
    // The chart's label, the summary and the table's first heading use the unit that comes back
    // with the buckets, so the words match what is drawn.
    const { unit, buckets } = flowSeries(facts, ccy, from, to, state.unit);
    frame.setTitle(`Money in and out · ${ccy}`);
    frame.setSummary(flowSummary({ ccy, unit, buckets }));
    frame.twin(
      (host) =>
        flow(host, {
          buckets,
          ccy,
          height,
          label: `Money in and out per ${unit} in ${ccy}`,
          onPick:
            openLedger && ((bucket, direction) => openLedger({ dateFrom: bucket.from, dateTo: bucket.to, direction })),
        }),
      (host) => table(host, [{ label: capitalize(unit) }, ...FIGURE_COLUMNS], flowTableRows(buckets, ccy)),
    );
  }
  // A currency chosen on another card of the key reaches this one through the listener; the first
  // paint has to be called directly.
  follow(options.key, frame.card, repaint);
  repaint();
  return frame.card;
}
