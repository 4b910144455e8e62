/** What the API connectors' paying sides share. */
import { isRecent } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import { WebbankError } from '../errors';
import type { PaymentOrder, PaymentSubmitResult } from '../records';

/** Longer than a payment takes over a slow line. */
const IN_TIME_MS = 10 * MINUTE_MS;
const SLEPT =
  'This Mac slept before the payment was sent. Send it again: what others have paid meanwhile is then looked at first.';

export function refusedPayment(message: string, code: string): WebbankError {
  return new WebbankError(message, 400, code);
}

/** Called before each request that pays. While the computer slept, a colleague may have made the same payment. */
export function assertInTime({ askedAt }: Pick<PaymentOrder, 'askedAt'>): void {
  if (!isRecent(askedAt, IN_TIME_MS)) throw new WebbankError(SLEPT, 0, 'SLEPT');
}

export function sent(bankTransferId: string): PaymentSubmitResult {
  return { executed: true, bankTransferId, challenge: null, documentAttached: null };
}

/** It is not paid yet, so that what it pays is owed again should it fail. */
export function onItsWay(bankTransferId: string, state: string, where: string): PaymentSubmitResult {
  return { ...sent(bankTransferId), executed: false, onItsWay: { state, where } };
}

/** Of payees that the bank has saved. Whoever checks the payment there reads that very name, so one supplier’s other won’t do. */
export function sameName(one: string, other: string): boolean {
  const bare = (name: string) =>
    name
      .normalize()
      .toLowerCase()
      .replace(/[^\p{L}\p{M}\p{N}]+/gu, '');
  return bare(one) === bare(other);
}
