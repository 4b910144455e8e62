/** A new account from an e-mail address, the code sent to it, a name and a password. */

import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { type Refusal, refusal } from '#core/base/refusal';
import { type NewDeviceKey, newDeviceKey } from '#core/identity/device-key';
import { cannotBegin, offlineWords, routeClosed, serverWords } from '#core/identity/sign-in-words';
import type { Answer } from '#core/network/client';
import { isOnline } from '#core/network/installation';
import { SERVICE_NAME } from '#shared/addresses';
import { ANSWER_CODES } from '#shared/answer-codes';
import { now } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import { type SignUpField, signUpProblem } from '#shared/sign-up';
import { hasEmailShape } from '#shared/text';
import { record, textOrNull } from '#shared/values';
import { deviceProof } from '../device-proof';
import { finishSignIn, type SignedIn } from '../session';
import { deviceClaim, postAuth } from './handoff';

/**
 * Counted from the moment the service answered the start. The comparison is strict, so an entry
 * exactly ten minutes old still counts as live.
 */
const SIGNUP_TTL_MS = 10 * MINUTE_MS;

/**
 * `field` keeps the person on the form with one input marked, while `restart` means that the
 * challenge held by the page leads nowhere any more.
 */
export interface SignupRefusal extends Refusal {
  /** The form field that the error belongs to. */
  field?: SignUpField;
  /** The page goes back to the first step. */
  restart?: true;
}

/**
 * The page gets the challenge as its handle and passes it back to `signupVerify`. The key and the
 * e-mail address stay here in `pending`.
 */
export type SignupStarted = { ok: true; challenge: string; maskedDestination: string | null } | Refusal;

/** By answer code. `words` serve when the service gives none; with `spent` the challenge is of no further use. */
const REFUSALS: Record<number, Pick<SignupRefusal, 'field' | 'restart'> & { words: string; spent?: true }> = {
  2016: { words: 'This sign-up has expired — start again.', restart: true, spent: true },
  2241: { words: 'This email already has a Tolvik account — sign in instead.', restart: true, spent: true },
  2242: { words: 'Choose another password.', field: 'password' },
  2243: { words: 'Enter your name.', field: 'name' },
  2001: { words: 'That code is not right — try again.', field: 'code' },
  2093: { words: 'This computer could not prove its key — start again.', restart: true },
};

/** By challenge. */
const pending = perRun(() => new Map<string, { key: NewDeviceKey; email: string; at: number }>());

/**
 * No timer runs this: both steps call it first, so the key of an abandoned sign-up stays in memory
 * until somebody starts or verifies again. Deleting from a Map while walking it is allowed in
 * JavaScript.
 */
function pruneSignups(): void {
  for (const [challenge, { at }] of pending()) {
    if (now() - at > SIGNUP_TTL_MS) pending().delete(challenge);
  }
}

/**
 * Checks what can be known locally before making a key, then sends the address with a claim on
 * that key. A sign-up is remembered only once the service has given a challenge, so a failed start
 * leaves nothing behind.
 */
export async function signupStart(typed: string): Promise<SignupStarted> {
  const email = typed.trim();
  if (!hasEmailShape(email)) return refusal('Enter your email address.');
  const obstacle = cannotBegin(offlineWords);
  if (obstacle) return obstacle;
  pruneSignups();
  const key = newDeviceKey();
  const answer = await postAuth('signup/start', { email, ...deviceClaim(key) });
  if (!answer) return refusal(offlineWords);
  // A 200 without data counts as a failure too, because there would be no challenge to go on with.
  if (answer.status !== 200 || !answer.data) {
    const words = routeClosed(answer)
      ? `Creating an account in the app is not open on ${SERVICE_NAME} yet — create it on ${SERVICE_NAME} in your browser.`
      : serverWords(answer, `${SERVICE_NAME} could not start your account — try again.`);
    return refusal(words, answer.code);
  }
  const data = record(answer.data);
  const challenge = textOrNull(data.challenge);
  if (!challenge) return refusal(`${SERVICE_NAME} did not answer with a sign-up to finish — try again.`);
  // The key has to be the one claimed above, since the second step signs the challenge with it.
  // The address is kept because `signUpProblem` checks the form against it.
  pending().set(challenge, { key, email, at: now() });
  return { ok: true, challenge, maskedDestination: textOrNull(data.masked_destination) };
}

/**
 * Turns the answer's code into words and hints for the page. With 2242 it gives `field:
 * 'password'` and keeps the challenge for another try; with 2241 it gives `restart: true` and
 * forgets the challenge. A missing or unlisted code gets the general words and no hint.
 */
function refusedSignup(challenge: string, answer: Answer): SignupRefusal {
  // `words` and `spent` are taken out here so that `hints` carries nothing but `field` and
  // `restart` to the page.
  const { words, spent, ...hints } = REFUSALS[answer.code ?? 0] ?? {
    words: 'Your account could not be created — try again.',
  };
  if (spent) pending().delete(challenge);
  return { ...refusal(serverWords(answer, words), answer.code), ...hints };
}

export async function signupVerify(
  challenge: string,
  code: string,
  name: string,
  password: string,
): Promise<(SignedIn & { newAccount: boolean }) | SignupRefusal> {
  // Has to come before the lookup, or a sign-up past its time would still be found and sent.
  pruneSignups();
  const signup = pending().get(challenge);
  if (!signup) {
    return { ...refusal('This sign-up has timed out — start again.', ANSWER_CODES.challengeExpired), restart: true };
  }
  // Codes are often pasted with gaps, so '123 456' becomes '123456'. The password is left exactly
  // as typed, spaces included.
  const form = { code: code.replace(/\s/g, ''), name: name.trim(), password };
  const problem = signUpProblem(form, signup.email);
  // Nothing has been sent yet and the entry stays, so the person can correct the field and submit
  // again with the same challenge.
  if (problem) return { ...refusal(problem.error), field: problem.field };
  if (!isOnline()) return refusal(offlineWords);

  const answer = await postAuth('signup/verify', {
    challenge,
    ...form,
    device_proof: deviceProof(signup.key, challenge),
  });
  // With no answer the challenge is kept, and the same form can be sent again until the ten
  // minutes are over.
  if (!answer) return refusal(offlineWords);
  if (answer.status !== 200 || !answer.data) return refusedSignup(challenge, answer);
  // Forgotten before the session is set up: the service has accepted the challenge, so if
  // `finishSignIn` refuses, a repeat is told to start again.
  pending().delete(challenge);
  const signedIn = await finishSignIn(answer.data, signup.key.pkcs8);
  if (!signedIn.ok) return signedIn;
  log.info('[signin] a new sign-in with no company yet was created and signed in');
  return { ...signedIn, newAccount: record(answer.data).new_account === true };
}
