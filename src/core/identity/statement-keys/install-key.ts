/** This installation's statement key. It signs when no certified key can, and is never replaced. */
import { createPrivateKey, generateKeyPairSync, type KeyObject } from 'node:crypto';
import { OWNER_ONLY, readTextFile, userDataPath, writeFileAtomic } from '#core/base/files';
import { perRun } from '#core/base/lifecycle';
import { publicKeyB64, signB64 } from '#core/network/ed25519';
import { decryptText, encryptText } from '#core/store/secret-files';
import { nowIso } from '#shared/clock';
import { parseJson, record, text } from '#shared/values';
import { encryptionAvailable } from '../sealed-files';

const KEY_FILE = 'statement-signing-key.json';

interface InstallKey {
  key: KeyObject;
  pubX: string;
}

/**
 * Read or made at the first use and then held for the run, so signatures and key ids come from the
 * same key.
 */
const installKey = perRun(ensureKey);

function readKey(json: string): InstallKey {
  const { enc, priv, pubX } = record(parseJson(json));
  if (typeof priv !== 'string' || typeof pubX !== 'string') {
    throw new Error(`The statement signing key (${KEY_FILE}) cannot be read.`);
  }
  // Tested before decrypting so that an unavailable keychain gets its own message and is not taken
  // for a damaged file.
  if (enc === true && !encryptionAvailable()) {
    throw new Error('Statement signing key is encrypted but the OS keychain is unavailable — cannot decrypt to sign.');
  }
  // Both forms must come out as PEM, which is what createPrivateKey expects from a bare string or
  // buffer. Delegated keys differ: theirs are DER in base64.
  return { key: createPrivateKey(enc === true ? decryptText(priv) : Buffer.from(priv, 'base64')), pubX };
}

/** The stored form of a new signing key. */
export function sealSigningKey(secret: string): string {
  if (!encryptionAvailable()) throw new Error('Secure storage is unavailable — no statement signing key can be kept.');
  return encryptText(secret);
}

function ensureKey(): InstallKey {
  const path = userDataPath(KEY_FILE);
  const stored = readTextFile(path);
  // Any stored text goes to readKey, which throws on damage. Making a new key instead would leave
  // certificates already issued naming a root key that is gone.
  if (stored !== null) return readKey(stored);
  const { privateKey: key } = generateKeyPairSync('ed25519');
  // Sealing comes before the write, so without secure storage this throws and no file is left
  // behind.
  const priv = sealSigningKey(text(key.export({ type: 'pkcs8', format: 'pem' })));
  const file = { alg: 'ed25519', enc: true, priv, pubX: publicKeyB64(key), createdAt: nowIso() };
  writeFileAtomic(path, JSON.stringify(file, null, 2), OWNER_ONLY);
  return { key, pubX: file.pubX };
}

/**
 * The first eight characters of the encoded key, so "abcdefghijk" gives "abcdefgh". It is a short
 * label, not proof of which key signed.
 */
export function keyIdOf(publicKey: string): string {
  return publicKey.slice(0, 8);
}

export function getStatementPublicKey(): string {
  return installKey().pubX;
}

export function getStatementKeyId(): string {
  return keyIdOf(getStatementPublicKey());
}

export function signStatementMessage(message: string): string {
  return signB64(installKey().key, message);
}
