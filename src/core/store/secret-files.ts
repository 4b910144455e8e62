/** Secrets at rest, a file each, under the host's keychain-backed encryption. Nothing falls back to plain text. */
import { existsSync } from 'node:fs';
import { idSegment, OWNER_ONLY, readTextFile, removePath, userDataPath, writeFileAtomic } from '#core/base/files';
import { host } from '#core/base/host';
import { nowIso } from '#shared/clock';
import { type JsonRecord, parseJson, recordOrNull } from '#shared/values';

const NO_STORAGE_FOR_CONNECTORS = 'Secure storage unavailable; refusing to persist bank API credentials in plaintext.';
export const NO_STORAGE_FOR_PASSWORDS =
  'Secure storage (macOS Keychain) is unavailable; refusing to save passwords in plaintext.';

export function canEncrypt(): boolean {
  return host().secureStorage.isAvailable();
}

/** The form in which every secret is stored: encrypted, as base64. Throws unless `canEncrypt`. */
export function encryptText(secret: string): string {
  return host().secureStorage.encrypt(secret).toString('base64');
}

/** Throws unless `canEncrypt`, and when the text was changed or sealed under another key. */
export function decryptText(stored: string): string {
  return host().secureStorage.decrypt(Buffer.from(stored, 'base64'));
}

/** For a secret that counts as absent when it does not open, as after a move to another Mac. */
export function decryptOrEmpty(stored: string): string {
  try {
    return decryptText(stored);
  } catch {
    return '';
  }
}

/** Null when there is none that can be read: the connection then counts as having no secrets. */
export function loadConnectorSecrets(mcId: number): JsonRecord | null {
  try {
    const stored = readTextFile(connectorPath(mcId));
    return stored === null ? null : recordOrNull(parseJson(decryptText(stored)));
  } catch {
    return null;
  }
}

/** The fields belong to the bank's connector; only `updatedAt` is stamped here. */
export function saveConnectorSecrets(mcId: number, secrets: object): void {
  if (!canEncrypt()) throw new Error(NO_STORAGE_FOR_CONNECTORS);
  writeFileAtomic(connectorPath(mcId), encryptText(JSON.stringify({ ...secrets, updatedAt: nowIso() })), OWNER_ONLY);
}

/** Whether the file is there, without opening it. */
export function hasConnectorSecrets(mcId: number): boolean {
  return existsSync(connectorPath(mcId));
}

export function clearConnectorSecrets(mcId: number): void {
  removePath(connectorPath(mcId));
}

/** Lets `change` edit the stored record in place and saves it. Without a record nothing happens. */
export function updateConnectorSecrets(mcId: number, change: (secrets: JsonRecord) => void): JsonRecord | null {
  const secrets = loadConnectorSecrets(mcId);
  if (!secrets) return null;
  change(secrets);
  saveConnectorSecrets(mcId, secrets);
  return secrets;
}

export function storeSecret(id: string, secret: string): void {
  if (!canEncrypt()) throw new Error(NO_STORAGE_FOR_PASSWORDS);
  writeFileAtomic(secretPath(id), encryptText(secret), OWNER_ONLY);
}

/** Null when there is none. One that exists but cannot be decrypted is a failure, not an absence. */
export function readSecret(id: string): string | null {
  const stored = readTextFile(secretPath(id));
  if (stored === null) return null;
  if (!canEncrypt()) throw new Error(NO_STORAGE_FOR_PASSWORDS);
  return decryptText(stored);
}

export function hasSecret(id: string): boolean {
  return isSecretId(id) && existsSync(secretPath(id));
}

export function deleteSecret(id: string): void {
  removePath(secretPath(id));
}

export function setApiKey(name: string, key: string): void {
  storeSecret(apiKeyId(name), key);
}

export function getApiKey(name: string): string | null {
  return readSecret(apiKeyId(name));
}

export function clearApiKey(name: string): void {
  deleteSecret(apiKeyId(name));
}

function apiKeyId(name: string): string {
  return `apikey-${name}`;
}

function connectorPath(mcId: number): string {
  return userDataPath('bank-connectors', `${idSegment(mcId)}.bin`);
}

function isSecretId(id: string): boolean {
  return /^[^/\\\0]+$/.test(id);
}

function secretPath(id: string): string {
  if (!isSecretId(id)) throw new Error('That is not the name of a secret.');
  return userDataPath('secrets', `${id}.bin`);
}
