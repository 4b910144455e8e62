import { el, flag } from './el';
import { fmtMoney } from './format';

/**
 * An amount in major units. As a `flow`, money in is green and carries a plus; money out is plain
 * text either way.
 */
export function amount(major: number, currency: string | null, { flow }: { flow?: boolean } = {}): HTMLElement {
  const isIn = Boolean(flow) && major > 0;
  return amountText(`${isIn ? '+' : ''}${fmtMoney(major, currency)}`, { isIn });
}

/** An amount that is already in words. */
export function amountText(text: string, { isIn }: { isIn?: boolean } = {}): HTMLElement {
  return el('span', { class: 'k-amount', 'data-in': flag(isIn) }, text);
}

/**
 * An amount in words as the figure of a card or, when `large`, of a screen. Its cents are set smaller.
 * An `inline` one stands within a line.
 */
export function headlineAmount(
  text: string,
  { large, inline }: { large?: boolean; inline?: boolean } = {},
): HTMLElement {
  const [, whole = text, cents] = /^(.*)(\.\d+\D*)$/.exec(text) ?? [];
  return el(
    inline ? 'span' : 'div',
    { class: 'k-figure-value', 'data-large': flag(large) },
    // Where lines may break, "ISK 224,875,576" takes two rather than run into the next figure.
    whole.replace('\u00A0', ' '),
    cents && el('small', {}, cents),
  );
}
