/** Having the signed-in person assert a passkey: for the step-up, or to prove one act. */

import { refusal } from '#core/base/refusal';
import { isOnline } from '#core/network/installation';
import { SERVICE_NAME } from '#shared/addresses';
import { type JsonRecord, record, textOrNull } from '#shared/values';
import type { Act } from '../payment-key/act';
import { type CancelableRefusal, SIGN_IN_FIRST } from '../sign-in-words';
import { callAsPerson, refusedCall, sessionView, UNREADABLE_REQUEST } from './calls';
import { withSheet } from './sheet';
import { assertionCredential, requestOptions } from './webauthn';

/**
 * `proof` is never empty when `ok` is true. The fingerprint and the expiry can be missing from the
 * answer, so callers must allow for null.
 */
export type ActProof =
  { ok: true; proof: string; fingerprint: string | null; expiresAt: string | null } | CancelableRefusal;

/** Has the signed-in person assert a passkey. `binding` goes into both requests. */
export async function assertAsPerson(
  call: 'stepUp' | 'actProof',
  binding: { act?: Act },
): Promise<{ ok: true; data: JsonRecord } | CancelableRefusal> {
  const offer = await callAsPerson('POST', 'session/step-up/passkey/options', binding);
  // Also taken when no answer came: `offer` is then null, and `refusedCall` has words for that.
  if (offer?.status !== 200) return refusedCall(offer, call);
  const options = requestOptions(offer.data);
  if (!options) return refusal(UNREADABLE_REQUEST);
  const asserted = await withSheet((addon, window) => addon.assert(options, window));
  // Passed on unchanged, so the caller can still tell a sheet that the person closed from one that
  // failed.
  if (!asserted.ok) return asserted;
  const credential = assertionCredential(asserted.value);
  // The credential answers the challenge from the first request, so the two calls must stay in
  // this order, with the same `binding` in both.
  const answer = await callAsPerson('POST', 'session/step-up/passkey/verify', { credential, ...binding });
  return answer?.status === 200 ? { ok: true, data: record(answer.data) } : refusedCall(answer, call);
}

/** The service binds the assertion to the act; its proof confirms that act alone. */
export async function actProof(act: Act): Promise<ActProof> {
  // Both conditions are checked before the first request, so nobody is shown a sheet for an act
  // that cannot be confirmed.
  if (!sessionView().active) return refusal(SIGN_IN_FIRST);
  if (!isOnline()) return refusal(`No internet — this needs ${SERVICE_NAME}. Try again when you are online.`);
  const result = await assertAsPerson('actProof', { act });
  if (!result.ok) return result;
  const bound = record(result.data.act);
  const proof = textOrNull(bound.proof);
  // An answer of 200 is not enough: without a proof in `act`, the act counts as unconfirmed.
  if (!proof) return refusal(`${SERVICE_NAME} did not bind the passkey to this act — try again.`);
  return { ok: true, proof, fingerprint: textOrNull(bound.fingerprint), expiresAt: textOrNull(bound.expires_at) };
}
