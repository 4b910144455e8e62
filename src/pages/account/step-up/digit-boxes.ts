/*
 * Spreads a one-time code over a row of inputs and joins it again on request. Typing, pasting and
 * Backspace in an empty box share one path, which writes the digits, moves the caret and reports
 * the change. The inputs themselves hold the code; no copy is kept beside them.
 */
import { el } from '#pages/kit/el';
import { range } from '#shared/collections';
import { CODE_LENGTH, digitsOnly, onDigitsPasted } from '../controls';

interface DigitBoxes {
  node: HTMLElement;
  code(): string;
  /** Empties the boxes and puts the caret in the first. */
  clear(): void;
}

/** A code as six boxes, each of which can be corrected by itself. */
export function digitBoxes(label: string, { onChange, onEnter }: { onChange(): void; onEnter(): void }): DigitBoxes {
  const boxes = range(CODE_LENGTH).map((place) =>
    el('input', {
      type: 'text',
      inputmode: 'numeric',
      autocomplete: place === 0 ? 'one-time-code' : 'off',
      'aria-label': `Digit ${place + 1}`,
    }),
  );

  function spread(from: number, digits: string): void {
    // No digits still means one box, which is emptied. '123' from index 2 fills 2 to 4 and moves
    // the caret to 5; digits past the last box are dropped.
    for (const [offset, box] of boxes.slice(from, from + (digits.length || 1)).entries())
      box.value = digits[offset] ?? '';
    boxes[Math.min(from + digits.length, CODE_LENGTH - 1)]?.focus();
    onChange();
  }

  function onKey(event: KeyboardEvent, place: number): void {
    // In a filled box Backspace is left to the browser, whose input event then leads to spread.
    if (event.key === 'Backspace' && place > 0 && !boxes[place]?.value) spread(place - 1, '');
    else if (event.key === 'ArrowLeft') boxes[place - 1]?.focus();
    else if (event.key === 'ArrowRight') boxes[place + 1]?.focus();
    else if (event.key === 'Enter') onEnter();
    else return;
    event.preventDefault();
  }

  for (const [place, box] of boxes.entries()) {
    box.addEventListener('input', () => spread(place, digitsOnly(box.value)));
    box.addEventListener('keydown', (event) => onKey(event, place));
    onDigitsPasted(box, (digits) => spread(place, digits));
  }
  return {
    node: el('div', { class: 'tca-digits', role: 'group', 'aria-label': label }, boxes),
    code: () => boxes.map(({ value }) => value).join(''),
    // Does not call onChange, unlike an edit by the person.
    clear() {
      for (const box of boxes) box.value = '';
      boxes[0]?.focus();
    },
  };
}
