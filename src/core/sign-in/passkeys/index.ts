/** Using a passkey: to sign in, to renew the step-up, or to prove one act. */

import { emit } from '#bridge/events';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { refusal } from '#core/base/refusal';
import { type DeviceKey, newDeviceKey } from '#core/identity/device-key';
import { hasFeature } from '#core/identity/features';
import { assertAsPerson } from '#core/identity/passkeys/act-proof';
import { callAsPerson, refusedCall, serverWords, sessionView, UNREADABLE_REQUEST } from '#core/identity/passkeys/calls';
import { closeSheets, passwordForNow, withSheet } from '#core/identity/passkeys/sheet';
import { assertionCredential, requestOptions, signedChallenge } from '#core/identity/passkeys/webauthn';
import { personSigner } from '#core/identity/session-store';
import { type CancelableRefusal, cannotBegin, routeClosed, SIGN_IN_FIRST } from '#core/identity/sign-in-words';
import type { Answer } from '#core/network/client';
import { SIGN_IN_EXPIRED } from '#core/network/errors';
import { isOnline } from '#core/network/installation';
import { SERVICE_NAME } from '#shared/addresses';
import { appFlavor } from '#shared/edition';
import { record } from '#shared/values';
import { deviceProof } from '../device-proof';
import { type HandoffProgress, type HandoffResult, HandoffSlot } from '../methods/browser-handoff';
import { deviceClaim, postAuth } from '../methods/handoff';
import { finishSignIn, type SignedIn } from '../session';
import { applyRenewal } from '../step-up';
import { hideSignInWay, passkeyCaps, passkeyPlatform } from './capabilities';

const NO_INTERNET = 'No internet — connect, then try the passkey again. Your data stays on this Mac.';

/**
 * `call` picks the words for a refused start, and `undone` completes the sentence shown after
 * Deny, so that it says what did not happen.
 */
const HANDOFFS = {
  sign_in: { call: 'signInHandoff', undone: 'nothing was signed in' },
  step_up: { call: 'stepUpHandoff', undone: 'nothing was renewed' },
} as const;

export interface PasskeyProgress extends HandoffProgress {
  purpose: keyof typeof HANDOFFS;
}

type Renewed = { ok: true; until: string } | CancelableRefusal;

/**
 * One slot for both purposes, and the same one that `cancel` and `reopen` act on, which is why
 * neither needs to know what the hand-off was for.
 */
const slot = perRun(() => new HandoffSlot());

/**
 * A step-up is asked for as the signed-in person, while a sign-in has no session yet and goes
 * through `postAuth`. A closed route hides the way only for signing in; a step-up relies on the
 * feature switch.
 */
async function startHandoff(purpose: PasskeyProgress['purpose'], key: DeviceKey): Promise<Answer | null> {
  const body = { ...deviceClaim(key), purpose };
  if (purpose === 'step_up') return callAsPerson('POST', 'auth/passkey/handoff', body);
  const answer = await postAuth('passkey/handoff', body);
  if (answer && routeClosed(answer)) hideSignInWay('passkey_handoff');
  return answer;
}

/**
 * Leaves the course of the hand-off to the slot and supplies what differs: the first request, the
 * progress events and the words. A refused start is worded by purpose, a refused poll the same way
 * for both.
 */
async function runHandoff(purpose: PasskeyProgress['purpose'], key: DeviceKey): Promise<HandoffResult> {
  const { call, undone } = HANDOFFS[purpose];
  const result = await slot().run({
    key,
    start: () => startHandoff(purpose, key),
    report: (progress) => emit('passkeyHandoff', { purpose, ...progress }),
    words: {
      offline: NO_INTERNET,
      confirming: `Your passkey worked — now choose Allow on the ${SERVICE_NAME} page.`,
      denied: `You chose Deny on ${SERVICE_NAME} — ${undone}.`,
      elsewhere: 'That browser sign-in was started on another device — start again from this PC.',
      refusedStart: (answer) => serverWords(answer, call),
      refusedPoll: (answer) => serverWords(answer, 'handoffPoll'),
    },
  });
  if (result.ok) log.info(`[passkeys] hand-off ${purpose} allowed in the browser`);
  return result;
}

/**
 * The key claimed at the start has to be the one passed to `finishSignIn`, so it is made here and
 * shared by both steps.
 */
async function signInThroughBrowser(): Promise<SignedIn | CancelableRefusal> {
  const key = newDeviceKey();
  const result = await runHandoff('sign_in', key);
  return result.ok ? finishSignIn(result.data, key.pkcs8) : result;
}

/**
 * Asks for options, lets the sheet sign them, then trades the assertion for a session bound to a
 * new device key.
 */
async function signInThroughSheet(): Promise<SignedIn | CancelableRefusal> {
  const offer = await postAuth('passkey/options', { app: appFlavor() });
  // Comes before the status check, which returns: a 405 such as the one in the tests has to hide
  // the way as well as produce a refusal.
  if (offer && routeClosed(offer)) hideSignInWay('passkeys');
  if (offer?.status !== 200) return refusedCall(offer, 'signIn', NO_INTERNET);
  const options = requestOptions(offer.data);
  if (!options) return refusal(UNREADABLE_REQUEST);
  const asserted = await withSheet((addon, window) => addon.assert(options, window));
  if (!asserted.ok) return asserted;

  // Made only now, so a canceled sheet leaves no unused key. The password and browser ways need
  // theirs earlier, for the first request.
  const key = newDeviceKey();
  // The device proof covers the challenge that the passkey actually signed, which ties both
  // signatures to one attempt. The challenge from the options serves when none can be read from
  // the assertion.
  const answer = await postAuth('passkey/verify', {
    credential: assertionCredential(asserted.value),
    ...deviceClaim(key),
    device_proof: deviceProof(key, signedChallenge(asserted.value) ?? options.challenge),
  });
  if (answer?.status !== 200 || !answer.data) return refusedCall(answer, 'signIn', NO_INTERNET);
  log.info('[passkeys] signed in with a passkey (Apple’s sheet)');
  return finishSignIn(answer.data, key.pkcs8);
}

export async function signIn(): Promise<SignedIn | CancelableRefusal> {
  const obstacle = cannotBegin(NO_INTERNET);
  if (obstacle) return obstacle;
  const caps = passkeyCaps();
  // Only 'mac' and 'windows' can arrive here with 'ready', as `waysElsewhere` hides signing in on
  // any other system. Whatever is not Windows can therefore take the sheet.
  if (caps.signIn === 'ready') return caps.platform === 'windows' ? signInThroughBrowser() : signInThroughSheet();
  const words = {
    mac: passwordForNow(caps.note),
    windows: `Signing in with a passkey from this PC is not open on ${SERVICE_NAME} yet — use your password.`,
    other: 'Passkeys are not available in this app here — use your password.',
  };
  return refusal(words[caps.platform]);
}

/**
 * Stricter than signing in, where a switch nobody has heard yet is worth a try: here the switch
 * has to be on.
 */
async function stepUpThroughBrowser(): Promise<Renewed> {
  if (!hasFeature('passkey_handoff')) {
    return refusal(`Renewing with a passkey from this PC is not open on ${SERVICE_NAME} yet — enter your code.`);
  }
  // The session's own key, not a new one, because a renewal belongs to the sign-in that exists.
  // Without it there is nothing to renew.
  const key = personSigner();
  if (!key) return refusal(SIGN_IN_EXPIRED);
  const result = await runHandoff('step_up', key);
  if (!result.ok) return result;
  // The override is spread last so that it wins: for a session without godmode, `godmode_ready:
  // true` in the answer becomes false. With godmode, spreading `false` adds nothing and the answer
  // stands.
  return applyRenewal({ ...record(result.data), ...(!sessionView().godmode && { godmode_ready: false }) });
}

export async function stepUp(): Promise<Renewed> {
  if (!sessionView().active) return refusal(SIGN_IN_FIRST);
  if (!isOnline()) return refusal('No internet — connect, then try the passkey again.');
  // Asks for the platform alone rather than all capabilities. Both 'mac' and 'other' go on to
  // `assertAsPerson`, which gives its own refusal.
  if (passkeyPlatform() === 'windows') return stepUpThroughBrowser();
  const result = await assertAsPerson('stepUp', {});
  if (!result.ok) return result;
  log.info('[passkeys] step-up renewed with a passkey');
  return applyRenewal(result.data);
}

/**
 * Ends both kinds of attempt, as the caller does not say whether a browser hand-off or a sheet is
 * open.
 */
export function cancel(): void {
  slot().cancel();
  closeSheets();
}

export function reopen(): Promise<boolean> {
  return slot().reopen();
}
