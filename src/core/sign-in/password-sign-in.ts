/** Signing in with e-mail and password and, when the service asks for one, a one-time code. */

import { perRun } from '#core/base/lifecycle';
import { type Refusal, refusal } from '#core/base/refusal';
import { type NewDeviceKey, newDeviceKey } from '#core/identity/device-key';
import { NO_SECURE_STORAGE, offlineWords, signInWords } from '#core/identity/refusals';
import { encryptionAvailable } from '#core/identity/sealed-files';
import type { Answer } from '#core/network/client';
import { isOnline } from '#core/network/installation';
import { SERVICE_NAME } from '#shared/addresses';
import { ANSWER_CODES } from '#shared/answer-codes';
import { now } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import { isRecord, oneOf, text, textOrNull } from '#shared/values';
import { deviceProof } from './device-proof';
import { deviceClaim, postAuth } from './methods/handoff';
import { finishSignIn, type SignedIn } from './session';

const CHALLENGE_TTL_MS = 10 * MINUTE_MS;
const CODE_METHODS = ['none', 'email', 'authenticator', 'both'] as const;
const TIMED_OUT = 'This sign-in has timed out — enter your password again.';

export interface SignInChallenge {
  ok: true;
  challenge: string;
  /** Which code the page has to ask for, if any. */
  method: (typeof CODE_METHODS)[number];
  /** Where an e-mailed code went. */
  maskedDestination: string | null;
}

/** By challenge: the key made for the attempt, and when the service gave the challenge. */
const pending = perRun(() => new Map<string, NewDeviceKey & { at: number }>());

function prune(): void {
  for (const [challenge, { at }] of pending()) {
    if (now() - at > CHALLENGE_TTL_MS) pending().delete(challenge);
  }
}

function failedSignIn(answer: Answer | null): Refusal {
  if (!answer) return refusal(offlineWords);
  return refusal(signInWords(answer, `Sign-in failed (HTTP ${answer.status}).`), answer.code);
}

export async function start(email: string, password: string): Promise<SignInChallenge | Refusal> {
  if (!encryptionAvailable()) return refusal(NO_SECURE_STORAGE);
  if (!email.trim() || !password) return refusal('Enter your email and password.');
  if (!isOnline()) return refusal(offlineWords);
  prune();
  const key = newDeviceKey();
  const answer = await postAuth('start', { email: email.trim(), password, ...deviceClaim(key) });
  if (answer?.status !== 200 || !isRecord(answer.data)) return failedSignIn(answer);

  const challenge = text(answer.data.challenge);
  if (!challenge) return refusal(`${SERVICE_NAME} did not answer with a sign-in challenge.`);
  pending().set(challenge, { ...key, at: now() });
  return {
    ok: true,
    challenge,
    method: oneOf(answer.data.method, CODE_METHODS) ?? 'none',
    maskedDestination: textOrNull(answer.data.masked_destination),
  };
}

/**
 * After a refusal the challenge stays, so that the person can try another code. After too many it takes none any more, and
 * the code of the refusal sends the page back to the password.
 */
export async function verify(challenge: string, code?: string): Promise<SignedIn | Refusal> {
  prune();
  const key = pending().get(challenge);
  if (!key) return refusal(TIMED_OUT, ANSWER_CODES.challengeExpired);
  if (!isOnline()) return refusal(offlineWords);
  const answer = await postAuth('verify', {
    challenge,
    code: code?.trim() || undefined,
    device_proof: deviceProof(key, challenge),
  });
  if (answer?.status === 429) return { ...failedSignIn(answer), code: ANSWER_CODES.challengeExpired };
  if (answer?.status !== 200 || !answer.data) return failedSignIn(answer);
  pending().delete(challenge);
  return finishSignIn(answer.data, key.pkcs8);
}

export async function resend(challenge: string): Promise<{ ok: true } | { ok: false; error: string }> {
  if (!pending().has(challenge)) return { ok: false, error: TIMED_OUT };
  const answer = await postAuth('resend', { challenge });
  if (!answer) return { ok: false, error: offlineWords };
  if (answer.status === 200) return { ok: true };
  return { ok: false, error: signInWords(answer, `Could not send a new code (HTTP ${answer.status}).`) };
}
