/** Where a record goes: into a module's surface, into a bare element, or into a sheet. */
import { type Child, el } from '../el';
import { pageHeader, stack } from '../layout';
import { until } from '../lifetime';
import { redraw } from '../redraw/redraw';
import { whenLanded } from '../redraw/timing';
import { setHeadRefreshNote } from '../refresh-note';
import type { Surface } from '../surfaces';
import { muted } from '../text';
import { actNode, blockNode, type DrawContext, handlersOf, type ScreenRecord } from './blocks';
import { drawNode, drawNodes } from './draw';
import type { Handlers, Nodes, Screen, Sheet } from './nodes';
import { openRecordSheet, type RecordSheet } from './sheet';

/** The one sheet that a screen of nodes has open. */
let shown: { sheet: RecordSheet; dismiss(): void } | null = null;

/** Draws a screen with its title, header and actions. Its sheet closes when the surface ends. */
export function drawScreen<Act>(surface: Surface, screen: Screen<Act>, handlers: Handlers<Act>): void {
  const { root, actions, signal } = surface;
  const [company = '', ...crumbs] = screen.crumbs;
  const label = [company.split(' · ')[0], ...crumbs].filter(Boolean).join(' › ');
  whenLanded(root, () => {
    if (signal.aborted) return;
    surface.setTitle(screen.title);
    surface.setHeader?.({ label, chips: headChips(screen.chips, handlers) });
    redraw(actions, () => drawNodes(screen.actions, handlers));
    setHeadRefreshNote(screen.status || null);
    redraw(root, () => pageOf(drawNodes(screen.body, handlers), screen.foot));
    drawSheet(screen.sheet, handlers, signal);
  });
}

interface IntoOptions {
  /** Shows the title, the crumbs, the chips and the actions elsewhere: the body then has no head of its own. */
  showHead?(head: Pick<Screen<never>, 'title' | 'crumbs'> & { chips: Child[]; actions: Child[] }): void;
  onDrawn?(): void;
}

/** Draws a screen, with its head, into the caller's element. Its sheet closes when `signal` fires. */
export function drawInto<Act>(
  host: HTMLElement,
  screen: Screen<Act>,
  handlers: Handlers<Act>,
  signal: AbortSignal,
  { showHead, onDrawn }: IntoOptions = {},
): void {
  const { title, crumbs, status } = screen;
  const head = () => {
    const chips = headChips(screen.chips, handlers);
    const actions = drawNodes(screen.actions, handlers);
    if (showHead) {
      showHead({ title, crumbs, chips, actions });
      return null;
    }
    return pageHeader({
      eyebrow: crumbs.slice(1).join(' › '),
      title,
      chips,
      actions: [...actions, status && muted(status)],
    });
  };
  whenLanded(host, () => {
    if (signal.aborted) return;
    redraw(host, () => pageOf([head(), ...drawNodes(screen.body, handlers)], screen.foot));
    drawSheet(screen.sheet, handlers, signal);
    onDrawn?.();
  });
}

/** Draws the blocks of a record. Its title, crumbs, chips and acts are the caller's to show. */
export function drawPage(
  host: HTMLElement,
  { blocks }: Pick<ScreenRecord, 'blocks'>,
  context: DrawContext,
  foot?: string,
): void {
  const draw = () => blocks.map((block) => drawNode(blockNode(block, context.vals), handlersOf(context)));
  whenLanded(host, () => redraw(host, () => pageOf(draw(), foot)));
}

export interface BlockSheet {
  root: HTMLElement;
  /** Fires when the sheet closes. */
  signal: AbortSignal;
  repaint(): void;
  /** Draws the footer alone again. */
  repaintActs(): void;
  close(): void;
}

/** Shows a record of blocks as a sheet, above any that are open. `build` is asked again at each repaint. */
export function openBlockSheet(build: () => ScreenRecord, context: DrawContext): BlockSheet {
  const handlers = handlersOf(context);
  const content = () => {
    const { label, title, blocks, acts = [] } = build();
    const c = blocks.map((block) => blockNode(block, context.vals));
    return { eyebrow: label, title: [title], c, acts: acts.map(actNode) };
  };
  // Typing draws a fresh button in place of the busy one.
  const underWay = new Set<string>();
  const onAct = (id: string, origin: HTMLElement) => {
    if (id === 'cancel' && origin.closest('.sheet-footer')) return sheet.close();
    if (underWay.has(id)) return;
    const answer = context.on(id);
    if (!(answer instanceof Promise)) return answer;
    underWay.add(id);
    return answer.finally(() => underWay.delete(id));
  };
  const sheetHandlers = { ...handlers, act: onAct };
  const sheet: RecordSheet = openRecordSheet(content(), sheetHandlers);

  let isBodyStale = false;
  const repaintActs = () =>
    whenLanded(sheet.card, () => {
      if (sheet.signal.aborted) return;
      sheet[isBodyStale ? 'refill' : 'refillActs'](content(), sheetHandlers);
      isBodyStale = false;
    });
  const repaint = () => {
    isBodyStale = true;
    repaintActs();
  };
  return { root: sheet.card, signal: sheet.signal, close: sheet.close, repaint, repaintActs };
}

function drawSheet<Act>(record: Sheet<Act> | null | undefined, handlers: Handlers<Act>, signal: AbortSignal): void {
  if (!record) {
    shown?.sheet.close();
    return;
  }
  const dismiss = () => shown && void handlers.act(record.close, shown.sheet.back);
  if (shown) {
    shown.dismiss = dismiss;
    shown.sheet.refill(record, handlers);
    return;
  }
  const sheet = openRecordSheet(record, handlers, () => shown?.dismiss());
  shown = { sheet, dismiss };
  signal.addEventListener('abort', sheet.close, { signal: sheet.signal });
  until(sheet.signal, () => {
    shown = null;
  });
}

function headChips<Act>(chips: Nodes<Act>, handlers: Handlers<Act>): Child[] {
  return drawNodes(chips, handlers).map((chip) => (chip && typeof chip === 'string' ? muted(chip) : chip));
}

function pageOf(content: Child[], foot: string | undefined): HTMLElement {
  const footLine = foot && el('div', { class: 'k-screen-foot k-muted' }, el('span', { class: 'k-dot' }), foot);
  return stack({ gap: 4, class: 'k-screen' }, content, footLine);
}
