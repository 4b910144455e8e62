/** How the sign-in flows say no. */
import type { Answer } from '#core/network/client';
import { ANSWER_CODES } from '#shared/answer-codes';

export const offlineWords = 'No internet — connect once to sign in. Your data stays on this Mac.';
export const NO_SECURE_STORAGE =
  'This Mac’s secure storage (Keychain) is unavailable — Tolvik can’t keep you signed in safely.';

/** The service refuses a wrong one-time code as a validation failure, without an answer code. */
export function isWrongCode({ status, message }: Answer): boolean {
  return status === 422 && /code/i.test(message);
}

/** The sentence for a refused sign-in. */
export function signInWords(answer: Answer, fallback: string): string {
  const { status, code, message } = answer;
  if (status === 403 && code === ANSWER_CODES.wrongPassword) return 'Wrong email or password.';
  if (status === 429) return message || 'Too many attempts — wait a minute and try again.';
  if (code === ANSWER_CODES.challengeExpired)
    return 'That code has expired — send a new one, or enter your password again.';
  if (isWrongCode(answer)) return 'That code isn’t right — check it and try again.';
  return message || fallback;
}
