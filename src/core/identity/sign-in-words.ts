/** How the sign-in flows read the service's refusals and put them into words. */

import { type Refusal, refusal } from '#core/base/refusal';
import type { Answer } from '#core/network/client';
import { isOnline } from '#core/network/installation';
import { SERVICE_NAME } from '#shared/addresses';
import { encryptionAvailable } from './sealed-files';

export const SIGN_IN_CODES = {
  needsStepUp: 2212,
  routeClosed: 2215,
  handoffRefused: 2217,
  handoffExpired: 2218,
  otherDevice: 2219,
} as const;

export const offlineWords = 'No internet — connect to sign in. Your data stays on this computer.';
export const secureWords = 'This computer’s secure storage is unavailable — Tolvik can’t keep you signed in safely.';
export const SIGN_IN_FIRST = 'Sign in to Tolvik first.';
export const UNUSABLE_ANSWER = `${SERVICE_NAME}’s answer could not be used — try again.`;
export const TOO_MANY_TRIES = 'Too many tries — wait a few minutes and try again.';
export const SERVICE_TROUBLE = `${SERVICE_NAME} could not answer — try again in a moment.`;

/** With `canceled` the person gave up; `error` is then empty, and nothing is shown. */
export type CancelableRefusal = Refusal & { canceled?: true };

export function canceled(): CancelableRefusal {
  return { ...refusal(''), canceled: true };
}

/** Why no sign-in can begin on this computer now, if none can. */
export function cannotBegin(noInternet: string): Refusal | null {
  if (!encryptionAvailable()) return refusal(secureWords);
  return isOnline() ? null : refusal(noInternet);
}

/** Whether the service does not offer the route yet. */
export function routeClosed({ status, code }: Answer): boolean {
  return code === SIGN_IN_CODES.routeClosed || (code === null && (status === 404 || status === 405));
}

export function sentence(message: string): string {
  return /[.!?]$/.test(message) ? message : `${message}.`;
}

/** What the service itself said, if it said anything. */
export function ownWords({ message }: Answer): string | null {
  return message && message !== 'OK' ? sentence(message) : null;
}

export function serverWords(answer: Answer, fallback: string): string {
  if (answer.status === 429 && !answer.message) return TOO_MANY_TRIES;
  return ownWords(answer) ?? (answer.status >= 500 ? SERVICE_TROUBLE : fallback);
}
