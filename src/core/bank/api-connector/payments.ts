/** What the API connectors' paying sides share. */
import { WebbankError } from '../errors';
import type { PaymentSubmitResult } from '../records';

export function refusal(message: string, code: string): WebbankError {
  return new WebbankError(message, 400, code);
}

export function sent(bankTransferId: string): PaymentSubmitResult {
  return { executed: true, bankTransferId, challenge: null, documentAttached: null };
}

export function sameName(one: string, other: string): boolean {
  const bare = (name: string) =>
    name
      .normalize()
      .toLowerCase()
      .replace(/[^\p{L}\p{M}\p{N}]+/gu, '');
  return bare(one) === bare(other);
}
