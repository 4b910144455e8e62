/** Money in and out over the last two weeks. */
import { chartCard } from '#pages/charts/card';
import { flow as drawFlow } from '#pages/charts/kinds/flow';
import { table } from '#pages/charts/kinds/table';
import type { FlowBucket, FlowDirection } from '#pages/charts/series/flow';
import { flowSummary } from '#pages/charts/series/summaries';
import { flowTableRows } from '#pages/charts/series/table-rows';
import { COLORS } from '#pages/charts/slots';
import { wholeMoney } from '#pages/charts/words';
import { el } from '#pages/kit/el';
import { sum } from '#shared/collections';
import { roundMoney } from '#shared/money';
import { dayAndMonth, longDayText } from '#shared/written-days';

const CAPTION = 'IN AND OUT · LAST 14 DAYS';
const COLUMNS = [
  { label: 'Day' },
  { label: 'In', num: true },
  { label: 'Out', num: true },
  { label: 'Net', num: true },
];

export interface DailyFlow {
  in: readonly number[];
  out: readonly number[];
}

/** Opens the payments of the days, and of one direction when a bar was picked. */
export type PickDays = (from: string, to: string, direction?: FlowDirection) => void;

/** Without a flow, or as a ghost, it shows the room that the bars will take. */
export function flowBlock(
  flow: DailyFlow | null,
  days: readonly string[],
  currency: string,
  ghost: boolean,
  onPick?: PickDays,
): HTMLElement {
  const body = flow && !ghost ? flowChart(flow, days, currency, onPick) : ghostBars(days);
  return el('div', { class: 'hb-part' }, body);
}

function flowChart(flow: DailyFlow, days: readonly string[], currency: string, onPick?: PickDays): HTMLElement {
  const buckets = days.map((day, place): FlowBucket => {
    const [moneyIn, moneyOut] = [flow.in[place] ?? 0, flow.out[place] ?? 0];
    const words = { label: dayAndMonth(day), long: longDayText(day) };
    const net = roundMoney(moneyIn - moneyOut);
    return { key: day, from: day, to: day, ...words, in: moneyIn, out: moneyOut, net, known: true };
  });
  const frame = chartCard({ key: `home:flow:${days[0]}`, sub: CAPTION, wrap: el('div') });
  frame.setLegend([
    { label: `In ${wholeMoney(sum(flow.in), currency)}`, color: COLORS.in, kind: 'bar' },
    { label: `Out ${wholeMoney(sum(flow.out), currency)}`, color: COLORS.out, kind: 'bar' },
  ]);
  frame.setSummary(flowSummary({ ccy: currency, unit: 'day', buckets }));
  frame.twin(
    (host) =>
      drawFlow(host, {
        buckets,
        ccy: currency,
        height: 132,
        label: `Money in and out each of the last 14 days, in ${currency}`,
        onPick: onPick && (({ from, to }, direction) => onPick(from, to, direction)),
      }),
    (host) => table(host, COLUMNS, flowTableRows(buckets, currency)),
  );
  return frame.card;
}

function ghostBars(days: readonly string[]): HTMLElement {
  const bars = days.map((day) => el('i', { title: dayAndMonth(day) }));
  return el(
    'div',
    {},
    el('div', { class: 'hb-caption' }, CAPTION),
    el('div', { class: 'hb-bars', role: 'img', 'aria-label': 'Money in and out appears as the bank reports it' }, bars),
    axisLine('Money in above the line, out below — as the bank reports it', 'Today'),
  );
}

export function axisLine(left: string, right: string): HTMLElement {
  return el('div', { class: 'hb-axis' }, el('span', {}, left), el('span', {}, right));
}
