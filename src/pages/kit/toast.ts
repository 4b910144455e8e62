import { now } from '#shared/clock';
import { classes, el } from './el';
import { ipcErrorText } from './format';
import { raisePageEvent } from './page-events';

type MessageTone = 'info' | 'error';

export interface RecentMessage {
  text: string;
  at: number;
  tone: MessageTone;
}

const RECENT_MAX = 10;
const SPEAK_AFTER_MS = 30;
const LIVE_REGIONS = {
  error: { id: 'qz-live-alert', role: 'alert', 'aria-live': 'assertive' },
  info: { id: 'qz-live-status', role: 'status', 'aria-live': 'polite' },
};

let recent: RecentMessage[] = [];
let showing: HTMLElement | undefined;
let toastTimer: ReturnType<typeof setTimeout> | undefined;
let isSettled = false;

/** Shows a message at the foot of the window, in place of the one that is showing. */
export function toast(text: string, { tone = 'info' }: { tone?: MessageTone } = {}): void {
  if (isSettled && tone === 'info') return;
  showing?.remove();
  const element = el('div', { class: classes('toast', tone === 'error' && 'error'), 'aria-hidden': 'true' }, text);
  showing = element;
  document.body.append(element);
  speak(text, tone);
  recent = keepRecent(recent, { text, at: now(), tone });
  raisePageEvent('quendrill:message', { text, tone });

  const arm = () => {
    if (showing !== element) return;
    clearTimeout(toastTimer);
    toastTimer = setTimeout(() => element.remove(), toastMs(text));
  };
  element.addEventListener('pointerenter', () => clearTimeout(toastTimer));
  element.addEventListener('pointerleave', arm);
  // In a small window it can lie on a button.
  element.addEventListener('click', () => element.remove());
  arm();
}

/**
 * For what became of the person's last act, whatever the screen makes of the answer: until they do something else, no "Saved"
 * takes its place.
 */
export function toastOutcome(text: string, { tone = 'error' }: { tone?: MessageTone } = {}): void {
  toast(text, { tone });
  isSettled = true;
  for (const act of ['pointerdown', 'keydown']) {
    window.addEventListener(act, () => (isSettled = false), { capture: true, once: true });
  }
}

/** Shows the sentence of a failure in the error tone. */
export function toastError(error: unknown, fallback?: string): void {
  toast(ipcErrorText(error, fallback), { tone: 'error' });
}

/** Long enough to read the message. */
export function toastMs(text: string): number {
  return Math.min(12_000, Math.max(4000, 1500 + 60 * text.length));
}

/** Has screen readers say a text. The region is emptied first, so that a repeated text is said again. */
export function speak(text: string, tone: MessageTone = 'info'): void {
  const region = liveRegion(tone);
  region.textContent = '';
  setTimeout(() => {
    region.textContent = text;
  }, SPEAK_AFTER_MS);
}

/** The last messages shown, newest first. */
export function recentMessages(): RecentMessage[] {
  return [...recent];
}

export function keepRecent<Item>(list: readonly Item[], newest: Item): Item[] {
  return [newest, ...list].slice(0, RECENT_MAX);
}

function liveRegion(tone: MessageTone): HTMLElement {
  const attributes = LIVE_REGIONS[tone];
  return (
    document.getElementById(attributes.id) ??
    document.body.appendChild(el('div', { ...attributes, class: 'sr-only', 'aria-atomic': 'true' }))
  );
}
