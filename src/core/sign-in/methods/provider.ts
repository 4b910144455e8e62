/** Signing in with Google or Apple. */

import { emit } from '#bridge/events';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { refusal } from '#core/base/refusal';
import { newDeviceKey } from '#core/identity/device-key';
import {
  type CancelableRefusal,
  cannotBegin,
  offlineWords,
  routeClosed,
  serverWords,
} from '#core/identity/sign-in-words';
import type { Answer } from '#core/network/client';
import { SERVICE_NAME } from '#shared/addresses';
import { isKeyOf } from '#shared/values';
import { finishSignIn, type SignedIn } from '../session';
import { type HandoffProgress, HandoffSlot } from './browser-handoff';
import { deviceClaim, postAuth } from './handoff';

/**
 * The keys are the accepted purposes and also make up the `Provider` type, so a new entry here
 * widens both.
 */
const PROVIDER_NAMES = { google: 'Google', apple: 'Apple' };
const PROVIDER_CLOSED = 2262;

export type Provider = keyof typeof PROVIDER_NAMES;

export interface ProviderProgress extends HandoffProgress {
  purpose: Provider;
}

/**
 * Both providers share one slot, so starting with Apple cancels a Google sign-in that is still
 * open.
 */
const slot = perRun(() => new HandoffSlot());

/**
 * Words a refusal of the start and of a poll alike. A closed route or provider is judged before
 * the single codes.
 */
export function providerWords(purpose: Provider, answer: Answer): string {
  const name = PROVIDER_NAMES[purpose];
  if (routeClosed(answer) || answer.code === PROVIDER_CLOSED) {
    return `Signing in with ${name} is not open on ${SERVICE_NAME} yet — use your email for now.`;
  }
  const byCode: Record<number, string> = {
    2260: `No Tolvik account uses this ${name} account yet — create one, or sign in with your email.`,
    2261: `${name} could not confirm it’s you — try again.`,
    2263: `Your ${name} email is not verified — verify it with ${name}, or sign in with your email.`,
    2015: 'This account is disabled — ask Tolvik.',
  };
  // A null code looks up 0, which has no entry, and so falls through to the general words.
  return byCode[answer.code ?? 0] ?? serverWords(answer, `Signing in with ${name} failed — try again.`);
}

function providerEndedWords(purpose: Provider): string {
  return `Nothing was signed in on this computer yet. Finish in your browser, then choose ${PROVIDER_NAMES[purpose]} again to sign in.`;
}

/** Answers only when the run has ended. */
export async function providerSignIn(purpose: string): Promise<SignedIn | CancelableRefusal> {
  // The purpose comes in as a plain string; this check narrows it before it is used to look up a
  // name.
  if (!isKeyOf(purpose, PROVIDER_NAMES)) return refusal('Choose Google or Apple.');
  const obstacle = cannotBegin(offlineWords);
  if (obstacle) return obstacle;
  // One key serves the whole attempt: its public half goes out with the start, it signs the polls,
  // and its private half is passed on to finish the sign-in. A second key made midway would not
  // match the one the service was told of.
  const key = newDeviceKey();
  const refused = (answer: Answer) => providerWords(purpose, answer);
  const result = await slot().run({
    key,
    start: () => postAuth('handoff', { purpose, ...deviceClaim(key) }),
    report: (progress) => emit('signinHandoff', { purpose, ...progress }),
    words: {
      offline: offlineWords,
      confirming: `${PROVIDER_NAMES[purpose]} knows it’s you — now choose Allow on the ${SERVICE_NAME} page.`,
      denied: providerEndedWords(purpose),
      elsewhere: 'That browser sign-in was started on another device — start again from this computer.',
      refusedStart: refused,
      refusedPoll: refused,
    },
  });
  // A cancellation also leaves here, as a refusal marked `canceled`, before anything is signed in.
  if (!result.ok) return result;
  log.info(`[signin] ${purpose} sign-in allowed in the browser`);
  return finishSignIn(result.data, key.pkcs8);
}

/**
 * The pending `providerSignIn` then answers `canceled` at once. Without a run this does nothing.
 */
export function providerCancel(): void {
  slot().cancel();
}

/**
 * Answers false when no run is open, or when the service has not yet given the run its page.
 */
export function providerReopen(): Promise<boolean> {
  return slot().reopen();
}
