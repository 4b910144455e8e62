import { X } from 'lucide';
import { iconButton } from './button';
import { type Child, classes, el, fill } from './el';
import { runApart } from './listeners';
import { closePopoverOf } from './popover';
import { spinner } from './progress';
import { openersPlace } from './redraw/places';
import { backdrop, isModalOpen } from './sheets';
import { leaving } from './unsaved';

export interface HeaderMeta {
  label?: string | null;
  chips?: readonly Child[];
}

/** What a screen draws into. The same screen can be shown in the window or as a large sheet. */
export interface Surface {
  kind: 'sheet' | 'window';
  root: HTMLElement;
  actions: HTMLElement;
  footer: HTMLElement;
  /** Fires when the surface ends; give it to every listener and timer of the screen. */
  signal: AbortSignal;
  setTitle(title: string, chip?: string | null, subtitle?: string | null): void;
  setHeader?(meta: HeaderMeta): void;
  /** Only the action added last runs on Escape. */
  onEscape(action: () => void): void;
  close(): void;
  onClose(action: () => void): void;
}

export interface WindowSurface extends Surface {
  dispose(): void;
}

interface SheetOptions {
  title: string;
  chip?: string;
  subtitle?: string;
  width?: number;
  height?: number;
  className?: string;
}

/** A screen as a large sheet over whatever is shown. It is not on the stack of `openSheet`. */
export function sheetSurface({ title, chip, subtitle, width, height, className }: SheetOptions): Surface {
  const root = el('div', { class: 'sheet-body' });
  const life = surfaceLife(
    root,
    () => [...document.querySelectorAll('[id="modal-back"]')].at(-1) === back,
    () => back,
  );
  const returnFocus = openersPlace();
  const close = () => {
    back.remove();
    returnFocus();
    life.end();
  };
  const dismiss = () => leaving(card, close);
  const head = el('div', { class: 'sheet-head' });
  const subtitleLine = el('div', { class: 'sheet-subtitle' });
  const actions = el('div', { class: 'sheet-head-actions' });
  const closeButton = iconButton(X, 'Close', { onClick: dismiss, attributes: { class: 'k-surface-close' } });
  const footer = el('div', { class: 'sheet-footer split' });
  const card = el(
    'div',
    { class: classes('modal sheet', className), role: 'dialog', 'aria-modal': 'true', tabindex: -1 },
    head,
    subtitleLine,
    root,
    footer,
  );
  if (width) card.style.width = `min(${width}px, 96vw)`;
  if (height) card.style.height = `min(${height}px, 100vh - 32px)`;

  const setTitle: Surface['setTitle'] = (text, chipText, subtitleText) => {
    const chipClass = classes('sheet-chip inline', chipText === 'Beta' ? 'warn' : 'off');
    fill(head, el('h3', {}, text), chipText ? el('span', { class: chipClass }, chipText) : null, actions, closeButton);
    card.setAttribute('aria-label', text);
    subtitleLine.textContent = subtitleText ?? '';
    subtitleLine.hidden = !subtitleText;
  };
  setTitle(title, chip, subtitle);
  const back = backdrop(card, dismiss);
  life.members.onEscape(close);
  document.body.append(back);
  card.focus();
  return { kind: 'sheet', root, actions, footer, setTitle, close, ...life.members };
}

interface WindowOptions extends Pick<Surface, 'actions' | 'setTitle' | 'setHeader' | 'close'> {
  /** The element whose content the surface replaces. */
  host: HTMLElement;
}

/** A screen in the main panel. Whoever made it calls `dispose` when the screen is taken down. */
export function windowSurface({ host, ...hosted }: WindowOptions): WindowSurface {
  const root = el('div', { class: 'tc-module' });
  const footer = el('div', { class: 'tc-foot' });
  host.replaceChildren(root, footer);
  const life = surfaceLife(
    root,
    () => !isModalOpen() && !root.querySelector('.pr-form-open, .tax-form-open'),
    () => host.closest('main') ?? host,
  );
  return { kind: 'window', root, footer, ...hosted, ...life.members, dispose: life.end };
}

/** Holds the page while work runs. The caller removes the overlay, on success and on failure alike. */
export function showProgressOverlay(text: string): HTMLElement {
  const words = el('span', { class: 'progress-text' }, text);
  const overlay = backdrop(el('div', { class: 'modal modal-progress', role: 'status' }, spinner(), words));
  overlay.className = 'progress-overlay';
  document.body.append(overlay);
  return overlay;
}

/** The Escape and close actions that both kinds of surface keep. */
function surfaceLife(root: Element, ownsEscape: () => boolean, part: () => Element) {
  const life = new AbortController();
  const { signal } = life;
  const closeActions: (() => void)[] = [];
  let escapeAction: (() => void) | undefined;

  const onKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented || !escapeAction || !ownsEscape()) return;
    // Marked as handled, or the surface that comes to the top by this key would act on it too.
    event.preventDefault();
    leaving(root, escapeAction);
  };
  document.addEventListener('keydown', onKey, { signal });

  const members: Pick<Surface, 'signal' | 'onEscape' | 'onClose'> = {
    signal,
    onEscape(action) {
      escapeAction = action;
    },
    onClose(action) {
      // A screen that finishes mounting after the person has left still has to be cleaned up.
      if (signal.aborted) runApart(action);
      else closeActions.push(action);
    },
  };
  const end = () => {
    if (!signal.aborted) closePopoverOf(part());
    life.abort();
    for (const action of closeActions.splice(0)) runApart(action);
  };
  return { members, end };
}
