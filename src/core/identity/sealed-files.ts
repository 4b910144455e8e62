/** The files of the identity folder: texts under the keychain's encryption, readable by their owner alone. */
import type { KeyObject } from 'node:crypto';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { ensureDir, OWNER_ONLY, removePath, userDataPath, writeFileAtomic } from '#core/base/files';
import { privateKeyFromPkcs8 } from '#core/network/ed25519';
import { canEncrypt, decryptText, encryptText } from '#core/store/secret-files';

export function identityPath(fileName = ''): string {
  return userDataPath('identity', fileName);
}

/** The name of one person's file, such as `device-<uid>.bin`. Only the characters of a uid reach the path. */
export function personFileName(prefix: string, personUid: string): string {
  return `${prefix}${personUid.toLowerCase().replace(/[^0-9a-f-]/g, '')}.bin`;
}

export function encryptionAvailable(): boolean {
  try {
    return canEncrypt();
  } catch {
    return false;
  }
}

/** Null when the file is missing or cannot be decrypted. A damaged file is left where it is. */
export function readSealedFile(fileName: string): string | null {
  try {
    return decryptText(readFileSync(identityPath(fileName), 'utf8'));
  } catch {
    return null;
  }
}

export function writeSealedFile(fileName: string, content: string): void {
  ensureDir(identityPath());
  writeFileAtomic(identityPath(fileName), encryptText(content), OWNER_ONLY);
}

/** Null when the file does not hold a private key. */
export function readKeyFile(fileName: string): KeyObject | null {
  const encoded = readSealedFile(fileName);
  try {
    return encoded ? privateKeyFromPkcs8(Buffer.from(encoded, 'base64')) : null;
  } catch {
    return null;
  }
}

export function writeKeyFile(fileName: string, pkcs8: Uint8Array): void {
  writeSealedFile(fileName, Buffer.from(pkcs8).toString('base64'));
}

/** Removes the files of that prefix, whichever person they belong to. */
export function removeIdentityFiles(prefix: string): void {
  if (!existsSync(identityPath())) return;
  for (const name of readdirSync(identityPath())) {
    if (name.startsWith(prefix) && name.endsWith('.bin')) removePath(identityPath(name));
  }
}
