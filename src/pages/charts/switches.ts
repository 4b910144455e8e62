/*
 * Builds buttons whose state lives in their `aria-pressed` attribute, which the click handlers
 * read back instead of a variable. One shared builder makes the segmented switches, and the two
 * exported forms differ in who moves the pressed mark after a click.
 */
import { h } from './elements';

type Choice<Value> = readonly [value: Value, text: string, disabled?: boolean];

const isPressed = (button: Element) => button.getAttribute('aria-pressed') === 'true';

function segmented<Value>(
  label: string,
  choices: readonly Choice<Value>[],
  current: Value,
  onPress: (value: Value, button: HTMLElement) => void,
): HTMLElement {
  const buttons = choices.map(([value, text, disabled]) => {
    // Compared with `===`, so `current` must be one of the values in `choices` for a button to
    // start pressed.
    const button = h('button', { type: 'button', text, disabled, 'aria-pressed': String(value === current) });
    button.addEventListener('click', () => {
      // A press on the current choice is ignored, so the callback runs only for another one.
      if (!isPressed(button)) onPress(value, button);
    });
    return button;
  });
  const group = h('div', { class: 'qzc-seg', role: 'group', 'aria-label': label }, ...buttons);
  // A card may itself be clickable.
  group.addEventListener('click', (event) => event.stopPropagation());
  return group;
}

/** A segmented switch that only reports a press: its caller draws it again. */
export function seg<Value>(
  label: string,
  choices: readonly Choice<Value>[],
  current: NoInfer<Value>,
  onChange: (value: Value) => void,
): HTMLElement {
  return segmented(label, choices, current, (value) => onChange(value));
}

/** A segmented switch that keeps its own state. */
export function segSwitch<Value>(
  label: string,
  choices: readonly Choice<Value>[],
  current: NoInfer<Value>,
  onChange: (value: Value) => void,
): HTMLElement {
  const group = segmented(label, choices, current, (value, pressed) => {
    // The marks move before the callback runs, so it already finds the new state in the buttons.
    for (const button of group.children) button.setAttribute('aria-pressed', String(button === pressed));
    onChange(value);
  });
  return group;
}

export function toggleButton(label: string, on: boolean, onChange: (on: boolean) => void): HTMLButtonElement {
  const button = h('button', { type: 'button', class: 'qzc-btn', text: label, 'aria-pressed': String(on) });
  button.addEventListener('click', (event) => {
    event.stopPropagation();
    const next = !isPressed(button);
    button.setAttribute('aria-pressed', String(next));
    onChange(next);
  });
  return button;
}
