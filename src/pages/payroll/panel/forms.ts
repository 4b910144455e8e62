/** The payroll's forms. A refusal is shown as a toast, and the form stays as it was typed. */
import { type Action, button } from '#pages/kit/button';
import { UNREAD_DAY, unreadDay } from '#pages/kit/date-field';
import { type Content, el } from '#pages/kit/el';
import { amountInput, field, type InputOptions, textInput } from '#pages/kit/field';
import { openSheet, type SheetHandle } from '#pages/kit/sheets';
import { type SheetCardOptions, sheetCard } from '#pages/kit/sheets/card';
import { eyebrow } from '#pages/kit/text';
import { toastError } from '#pages/kit/toast';
import { typedMinor, typedRate } from '#shared/typed-amount';

export const NARROW_FORM = 460;

interface FormOptions extends Omit<SheetCardOptions, 'footer'> {
  focus?: HTMLElement;
  /** It was filled from a document. */
  isFilled?: boolean;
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
  card.dataset.form = options.isFilled ? 'filled' : '';
  const form = openSheet({ card, focus, backdropCloses: false });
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

/** Points out an amount or a date that cannot be read. It would be saved as none, or as the usual one. */
export function hasUnreadField({ card }: SheetHandle): boolean {
  const day = unreadDay(card);
  if (day) {
    toastError(UNREAD_DAY);
    day.focus();
    return true;
  }
  const inputs = [...card.querySelectorAll<HTMLInputElement>('[data-amount]')];
  const unread = inputs.find((input) => input.value.trim() && numberIn(input) === null);
  if (!unread) return false;
  askForFigures(unread);
  return true;
}

export function askForFigures(input: HTMLInputElement): void {
  toastError('Type the amount in figures, for example 1,250.50.');
  input.focus();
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
