import { CircleAlert, Inbox, RotateCw } from 'lucide';
import { iconTile } from './avatar';
import { type Action, button } from './button';
import { type Content, el, fill, flag } from './el';
import { ipcErrorText } from './format';
import type { Icon } from './icon';
import { skeletonRows, spinner } from './progress';
import type { Tone } from './tone';

interface StateOptions {
  icon?: Icon;
  tone?: Tone;
  title?: Content;
  text?: Content;
  actions?: Content;
  /** Without the icon and with less room, for the inside of a small card. */
  compact?: boolean;
}

/** Says why there is nothing here and what to do about it. */
export function emptyState({ icon = Inbox, tone, title, text, actions, compact }: StateOptions): HTMLElement {
  return el(
    'div',
    { class: 'k-state', 'data-compact': flag(compact) },
    !compact && iconTile(icon, { tone, size: 40 }),
    title && el('strong', {}, title),
    text && el('p', {}, text),
    actions && el('div', { class: 'k-row' }, actions),
  );
}

export function loadingState(text = 'Loading…'): HTMLElement {
  return el('div', { class: 'k-state', role: 'status' }, spinner(), el('p', {}, text));
}

export function failedState(error: unknown, options: { title?: string; onRetry?: Action } = {}): HTMLElement {
  const { title, onRetry } = options;
  const actions = onRetry && button('Try again', { icon: RotateCw, onClick: onRetry });
  const state = emptyState({ icon: CircleAlert, tone: 'bad', title, text: ipcErrorText(error), actions });
  state.setAttribute('role', 'alert');
  return state;
}

interface LoadOptions<Facts> {
  signal: AbortSignal;
  read: () => Promise<Facts>;
  draw: (facts: Facts) => Content;
  /** Shown until the first answer; the outline of a list unless given. */
  loading?: Content;
  /** Shown for a failure; its sentence and "Try again" unless given. */
  failed?: (error: unknown, retry: Action) => Content;
}

/**
 * Reads facts and draws them into a host, with the loading and failed states between. Answers the
 * action that reads again: what is drawn stays meanwhile, and an answer that was overtaken by a
 * newer read, or that comes after the signal, is dropped.
 */
export function loadInto<Facts>(host: HTMLElement, options: LoadOptions<Facts>): () => Promise<void> {
  const { signal, read, draw, failed = (error, onRetry) => failedState(error, { onRetry }) } = options;
  let newest = 0;
  const reload = async () => {
    if (signal.aborted) return;
    newest += 1;
    const turn = newest;
    const isWanted = () => turn === newest && !signal.aborted;
    try {
      const facts = await read();
      if (isWanted()) fill(host, draw(facts));
    } catch (error) {
      if (isWanted()) fill(host, failed(error, reload));
    }
  };
  fill(host, options.loading ?? skeletonRows());
  void reload();
  return reload;
}
