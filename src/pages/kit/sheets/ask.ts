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
