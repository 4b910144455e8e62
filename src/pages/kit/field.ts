import { Search } from 'lucide';
import { takeTypedDay } from './date-field';
import { type Attributes, type Content, el, flag, uniqueId } from './el';
import { icon } from './icon';
import { swallow } from './keys';
import { leaving } from './unsaved';

interface ControlOptions {
  /** The spoken name of a control that stands outside a `field`. */
  label?: string;
  disabled?: boolean;
  attributes?: Attributes;
}

export interface TextOptions extends ControlOptions {
  value?: string;
  placeholder?: string;
  maxLength?: number;
  readOnly?: boolean;
  onInput?: (value: string) => void;
}

export interface InputOptions extends TextOptions {
  /** "text" unless given; also "date", "email", "password", "number" and the like. */
  type?: string;
  /** For codes and account numbers. */
  mono?: boolean;
  onEnter?: (value: string) => void;
}

/** One of the values of a select, a radio group, a segmented control or a row of tabs. */
export interface Choice<Value extends string> {
  value: Value;
  label: string;
  disabled?: boolean;
}

/** A control under its label, with room for a hint. */
export function field(
  label: Content,
  control: HTMLElement,
  { hint, wide }: { hint?: Content; wide?: boolean } = {},
): HTMLElement {
  const input = control.querySelector('input, textarea, select') ?? control;
  input.id ||= uniqueId('field');
  const hintLine = hint ? el('div', { class: 'k-field-hint', id: `${input.id}-hint` }, hint) : null;
  if (hintLine) input.setAttribute('aria-describedby', hintLine.id);
  return el(
    'div',
    { class: 'sheet-field', 'data-wide': flag(wide) },
    el('label', { for: input.id }, label),
    control,
    hintLine,
  );
}

/** Lays fields out in columns; a `wide` field takes the whole row. */
export function fieldGrid(columns: number, ...fields: Content[]): HTMLElement {
  return el('div', { class: 'k-field-grid', style: `--columns: ${columns}` }, ...fields);
}

/** Marks and focuses a control until its next change. */
export function markInvalid(input: HTMLElement, onChanged: () => void): void {
  input.setAttribute('aria-invalid', 'true');
  input.focus();
  const clear = () => {
    input.removeAttribute('aria-invalid');
    onChanged();
  };
  input.addEventListener('input', clear, { once: true });
}

export function textInput(options: InputOptions = {}): HTMLInputElement {
  const { type = 'text', mono, onEnter } = options;
  const input = el('input', {
    // A date field settles the order of day and month when it gets its type, before it is in the page.
    lang: document.documentElement.lang,
    type,
    autocomplete: 'off',
    spellcheck: String(type === 'text' && !mono),
    'data-mono': flag(mono),
    ...textAttributes(options),
  });
  // Before what else Enter does.
  if (type === 'date' || type === 'month') takeTypedDay(input);
  if (onEnter) onEnterKey(input, () => onEnter(input.value));
  if (type === 'number') takeDecimalComma(input);
  return withText(input, options);
}

/** A number field leaves a comma out, and "3,5" would become 35. With three digits after it, it groups thousands. */
function takeDecimalComma(input: HTMLInputElement): void {
  let isComma = false;
  input.addEventListener('beforeinput', (event) => {
    const typed = event.data?.replace(/,(?=\d{0,2}$)/, '.');
    if (!typed?.includes('.')) return;
    if (typed !== event.data) {
      event.preventDefault();
      // The only way to write at the caret that can be undone.
      document.execCommand('insertText', false, typed);
    }
    isComma = typed !== event.data;
  });
  input.addEventListener('input', () => {
    if (isComma && /^[1-9]\d*\.\d{3}$/.test(input.value)) input.value = input.value.replace('.', '');
  });
}

export function textArea(options: TextOptions & { rows?: number } = {}): HTMLTextAreaElement {
  return withText(el('textarea', { rows: options.rows ?? 3, spellcheck: 'true', ...textAttributes(options) }), options);
}

/** Enter in a text control. Shift+Enter still adds a line to a text area. */
export function onEnterKey(control: HTMLElement, action: () => void): void {
  control.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.isComposing) return;
    if (event.shiftKey && control instanceof HTMLTextAreaElement) return;
    event.preventDefault();
    action();
  });
}

/** Escape in a control, for what goes away with it. It closes nothing else. */
export function onEscapeKey(control: HTMLElement, action: () => void): void {
  control.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape') return;
    swallow(event);
    leaving(control, action);
  });
}

/** An input with a unit, a currency or an icon inside its outline. */
export function affixed(input: HTMLInputElement, { start, end }: { start?: Content; end?: Content }): HTMLElement {
  const affix = (content: Content) => (content ? el('span', { class: 'k-affix' }, content) : null);
  return el('div', { class: 'k-affixed' }, affix(start), input, affix(end));
}

export function searchInput(options: InputOptions & { placeholder: string }): HTMLElement {
  const box = affixed(textInput({ type: 'search', label: options.placeholder, ...options }), {
    start: icon(Search, { size: 14 }),
  });
  box.classList.add('k-search');
  return box;
}

/** A field for a sum of money. Read it with `typedMinor`. */
export function amountInput(options: InputOptions = {}): HTMLInputElement {
  const attributes = { inputmode: 'decimal', spellcheck: 'false', 'data-amount': '', ...options.attributes };
  return textInput({ ...options, attributes });
}

/** A field for a one-time code. */
export function codeInput(options: InputOptions = {}): HTMLInputElement {
  const attributes = { inputmode: 'numeric', autocomplete: 'one-time-code', spellcheck: 'false', 'data-code': '' };
  return textInput({ ...options, attributes: { ...attributes, ...options.attributes } });
}

interface SelectOptions<Value extends string> extends ControlOptions {
  value?: NoInfer<Value> | null;
  /** Shown while nothing is chosen. */
  placeholder?: string;
  onChange?: (value: Value) => void;
}

export function select<Value extends string>(
  choices: readonly Choice<Value>[],
  options: SelectOptions<Value> = {},
): HTMLSelectElement {
  const element = el(
    'select',
    controlAttributes(options),
    options.placeholder && el('option', { value: '', disabled: '', selected: '' }, options.placeholder),
    choices.map(({ value, label, disabled }) =>
      el('option', { value, disabled: flag(disabled), selected: flag(value === options.value) }, label),
    ),
  );
  element.addEventListener('change', () => {
    const chosen = choices.find((choice) => choice.value === element.value);
    if (chosen) options.onChange?.(chosen.value);
  });
  return element;
}

function controlAttributes({ label, disabled, attributes }: ControlOptions): Attributes {
  return { 'aria-label': label, disabled: flag(disabled), ...attributes };
}

function textAttributes(options: TextOptions): Attributes {
  const { placeholder, maxLength, readOnly } = options;
  return { placeholder, maxlength: maxLength, readonly: flag(readOnly), ...controlAttributes(options) };
}

function withText<Input extends HTMLInputElement | HTMLTextAreaElement>(input: Input, options: TextOptions): Input {
  input.value = options.value ?? '';
  input.addEventListener('input', () => options.onInput?.(input.value));
  return input;
}
