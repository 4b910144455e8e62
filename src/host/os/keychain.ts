import { randomBytes } from 'node:crypto';
import { createRequire } from 'node:module';
import { STORAGE_KEY_BYTES } from '../secure-storage';

const ACCOUNT = 'storage key';

export function decodeStorageKey(base64: string): Buffer | null {
  const key = Buffer.from(base64, 'base64');
  return key.length === STORAGE_KEY_BYTES ? key : null;
}

/** The app's storage key, made on first use. Null when there is no lasting keychain, or it is locked or refuses. */
export function keychainKey(appName: string): Buffer | null {
  try {
    const { Entry }: typeof import('@napi-rs/keyring') = createRequire(import.meta.url)('@napi-rs/keyring');
    // Linux's other store, the kernel's, forgets at a restart, and every secret would be lost with it.
    const entry = new Entry(`${appName} Safe Storage`, ACCOUNT, { linux: { store: 'secret-service' } });
    if (entry.getPassword() === null) entry.setPassword(randomBytes(STORAGE_KEY_BYTES).toString('base64'));
    return decodeStorageKey(entry.getPassword() ?? '');
  } catch {
    return null;
  }
}
