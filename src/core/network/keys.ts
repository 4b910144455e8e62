/** Keys derived from a company's passphrase, JSON sealed under them, and record ids. Every device computes the same. */
import { createCipheriv, createDecipheriv, randomBytes, scryptSync } from 'node:crypto';
import { sha256, sha256Hex } from '#core/base/hash';
import { LABELS } from '#shared/labels';
import { isRecord, type JsonRecord, text } from '#shared/values';
import { privateKeyFromSeed, publicKeyB64, signB64 } from './ed25519';

export interface ScryptParams {
  N: number;
  r: number;
  p: number;
  keylen: number;
}

export const ENVELOPE_VERSION = 1;
export const SCRYPT: Readonly<ScryptParams> = { N: 2 ** 15, r: 8, p: 1, keylen: 32 };
const SCRYPT_MAX_MEMORY = 256 * 1024 * 1024;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

export interface Envelope {
  v: typeof ENVELOPE_VERSION;
  alg: 'AES-256-GCM';
  kdf: 'scrypt';
  kdfParams: ScryptParams;
  iv: string;
  ct: string;
  tag: string;
}

export interface SigningKey {
  pubKeyB64url: string;
  sign(message: string): string;
}

export function normUid(uid: string): string {
  return uid.trim().toLowerCase();
}

/** The 32-byte key of a company's sync passphrase. Slow by design. */
export function deriveKey(uid: string, passphrase: string): Buffer {
  if (!uid?.trim()) throw new Error('UID required to derive key');
  if (!passphrase) throw new Error('Passphrase required to derive key');
  return stretchPassphrase(passphrase, sha256(`${LABELS.passphraseSalt}|${normUid(uid)}`));
}

export function stretchPassphrase(passphrase: string, salt: Uint8Array): Buffer {
  const { N, r, p, keylen } = SCRYPT;
  return scryptSync(passphrase, salt, keylen, { N, r, p, maxmem: SCRYPT_MAX_MEMORY });
}

/** Lets a device prove that it knows a key without storing a private key. */
export function deriveSigningKeyFromKey(key: Uint8Array): SigningKey {
  const privateKey = privateKeyFromSeed(sha256(Buffer.concat([Buffer.from(`${LABELS.signingSeed}|`), key])));
  return { pubKeyB64url: publicKeyB64(privateKey), sign: (message) => signB64(privateKey, message) };
}

export function passphraseSigner(uid: string, passphrase: string): SigningKey {
  return deriveSigningKeyFromKey(deriveKey(uid, passphrase));
}

/** Where the service keeps the owner's view of a company. */
export function locator(uid: string): string {
  return sha256Hex(`${LABELS.ownerViewLocator}|${normUid(uid)}`);
}

export function encryptJsonWithKey(key: Uint8Array, value: unknown): Envelope {
  const iv = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv('aes-256-gcm', key, iv);
  const ciphertext = Buffer.concat([cipher.update(JSON.stringify(value), 'utf8'), cipher.final()]);
  return {
    v: ENVELOPE_VERSION,
    alg: 'AES-256-GCM',
    kdf: 'scrypt',
    kdfParams: { ...SCRYPT },
    iv: iv.toString('base64'),
    ct: ciphertext.toString('base64'),
    tag: cipher.getAuthTag().toString('base64'),
  };
}

export function decryptJsonWithKey(key: Uint8Array, envelope: unknown): unknown {
  const known =
    isRecord(envelope) &&
    envelope.v === ENVELOPE_VERSION &&
    envelope.alg === 'AES-256-GCM' &&
    envelope.kdf === 'scrypt';
  if (!known) throw new Error('Unsupported or malformed envelope');
  const bytesOf = (field: string): Buffer => Buffer.from(text(envelope[field]), 'base64');
  try {
    const decipher = createDecipheriv('aes-256-gcm', key, bytesOf('iv'), { authTagLength: TAG_BYTES });
    decipher.setAuthTag(bytesOf('tag'));
    return JSON.parse(Buffer.concat([decipher.update(bytesOf('ct')), decipher.final()]).toString());
  } catch (cause) {
    throw new Error('Decryption failed — wrong passphrase/UID or corrupted data', { cause });
  }
}

/** The id under which a local row travels: a version-5 UUID that every device derives alike. */
export function recordIdFor(companyUid: string, kind: string, localKey: string): string {
  const bytes = sha256(`${LABELS.recordId}|${companyUid.toLowerCase()}|${kind}|${localKey}`);
  bytes.writeUInt8((bytes.readUInt8(6) & 0x0f) | 0x50, 6);
  bytes.writeUInt8((bytes.readUInt8(8) & 0x3f) | 0x80, 8);
  const hex = bytes.toString('hex');
  return [hex.slice(0, 8), hex.slice(8, 12), hex.slice(12, 16), hex.slice(16, 20), hex.slice(20, 32)].join('-');
}

const NATURAL_KEYS = [
  { table: 'payroll_runs', column: 'period', prefix: 'period' },
  { table: 'outgoing_payments', column: 'idempotency_key', prefix: 'pay' },
  { table: 'saved_beneficiaries', column: 'iban', prefix: 'iban' },
];

/** The key that a row's record id derives from. It survives a copy to another Mac under another row id. */
export function stableRecordKey(table: string, row: JsonRecord, localId: string): string {
  if (typeof row.vault_uid === 'string' && row.vault_uid) return `vault:${row.vault_uid}`;
  const natural = NATURAL_KEYS.find((key) => key.table === table && row[key.column]);
  return natural ? `${natural.prefix}:${text(row[natural.column])}` : localId;
}
