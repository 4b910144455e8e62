/** The money in banks: the figure, its last thirty days, who holds it, and what went in and out. */
import { type ChartCard, chartCard } from '#pages/charts/card';
import { dayTicks, type Tick } from '#pages/charts/geometry/scales';
import { line as drawLine, type LineSeries } from '#pages/charts/kinds/line';
import { table } from '#pages/charts/kinds/table';
import { lineSummary } from '#pages/charts/series/summaries';
import { cashTableRows } from '#pages/charts/series/table-rows';
import { slotColor } from '#pages/charts/slots';
import { toggleButton } from '#pages/charts/switches';
import { shortMoney, wholeMoney } from '#pages/charts/words';
import { headlineAmount } from '#pages/kit/amount';
import { type Child, el } from '#pages/kit/el';
import type { Balances } from '#shared/balances';
import type { Values } from '#shared/chart-series/cash';
import { joinPresent } from '#shared/text';
import { isPresent } from '#shared/values';
import { dayAndMonth, longDayText } from '#shared/written-days';
import { type CashState, changeWords, keptApart, zerosLeftOut } from '../rules/cash';
import { axisLine, type DailyFlow, flowBlock, type PickDays } from './flow';
import { card, cardHead, chip, goLink, icon } from './pieces';
import { companySlots, type Share, splitBox } from './split';

const LINE_HEIGHT = 128;

export interface CashCardInput {
  title: string;
  /** When the banks answered. */
  when: string;
  totals: Balances;
  main: string | null;
  state: CashState;
  /** The last thirty closing balances in the main currency, and their days, today last. */
  line: Values;
  lineDays: readonly string[];
  /** Their balances over the same days. */
  byCompany?: readonly { name: string; values: Values }[];
  /** Who holds the main currency, the largest first. */
  split?: readonly Share[];
  /** Own transfers and exchanges left out. */
  flow: DailyFlow | null;
  flowDays: readonly string[];
  /** The title of the empty chart while the line has just begun. */
  firstWords: string;
  note?: string | null;
  onConnect?: () => unknown;
  /** Opens the ledger. Several companies have no ledger in common, and leave it out. */
  onPick?: PickDays;
}

export function cashCard(input: CashCardInput): HTMLElement {
  const { title, when, totals, main, state, split = [], flow, flowDays, onPick } = input;
  const isFull = state === 'full';
  return card(
    'hb-cash',
    title,
    cardHead(title, when),
    el(
      'div',
      { class: 'hb-figure' },
      headlineAmount(main === null ? '—' : wholeMoney(totals[main] ?? 0, main), { large: true }),
      changeChip(input),
    ),
    el('div', { class: 'k-muted' }, otherCurrencies(input)),
    lineFigure(input),
    isFull && main !== null && split.length > 1 && splitBox(split, main),
    (flow || !isFull) && flowBlock(flow, flowDays, main ?? 'EUR', !isFull, onPick),
  );
}

function changeChip({ state, line, main }: CashCardInput): Child {
  if (state === 'none') return chip('No bank yet', 'ghost');
  const change = state === 'full' && main !== null ? changeWords(line, main) : null;
  if (!change) return chip('First read today', 'rose');
  const { text, trend } = change;
  if (!trend) return chip(text);
  const element = chip(text.slice(2), trend === 'up' ? 'ok' : 'warn');
  element.prepend(icon(trend, 11));
  return element;
}

/** The money in other currencies, which is never added to the figure. */
export function otherCurrencies({ totals, main, state }: Pick<CashCardInput, 'totals' | 'main' | 'state'>): string {
  const others = keptApart(totals, main).map((code) => shortMoney(totals[code] ?? 0, code));
  const someAtZero = zerosLeftOut(totals, main) > 0;
  if (others.length > 0) {
    const kept = `${others.join(' · ')} kept apart, never added in`;
    return joinPresent([kept, someAtZero && 'currencies at zero are left out']);
  }
  if (state === 'none') return 'Every currency shows here, kept apart';
  return someAtZero
    ? 'No other currency holds money — those at zero are left out'
    : 'Other currencies show here, kept apart';
}

function lineFigure(input: CashCardInput): HTMLElement {
  const { main, state, note } = input;
  const caption = `${main ?? 'EUR'} · LAST 30 DAYS`;
  const hasLine = state === 'full' && main !== null;
  return el(
    'div',
    { class: 'hb-part' },
    hasLine ? lineChart(input, main, caption) : [el('div', { class: 'hb-caption' }, caption), emptyLine(input)],
    note && el('p', { class: 'hb-note' }, note),
  );
}

function lineChart(input: CashCardInput, main: string, caption: string): HTMLElement {
  const { title, line, lineDays, byCompany = [], split = [] } = input;
  const total: LineSeries = { key: 'total', name: 'Total', slot: 'total', values: line, emphasis: true };
  const known = byCompany.filter(({ values }) => values.some(isPresent));
  const slots = companySlots(
    split.map(({ name }) => name),
    known.map(({ name }) => name),
  );
  const companies = known.map(({ name, values }): LineSeries => {
    return { key: name, name, slot: slots.get(name) ?? 'other', values, quietUnknown: true };
  });
  const toggle = toggleButton('By company', false, (on) => draw(on));
  const frame = chartCard({
    key: `home:${title}:line`,
    sub: caption,
    wrap: el('div'),
    tools: [companies.length > 1 ? toggle : null],
  });
  const today = lineDays.at(-1) ?? '';
  frame.setSummary(lineSummary({ what: 'Money in banks', ccy: main, days: lineDays, values: line, today }));

  function draw(withCompanies: boolean): void {
    const series = withCompanies ? [total, ...companies] : [total];
    frame.setLegend(withCompanies ? series.map(({ name, slot }) => ({ label: name, color: slotColor(slot) })) : []);
    drawTwin(frame, series, input, main);
  }
  draw(false);
  return frame.card;
}

function drawTwin(frame: ChartCard, series: LineSeries[], { title, lineDays, onPick }: CashCardInput, main: string) {
  const dayAt = (index: number) => lineDays[index] ?? '';
  frame.twin(
    (host) =>
      drawLine(host, {
        series,
        ccy: main,
        n: lineDays.length,
        height: LINE_HEIGHT,
        label: `${title} in ${main}, the last 30 days`,
        head: (index) => joinPresent([longDayText(dayAt(index)), index === lineDays.length - 1 && 'today']),
        ticks: (width) => fewTicks(dayTicks(lineDays, width)),
        unknownWords: 'Not known yet',
        brush: onPick !== undefined,
        onPick: onPick && ((first, last) => onPick(dayAt(first), dayAt(last))),
      }),
    (host) =>
      table(
        host,
        [{ label: 'Day' }, { label: `Balance (${main})`, num: true }],
        cashTableRows(lineDays, series.slice(0, 1), main),
        'Closing balance each day, newest first',
      ),
  );
}

/** In a narrow card only the ends are named. */
function fewTicks(ticks: Tick[]): Tick[] {
  return ticks.length > 6 ? ticks.filter((_, place) => place === 0 || place === ticks.length - 1) : ticks;
}

function emptyLine({ state, main, totals, lineDays, firstWords, onConnect }: CashCardInput): HTMLElement {
  const today = main === null ? 'Today' : `Today · ${wholeMoney(totals[main] ?? 0, main)}`;
  const chart =
    state === 'none'
      ? ghostChart(
          'Cash shows here once a bank is connected',
          'Connect the bank — Tolvik reads it, it never moves money by itself.',
          false,
        )
      : ghostChart(firstWords, 'One point for every day the bank is read — today is the first.', state === 'partial');
  return el(
    'div',
    {},
    chart,
    axisLine(lineDays[0] ? dayAndMonth(lineDays[0]) : '', today),
    state === 'none' && onConnect && goLink('Connect a bank', onConnect),
  );
}

/** The room that a line will take. */
export function ghostChart(title: string, sub: string, dot = true): HTMLElement {
  return el(
    'div',
    { class: 'hb-ghost-chart' },
    dot && el('i', { class: 'hb-ghost-dot' }),
    el('b', {}, title),
    el('span', { class: 'k-muted' }, sub),
  );
}
