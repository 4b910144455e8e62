/** What the API connectors' paying sides share. */
import { WebbankError } from '../errors';
import type { PaymentSubmitResult } from '../records';

export function refusal(message: string, code: string): WebbankError {
  return new WebbankError(message, 400, code);
}

export function sent(bankTransferId: string): PaymentSubmitResult {
  return { executed: true, bankTransferId, challenge: null, documentAttached: null };
}

/** It is not paid yet, so that what it pays is owed again should it fail. */
export function onItsWay(bankTransferId: string, state: string, where: string): PaymentSubmitResult {
  return { ...sent(bankTransferId), executed: false, onItsWay: { state, where } };
}

export function sameName(one: string, other: string): boolean {
  const bare = (name: string) =>
    name
      .normalize()
      .toLowerCase()
      .replace(/[^\p{L}\p{M}\p{N}]+/gu, '');
  return bare(one) === bare(other);
}
