/** The engine's arithmetic. Every amount is a whole number of cents, whatever the currency. */
import { currencyDecimals } from '#shared/money';

/** The least that can be paid, in cents: nobody can be paid a part of a yen. */
export function leastCents(currency: string): number {
  return currencyDecimals(currency) === 0 ? 100 : 1;
}

export function payable(cents: number, currency: string): number {
  const least = leastCents(currency);
  return least === 1 ? cents : roundHalfUpDiv(cents, least) * least;
}

export function fromCents(cents: number): number {
  return cents / 100;
}

/** "1234.50", for a line's explanation. */
export function centsText(cents: number): string {
  return fromCents(cents).toFixed(2);
}

/** Halves go away from zero. */
export function roundHalfUpDiv(numerator: number, divisor: number): number {
  const rounded = Math.floor((2 * Math.abs(numerator) + divisor) / (2 * divisor));
  return numerator < 0 ? 0 - rounded : rounded;
}

/** The rate counts to a hundredth of a percent. */
export function pctOf(baseCents: number, rate: number): number {
  return roundHalfUpDiv(baseCents * Math.round(rate * 100), 10_000);
}

export function proRate(cents: number, daysWorked: number, daysInPeriod: number): number {
  return daysWorked >= daysInPeriod ? cents : roundHalfUpDiv(cents * daysWorked, daysInPeriod);
}
