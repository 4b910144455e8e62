/** Draws the small records that every model of the Cash tab is made of. */
import './cash.css';
import { FileText } from 'lucide';
import { figureRow, figureTile } from '#pages/budget/parts/figures';
import { headlineAmount } from '#pages/kit/amount';
import { iconTile } from '#pages/kit/avatar';
import { banner } from '#pages/kit/banner';
import { button, linkButton, turnedOff } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Child, type Content, el } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { row } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { type StepState, stepRow } from '#pages/kit/steps';
import { eyebrow, muted } from '#pages/kit/text';
import { toneOf } from '#pages/kit/tone';
import type { Step, TimelineEntry } from './funding/card-model';
import type { CashAct, CashBanner, CashChip, FigureCard, KeyValue, PageHead } from './records';

/**
 * The result is `unknown`, so a handler may be synchronous or return a promise.
 */
export type RunAct = (act: CashAct) => unknown;

/** A page of the tab. The frame asks for its head and its body apart, so each is drawn when asked for. */
export interface ShownPage {
  model: PageHead;
  actions(): Content;
  body(): Child[];
}

/**
 * Accepts a chip that is absent and gives null, so callers can pass an optional chip straight
 * through.
 */
export function chipEl(model: CashChip | null | undefined): HTMLElement | null {
  return model ? chip(model.text, toneOf(model.tone)) : null;
}

/**
 * Turns an act into a button that hands the same act back to `run`, so one handler can serve every
 * button by looking at the act's kind and ref.
 */
export function actButton(act: CashAct, run: RunAct): HTMLElement {
  const onClick = () => run(act);
  // A disabled wine act loses the primary look, so a button that cannot be pressed does not stand
  // out as the main one.
  const kind = act.tone === 'wine' && !act.disabled ? 'primary' : undefined;
  const control = act.tone === 'link' ? linkButton(act.text, onClick) : button(act.text, { kind, onClick });
  control.disabled = Boolean(act.disabled);
  // The hint is shown only together with the disabled state; a hint on an enabled act is ignored.
  // Without a hint the plain disabled control is returned.
  return act.disabled && act.hint ? turnedOff(control, act.hint) : control;
}

/** The same act where the page shows it a second time, so that one button stands out. */
export function quietly(act: CashAct): CashAct {
  // Copies the act instead of changing it, because the model's own act is still drawn in its full
  // tone elsewhere. Link and untoned acts come back as the same object.
  return act.tone === 'wine' ? { ...act, tone: undefined } : act;
}

/**
 * Without `run` the tiles are read-only: an act on a card is then not drawn at all. With it, the
 * act is drawn in its quiet form.
 */
export function figs(cards: readonly FigureCard[], run?: RunAct): HTMLElement {
  const tiles = cards.map(({ label, chip: mark, value, sub, act, tone }) =>
    figureTile(
      mark ? row({ gap: 1, wrap: true }, label, chipEl(mark)) : label,
      headlineAmount(value, { inline: true }),
      [sub, act && run && el('div', { class: 'cf-figure-act' }, actButton(quietly(act), run))],
      { bad: tone === 'bad' },
    ),
  );
  return el('div', { class: 'cf-figures' }, figureRow(tiles));
}

/**
 * The total carries just its label and value; a `sub` on it is not drawn, unlike on the rows.
 */
export function kvRows(rows: readonly KeyValue[], total?: KeyValue): HTMLElement {
  return keyValues(
    rows.map(({ k, v, sub }) => [k, v, sub]),
    { spread: true, total: total && [total.k, total.v] },
  );
}

export function bannerEl({ tone, title, body, acts }: CashBanner, run: RunAct): HTMLElement {
  // With no acts this is false rather than an empty list, so the banner is told there are no
  // actions.
  const actions = acts.length > 0 && acts.map((act) => actButton(act, run));
  return banner({ tone: toneOf(tone), title, text: body, actions });
}

export function amountRow(amount: string, mark: CashChip | null, ...more: Content[]): HTMLElement {
  return row({ wrap: true }, headlineAmount(amount), chipEl(mark), ...more);
}

export function stepsEl(steps: readonly Step[]): HTMLElement {
  // `on` is tested before `done`, so a step with both flags set is drawn as the current one.
  const stateOf = ({ on, done }: Step): StepState => {
    if (on) return 'current';
    return done ? 'done' : 'todo';
  };
  // Steps are numbered from 1 by their place in the list, so leaving a step out of the model
  // renumbers those after it.
  const items = steps.map((step, index) => ({ label: step.text, state: stateOf(step), number: String(index + 1) }));
  return el('div', { class: 'cf-steps' }, stepRow('Where the request is', items));
}

/**
 * Null for an empty history, so no heading stands over an empty list. Events are drawn in the
 * order given.
 */
export function historyEl(events: readonly TimelineEntry[]): HTMLElement | null {
  if (events.length === 0) return null;
  const rows = events.map(({ at, text }) => el('li', {}, muted(at), el('span', {}, text)));
  return el('div', { class: 'cf-history' }, eyebrow('What happened'), el('ol', {}, rows));
}

export function pdfRow({ name, sub }: { name: string; sub: string }, end?: Content): HTMLElement {
  return card({ flush: true }, list(listRow({ start: iconTile(FileText), title: name, subtitle: sub, end })));
}
