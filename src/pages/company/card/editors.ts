/** The card's two editors: one for a single field, and a small form for an item of a list. */
import { button } from '#pages/kit/button';
import { checkbox } from '#pages/kit/choice';
import { type Content, el, fill } from '#pages/kit/el';
import { type Choice, field, fieldGrid, onEscapeKey, select, textArea, textInput } from '#pages/kit/field';
import { row, stack } from '#pages/kit/layout';
import { errorLine } from '#pages/kit/sheets/card';
import { strong } from '#pages/kit/text';
import { hasDayShape, isDay } from '#shared/days';
import { type JsonRecord, text } from '#shared/values';
import { fillKeepingFocus } from '../parts';
import type { CardContext } from './context';

export type InputKind = 'text' | 'multiline' | 'email' | 'tel' | 'url' | 'date' | 'country';

export type FormField = { key: string; label: string; value: unknown; wide?: boolean } & (
  | { input?: InputKind | 'check' }
  | { input: 'select'; choices: Choice<string>[] }
);

/** The two ways out of an editor. */
export interface Editor {
  cancel(): void;
  send(save: () => Promise<void>): Promise<void>;
}

/**
 * Something that gives way to its editor, and holds back the card's paints meanwhile. The control that opens it
 * carries `key` as its `data-key`, and so has the focus again afterwards.
 */
export function editable(
  context: CardContext,
  key: string,
  drawResting: (open: () => void) => Content,
  drawEditor: (editor: Editor) => HTMLElement,
): HTMLElement {
  const slot = el('div', { class: 'cc-body' }, drawResting(open));
  const rest = () => fillKeepingFocus(slot, () => drawResting(open));

  function open(): void {
    const release = context.holdPaint();
    let isSending = false;
    const editor: Editor = {
      cancel() {
        if (isSending) return;
        rest();
        release();
      },
      async send(save) {
        if (isSending) return;
        isSending = true;
        focusInput();
        for (const control of slot.querySelectorAll('button')) control.disabled = true;
        // The save goes first, as it tells what the card showed, and a paint may bring what others changed.
        const saved = save();
        release();
        await saved;
        // Another open editor can still be holding the paint back.
        if (slot.isConnected) rest();
      },
    };
    const drawn = drawEditor(editor);
    drawn.dataset.key = key;
    onEscapeKey(drawn, editor.cancel);
    fill(slot, drawn);
    const input = focusInput();
    if (input instanceof HTMLInputElement) input.select();
  }

  function focusInput(): HTMLElement | null {
    const input = slot.querySelector<HTMLElement>('input, textarea, select');
    input?.focus();
    return input;
  }

  return slot;
}

function inputFor(kind: InputKind, value: string, label?: string): HTMLInputElement | HTMLTextAreaElement {
  if (kind === 'multiline') return textArea({ value, label, attributes: { spellcheck: 'false', autocomplete: 'off' } });
  // A date field shows nothing of a date that is written otherwise, and saving it would clear that.
  const type = kind === 'date' && value && !isDay(value) ? 'text' : kind;
  if (type !== 'country') return textInput({ type, value, label });
  const input = textInput({ value, label, maxLength: 2, placeholder: 'MT', attributes: { spellcheck: 'false' } });
  input.addEventListener('input', () => {
    const caret = input.selectionStart;
    input.value = input.value.toUpperCase();
    input.setSelectionRange(caret, caret);
  });
  return input;
}

/** Which check the value fails. A date typed in part reads as empty, and must not clear the field. */
function flawOf(
  kind: FormField['input'],
  input: { value: string; validity: ValidityState },
): 'country' | 'date' | null {
  const value = input.value.trim();
  if (kind === 'country') return value && !/^[A-Z]{2}$/.test(value) ? kind : null;
  return kind === 'date' && (input.validity.badInput || (value && !hasDayShape(value))) ? kind : null;
}

/** Enter saves; in a text area only together with Command or Control. */
function saveOnEnter(input: HTMLElement, save: () => unknown): void {
  input.addEventListener('keydown', (event) => {
    const addsLine = input instanceof HTMLTextAreaElement && !event.metaKey && !event.ctrlKey;
    if (event.key !== 'Enter' || event.isComposing || addsLine) return;
    event.preventDefault();
    save();
  });
}

function saveAndCancel(save: () => unknown, { cancel }: Editor): HTMLElement {
  return row(
    {},
    button('Save', { kind: 'primary', size: 'small', onClick: save }),
    button('Cancel', { size: 'small', onClick: cancel }),
  );
}

export function lineEditor(
  editor: Editor,
  line: { label: string; input: InputKind; value: string; save(value: string | null): Promise<void> },
): HTMLElement {
  const input = inputFor(line.input, line.value, line.label);
  const error = errorLine();

  function save(): unknown {
    const value = input.value.trim();
    const flaw = flawOf(line.input, input);
    if (value === line.value.trim() && !input.validity.badInput) return editor.cancel();
    if (flaw) return error.show(flaw === 'country' ? 'Two letters, e.g. MT.' : 'A date, e.g. 2019-03-14.');
    return editor.send(() => line.save(value || null));
  }

  saveOnEnter(input, save);
  return stack({ gap: 2 }, input, error, saveAndCancel(save, editor));
}

function controlOf(entry: FormField) {
  const { label, value, wide } = entry;
  if (entry.input === 'check') {
    const tick = checkbox(label, { checked: value === true });
    const element = el('div', { class: 'sheet-field', 'data-wide': '' }, tick);
    return { element, input: tick.input, read: () => tick.input.checked };
  }
  const input =
    entry.input === 'select' ? selectFor(entry.choices, text(value)) : inputFor(entry.input ?? 'text', text(value));
  return { element: field(label, input, { wide }), input, read: () => input.value.trim() || null };
}

/** A value that is none of the choices becomes one, so that saving the form leaves it as it is. */
function selectFor(choices: Choice<string>[], value: string): HTMLSelectElement {
  const isOffered = choices.some((choice) => choice.value === value);
  return select(isOffered ? choices : [...choices, { value, label: value.replaceAll('_', ' ') }], { value });
}

interface ItemForm {
  title: string;
  fields: (FormField | false)[];
  /** Why these changes cannot be sent. */
  objection?(changed: JsonRecord): string | null;
  save(changed: JsonRecord): Promise<void>;
}

export function itemForm(editor: Editor, form: ItemForm): HTMLElement {
  const controls = form.fields.flatMap((entry) => (entry ? [{ entry, ...controlOf(entry) }] : []));
  const error = errorLine();

  function save(): unknown {
    const changed: JsonRecord = {};
    for (const { entry, input, read } of controls) {
      const flaw = flawOf(entry.input, input);
      if (flaw === 'country') return error.show(`${entry.label}: two letters, e.g. MT.`);
      if (flaw === 'date') return error.show(`${entry.label}: a date, e.g. 2026-03-14.`);
      const before = entry.input === 'check' ? entry.value === true : text(entry.value) || null;
      if (read() !== before) changed[entry.key] = read();
    }
    if (Object.keys(changed).length === 0) return editor.cancel();
    const objection = form.objection?.(changed);
    return objection ? error.show(objection) : editor.send(() => form.save(changed));
  }

  for (const { input } of controls) {
    if (!(input instanceof HTMLSelectElement)) saveOnEnter(input, save);
  }
  return el(
    'div',
    { class: 'cc-form', role: 'group', 'aria-label': form.title },
    strong(form.title),
    fieldGrid(2, ...controls.map(({ element }) => element)),
    error,
    saveAndCancel(save, editor),
  );
}
