/** The keyring as the crew's phone app reads it. */
import { createHmac } from 'node:crypto';
import { sha256, sha256Hex } from '#core/base/hash';
import { host } from '#core/base/host';
import { deviceLabel } from '#core/network/installation';
import { deriveSigningKeyFromKey, normUid, type SigningKey, stretchPassphrase } from '#core/network/keys';
import { nowIso } from '#shared/clock';
import { uniqueBy } from '#shared/collections';
import { LABELS } from '#shared/labels';
import { isUuid, trimmedOrNull } from '#shared/values';

const KEYRING_KIND = 'tolvik-operator-keyring';
const FINGERPRINT_LENGTH = 32;

export interface KeyringAccount {
  uid: string;
  /** Exactly as stored, blanks included. */
  passphrase: string;
  label: string;
  holderName: string | null;
}

export interface OperatorKeyring {
  v: 1;
  kind: typeof KEYRING_KIND;
  keyringId: string;
  updatedAt: string;
  issuer: { app: 'quendrill'; version: string; device: string };
  accounts: KeyringAccount[];
}

/** The form in which an id is always used; null when it is no UUID. */
export function normalKeyringId(id: string | null): string | null {
  const normal = normUid(id ?? '');
  return isUuid(normal) ? normal : null;
}

/** Of several accounts with one uid, the first stays. */
export function keyringAccounts(inputs: readonly KeyringAccount[]): KeyringAccount[] {
  const accounts = inputs.map(({ uid, passphrase, label, holderName }) => ({
    uid: normUid(uid),
    passphrase,
    label: label.trim(),
    holderName: trimmedOrNull(holderName),
  }));
  return uniqueBy(
    accounts.filter(({ uid, passphrase }) => uid && passphrase),
    ({ uid }) => uid,
  );
}

export function buildKeyring(keyringId: string, inputs: readonly KeyringAccount[]): OperatorKeyring {
  return {
    v: 1,
    kind: KEYRING_KIND,
    keyringId,
    updatedAt: nowIso(),
    issuer: { app: 'quendrill', version: host().app.version, device: deviceLabel() },
    accounts: keyringAccounts(inputs),
  };
}

function keyringSalt(keyringId: string): Buffer {
  return sha256(`${LABELS.keyringSalt}|${keyringId}`);
}

/** Slow by design. */
export function deriveKeyringKey(id: string, master: string): Buffer {
  const keyringId = normalKeyringId(id);
  if (!keyringId) throw new Error('A keyring id (UUID) is required to derive the key');
  if (!master) throw new Error('The master passphrase is required to derive the key');
  return stretchPassphrase(master, keyringSalt(keyringId));
}

export function keyringLocator(keyringId: string): string {
  return sha256Hex(`${LABELS.keyringLocator}|${normUid(keyringId)}`);
}

/** Signs the writes, so that only a holder of the master passphrase can replace the keyring. */
export function keyringSigner(key: Uint8Array): SigningKey {
  return deriveSigningKeyFromKey(key);
}

/** Changes with the content, the master passphrase and the endpoint, but not with the time or the issuer. */
export function keyringFingerprint(
  { v, kind, keyringId, accounts }: OperatorKeyring,
  master: string,
  endpoint: string,
): string {
  const rows = accounts.map(({ uid, passphrase, label, holderName }) => [uid, passphrase, label, holderName]);
  const content = JSON.stringify([v, kind, keyringId, rows, endpoint]);
  return createHmac('sha256', master).update(content).digest('hex').slice(0, FINGERPRINT_LENGTH);
}
