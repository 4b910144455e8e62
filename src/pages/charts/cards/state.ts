import { type ChartCard, type ChartCardOptions, chartCard } from '#pages/charts/card';
import type { FlowDirection, FlowUnit } from '#pages/charts/series/flow';
import { PERIOD_LABEL, PERIODS, type PeriodKind } from '#pages/charts/series/periods';
import type { Height } from '#pages/charts/sizing';
import { seg } from '#pages/charts/switches';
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

const CHOSEN = 'qzc-chosen';

/** Paints an element again whenever any card of the key changes a choice that they share. */
export function follow(key: string, element: HTMLElement, paint: () => void): void {
  element.dataset.choices = key;
  element.addEventListener(CHOSEN, paint);
}

/** A switch of a choice that all cards of a key share. */
function sharedSwitch<Field extends 'ccy' | 'period'>(
  key: string,
  field: Field,
  label: string,
  choices: readonly (readonly [ChartState[Field], string])[],
): HTMLElement {
  const state = stateOf(key);
  const group = seg<ChartState[Field]>(label, choices, state[field], (value) => {
    state[field] = value;
    for (const element of document.querySelectorAll(`[data-choices="${CSS.escape(key)}"]`)) {
      element.dispatchEvent(new Event(CHOSEN));
    }
  });
  follow(key, group, () => {
    for (const [place, button] of [...group.children].entries()) {
      button.setAttribute('aria-pressed', String(choices[place]?.[0] === state[field]));
    }
  });
  return group;
}

/** The currency to chart: the chosen one while the company has it, else its first. */
export function settleCurrency(facts: ChartFacts, state: ChartState): string {
  const currencies = currenciesOf(facts);
  state.ccy = currencies.find((code) => code === state.ccy) ?? currencies[0] ?? 'EUR';
  return state.ccy;
}

/** Null for a company with one currency. */
export function currencySwitch(facts: ChartFacts, key: string): HTMLElement | null {
  const choices = currenciesOf(facts).map((code) => [code, code] as const);
  if (choices.length < 2) return null;
  settleCurrency(facts, stateOf(key));
  return sharedSwitch(key, 'ccy', 'Currency — each on its own, never added together', choices);
}

export function periodSwitch(key: string): HTMLElement {
  const choices = PERIODS.map((kind) => [kind, PERIOD_LABEL[kind]] as const);
  return sharedSwitch(key, 'period', 'Period', choices);
}

/** The frame of a money card. `kind` keeps apart the table choice of cards that share a key. */
export function moneyCardFrame(
  { key, title, wrap }: MoneyCardOptions,
  kind: string,
  frame: Pick<ChartCardOptions, 'title' | 'tools' | 'tableButton'>,
): ChartCard {
  return chartCard({ ...frame, key: `${key}:${kind}`, wrap, title: title === false ? null : frame.title });
}
