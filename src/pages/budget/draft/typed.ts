/** Figures as they are typed into the budget's fields. Each reader answers null for what is no figure of zero or more. */
import { toCents } from '#shared/money';
import { typedHundredths, typedInAnyMarks, typedRate } from '#shared/typed-amount';

export function typedMoney(text: string, ccy: string): number | null {
  return typedHundredths(text, ccy, { allowZero: true, allowSign: true });
}

/** A share, a length or a litre's price in hundredths. It may be typed more finely, and is rounded. */
export function typedDecimal(text: string): number | null {
  const figure = typedRate(text);
  return figure === null ? null : toCents(figure);
}

/** What one of a line's parts costs. */
export function typedPrice(text: string, unit: string | null | undefined, ccy: string): number | null {
  return unit === 'L' ? typedDecimal(text) : typedMoney(text, ccy);
}

/** Cut to a whole number, so that "1.200" can only be twelve hundred. */
export function typedQuantity(text: string): number | null {
  const hundredths = typedInAnyMarks(text, 'EUR', { allowZero: true });
  return hundredths === null ? null : Math.trunc(hundredths / 100);
}
