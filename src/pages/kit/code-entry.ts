import { el } from './el';

interface CodeOptions {
  label: string;
  length?: number;
  onInput?: (digits: string) => void;
  /** Runs when the last digit is typed or pasted. */
  onComplete?: (code: string) => void;
}

/**
 * A one-time code, a box for each digit. One real input lies over the boxes, so that pasting,
 * autofill and screen readers work as they do anywhere.
 */
export function codeEntry(
  options: CodeOptions,
): HTMLElement & { input: HTMLInputElement; setValue(code: string): void } {
  const { label, length = 6, onInput, onComplete } = options;
  const input = el('input', { inputmode: 'numeric', autocomplete: 'one-time-code', 'aria-label': label });
  const boxes = Array.from({ length }, () => el('span', { 'aria-hidden': 'true' }));
  let code = '';

  const setValue = (text: string) => {
    code = text.replace(/\D/g, '').slice(0, length);
    input.value = code;
    boxes.forEach((box, index) => {
      box.textContent = code[index] ?? '';
      box.toggleAttribute('data-next', index === Math.min(code.length, length - 1));
    });
  };
  input.addEventListener('input', () => {
    const before = code;
    setValue(input.value);
    if (code === before) return;
    onInput?.(code);
    if (code.length === length) onComplete?.(code);
  });
  // The caret cannot be seen, so it stays at the end.
  input.addEventListener('selectionchange', () => {
    const isCaret = input.selectionStart === input.selectionEnd;
    if (isCaret && input.selectionEnd !== code.length) input.setSelectionRange(code.length, code.length);
  });
  setValue('');
  return Object.assign(el('div', { class: 'k-code' }, boxes, input), { input, setValue });
}
