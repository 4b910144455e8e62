/** Portal logins that the network service keeps for a company's bank connection: saving, listing and forgetting. */

import { attempt } from '#core/base/background';
import { canAct, personModeFor } from '#core/identity/access';
import { hasFeature } from '#core/identity/features';
import { personCall } from '#core/network/client';
import { uidOf } from '#core/network/company-calls';
import { companyUrl } from '#core/network/endpoint';
import { clearBankCredentials } from '#core/store/bank-credentials';
import { SERVICE_NAME } from '#shared/addresses';
import { isPortalKind } from '#shared/bank-kinds';
import { now } from '#shared/clock';
import { isOneOf, isPresent, type JsonRecord, record, records, textOrNull } from '#shared/values';
import { type SavedLoginState, savedLoginState, setSavedLoginLocal } from '../ownership/banking';
import { reportedKindOf } from '../ownership/first-read';
import { peekConnectionUid } from '../ownership/standing';
import { sha512Hex } from '../portal/login';
import { awaitingCode, awaitingProof, type HeldLogin, wipe } from './held';
import { callLogin, connectionFor, LOGIN_CODES, sayHttp } from './service';

/**
 * Also returned by startSavedLogin, so the save and sign-in paths refuse an unsupported connection
 * in the same words.
 */
export const NOT_KEPT_WORDS = `A bank login is not kept on ${SERVICE_NAME} for this connection.`;
export const UNKNOWN_CONNECTION_WORDS = `This connection is not known to ${SERVICE_NAME} yet.`;
export const ENTER_LOGIN_WORDS = 'Enter your username and password.';

/** With `needsProof`, the person confirms who they are and the caller goes on with `retrySave`. */
export type SaveResult = { ok: true; username_hint?: string } | { ok: false; error: string; needsProof?: true };

/**
 * Built by parseEntry from one row of the service's list. A null in the last three text fields
 * stands for a missing or blank value, so callers need one test for both.
 */
export interface SavedLoginEntry {
  connection_uid: string;
  bank_kind: string;
  username_hint: string | null;
  state: SavedLoginState;
  stored_at: string | null;
  last_released_at: string | null;
}

const notSaved = (error: string): SaveResult => ({ ok: false, error });

/**
 * The company's id, lower-cased for use in service addresses, or null unless the feature is on,
 * the client is in person mode and the id is known. savedStatus and listLogins both start here, so
 * neither offers anything when one of these fails.
 */
function offeredCompanyUid(mcId: number): string | null {
  return hasFeature('bank_logins') && personModeFor(mcId) ? (uidOf(mcId)?.toLowerCase() ?? null) : null;
}

/**
 * Available asks for more than the company id: the person must hold the bank.hold right and the
 * bank's reported kind must be a portal one. A null state therefore has two readings, and callers
 * look at `available` first to tell "not offered" from "offered, nothing saved".
 */
export function savedStatus(mcId: number): { available: boolean; state: SavedLoginState | null } {
  const uid = offeredCompanyUid(mcId);
  const available = uid !== null && canAct(mcId, 'bank.hold') && isPortalKind(reportedKindOf(mcId));
  return { available, state: available ? savedLoginState(uid, peekConnectionUid(mcId)) : null };
}

/**
 * The password is hashed here and just the digest goes further. The username is trimmed, while the
 * password is hashed as typed, since a space may belong to it. An older login still waiting for
 * proof is dropped first, so a later retry can't send it in place of this one.
 */
export async function saveLogin(mcId: number, username: string, password: string): Promise<SaveResult> {
  if (!savedStatus(mcId).available) return notSaved(NOT_KEPT_WORDS);
  if (!username.trim() || !password) return notSaved(ENTER_LOGIN_WORDS);
  awaitingProof().drop(mcId);
  return doSave(mcId, { username: username.trim(), hash: sha512Hex(password), at: now() });
}

/**
 * Second half of a save that was answered with `needsProof`. An expired login is wiped by `fresh`,
 * and the person has to type it again.
 */
export async function retrySave(mcId: number): Promise<SaveResult> {
  const login = awaitingProof().fresh(mcId);
  if (!login) return notSaved('The login timed out — sign in again to save it.');
  // Plain `delete`, not `drop`: drop would blank the username and digest of the very object that
  // doSave is about to send.
  awaitingProof().delete(mcId);
  return doSave(mcId, login);
}

/**
 * Takes over the login it is given: it either parks it for the proof step or wipes it before
 * looking at how the save went.
 */
async function doSave(mcId: number, login: HeldLogin): Promise<SaveResult> {
  const connection = connectionFor(mcId);
  const answer =
    connection &&
    (await callLogin(connection, 'PUT', 'login', { username: login.username, password_sha512: login.hash }));
  // The login is parked with its first `at`, so being asked for proof again doesn't extend the
  // wait. Saved at 0:00 and retried at 2:00 with the same answer, it still expires after 3:00.
  if (answer?.code === LOGIN_CODES.proofNeeded) {
    awaitingProof().set(mcId, login);
    return { ok: false, needsProof: true, error: 'Confirm it’s you to save the login.' };
  }
  wipe(login);
  // Checked before the answer, because without a connection nothing was sent and the answer is
  // null too; the other order would blame the network.
  if (!connection) return notSaved(UNKNOWN_CONNECTION_WORDS);
  if (!answer) return notSaved(`${SERVICE_NAME} could not be reached — the login was not saved.`);
  if (answer.status !== 200) return notSaved(sayHttp(answer));

  // Reached on a 200 alone. This Mac's own stored login goes after the service has taken the new
  // one, so a failed save leaves it in place.
  setSavedLoginLocal(connection.uid, connection.conn, 'active');
  await attempt(`[bank-login] mc=${mcId}: removing this Mac's login`, () => clearBankCredentials(mcId));
  const hint = textOrNull(record(answer.data).username_hint);
  return hint === null ? { ok: true } : { ok: true, username_hint: hint };
}

/**
 * Held copies go first, even if the service then can't be reached: otherwise a pending retrySave
 * could store the login again after it was forgotten.
 */
export async function removeLogin(mcId: number): Promise<SaveResult> {
  awaitingCode().drop(mcId);
  awaitingProof().drop(mcId);
  const connection = connectionFor(mcId);
  if (!connection) return notSaved(UNKNOWN_CONNECTION_WORDS);
  const answer = await callLogin(connection, 'DELETE', 'login');
  if (!answer)
    return notSaved(`${SERVICE_NAME} could not be reached — the login is still kept there. Try again when online.`);
  // "None saved" counts as success, since the wanted end is already there. The local state is then
  // cleared as well.
  if (answer.status !== 200 && answer.code !== LOGIN_CODES.noneSaved) return notSaved(sayHttp(answer));
  setSavedLoginLocal(connection.uid, connection.conn, null);
  return { ok: true };
}

/**
 * A row without a connection id or with an unknown state gives null, and listLogins filters it out
 * without losing the others.
 */
function parseEntry(item: JsonRecord): SavedLoginEntry | null {
  // `||` turns an empty text into null too, so the `??` default for the bank kind also covers a
  // blank one.
  const filled = (value: unknown) => textOrNull(value) || null;
  const connectionUid = filled(item.connection_uid);
  if (!connectionUid || !isOneOf(item.state, ['active', 'reenter'])) return null;
  return {
    connection_uid: connectionUid,
    bank_kind: filled(item.bank_kind) ?? 'tolvik',
    username_hint: filled(item.username_hint),
    state: item.state,
    stored_at: filled(item.stored_at),
    last_released_at: filled(item.last_released_at),
  };
}

/** The company's saved logins; none when the service cannot be asked. */
export async function listLogins(mcId: number): Promise<SavedLoginEntry[]> {
  // Asks less than savedStatus: neither the bank.hold right nor a portal bank is needed to see the
  // list.
  const uid = offeredCompanyUid(mcId);
  if (!uid) return [];
  const answer = await personCall('GET', companyUrl(uid, 'connections/logins'), uid).catch(() => null);
  return records(record(answer?.data).items).map(parseEntry).filter(isPresent);
}
