import { field, onEnterKey, textArea, textInput } from '../field';
import { ipcErrorText } from '../format';
import type { Question } from './ask';
import { formSheet } from './form';
import { nextSheetId } from './index';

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
