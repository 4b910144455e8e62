/**
 * The client of the encrypted store, which keeps envelopes under locators. A locator belongs to the key that first
 * wrote there, and passes to another key with a write that both have signed.
 */

import { join } from 'node:path';
import { OWNER_ONLY, readJsonFile, writeFileAtomic } from '#core/base/files';
import { sha256Hex } from '#core/base/hash';
import { log } from '#core/base/log';
import { refuseWebPage } from '#core/base/stray-page';
import { type Envelope, passphraseSigner, type SigningKey } from '#core/network/keys';
import { isRemote, publishEndpoint, readConfig, resolveEndpoint, storeToken } from '#core/network/passphrases';
import { SERVICE_NAME } from '#shared/addresses';
import { withAbortAfter } from '#shared/async';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { LABELS } from '#shared/labels';
import { rotationCandidates, setRotation } from './passphrases';

const GET_TIMEOUT_MS = 30 * SECOND_MS;
const CHARACTERS_PER_SECOND = 100_000;
/**
 * The opening words of the refusal serve as a marker: `putBlob` puts them into its message and
 * `isSignatureRefusal` looks for them, so both have to go on using this one constant.
 */
const KEY_REFUSED = 'Publish HTTP 401';

/**
 * One minute, plus a second for each started 100,000 characters, but no more than five minutes. So
 * 250,000 characters get 63 seconds, and from 24 million on the limit stays at 300.
 */
export function postTimeoutMs(characters: number): number {
  return Math.min(5 * MINUTE_MS, MINUTE_MS + SECOND_MS * Math.ceil(characters / CHARACTERS_PER_SECOND));
}

export function remoteAddress(endpoint: string, locator: string): string {
  const base = endpoint.replace(/\/$/, '');
  return `${base}${/\.php$/i.test(base) ? '' : '/enc.php'}?id=${locator}`;
}

function folderAddress(folder: string, locator: string): string {
  return join(folder, `${locator}.json`);
}

function isAbort(error: unknown): boolean {
  return error instanceof Error && ['TimeoutError', 'AbortError'].includes(error.name);
}

/** Whether a write failed because another key holds the locator. */
export function isSignatureRefusal(error: unknown): boolean {
  return errorText(error).includes(KEY_REFUSED);
}

/** Answers the status. */
async function post(url: string, headers: Record<string, string>, body: string): Promise<number> {
  try {
    return await withAbortAfter(postTimeoutMs(body.length), async (signal) => {
      const response = await fetch(url, { method: 'POST', headers, body, signal });
      // The body is read inside the callback so that the time limit covers it too, and not just
      // the wait for the headers.
      refuseWebPage(response, await response.text());
      return response.status;
    });
  } catch (cause) {
    if (isAbort(cause)) throw new Error(`Publish timed out — ${SERVICE_NAME} did not answer`, { cause });
    throw new Error(`Publish failed: ${errorText(cause)}`, { cause });
  }
}

export async function putBlob(
  locator: string,
  envelope: Envelope,
  signer?: SigningKey,
  oldSigner?: SigningKey,
): Promise<void> {
  const config = readConfig();
  const endpoint = resolveEndpoint(config.endpoint);
  const body = JSON.stringify(envelope);
  // A folder takes the envelope with neither signature nor token, so no claim on the locator is
  // checked there.
  if (!isRemote(endpoint)) return writeFileAtomic(folderAddress(endpoint, locator), body, OWNER_ONLY);

  // The proof covers the locator and the hash of the very text that is sent. Changing `body` after
  // this would leave the signatures fitting something else.
  const proof = [LABELS.writeProof, locator, sha256Hex(body)].join('|');
  const token = storeToken(config);
  const headers = {
    'Content-Type': 'application/json',
    ...(signer && { 'X-Tolvik-Pubkey': signer.pubKeyB64url, 'X-Tolvik-Sig': signer.sign(proof) }),
    ...(oldSigner && { 'X-Tolvik-Old-Pubkey': oldSigner.pubKeyB64url, 'X-Tolvik-Old-Sig': oldSigner.sign(proof) }),
    ...(token && { Authorization: `Bearer ${token}` }),
  };
  const status = await post(remoteAddress(endpoint, locator), headers, body);
  if (status === 401) {
    throw new Error(
      `${KEY_REFUSED} — ${SERVICE_NAME} already holds this company's data under a DIFFERENT passphrase (set earlier, for a previous copy of this account, or on another Mac). Enter that previous passphrase to rotate the key.`,
    );
  }
  if (status < 200 || status > 299) throw new Error(`Publish HTTP ${status}`);
}

/** The envelope, still sealed. Null when there is none, and on any failure. */
export async function getEncBlob(locator: string): Promise<unknown> {
  const endpoint = publishEndpoint();
  if (!isRemote(endpoint)) return readJsonFile(folderAddress(endpoint, locator));
  return withAbortAfter(GET_TIMEOUT_MS, async (signal) => {
    const response = await fetch(remoteAddress(endpoint, locator), { signal });
    // An error page that is no JSON already fails here and ends in the `catch`; a refusal written
    // in JSON gets as far as the next line. Both give null.
    const answer: unknown = await response.json();
    return response.ok ? answer : null;
  }).catch(() => null);
}

/**
 * When another key holds the locator, tries this Mac's other passphrases as the earlier one and stages the one that
 * fits. Answers the old signer with which the company's further writes must be signed too.
 */
export async function putBlobRecovering(
  mcId: number,
  uid: string,
  locator: string,
  envelope: Envelope,
  signer: SigningKey,
  oldSigner?: SigningKey,
): Promise<SigningKey | undefined> {
  try {
    await putBlob(locator, envelope, signer, oldSigner);
    return oldSigner;
  } catch (error) {
    // Only a refusal of the key leads to the search. An old signer that was passed in is not
    // replaced by a guess, and a time-out or another status goes straight to the caller.
    if (oldSigner || !isSignatureRefusal(error)) throw error;
    for (const candidate of rotationCandidates(mcId)) {
      const earlier = passphraseSigner(uid, candidate);
      // Each try is a real write, so the first that succeeds has also stored the envelope. A try
      // that fails for whatever reason, even a time-out, just leads on to the next passphrase.
      const isTaken = await putBlob(locator, envelope, signer, earlier).then(
        () => true,
        () => false,
      );
      if (!isTaken) continue;
      // Staged only after the store has taken the write, so a candidate that does not fit is not
      // kept.
      setRotation(mcId, candidate);
      log.info(`[lanternwickPublish] mc=${mcId}: the claim on ${SERVICE_NAME} moved to the current passphrase`);
      return earlier;
    }
    // When none fits, the caller gets the first refusal, and not the error of the last try.
    throw error;
  }
}
