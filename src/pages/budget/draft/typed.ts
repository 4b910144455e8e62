/** Figures as they are typed into the budget's fields. Each reader answers null for what is no figure of zero or more. */
import { typedHundredths } from '#shared/typed-amount';

export function typedMoney(text: string, ccy: string): number | null {
  return typedHundredths(text, ccy, { allowZero: true, allowSign: true });
}

/** A price, a share or a length in hundredths. Unlike a sum of money it may be typed more finely, and is rounded. */
export function typedDecimal(text: string): number | null {
  const [, kept = text, next = '0'] = /^(.*\.\d\d)(\d)\d*\s*$/.exec(text) ?? [];
  const hundredths = typedMoney(kept.replace(/\.$/, ''), 'EUR');
  return hundredths === null ? null : hundredths + (Number(next) >= 5 ? 1 : 0);
}

/** Cut to a whole number. */
export function typedQuantity(text: string): number | null {
  const hundredths = typedMoney(text.replace(/\.\d*\s*$/, ''), 'EUR');
  return hundredths === null ? null : Math.trunc(hundredths / 100);
}
