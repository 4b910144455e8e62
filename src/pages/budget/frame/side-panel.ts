/** The one panel at the right of the budget, in which every flow asks what it needs. The page stays usable beside it. */
import { begunWords, keepBegun } from '#pages/account/begun';
import { linkButton } from '#pages/kit/button';
import { choicePill } from '#pages/kit/chip';
import { type Content, el, fill, isShown } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { toast } from '#pages/kit/toast';
import { leaving } from '#pages/kit/unsaved';
import { region } from '#pages/navigation/frame';
import type { BudgetContext, SeedStart } from './context';

interface Requests {
  seed: { start: SeedStart; from: 'blend' | 'market' | 'last12'; empty?: boolean };
  propose: object;
  revise: object;
  move: { move?: string | null; from?: string | null; to?: string | null };
  /** With `line`, changes to the one line `qzid`; else to the whole plan. */
  changes: { line?: boolean; qzid?: string | null };
}

type FlowKind = keyof Requests;
export type FlowSpec<Kind extends FlowKind = FlowKind> = { [Each in Kind]: { kind: Each } & Requests[Each] }[Kind];

interface SheetSpec {
  kind: 'sheet';
  title: string;
  build(body: HTMLElement, close: () => void, signal: AbortSignal): void;
}

/** What a flow draws into: `fill(panel.aside, panel.head('Move money'), form)`. */
export interface SidePanel {
  aside: HTMLElement;
  /** Fires when the panel is closed or replaced. */
  signal: AbortSignal;
  head(title: string): HTMLElement;
  /** Figures of the plan. They are drawn again with the page, where lines may be changed beside the open panel. */
  live(draw: () => Content): HTMLElement;
  /** Does nothing once another panel has taken this one's place. */
  close(): void;
  /** Ends a flow that has acted: closes the panel, says the sentence and reloads. */
  done(sentence: string): Promise<void>;
}

export type Flows = { [Kind in FlowKind]?: (ctx: BudgetContext, panel: SidePanel, spec: FlowSpec<Kind>) => void };

const FIRST_FOCUS = 'input:enabled, textarea:enabled, select:enabled, .k-pill[aria-pressed="true"]';

const openPanels = new WeakMap<
  BudgetContext,
  { life: AbortController; aside: HTMLElement; painters: (() => void)[] }
>();

export function isAsideOpen(ctx: BudgetContext): boolean {
  return openPanels.has(ctx);
}

export function paintAside(ctx: BudgetContext): void {
  for (const draw of openPanels.get(ctx)?.painters ?? []) draw();
}

/** Takes a step that closes the panel, unless the person wants to stay with what they have typed there. */
export function leavingAside(ctx: BudgetContext, step: () => void): void {
  leaving(openPanels.get(ctx)?.aside, step);
}

export function closeAside(ctx: BudgetContext, next?: FlowSpec | SheetSpec): void {
  openPanels.get(ctx)?.life.abort();
  if (!ctx.preview || next?.kind === 'seed') return;
  ctx.preview = null;
  ctx.paint();
}

/** Opens the panel in place of any open one. */
export function openAside(ctx: BudgetContext, spec: FlowSpec | SheetSpec): void {
  leavingAside(ctx, () => {
    closeAside(ctx, spec);
    if (!ctx.s.signal.aborted) showAside(ctx, spec);
  });
}

function showAside(ctx: BudgetContext, spec: FlowSpec | SheetSpec): void {
  const panel = mountPanel(ctx);
  if (spec.kind === 'sheet') {
    const body = el('div', { class: 'b2-form' });
    panel.aside.append(panel.head(spec.title), body);
    spec.build(body, panel.close, panel.signal);
  } else {
    runFlow(ctx, panel, spec);
  }
  const fields = [...panel.aside.querySelectorAll<HTMLElement>(FIRST_FOCUS)];
  (fields.find(isShown) ?? panel.aside).focus();
}

function runFlow<Kind extends FlowKind>(ctx: BudgetContext, panel: SidePanel, spec: FlowSpec<Kind>): void {
  const flow = ctx.flows[spec.kind];
  if (flow) flow(ctx, panel, spec);
  else panel.aside.append(panel.head('Budget'), el('p', { class: 'b2-form' }, NOT_IN_THIS_BUILD));
  // A budget's first draft ends in the same note to the owner as its proposal.
  const writing = spec.kind === 'seed' ? { kind: 'propose' } : spec;
  // A comment belongs to the line that is chosen beside it.
  if (!('line' in spec)) keepWords(panel, JSON.stringify([ctx.mcId, ctx.fy, writing]));
}

/**
 * A sentence that was begun is there again when its flow is opened again, until it has been sent. What its field opens with by itself
 * is the field's `defaultValue`.
 */
function keepWords({ aside, signal }: SidePanel, flow: string): void {
  const openedWith = `${flow} opened with`;
  const area = aside.querySelector('textarea');
  if (area) area.value = reopened(begunWords(flow), begunWords(openedWith), area.defaultValue);
  const keep = () => {
    const written = aside.querySelector('textarea');
    if (!written) return;
    written.dataset.letGo = '';
    keepBegun(flow, written.value);
    keepBegun(openedWith, written.defaultValue);
  };
  aside.addEventListener('input', keep);
  signal.addEventListener('abort', keep);
}

/** The words that were begun, where what their field had been opened with reads otherwise now. */
export function reopened(words: string, before: string, now: string): string {
  return before && words.includes(before) ? words.replace(before, () => now).trim() : words || now;
}

export const NOT_IN_THIS_BUILD = 'This part of the budget is not in this build.';

/** The button that opened the panel, or the one that a repaint has put in its place. */
function successorOf({ s, page }: BudgetContext, opener: Element | null): HTMLElement | undefined {
  const buttons = [s.actions, page].flatMap((host) => [...host.querySelectorAll('button')]);
  return buttons.find((each) => each === opener) ?? buttons.find((each) => each.textContent === opener?.textContent);
}

function mountPanel(ctx: BudgetContext): SidePanel {
  const life = new AbortController();
  const painters: (() => void)[] = [];
  const host = ctx.s.kind === 'window' ? region('tc-panel') : ctx.s.root;
  const aside = el('aside', { class: 'b2-aside', 'aria-label': 'Budget', tabindex: -1, 'data-unsaved': '' });
  const opener = document.activeElement;
  const mark = (isOpen: boolean) => {
    host.classList.toggle('tc-aside-open', isOpen);
    ctx.page.classList.toggle('b2-aside-open', isOpen);
  };
  life.signal.addEventListener('abort', () => {
    const hadFocus = aside.contains(document.activeElement);
    openPanels.delete(ctx);
    aside.remove();
    mark(false);
    if (hadFocus) successorOf(ctx, opener)?.focus({ preventScroll: true });
  });
  openPanels.set(ctx, { life, aside, painters });
  mark(true);
  host.append(aside);

  const close = () => {
    if (!life.signal.aborted) closeAside(ctx);
  };
  return {
    aside,
    signal: life.signal,
    head: (title) =>
      el(
        'div',
        { class: 'b2-aside-h' },
        el('h2', {}, title),
        linkButton('Close', () => leaving(aside, close)),
      ),
    live(draw) {
      const part = stack({ gap: 4 });
      const paint = () => {
        fill(part, draw());
        part.hidden = part.childElementCount === 0;
      };
      painters.push(paint);
      paint();
      return part;
    },
    close,
    done(sentence) {
      for (const sent of aside.querySelectorAll('textarea')) sent.value = '';
      close();
      toast(sentence);
      return ctx.reload();
    },
  };
}

/** A row of choices that keeps no state: its caller draws it again with the new value. */
export function pills<Value extends string | number>(
  options: readonly (readonly [value: Value, text: string])[],
  chosen: NoInfer<Value> | null,
  onPick: (value: Value) => void,
  isDisabled: (value: Value) => boolean = () => false,
): HTMLElement {
  const buttons = options.map(([value, text]) => {
    const pill = choicePill(text, { key: String(value), pressed: value === chosen, onClick: () => onPick(value) });
    pill.toggleAttribute('disabled', isDisabled(value));
    return pill;
  });
  return el('div', { class: 'b2-pills', role: 'group' }, buttons);
}
