/** The payroll's forms. A refusal is shown as a toast, and the form stays as it was typed. */
import { X } from 'lucide';
import { type Action, button, iconButton } from '#pages/kit/button';
import { checkbox } from '#pages/kit/choice';
import { type Content, el, fill } from '#pages/kit/el';
import { amountInput, field, type InputOptions, textInput } from '#pages/kit/field';
import { row, stack } from '#pages/kit/layout';
import { openSheet, type SheetHandle } from '#pages/kit/sheets';
import { type SheetCardOptions, sheetCard } from '#pages/kit/sheets/card';
import { eyebrow, muted, truncated } from '#pages/kit/text';
import { toastError } from '#pages/kit/toast';
import type { NamedAmount } from '#shared/payroll/records';
import { typedMinor, typedRate } from '#shared/typed-amount';
import { fmt } from './model';

export const NARROW_FORM = 460;

interface FormOptions extends Omit<SheetCardOptions, 'footer'> {
  focus?: HTMLElement;
  /** Stands at the start of the footer. */
  aside?: Content;
  /** Those after Cancel. */
  buttons: HTMLButtonElement[];
}

/** A form lies over the panel and goes when `signal` fires. Enter presses its button, if it has only one. */
export function openForm(signal: AbortSignal, options: FormOptions): SheetHandle {
  const { aside, buttons, focus } = options;
  const cancel = button('Cancel', { onClick: () => form.close() });
  const card = sheetCard({
    ...options,
    footer: [aside ? el('div', { class: 'k-footer-aside' }, aside) : null, cancel, ...buttons],
  });
  card.classList.add('pr-form-open');
  card.addEventListener('keydown', (event) => {
    const isEnterInField = event.key === 'Enter' && event.target instanceof HTMLInputElement;
    if (!isEnterInField || event.defaultPrevented || event.isComposing || buttons.length > 1) return;
    event.preventDefault();
    buttons[0]?.click();
  });
  const form = openSheet({ card, focus, backdropCloses: false, onDismiss: () => form.close() });
  if (signal.aborted) form.close();
  signal.addEventListener('abort', form.close, { signal: form.signal });
  return form;
}

export function saveButton(label: string, save: Action): HTMLButtonElement {
  return button(label, { kind: 'primary', onClick: save });
}

export function group(caption: string, ...content: Content[]): HTMLElement {
  return el('div', { class: 'k-stack pr-group', role: 'group', 'aria-label': caption }, eyebrow(caption), ...content);
}

export function plainInput(value: string | number | null | undefined, options: InputOptions = {}): HTMLInputElement {
  const attributes = { spellcheck: 'false', ...options.attributes };
  return textInput({ ...options, attributes, value: String(value ?? '') });
}

/** Not the browser's number field, which drops a typed comma and so turns 150,50 into 15050. */
export function numberInput(value: number | null | undefined, options: InputOptions = {}): HTMLInputElement {
  return amountInput({ ...options, value: String(value ?? '') });
}

/** For a percentage, whose comma is always a decimal mark. */
export function rateInput(value: number | null | undefined): HTMLInputElement {
  return numberInput(value, { attributes: { 'data-rate': '' } });
}

type NumberField = Pick<HTMLInputElement, 'value'> & { dataset?: DOMStringMap };

/** Null while the field is empty or holds no number. */
export function numberIn({ value, dataset }: NumberField): number | null {
  if (dataset?.rate !== undefined) return typedRate(value);
  const size = value.replace(/^\s*-/, '');
  // Payroll counts in hundredths whatever the currency.
  const cents = typedMinor(size, 'EUR', { allowZero: true });
  return cents === null ? null : (size === value ? cents : 0 - cents) / 100;
}

/** Points out an amount that cannot be read. It would be saved as none, or as the usual one. */
export function hasUnreadAmount({ card }: SheetHandle): boolean {
  const inputs = [...card.querySelectorAll<HTMLInputElement>('[data-amount]')];
  const unread = inputs.find((input) => input.value.trim() && numberIn(input) === null);
  if (!unread) return false;
  toastError('Type the amount in figures, for example 1,250.50.');
  unread.focus();
  return true;
}

type TextKey<Stored> = { [Key in keyof Stored]: Stored[Key] extends string | null ? Key : never }[keyof Stored];

/** The text fields of a form, each bound to the member of that name in a stored record. */
export function textFields<Stored>(stored: Partial<Stored> | null) {
  const inputs = new Map<TextKey<Stored>, HTMLInputElement>();
  return {
    field(key: TextKey<Stored>, label: string, options: InputOptions & { wide?: boolean } = {}): HTMLElement {
      // A line break would be dropped by the field, and the words on its two sides run together.
      const input = plainInput(String(stored?.[key] ?? '').replace(/,?\s*\n\s*/g, ', '), options);
      inputs.set(key, input);
      return field(label, input, options);
    },
    /** As typed; null when empty. */
    values: () => Object.fromEntries([...inputs].map(([key, { value }]) => [key, value || null])),
  };
}

type Line = NamedAmount & { taxable?: boolean };

interface LineListOptions {
  caption: string;
  lines: readonly Line[];
  placeholders: [label: string, amount: string];
  asksTaxable?: boolean;
  onChange?: () => void;
}

/** Monthly amounts with their labels, and a line on which to add one. What is whole on it counts before "Add" is pressed. */
export function lineList(options: LineListOptions): HTMLElement & { lines(): Line[] } {
  const { caption, placeholders, asksTaxable } = options;
  let lines = [...options.lines];
  const shown = stack({ gap: 0 });
  const label = plainInput('', {
    placeholder: placeholders[0],
    label: `${caption}: label`,
    onEnter: () => amount.focus(),
  });
  const amount = numberInput(null, { placeholder: placeholders[1], label: `${caption}: amount`, onEnter: add });
  const taxable = asksTaxable ? checkbox('taxable', { checked: true }) : null;

  function change(next: Line[]): void {
    lines = next;
    paintLines();
    label.focus();
    options.onChange?.();
  }

  function typedLine(): Line[] {
    const line = { label: label.value.trim(), amount: numberIn(amount) };
    if (!line.label || line.amount === null) return [];
    return [{ ...line, amount: line.amount, ...(taxable && { taxable: taxable.input.checked }) }];
  }

  function add(): void {
    const added = typedLine();
    if (added.length === 0) return;
    label.value = '';
    amount.value = '';
    change([...lines, ...added]);
  }

  function lineRow(line: Line): HTMLElement {
    const remove = () => change(lines.filter((other) => other !== line));
    return row(
      { class: 'pr-line' },
      truncated(line.label),
      asksTaxable && muted(line.taxable ? 'taxable' : 'non-taxable'),
      el('span', { class: 'k-amount' }, fmt(line.amount)),
      iconButton(X, `Remove ${line.label}`, { size: 'small', title: 'Remove', onClick: remove }),
    );
  }

  function paintLines(): void {
    fill(shown, lines.length > 0 ? lines.map(lineRow) : muted('None'));
  }

  paintLines();
  const element = el(
    'div',
    { class: 'sheet-field', 'data-wide': '', role: 'group', 'aria-label': caption },
    el('span', { class: 'pr-caption' }, caption),
    shown,
    row({ class: 'pr-add-line' }, label, amount, taxable, button('Add', { onClick: add })),
  );
  return Object.assign(element, { lines: () => [...lines, ...typedLine()] });
}
