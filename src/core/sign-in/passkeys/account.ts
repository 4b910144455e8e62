/** The passkeys on the person's account. */

import { background } from '#core/base/background';
import { log } from '#core/base/log';
import { refusal } from '#core/base/refusal';
import { refreshCompanies } from '#core/company/roster';
import { callAsPerson, refusedCall, sessionView, UNREADABLE_REQUEST } from '#core/identity/passkeys/calls';
import { MAC_SOON, withSheet } from '#core/identity/passkeys/sheet';
import { creationOptions, registrationCredential } from '#core/identity/passkeys/webauthn';
import { type CancelableRefusal, SIGN_IN_CODES, SIGN_IN_FIRST } from '#core/identity/sign-in-words';
import type { Answer } from '#core/network/client';
import { isOnline } from '#core/network/installation';
import { SERVICE_NAME } from '#shared/addresses';
import {
  list as entriesOf,
  isPositiveInteger,
  isRecord,
  type JsonRecord,
  numberOrNull,
  record,
  records,
  text,
  textOrNull,
} from '#shared/values';
import { passkeyCaps } from './capabilities';

/**
 * Stands in when the service gives no limit, and also when it gives 0, since the fallback uses
 * `||`.
 */
const DEFAULT_MAX = 20;
const NAME_MAX = 64;
/**
 * Given without asking the service, when an id could not belong to any passkey.
 */
const NOT_ON_ACCOUNT = 2210;

/**
 * Keeps the service's snake_case names, so an entry can be followed from the answer to the page
 * without a mapping. Details that the service may not know are null.
 */
export interface Passkey {
  id: number;
  name: string;
  created_at: string | null;
  last_used_at: string | null;
  last_used_device: string | null;
  provider: string | null;
  synced: boolean;
  flagged: boolean;
  removed: boolean;
  transports: string[];
  fingerprint: string;
}

export type PasskeyList =
  { ok: true; passkeys: Passkey[]; max: number; canChange: boolean } | { ok: false; error: string };

/** With `needsProof` the person confirms it is them, and the change is tried again. */
export type ChangeRefusal = CancelableRefusal & { needsProof?: true };

/**
 * Flags count only when they are exactly `true`, so a missing one or a 1 reads as false. The
 * fallback name covers a missing or null name, not an empty one.
 */
function item(entry: JsonRecord): Passkey {
  return {
    id: Number(entry.id),
    name: text(entry.name ?? 'Passkey'),
    created_at: textOrNull(entry.created_at),
    last_used_at: textOrNull(entry.last_used_at),
    last_used_device: textOrNull(entry.last_used_device),
    provider: textOrNull(entry.provider),
    synced: entry.synced === true,
    flagged: entry.flagged === true,
    removed: entry.removed === true,
    transports: entriesOf(entry.transports).map(text),
    fingerprint: text(entry.fingerprint),
  };
}

/**
 * The status alone does not decide: a 200 that carries the step-up code is a refusal, and treating
 * it as success would report a change that was not accepted.
 */
function isAccepted(answer: Answer): boolean {
  return answer.status === 200 && answer.code !== SIGN_IN_CODES.needsStepUp;
}

/**
 * Adds the hint that lets the page ask for proof and repeat the change. A removal refused with the
 * step-up code comes back with `needsProof: true`; other refusals pass unchanged.
 */
function refusedChange(answer: Answer | null, call: 'add' | 'remove', unanswered?: string): ChangeRefusal {
  const refused = refusedCall(answer, call, unanswered);
  return refused.code === SIGN_IN_CODES.needsStepUp ? { ...refused, needsProof: true } : refused;
}

/** The session's step-up methods follow the account. */
function afterChange(): void {
  // Not awaited, so the person sees the result of the change without waiting for the companies,
  // and a slow refresh does not hold it up.
  background('[passkeys] companies refresh', refreshCompanies);
}

export async function list(): Promise<PasskeyList> {
  if (!sessionView().active) return { ok: false, error: 'Sign in to Tolvik to see your passkeys.' };
  const answer = await callAsPerson('GET', 'passkeys');
  if (answer?.status !== 200 || !answer.data) {
    // Only the sentence is taken, because the list's failure type has no place for a code.
    const { error } = refusedCall(
      answer,
      'list',
      `${SERVICE_NAME} could not be reached — your passkeys show when it can.`,
    );
    return { ok: false, error };
  }
  // The answer is read defensively: entries without a numeric id are dropped, since `remove` could
  // not address them, and `canChange` needs an exact `true`.
  const { passkeys, max, can_change } = record(answer.data);
  return {
    ok: true,
    passkeys: records(passkeys)
      .filter(({ id }) => numberOrNull(id) !== null)
      .map(item),
    max: numberOrNull(max) || DEFAULT_MAX,
    canChange: can_change === true,
  };
}

/**
 * Runs in three legs: the service offers options, the system's sheet makes the passkey, and the
 * service verifies it. Either of the two requests may ask for a step-up, and a repeat then begins
 * again with fresh options.
 */
export async function add(name = ''): Promise<{ ok: true; passkey: Passkey | null } | ChangeRefusal> {
  if (!sessionView().active) return refusal(SIGN_IN_FIRST);
  if (!isOnline()) return refusal('No internet — connect, then add the passkey.');
  const caps = passkeyCaps();
  // Tested before the general check below, which would otherwise answer with the words meant for a
  // Mac that is not ready.
  if (caps.add === 'web') return refusal(`Add a passkey on ${SERVICE_NAME} in your browser: Settings › Security.`);
  if (caps.add !== 'ready') return refusal(`${caps.note ?? MAC_SOON}.`);

  const offer = await callAsPerson('POST', 'passkeys/register/options');
  if (!offer || !isAccepted(offer)) return refusedChange(offer, 'add');
  const options = creationOptions(offer.data);
  if (!options) return refusal(UNREADABLE_REQUEST);
  // A canceled or failed sheet ends here with its own refusal. The service has heard of no new
  // credential at this point.
  const made = await withSheet((addon, window) => addon.register(options, window));
  if (!made.ok) return made;

  // Trimmed first and cut afterwards, so leading spaces do not use up the 64 characters. A name of
  // spaces alone becomes `undefined`.
  const body = { credential: registrationCredential(made.value), name: name.trim().slice(0, NAME_MAX) || undefined };
  const answer = await callAsPerson('POST', 'passkeys/register/verify', body);
  if (!answer || !isAccepted(answer)) {
    // These words serve when no answer came after the sheet had already succeeded, which is why
    // they say what became of the passkey.
    return refusedChange(answer, 'add', `${SERVICE_NAME} could not be reached — the passkey was not added. Try again.`);
  }
  log.info('[passkeys] a passkey was added from this Mac');
  afterChange();
  const { passkey } = record(answer.data);
  // The passkey counts as added even if the answer does not describe it; the page then gets null
  // and can read the list again.
  return { ok: true, passkey: isRecord(passkey) ? item(passkey) : null };
}

export async function remove(id: number): Promise<{ ok: true } | ChangeRefusal> {
  if (!sessionView().active) return refusal(SIGN_IN_FIRST);
  // The id becomes part of the request's path, so anything but a positive whole number is stopped
  // before it is built.
  if (!isPositiveInteger(id)) return refusal('That passkey is not on your account.', NOT_ON_ACCOUNT);
  if (!isOnline()) return refusal('No internet — connect, then remove the passkey.');
  const answer = await callAsPerson('DELETE', `passkeys/${id}`);
  if (!answer || !isAccepted(answer)) return refusedChange(answer, 'remove');
  log.info(`[passkeys] passkey ${id} removed from the account`);
  afterChange();
  return { ok: true };
}
