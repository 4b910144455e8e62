import { type ChartCard, type ChartCardOptions, chartCard } from '#pages/charts/card';
import type { FlowDirection, FlowUnit } from '#pages/charts/series/flow';
import { PERIOD_LABEL, PERIODS, type PeriodKind } from '#pages/charts/series/periods';
import type { Height } from '#pages/charts/sizing';
import { segSwitch } from '#pages/charts/switches';
import type { ChartFacts } from '#shared/chart-facts';
import { currenciesOf } from '#shared/chart-series/facts';

/** The payments behind what was picked on a chart. */
export type LedgerPick = { dateFrom: string; dateTo: string; direction?: FlowDirection; category?: string };

export type MoneyCardOptions = {
  /** Cards with the same key share their period, currency, unit and split by bank. */
  key: string;
  facts: ChartFacts;
  /** False inside a frame that has a title of its own. */
  title?: boolean;
  wrap?: HTMLElement;
  height?: Height;
  /** Without it nothing on the chart can be picked. */
  openLedger?(filter: LedgerPick): void;
};

export type ChartState = { period: PeriodKind; ccy: string | null; byBank: boolean; unit: FlowUnit };

const states = new Map<string, ChartState>();

/** What the person last chose on the cards of a key. It lasts as long as the page. */
export function stateOf(key: string, defaults: Partial<ChartState> = {}): ChartState {
  const state = states.get(key) ?? { period: '90d', ccy: null, byBank: false, unit: 'week', ...defaults };
  states.set(key, state);
  return state;
}

/** The currency to chart: the chosen one while the company has it, else its first. */
export function settleCurrency(facts: ChartFacts, state: ChartState): string {
  const currencies = currenciesOf(facts);
  state.ccy = currencies.find((code) => code === state.ccy) ?? currencies[0] ?? 'EUR';
  return state.ccy;
}

/** Null for a company with one currency. */
export function currencySwitch(facts: ChartFacts, state: ChartState, repaint: () => void): HTMLElement | null {
  const choices = currenciesOf(facts).map((code) => [code, code] as const);
  if (choices.length < 2) return null;
  return segSwitch('Currency — each on its own, never added together', choices, settleCurrency(facts, state), (ccy) => {
    state.ccy = ccy;
    repaint();
  });
}

export function periodSwitch(state: ChartState, repaint: () => void): HTMLElement {
  const choices = PERIODS.map((kind) => [kind, PERIOD_LABEL[kind]] as const);
  return segSwitch('Period', choices, state.period, (period) => {
    state.period = period;
    repaint();
  });
}

/** The frame of a money card. `kind` keeps apart the table choice of cards that share a key. */
export function moneyCardFrame(
  { key, title, wrap }: MoneyCardOptions,
  kind: string,
  frame: Pick<ChartCardOptions, 'title' | 'tools' | 'tableButton'>,
): ChartCard {
  return chartCard({ ...frame, key: `${key}:${kind}`, wrap, title: title === false ? null : frame.title });
}
