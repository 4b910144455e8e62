/** The VAT rules work in decimals of the document's currency. A figure counts only when it is a finite number. */
import { currencyDecimals, roundTo, toCents } from '#shared/money';

/** A Swedish invoice asks for whole kronor, as there are no smaller coins. */
export const MOST_ROUNDED_OFF = 0.5;

export function isFigure(value: unknown): value is number {
  return Number.isFinite(value);
}

/** The absolute value of a figure; 0 when there is none. */
export function abs(value: unknown): number {
  return isFigure(value) ? Math.abs(value) : 0;
}

/** To the decimals of the document's currency, or to two where it names none. */
export function rounderFor(currency: string | null | undefined): (amount: number) => number {
  const decimals = currencyDecimals(currency);
  return (amount) => roundTo(amount, decimals);
}

export function cents(amount: unknown): number | null {
  return isFigure(amount) ? toCents(amount) : null;
}
