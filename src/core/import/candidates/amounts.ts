import { AMOUNT_EPS } from '#core/reconcile/candidates';

/** To the cent and without their signs. A missing amount is the same as none. */
export function isSameAmount(one: number | null, other: number | null): boolean {
  return one !== null && other !== null && Math.abs(Math.abs(one) - Math.abs(other)) <= AMOUNT_EPS;
}

/** A missing currency contradicts none. */
export function currenciesAgree(one: string | null, other: string | null): boolean {
  return !one || !other || one.toUpperCase() === other.toUpperCase();
}
