/** Calls about one company: signed as the person or, where older keys are still allowed, with the company's key. */

import { sha256Hex } from '#core/base/hash';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { personModeFor, signedInAccount } from '#core/identity/access';
import { legacyKeysAllowed, personOnThisMac, SIGN_IN_AGAIN, SIGN_IN_TO_SHARE } from '#core/identity/one-sign-in';
import { get } from '#core/store/managed-clients';
import { type Setting, textSetting } from '#core/store/settings';
import { SERVICE_NAME } from '#shared/addresses';
import { now } from '#shared/clock';
import { getOrCreate } from '#shared/collections';
import { SECOND_MS } from '#shared/days';
import { LABELS } from '#shared/labels';
import { isUuid, record } from '#shared/values';
import { type Answer, type HttpMethod, http, JSON_HEADERS, personCall, personHeaders } from './client';
import { companyUrl, getToken } from './endpoint';
import { NeedsPassphrase, NeedsSignIn } from './errors';
import { authorLabel, deviceLabel } from './installation';
import { passphraseSigner, type SigningKey } from './keys';
import { getLanternwickPassphrase } from './passphrases';

/** The company's network uid, in the letter case in which it is stored. */
export function uidOf(mcId: number): string | null {
  const uid = get(mcId)?.tolvik_uid?.trim();
  return isUuid(uid) ? uid : null;
}

export const NO_UID = 'This company has no Tolvik UID yet';

/** What a company key signs. `what` is a short word for the route family. */
export function annotMessage(
  uid: string,
  method: string,
  what: string,
  timestamp: number | string,
  bodySha: string,
): string {
  return [LABELS.signedRequest, 'v1', uid.toLowerCase(), method.toUpperCase(), what, timestamp, bodySha].join('|');
}

function oneSignInGate(mcId: number): void {
  if (legacyKeysAllowed()) return;
  throw new NeedsSignIn(signedInAccount(mcId) || personOnThisMac() ? SIGN_IN_AGAIN : SIGN_IN_TO_SHARE);
}

/** The company's sync passphrase; empty when it has none. */
export function passphraseOf(mcId: number): string {
  return getLanternwickPassphrase(mcId);
}

/** Deriving a key is slow by design, and every request needs one. */
const signers = perRun(() => new Map<string, SigningKey>());

function companyKey(mcId: number, uid: string, whenMissing: string): SigningKey {
  const passphrase = passphraseOf(mcId);
  if (!passphrase) throw new NeedsPassphrase(whenMissing);
  return getOrCreate(signers(), sha256Hex(`${uid}|${passphrase}`), () => passphraseSigner(uid, passphrase));
}

function companyKeyHeaders(
  key: SigningKey,
  uid: string,
  method: string,
  what: string,
  body: string | Uint8Array,
): Record<string, string> {
  const timestamp = Math.floor(now() / SECOND_MS);
  const ingestKey = getToken();
  return {
    ...JSON_HEADERS,
    'X-Tolvik-Pubkey': key.pubKeyB64url,
    'X-Tolvik-Ts': String(timestamp),
    'X-Tolvik-Sig': key.sign(annotMessage(uid, method, what, timestamp, sha256Hex(body))),
    ...(ingestKey && { authorization: `Bearer ${ingestKey}` }),
  };
}

/** The headers of a request about a company, in whichever mode the company is worked. */
export function signedHeaders(
  mcId: number,
  uid: string,
  method: string,
  what: string,
  body: string | Uint8Array,
  { url, requireIngest }: { url?: string; requireIngest?: boolean } = {},
): Record<string, string> {
  if (personModeFor(mcId)) {
    if (!url) throw new Error(`person-signed ${method.toUpperCase()} ${what} without its URL`);
    return personHeaders(uid, method, url, body);
  }
  oneSignInGate(mcId);
  if (requireIngest && !getToken()) throw new Error('needs ingest key');
  const key = companyKey(
    mcId,
    uid,
    `Set the account’s sync passphrase to sync with ${SERVICE_NAME} (Sync with ${SERVICE_NAME} → passphrase).`,
  );
  return companyKeyHeaders(key, uid, method, what, body);
}

function registeredKey(mcId: number): Setting<string> {
  return textSetting(`annot-key:${mcId}`);
}

/** The public company key that was last registered with the service. */
export function keyRegisteredFor(mcId: number): string | null {
  return registeredKey(mcId).get();
}

/** Makes the company's key known to the service. In person mode there is nothing to do. */
export async function ensureKeyRegistered(mcId: number, uid: string, force = false): Promise<void> {
  if (personModeFor(mcId)) return;
  oneSignInGate(mcId);
  const key = companyKey(mcId, uid, `Set the account’s sync passphrase to sync with ${SERVICE_NAME}.`);
  if (!force && key.pubKeyB64url === keyRegisteredFor(mcId)) return;
  if (!getToken())
    throw new Error(`Set the ${SERVICE_NAME} ingest key in Settings to register this account’s sync key.`);

  const body = JSON.stringify({ registered_by: `${authorLabel()}@${deviceLabel()}` });
  const headers = companyKeyHeaders(key, uid, 'POST', 'key', body);
  const { status, data, message } = await http(companyUrl(uid, 'key'), { method: 'POST', headers, body });
  if (status === 403) {
    throw new Error(
      'This account’s sync key is owned by a different passphrase — use the original passphrase (or rotate it from the source device).',
    );
  }
  if (status !== 200) throw new Error(`Sync key registration failed: HTTP ${status} ${message}`.trim());
  registeredKey(mcId).set(key.pubKeyB64url);
  log.info(`[network] mc=${mcId}: sync key registered${record(data).first === true ? ' (first)' : ''}`);
}

/** Calls a company's route. `path` is what follows the uid, query included. Throws when no answer comes. */
export async function signedCall(
  mcId: number,
  method: HttpMethod,
  what: string,
  path: string,
  payload?: unknown,
): Promise<Answer> {
  const uid = uidOf(mcId);
  if (!uid) throw new Error('This account has no Tolvik UID yet.');
  const url = companyUrl(uid, path);
  if (personModeFor(mcId)) return personCall(method, url, uid, payload);
  await ensureKeyRegistered(mcId, uid);
  const body = method === 'GET' ? '' : JSON.stringify(payload ?? {});
  return http(url, { method, headers: signedHeaders(mcId, uid, method, what, body, { url }), body });
}
