/** The service's passkey routes, and the words for what they refuse. */

import { type Refusal, refusal } from '#core/base/refusal';
import { type Answer, type HttpMethod, personCall } from '#core/network/client';
import { personUrl } from '#core/network/endpoint';
import { SERVICE_NAME } from '#shared/addresses';
import { SERVICE_UNREACHABLE } from '#shared/errors';
import { loadSession } from '../session-store';
import { ownWords, routeClosed, SIGN_IN_CODES, TOO_MANY_TRIES } from '../sign-in-words';

export const UNREADABLE_REQUEST = `${SERVICE_NAME}’s passkey request could not be read — try again.`;

const USE_PASSWORD = 'use your password for now';
const USE_CODE = 'enter your code, or sign in again, for now';

/** For a service that does not take a call yet: what it is, and what the person can do meanwhile. */
const CALLS = {
  signIn: ['passkey sign-in', USE_PASSWORD],
  stepUp: ['a passkey here', USE_CODE],
  actProof: ['a passkey here', 'try again in a moment'],
  signInHandoff: ['a passkey sign-in from the browser', USE_PASSWORD],
  stepUpHandoff: ['a passkey renewal from the browser', USE_CODE],
  handoffPoll: ['this hand-off', USE_PASSWORD],
  list: ['the passkey list', 'your passkeys show here once it does'],
  add: ['a new passkey', `add one on ${SERVICE_NAME} in your browser meanwhile`],
  remove: ['removing a passkey', `remove it on ${SERVICE_NAME} in your browser meanwhile`],
} as const;

/**
 * Taken from the table's keys, so a new call needs its two phrases there before it can be named
 * anywhere.
 */
export type PasskeyCall = keyof typeof CALLS;

/**
 * Goes from the most exact reason to the most general, and the first that fits wins. The closed
 * route comes first because only there can the person be told what to do meanwhile; the bare
 * status comes last.
 */
export function serverWords(answer: Answer, call: PasskeyCall): string {
  const { status, code, message } = answer;
  const [what, meanwhile] = CALLS[call];
  if (code === SIGN_IN_CODES.routeClosed) {
    // The final mark is cut so that the sentence can run on: "Not open." becomes "Not open on",
    // then the service's name, "yet" and the advice.
    return `${(message || 'This passkey call is not open').replace(/[.!?]$/, '')} on ${SERVICE_NAME} yet — ${meanwhile}.`;
  }
  if (routeClosed(answer)) return `${SERVICE_NAME} does not take ${what} yet — ${meanwhile}.`;
  // Asked before the status is looked at, so wording found for this answer is preferred to the
  // general line for 429 or 5xx.
  const own = ownWords(answer);
  if (own) return own;
  if (status === 429) return TOO_MANY_TRIES;
  if (status >= 500) return `${SERVICE_NAME} could not answer (HTTP ${status}) — try again in a moment.`;
  // A 400 with the code `bad_id` ends in "(HTTP 400 · bad_id)"; without a code, only the status is
  // shown.
  return `${SERVICE_NAME} refused it (HTTP ${status}${code === null ? '' : ` · ${code}`}).`;
}

/**
 * The refusal carries the service's code only when there was an answer. `unanswered` lets a caller
 * replace the sentence for silence.
 */
export function refusedCall(answer: Answer | null, call: PasskeyCall, unanswered = SERVICE_UNREACHABLE): Refusal {
  return answer ? refusal(serverWords(answer, call), answer.code) : refusal(unanswered);
}

/** Null when no answer came. */
export function callAsPerson(method: HttpMethod, path: string, body?: unknown): Promise<Answer | null> {
  // A rejected call becomes null, so callers need no `try`. An answer with an error status is
  // still an answer, and they must check its status.
  return personCall(method, personUrl(path), null, body).catch(() => null);
}

export function sessionView(): { active: boolean; godmode: boolean; stepUpMethods: string[] } {
  const session = loadSession();
  // A session in another state is treated like none at all, so its `godmode` and methods do not
  // show through.
  if (session?.state !== 'active') return { active: false, godmode: false, stepUpMethods: [] };
  return { active: true, godmode: session.godmode, stepUpMethods: session.stepUpMethods ?? [] };
}
