/** What the steps of the sign-in sheet are made of, and what they may ask of the sheet. */
import type { SignedIn } from '#core/sign-in/session';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { type Action, button, linkButton } from '#pages/kit/button';
import { type Child, type Content, el, fill } from '#pages/kit/el';
import { onEnterKey } from '#pages/kit/field';
import { debounced } from '#pages/kit/lifetime';
import { SECOND_MS } from '#shared/days';
import { type LiveLine, withLine } from '../handoff-line';

const CONFIRMATION_MS = 3 * SECOND_MS;

export interface SheetOptions {
  email?: string;
  /** Shown above the first step. */
  reason?: string | null;
  offlineAvailable?: boolean;
}

export type SignInResult = { outcome: 'signed-in'; verified: SignedIn } | { outcome: 'offline' };

export interface SignInSheet {
  options: SheetOptions;
  /** Holds the step, and beside it the QR card. */
  card: HTMLElement;
  foot: HTMLElement;
  /** Fires when the sheet has finished. */
  signal: AbortSignal;
  /** Shows one step in place of the other. */
  show(step: HTMLElement, focus?: HTMLElement): void;
  onStep(listener: (step: HTMLElement) => void): void;
  finish(result: SignInResult): void;
}

export interface ErrorBox extends HTMLElement {
  show(content: Content): void;
  /** Good news in the same place, in green for a moment. */
  confirm(sentence: string): void;
}

export function step(...content: Content[]): HTMLElement {
  return el('div', { class: 'tcs-step' }, ...content);
}

export function heading(title: string, ...lede: Content[]): HTMLElement {
  return el('div', {}, el('h1', {}, title), el('p', { class: 'tcs-lede' }, ...lede));
}

export function note(...content: Content[]): HTMLElement {
  return el('p', { class: 'tcs-note' }, ...content);
}

export function links(...content: Content[]): HTMLElement {
  return el('div', { class: 'tcs-links' }, ...content);
}

export function orDivider(words: string): HTMLElement {
  return el('div', { class: 'tcs-or' }, words);
}

export function browserLink(label: string, address: string): HTMLButtonElement {
  return linkButton(label, () => bridge.openExternal(address));
}

export function reasonBanner({ options }: SignInSheet): Child {
  return options.reason ? banner({ text: options.reason }) : null;
}

export function offlineLink(sheet: SignInSheet): Child {
  const goOffline = () => {
    bridge.sessionOfflineRoute().catch(() => null);
    sheet.finish({ outcome: 'offline' });
  };
  return sheet.options.offlineAvailable && linkButton("Continue offline with this Mac's data", goOffline);
}

/** A step's main button. Enter in any of its `fields` presses it, so a busy step sends nothing twice. */
export function primary(
  label: string,
  onClick: Action,
  { busyLabel, fields = [] }: { busyLabel?: string; fields?: HTMLInputElement[] } = {},
): HTMLButtonElement {
  const control = button(label, {
    kind: 'primary',
    size: 'large',
    busyLabel,
    onClick,
    attributes: { class: 'tcs-btn' },
  });
  for (const input of fields) onEnterKey(input, () => control.click());
  return control;
}

export function errorBox({ signal }: SignInSheet): ErrorBox {
  const box = el('div', { class: 'tcs-error', role: 'alert', hidden: '' });
  const say = (content: Content, tone: 'bad' | 'ok') => {
    fill(box, content);
    box.dataset.tone = tone;
    box.hidden = !content;
  };
  const dropTone = debounced(signal, CONFIRMATION_MS, () => {
    if (box.dataset.tone === 'ok') box.dataset.tone = 'neutral';
  });
  return Object.assign(box, {
    show: (content: Content) => say(content, 'bad'),
    confirm(sentence: string) {
      say(sentence, 'ok');
      dropTone();
    },
  });
}

/** Says what is wrong with a field and puts the caret there. */
export function complain(error: ErrorBox, sentence: string, input: HTMLInputElement): void {
  error.show(sentence);
  input.focus();
}

/** Shows the step "Finish in your browser" until the call answers. */
export function inBrowser<Answer>(
  sheet: SignInSheet,
  lede: string,
  line: LiveLine,
  call: Promise<Answer>,
): Promise<Answer> {
  const slot = el('div');
  sheet.show(step(heading('Finish in your browser', lede), slot));
  return withLine(slot, line, call);
}
