/** The fields and marks that several account screens share. */
import './account.css';
import type { Provider } from '#core/sign-in/methods/provider';
import { svg } from '#pages/kit/el';
import { codeInput, textInput } from '#pages/kit/field';

/**
 * Both the cut in digitsOnly and the checks before a code is sent rely on this length.
 */
export const CODE_LENGTH = 6;

export function digitsOnly(typed: string): string {
  // Other characters go before the cut: "123 456" gives "123456", while cutting first would leave
  // "12345". Text without digits gives the empty text.
  return typed.replace(/\D/g, '').slice(0, CODE_LENGTH);
}

/** Takes six digits and nothing else; a pasted code replaces what was there. */
export function codeField(label = '6-digit code', onInput?: (code: string) => void): HTMLInputElement {
  const take = (typed: string) => {
    // The cleaned text is written back first, so onInput hears exactly what the field shows.
    // Setting a value from code fires no input event, so this does not call itself.
    input.value = digitsOnly(typed);
    onInput?.(input.value);
  };
  const input: HTMLInputElement = codeInput({
    label,
    placeholder: '••••••',
    maxLength: CODE_LENGTH,
    onInput: take,
  });
  // A paste taken over causes no input event of its own, so it is given the same function as
  // typing.
  onDigitsPasted(input, take);
  return input;
}

/** Takes over a paste that holds digits, before the field's length limit can cut it. */
export function onDigitsPasted(input: HTMLInputElement, take: (digits: string) => void): void {
  input.addEventListener('paste', (event) => {
    const digits = digitsOnly(event.clipboardData?.getData('text') ?? '');
    // Without digits the paste is left to the browser and the field's usual handling.
    if (!digits) return;
    // Stops the browser from inserting the text as well; from here on the callback has to fill the
    // field.
    event.preventDefault();
    take(digits);
  });
}

export function emailField(autocomplete: 'username' | 'email', value = ''): HTMLInputElement {
  return textInput({ type: 'email', value, placeholder: 'name@company.example', attributes: { autocomplete } });
}

export function passwordField(autocomplete: 'current-password' | 'new-password'): HTMLInputElement {
  return textInput({ type: 'password', attributes: { autocomplete } });
}

export function selectAll(input: HTMLInputElement): void {
  input.focus();
  input.select();
}

/**
 * Every path is drawn for the 24 by 24 box that providerMark sets, and shown at 16. The Record
 * type makes a provider without a mark a compile error.
 */
const MARKS: Record<Provider, [fill: string, outline: string][]> = {
  google: [
    ['#4285f4', 'M22 12.2c0-.7-.1-1.4-.2-2H12v3.9h5.6a4.8 4.8 0 0 1-2.1 3.1v2.6h3.4c2-1.8 3.1-4.5 3.1-7.6Z'],
    ['#34a853', 'M12 22c2.8 0 5.2-.9 6.9-2.2l-3.4-2.6a6.2 6.2 0 0 1-9.3-3.3H2.8v2.6A10.3 10.3 0 0 0 12 22Z'],
    ['#fbbc05', 'M6.2 13.9a6 6 0 0 1 0-3.8V7.5H2.8a10 10 0 0 0 0 9Z'],
    ['#ea4335', 'M12 6c1.5 0 2.9.5 4 1.5l2.9-2.9A10.3 10.3 0 0 0 2.8 7.5l3.4 2.6A6.1 6.1 0 0 1 12 6Z'],
  ],
  apple: [
    [
      'var(--text)',
      'M17 12.6c0-2.4 2-3.6 2.1-3.7-1.2-1.7-3-1.9-3.6-1.9-1.5-.2-3 .9-3.7.9-.8 0-2-.9-3.2-.9C5.9 7 3.5 9.2 3.5 13c0 4.2 3 9 5.3 9 1.2 0 1.7-.8 3.2-.8s1.9.8 3.2.8c2 0 3.8-3.3 4.4-5.4-.1 0-2.6-1-2.6-4ZM14.6 5.3c.7-.8 1.1-2 1-3.1-1 0-2.2.7-2.9 1.5-.6.7-1.2 1.9-1 3 1.1.1 2.2-.6 2.9-1.4Z',
    ],
  ],
};

/** A provider's mark, in its own colours. */
export function providerMark(provider: Provider): SVGSVGElement {
  return svg(
    'svg',
    { class: 'tca-mark', viewBox: '0 0 24 24', width: 16, height: 16, 'aria-hidden': 'true' },
    MARKS[provider].map(([fill, d]) => svg('path', { d, style: `fill: ${fill}` })),
  );
}
