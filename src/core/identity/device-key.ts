/** The Ed25519 key with which this Mac signs for a person. Each sign-in makes a new one. */
import { generateKeyPairSync, type KeyObject } from 'node:crypto';
import { removePath } from '#core/base/files';
import { perRun } from '#core/base/lifecycle';
import { publicKeyB64 } from '#core/network/ed25519';
import {
  encryptionAvailable,
  identityPath,
  personFileName,
  readKeyFile,
  removeIdentityFiles,
  writeKeyFile,
} from './sealed-files';

const FILE_PREFIX = 'device-';

export interface DeviceKey {
  key: KeyObject;
  publicKey: string;
}

/** A key made for a sign-in attempt. It is stored only when the attempt succeeds. */
export interface NewDeviceKey extends DeviceKey {
  pkcs8: Buffer;
}

/** By file name. Every check of an ability asks for the key, which must not cost a decryption each time. */
const loadedKeys = perRun(() => new Map<string, DeviceKey>());

export function newDeviceKey(): NewDeviceKey {
  const { privateKey } = generateKeyPairSync('ed25519');
  return {
    key: privateKey,
    publicKey: publicKeyB64(privateKey),
    pkcs8: privateKey.export({ type: 'pkcs8', format: 'der' }),
  };
}

export function saveDeviceKey(personUid: string, pkcs8: Uint8Array): void {
  if (!encryptionAvailable())
    throw new Error('Secure storage is unavailable on this Mac — not keeping the device key.');
  writeKeyFile(personFileName(FILE_PREFIX, personUid), pkcs8);
  loadedKeys().clear();
}

export function loadDeviceKey(personUid: string): DeviceKey | null {
  if (!encryptionAvailable()) return null;
  const fileName = personFileName(FILE_PREFIX, personUid);
  const loaded = loadedKeys().get(fileName);
  if (loaded) return loaded;
  const key = readKeyFile(fileName);
  if (key?.asymmetricKeyType !== 'ed25519') return null;
  const deviceKey = { key, publicKey: publicKeyB64(key) };
  loadedKeys().set(fileName, deviceKey);
  return deviceKey;
}

export function clearDeviceKey(personUid: string): void {
  loadedKeys().clear();
  removePath(identityPath(personFileName(FILE_PREFIX, personUid)));
}

/** The sealed-box keys share the prefix and go too. */
export function clearAllDeviceKeys(): void {
  loadedKeys().clear();
  removeIdentityFiles(FILE_PREFIX);
}
