/*
 * Encrypts text with AES-256-GCM and opens it again, with the key fetched through the given
 * callback. Both directions throw without a key, so callers ask isAvailable first or handle the
 * error.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import type { SecureStorage } from './host';

export const STORAGE_KEY_BYTES = 32;
const CIPHER = 'aes-256-gcm';
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** Seals as nonce, tag, ciphertext. The key is asked for once, on first use; without one the storage is unavailable. */
export function createSecureStorage(readKey: () => Uint8Array | null): SecureStorage {
  // Undefined means not asked yet, null that there is no key; null is remembered too, so readKey
  // is not called again.
  let key: Uint8Array | null | undefined;

  function currentKey(): Uint8Array | null {
    if (key === undefined) key = readKey();
    return key;
  }

  function requireKey(): Uint8Array {
    const found = currentKey();
    if (!found) throw new Error('Secure storage is unavailable on this computer.');
    return found;
  }

  return {
    isAvailable: () => currentKey() !== null,
    encrypt(text) {
      // GCM needs a fresh nonce for each message under one key.
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv(CIPHER, requireKey(), nonce);
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), body]);
    },
    decrypt(sealed) {
      const nonce = sealed.subarray(0, NONCE_BYTES);
      const decipher = createDecipheriv(CIPHER, requireKey(), nonce, { authTagLength: TAG_BYTES });
      decipher.setAuthTag(sealed.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
      // The call to final throws if key, nonce, tag and data do not belong together, so altered
      // text is not returned.
      return Buffer.concat([decipher.update(sealed.subarray(NONCE_BYTES + TAG_BYTES)), decipher.final()]).toString();
    },
  };
}
