import { refusalOfAmount } from '#shared/typed-amount';
import { button, markBusy } from '../button';
import { UNREAD_DAY, unreadDay } from '../date-field';
import { type Content, el } from '../el';
import { markInvalid } from '../field';
import { ipcErrorText } from '../format';
import { errorLine, type SheetCardOptions, sheetCard } from './card';
import { openSheet, type SheetHandle } from './index';

/** Keeps a form open without a word, as when the person has called off a confirmation. */
export const STAY_OPEN = Symbol('stay open');

/** Marks a control that stays usable while its form submits. */
export const LEAVES = { 'data-leaves': '' };

/** Why a form stays open: a sentence, and perhaps the field it is about. Nothing means done. */
type Objection = string | { error: string; field: HTMLElement } | typeof STAY_OPEN | null | undefined;

interface FormOptions extends Omit<SheetCardOptions, 'footer'> {
  confirmLabel?: string;
  cancelLabel?: string;
  busyLabel?: string;
  danger?: boolean;
  /** The first field unless given. */
  focus?: HTMLElement | 'cancel' | 'confirm';
  /** Cancel leaves even while the form submits, and so does a control marked with `LEAVES`. The work then goes on. */
  leavable?: boolean;
  /** Stands at the start of the footer, such as a button that deletes. */
  aside?: Content;
  /** Why the form cannot be confirmed yet, or null. It is asked after every edit, and shown beside the buttons. */
  why?: () => string | null | undefined;
  /** Checks and saves. A failure counts as its sentence. */
  onSubmit: () => Objection | Promise<Objection> | Promise<void>;
}

interface FormSheet extends SheetHandle {
  confirm: HTMLButtonElement;
  submit(): Promise<void>;
  /** Asks `why` again, after a change that was no edit. */
  check(): void;
  showError(sentence: string | null): void;
  /** True once the form was submitted without objection, false when it was left. */
  done: Promise<boolean>;
}

/**
 * A sheet with fields, Cancel and one confirming button. Enter in an input submits. While it
 * submits it cannot be dismissed or submitted again. Neither an objection nor Escape loses what was typed.
 */
export function formSheet(options: FormOptions): FormSheet {
  const { confirmLabel = 'Save', cancelLabel = 'Cancel', busyLabel = 'Saving…', danger, aside } = options;
  const { promise: done, resolve } = Promise.withResolvers<boolean>();
  const error = errorLine();
  const cancel = button(cancelLabel, {
    onClick: () => sheet.close(),
    attributes: options.leavable ? LEAVES : undefined,
  });
  const confirm = button(confirmLabel, { kind: danger ? 'danger' : 'primary', onClick: () => void submit() });
  const reason = options.why && el('span', { class: 'sheet-why k-muted', 'aria-live': 'polite' });
  const footer = [aside ? el('div', { class: 'k-footer-aside' }, aside) : null, reason, cancel, confirm];
  const card = sheetCard({ ...options, body: [options.body, error].flat(), footer });
  const focus = typeof options.focus === 'string' ? { cancel, confirm }[options.focus] : options.focus;
  card.dataset.form = '';
  const sheet = openSheet({ card, focus });
  sheet.signal.addEventListener('abort', () => resolve(false));

  function check(): void {
    if (!reason || sheet.isBusy()) return;
    const words = options.why?.() ?? '';
    // A live region speaks whatever is written into it, changed or not.
    if (reason.textContent !== words) reason.textContent = words;
    confirm.disabled = words !== '';
  }

  async function ask() {
    let release: (() => void) | undefined;
    try {
      const answer = options.onSubmit();
      if (answer instanceof Promise) release = hold(sheet, confirm, busyLabel);
      return await answer;
    } catch (failure) {
      return ipcErrorText(failure);
    } finally {
      release?.();
      check();
    }
  }

  async function submit(): Promise<void> {
    check();
    if (sheet.isBusy() || sheet.signal.aborted || confirm.disabled) return;
    error.show(null);
    const day = unreadDay(card);
    const objection = day ? { error: UNREAD_DAY, field: day } : await ask();
    if (!objection) {
      resolve(true);
      sheet.close();
    } else if (typeof objection !== 'object') {
      error.show(objection === STAY_OPEN ? null : objection);
      if (!card.contains(document.activeElement)) confirm.focus();
    } else {
      const { field } = objection;
      const isAmount = field instanceof HTMLInputElement && 'amount' in field.dataset;
      error.show(isAmount ? refusalOfAmount(objection.error, field.value) : objection.error);
      markInvalid(field, () => error.show(null));
    }
  }

  card.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.defaultPrevented || event.isComposing) return;
    if (!(event.target instanceof HTMLInputElement) || event.target.closest('.k-popover')) return;
    event.preventDefault();
    void submit();
  });
  for (const type of ['input', 'change']) card.addEventListener(type, check);
  check();
  return { ...sheet, confirm, submit, check, showError: error.show, done };
}

/** Freezes the form while it submits and answers the action that frees it. */
function hold(sheet: SheetHandle, confirm: HTMLButtonElement, busyLabel: string): () => void {
  const texts = sheet.card.querySelectorAll(':is(input, textarea):read-write');
  const others = sheet.card.querySelectorAll(
    ':is(button, select, [type="checkbox"], [type="radio"]):enabled:not([data-leaves])',
  );
  const freeze = (frozen: boolean) => {
    sheet.setBusy(frozen);
    for (const text of texts) text.toggleAttribute('readonly', frozen);
    for (const other of others) other.toggleAttribute('disabled', frozen);
  };
  const rest = markBusy(confirm, busyLabel);
  freeze(true);
  return () => {
    rest();
    freeze(false);
  };
}
