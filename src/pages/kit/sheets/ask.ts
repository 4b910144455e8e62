import { button } from '../button';
import type { Content } from '../el';
import { field, onEnterKey, textArea, textInput } from '../field';
import { ipcErrorText } from '../format';
import { sheetCard } from './card';
import { formSheet } from './form';
import { nextSheetId, openSheet } from './index';

interface Question {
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
 * Answers whether a form may be left, for Escape and a click beside it: both are easily done, as to close a list of choices. The
 * person is asked once something was typed, or from the start in a form that was filled from a document.
 */
export function leavingAsks(form: HTMLElement, isFilled = false): () => Promise<boolean> {
  let isTouched = isFilled;
  form.addEventListener('input', () => {
    isTouched = true;
  });
  return async () => !isTouched || confirmLeaving();
}

/** Asks for one of several answers, of which the last is the likeliest; null when the person gave none. */
export function chooseSheet<Answer extends string>(
  options: Omit<Question, 'confirmLabel'> & { answers: readonly { value: Answer; label: string }[] },
): Promise<Answer | null> {
  const { title, message, answers } = options;
  return new Promise((resolve) => {
    const answer = (chosen: Answer | null) => {
      sheet.close();
      resolve(chosen);
    };
    const cancel = button('Cancel', { onClick: () => answer(null) });
    const choices = answers.map(({ value, label }, place) =>
      button(label, { kind: place === answers.length - 1 ? 'primary' : undefined, onClick: () => answer(value) }),
    );
    const sheet = openSheet({
      card: sheetCard({ title, note: message, footer: [cancel, ...choices], width: 440 }),
      focus: choices.at(-1),
      onDismiss: () => answer(null),
    });
  });
}

/** Asks for a password or the like; null when the person gave none. The text is kept nowhere. */
export async function promptSecret(options: Question & { label: string }): Promise<string | null> {
  const { title, message, label, confirmLabel = 'Confirm' } = options;
  const input = textInput({ type: 'password', attributes: { id: nextSheetId('sheet-field-') } });
  const body = field(label, input);
  const form = formSheet({ title, note: message, body, confirmLabel, width: 392, focus: input, onSubmit: () => null });
  return ((await form.done) && input.value.trim()) || null;
}

interface TextQuestion extends Partial<Question> {
  title: string;
  label: string;
  value?: string;
  placeholder?: string;
  type?: string;
  multiline?: boolean;
  required?: boolean;
  /** Saves the text; a sentence, or a failure, keeps the sheet open. */
  onSubmit?: (text: string) => unknown;
}

/** Asks for a text; null when the person left the sheet. */
export async function promptText(options: TextQuestion): Promise<string | null> {
  const { title, label, message, value, placeholder, type, multiline, required, confirmLabel, onSubmit } = options;
  const look = { value, placeholder, attributes: { id: nextSheetId('sheet-field-') } };
  const input = multiline ? textArea(look) : textInput({ ...look, type });
  const objection = (error: unknown) => (typeof error === 'string' && error ? { error, field: input } : null);
  const save = async (text: string) => onSubmit?.(text);
  const form = formSheet({
    title,
    note: message,
    body: field(label, input),
    confirmLabel,
    width: 420,
    focus: input,
    onSubmit: () => {
      const text = input.value.trim();
      if (required && !text) return objection(`${label} is needed.`);
      return onSubmit ? save(text).then(objection, (error) => objection(ipcErrorText(error))) : null;
    },
  });
  onEnterKey(input, form.submit);
  return (await form.done) ? input.value.trim() : null;
}
