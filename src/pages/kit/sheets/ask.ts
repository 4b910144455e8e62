import { button } from '../button';
import type { Content } from '../el';
import { sheetCard } from './card';
import { openSheet } from './index';

export interface Question {
  title: string;
  message: Content;
  confirmLabel?: string;
}

/** Asks yes or no. A dangerous question starts on Cancel. */
export function confirmSheet(options: Question & { danger?: boolean; cancelLabel?: string }): Promise<boolean> {
  const { title, message, confirmLabel = 'Confirm', cancelLabel = 'Cancel', danger } = options;
  return new Promise((resolve) => {
    const answer = (yes: boolean) => {
      sheet.close();
      resolve(yes);
    };
    const cancel = button(cancelLabel, { onClick: () => answer(false) });
    const confirm = button(confirmLabel, { kind: danger ? 'danger' : 'primary', onClick: () => answer(true) });
    const sheet = openSheet({
      card: sheetCard({ title, note: message, footer: [cancel, confirm], width: 392 }),
      focus: danger ? cancel : confirm,
      onDismiss: () => answer(false),
    });
  });
}

/** Asked before a form is left in which something stands that is not saved. */
export function confirmLeaving(): Promise<boolean> {
  return confirmSheet({
    title: 'Leave without saving?',
    message: 'What is filled in here would be lost.',
    confirmLabel: 'Leave',
    cancelLabel: 'Stay',
    danger: true,
  });
}

/** What is soon given again. */
const NOT_TYPED = 'select, [type="checkbox"], [type="radio"], [type="password"]';

/** The forms in which something was typed. Those that have closed since go with the next one. */
let touched: HTMLElement[] = [];

/** The browser then asks, since no sheet of ours holds up the closing of a window. A payment that was sent hides its form. */
function askBeforeClosing(event: BeforeUnloadEvent): void {
  if (touched.some((form) => form.checkVisibility())) event.preventDefault();
}

/**
 * Answers whether a form may be left, for Escape and a click beside it: both are easily done, as to close a list of choices. The
 * person is asked once something was typed, or from the start in a form that was filled from a document, and also before the
 * window closes.
 */
export function leavingAsks(form: HTMLElement, isFilled = false): () => Promise<boolean> {
  let isTouched = false;
  const touch = () => {
    if (isTouched) return;
    isTouched = true;
    touched = [...touched.filter(({ isConnected }) => isConnected), form];
    window.addEventListener('beforeunload', askBeforeClosing);
  };
  if (isFilled) touch();
  form.addEventListener('input', ({ target }) => {
    if (!(target instanceof Element && target.matches(NOT_TYPED))) touch();
  });
  return async () => !isTouched || confirmLeaving();
}

/**
 * Asks for one of several answers; null when the person gave none. The last is the likeliest, but a dangerous question starts on
 * Cancel.
 */
export function chooseSheet<Answer extends string>(
  options: Omit<Question, 'confirmLabel'> & { answers: readonly { value: Answer; label: string }[]; danger?: boolean },
): Promise<Answer | null> {
  const { title, message, answers, danger } = options;
  return new Promise((resolve) => {
    const answer = (chosen: Answer | null) => {
      sheet.close();
      resolve(chosen);
    };
    const cancel = button('Cancel', { onClick: () => answer(null) });
    const choices = answers.map(({ value, label }, place) =>
      button(label, {
        kind: !danger && place === answers.length - 1 ? 'primary' : undefined,
        onClick: () => answer(value),
      }),
    );
    const sheet = openSheet({
      card: sheetCard({ title, note: message, footer: [cancel, ...choices], width: 440 }),
      focus: danger ? cancel : choices.at(-1),
      onDismiss: () => answer(null),
    });
  });
}
