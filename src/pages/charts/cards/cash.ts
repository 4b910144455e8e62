/*
 * Draws one currency's closing balance per day, as one line or with a line for each bank, and the
 * same figures as a table. Each repaint derives a fresh view from the facts and the shared state
 * of the card's key, and the texts, chart and table all read that one view. Controls only change
 * the state and ask for a repaint. Money in other currencies is never converted; it is named in
 * the note.
 */
import { type ChartCard, empty } from '#pages/charts/card';
import { dayTicks } from '#pages/charts/geometry/scales';
import { type LineSeries, line } from '#pages/charts/kinds/line';
import { table } from '#pages/charts/kinds/table';
import { type Period, periodOf } from '#pages/charts/series/periods';
import { lineSummary } from '#pages/charts/series/summaries';
import { cashTableRows } from '#pages/charts/series/table-rows';
import { fixedSlots, slotColor } from '#pages/charts/slots';
import { toggleButton } from '#pages/charts/switches';
import { shortMoney } from '#pages/charts/words';
import type { ChartFacts } from '#shared/chart-facts';
import { type CashSeries, cashSeries } from '#shared/chart-series/cash';
import { banksHolding, historyStart } from '#shared/chart-series/facts';
import { addDays } from '#shared/days';
import { joinPresent } from '#shared/text';
import { longDayText, shortDayText } from '#shared/written-days';
import {
  type ChartState,
  currencySwitch,
  follow,
  type MoneyCardOptions,
  moneyCardFrame,
  periodSwitch,
  settleCurrency,
  stateOf,
} from './state';

/**
 * The first of `lines` is always the total; lines for single banks, if shown, follow it. The
 * table's headings rely on that order.
 */
type CashView = { ccy: string; period: Period; cash: CashSeries; lines: LineSeries[] };

/** The company's closing balance per day. */
export function cashChartCard(options: MoneyCardOptions): HTMLElement {
  const { facts } = options;
  const state = stateOf(options.key);
  const ccy = settleCurrency(facts, state);
  // The state is changed before the repaint, which reads it again. The handler may use `frame`,
  // declared below, because it runs only on a later click.
  const bankToggle = toggleButton('By bank', state.byBank, (on) => {
    state.byBank = on;
    repaint();
  });
  const frame = moneyCardFrame(options, 'cash', {
    title: `Cash · ${ccy}`,
    tools: [
      banksHolding(facts, ccy).length > 1 ? bankToggle : null,
      currencySwitch(facts, options.key),
      periodSwitch(options.key),
    ],
  });

  // The currency may have changed since the last paint, so the view is built anew and the title,
  // legend and note are set again with it.
  function repaint(): void {
    const view = cashView(facts, state);
    describe(frame, view, options);
    frame.twin(
      (host) => drawChart(host, view, options),
      (host) => drawTable(host, view),
    );
  }
  // This listens for choices made on any card of the key; the call after it does the first paint,
  // which no event triggers.
  follow(options.key, frame.card, repaint);
  repaint();
  return frame.card;
}

function cashView(facts: ChartFacts, state: ChartState): CashView {
  const ccy = settleCurrency(facts, state);
  const period = periodOf(state.period, facts.today);
  const cash = cashSeries(facts, ccy, period.from, period.to);
  const severalBanks = cash.byBank.length > 1;
  // A total over a single bank is that bank's own balance, so it carries the bank's name.
  const name = severalBanks ? 'All banks' : (cash.byBank[0]?.name ?? 'Cash');
  const lines: LineSeries[] = [{ key: 'total', name, slot: 'total', values: cash.values, emphasis: true }];
  if (state.byBank && severalBanks) {
    // Slots are dealt over all the banks in the facts, not only those holding this currency, so a
    // bank's slot does not depend on the currency charted.
    const slots = fixedSlots(facts.banks.map((bank) => bank.key));
    for (const bank of cash.byBank) lines.push({ ...bank, slot: slots.get(bank.key) ?? 'other', quietUnknown: true });
  }
  return { ccy, period, cash, lines };
}

function describe(frame: ChartCard, { ccy, cash, lines }: CashView, { facts, openLedger }: MoneyCardOptions): void {
  const hint = openLedger && 'click a day, or drag across days, to see them in the ledger';
  frame.setTitle(`Cash · ${ccy}`);
  // A single line needs no legend, and an empty list clears the one left from an earlier paint.
  frame.setLegend(lines.length > 1 ? lines.map(({ name, slot }) => ({ label: name, color: slotColor(slot) })) : []);
  frame.setSub(joinPresent(['The closing balance each day', hint]));
  frame.setNote(joinPresent([notInLineYet(cash), keptApart(facts, ccy)], ' '));
  frame.setSummary(
    lineSummary({ what: 'Money in banks', ccy, days: cash.days, values: cash.values, today: facts.today }),
  );
}

/**
 * Names the banks listed in `left`, whose history begins after the charted days do not yet include
 * them. The wording follows the count: one bank gives "its" and "it", several give "their" and
 * "them".
 */
function notInLineYet({ byBank, left }: CashSeries): string | null {
  const names = byBank.filter((bank) => left.includes(bank.key)).map((bank) => bank.name);
  if (names.length === 0) return null;
  const [its, it] = names.length === 1 ? ['its', 'it'] : ['their', 'them'];
  return `Not in the line yet: ${names.join(', ')} (${its} history starts later) — today’s figure counts ${it}.`;
}

/** The note on money held in other currencies than the charted one. */
export function keptApart(facts: ChartFacts, ccy: string): string | null {
  const totals = new Map<string, number>();
  // Balances are added per currency across banks, so two banks with CHF 600 each are named once,
  // as 1,200.
  for (const [code, balance] of facts.banks.flatMap((bank) => Object.entries(bank.balances))) {
    if (code !== ccy) totals.set(code, (totals.get(code) ?? 0) + balance);
  }
  // Totals under half a unit are dropped as too small to name. The absolute value keeps an
  // overdrawn currency in: -50 stays, 0.4 goes.
  const held = [...totals]
    .filter(([, total]) => Math.abs(total) >= 0.5)
    .map(([code, total]) => shortMoney(total, code));
  return held.length > 0 ? `${held.join(' · ')} kept apart, never added in` : null;
}

function drawChart(host: HTMLElement, { ccy, period, cash, lines }: CashView, options: MoneyCardOptions): void {
  // The test is on banks, not on values, so a currency that a bank lists still gets its chart when
  // the balance is zero.
  if (cash.byBank.length === 0) {
    empty(host, `No ${ccy} held`, 'Cash shows here once a bank lists an account in this currency.');
    return;
  }
  const { facts, height = 210, openLedger } = options;
  const start = historyStart(facts);
  // Points are one day apart from the period's start, so an index is enough to find its date: with
  // a start of 1 March, index 2 is 3 March. Headings and ledger picks both depend on this.
  const dayAt = (index: number) => addDays(period.from, index);
  line(host, {
    series: lines,
    ccy,
    n: cash.days.length,
    height,
    label: `Cash in ${ccy}, ${period.words}`,
    head: (index) => joinPresent([longDayText(dayAt(index)), dayAt(index) === facts.today && 'today']),
    ticks: (width) => dayTicks(cash.days, width),
    unknownWords: start ? `Not known yet — the ledger starts ${shortDayText(start)}` : 'Not known yet',
    brush: openLedger !== undefined,
    onPick: openLedger && ((first, last) => openLedger({ dateFrom: dayAt(first), dateTo: dayAt(last) })),
  });
}

function drawTable(host: HTMLElement, { ccy, cash, lines }: CashView): void {
  const total = cash.byBank.length > 1 ? `All banks (${ccy})` : `Balance (${ccy})`;
  // The first line is skipped because `total` already heads its column, in words that carry the
  // currency.
  const figures = [total, ...lines.slice(1).map(({ name }) => name)].map((label) => ({ label, num: true }));
  const caption =
    cash.days.length > 31
      ? 'Closing balance, sampled days, newest first — the statement export has every day'
      : 'Closing balance each day, newest first';
  table(host, [{ label: 'Day' }, ...figures], cashTableRows(cash.days, lines, ccy), caption);
}
