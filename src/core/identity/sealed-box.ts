/** Data that the network service seals for this device alone: saved bank logins, and keys that the maker set up. */
import { createDecipheriv, createPublicKey, diffieHellman, generateKeyPairSync, hkdfSync } from 'node:crypto';
import { background } from '#core/base/background';
import { base64url, fromBase64url } from '#core/base/hash';
import { publicKeyB64 } from '#core/network/ed25519';
import { LABELS } from '#shared/labels';
import { type JsonRecord, parseJson, recordOrNull } from '#shared/values';
import type { DeviceKey } from './device-key';
import { encryptionAvailable, personFileName, readKeyFile, removeIdentityFiles, writeKeyFile } from './sealed-files';

const FILE_PREFIX = 'device-enc-';

/** A box is the magic, the sender's one-time X25519 key, a nonce, and the ciphertext with its tag. */
const MAGIC = 'QZSL';
const SENDER_KEY_AT = 4;
const NONCE_AT = 36;
const CIPHERTEXT_AT = 48;
const TAG_BYTES = 16;

/** The person's X25519 key on this Mac, made when it is missing or unreadable. Null without secure storage. */
export function deviceEncKey(personUid: string): DeviceKey | null {
  if (!encryptionAvailable()) return null;
  const fileName = personFileName(FILE_PREFIX, personUid);
  let key = readKeyFile(fileName);
  if (key?.asymmetricKeyType !== 'x25519') {
    key = generateKeyPairSync('x25519').privateKey;
    writeKeyFile(fileName, key.export({ type: 'pkcs8', format: 'der' }));
  }
  return { key, publicKey: publicKeyB64(key) };
}

function decrypt(box: Buffer, own: DeviceKey): string {
  const senderKey = box.subarray(SENDER_KEY_AT, NONCE_AT);
  const ciphertext = box.subarray(CIPHERTEXT_AT, -TAG_BYTES);
  const publicKey = createPublicKey({ key: { kty: 'OKP', crv: 'X25519', x: base64url(senderKey) }, format: 'jwk' });
  const secret = diffieHellman({ privateKey: own.key, publicKey });
  const salt = Buffer.concat([senderKey, fromBase64url(own.publicKey)]);
  const boxKey = Buffer.from(hkdfSync('sha256', secret, salt, LABELS.sealedBox, 32));

  const nonce = box.subarray(NONCE_AT, CIPHERTEXT_AT);
  const decipher = createDecipheriv('chacha20-poly1305', boxKey, nonce, { authTagLength: TAG_BYTES });
  decipher.setAAD(Buffer.from(LABELS.sealedBox), { plaintextLength: ciphertext.length });
  decipher.setAuthTag(box.subarray(-TAG_BYTES));
  return Buffer.concat([decipher.update(ciphertext), decipher.final()]).toString();
}

/** The record in a box; null for anything that does not open. */
export function openSealed(sealed: string, own: DeviceKey): JsonRecord | null {
  const box = fromBase64url(sealed);
  if (box.length < CIPHERTEXT_AT + TAG_BYTES || box.toString('latin1', 0, MAGIC.length) !== MAGIC) return null;
  try {
    return recordOrNull(parseJson(decrypt(box, own)));
  } catch {
    return null;
  }
}

export function clearAllDeviceEncKeys(): void {
  background('[identity] removing the sealed-box keys', () => removeIdentityFiles(FILE_PREFIX));
}
