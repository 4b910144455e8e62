import { runAction } from './button';
import { type Attributes, type Content, el, flag, uniqueId } from './el';
import type { Choice } from './field';
import { type Icon, icon } from './icon';

interface TickOptions {
  checked?: boolean;
  disabled?: boolean;
  hint?: Content;
  /** Keeps the label for screen readers only, as in a table's cell. */
  labelHidden?: boolean;
  /** When this fails, the failure is shown and the control goes back. */
  onChange?: (checked: boolean) => unknown;
}

/** A labelled checkbox or switch; `input.checked` is its state. */
export type Tick = HTMLLabelElement & { input: HTMLInputElement };

export function checkbox(label: Content, options: TickOptions = {}): Tick {
  return tick(label, {}, options);
}

/** A switch, for a setting that takes effect at once. */
export function toggle(label: Content, options: TickOptions = {}): Tick {
  return tick(label, { role: 'switch' }, options);
}

interface RadioOptions<Value extends string> {
  label: string;
  value?: NoInfer<Value> | null;
  /** Draws each choice as a card, for a decision that deserves the room. */
  cards?: boolean;
  disabled?: boolean;
  onChange?: (value: Value) => void;
}

export function radioGroup<Value extends string>(
  choices: readonly (Choice<Value> & { hint?: Content; icon?: Icon; end?: Content })[],
  options: RadioOptions<Value>,
): HTMLElement {
  const name = uniqueId('radios');
  const radios = choices.map((choice) => {
    const input = el('input', {
      type: 'radio',
      name,
      value: choice.value,
      checked: flag(choice.value === options.value),
      disabled: flag(options.disabled || choice.disabled),
    });
    input.addEventListener('change', () => options.onChange?.(choice.value));
    return el(
      'label',
      { class: 'k-choice' },
      input,
      words(choice.label, choice.hint),
      choice.icon && icon(choice.icon),
      choice.end,
    );
  });
  return el(
    'div',
    { class: 'k-radios', role: 'radiogroup', 'aria-label': options.label, 'data-cards': flag(options.cards) },
    radios,
  );
}

function tick(label: Content, attributes: Attributes, options: TickOptions): Tick {
  const { checked, disabled, hint, labelHidden, onChange } = options;
  const input = el('input', { type: 'checkbox', checked: flag(checked), disabled: flag(disabled), ...attributes });
  const save = async (wanted: boolean) => {
    try {
      await onChange?.(wanted);
    } catch (error) {
      input.checked = !wanted;
      throw error;
    }
  };
  input.addEventListener('click', (event) => {
    if (input.hasAttribute('aria-busy')) event.preventDefault();
  });
  if (onChange) input.addEventListener('change', () => runAction(input, () => save(input.checked)));
  const text = labelHidden ? el('span', { class: 'sr-only' }, label) : words(label, hint);
  return Object.assign(el('label', { class: 'k-choice' }, input, text), { input });
}

function words(label: Content, hint: Content): HTMLElement {
  return el('span', { class: 'k-choice-words' }, el('span', {}, label), hint && el('small', {}, hint));
}
