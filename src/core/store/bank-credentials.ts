/** A portal login kept on this Mac alone, under the keychain's encryption. */
import { existsSync } from 'node:fs';
import { idSegment, OWNER_ONLY, readTextFile, removePath, userDataPath, writeFileAtomic } from '#core/base/files';
import { parseJson, record } from '#shared/values';
import { canEncrypt, decryptText, encryptText } from './secret-files';

export interface BankCredentials {
  username: string;
  password: string;
}

function credentialsPath(mcId: number): string {
  return userDataPath('bank-creds', `${idSegment(mcId)}.bin`);
}

export function setBankCredentials(mcId: number, { username, password }: BankCredentials): void {
  if (!canEncrypt()) throw new Error('Secure storage unavailable; refusing to persist bank credentials in plaintext.');
  writeFileAtomic(credentialsPath(mcId), encryptText(JSON.stringify({ username, password })), OWNER_ONLY);
}

/** Null when there is none that can be read. */
export function getBankCredentials(mcId: number): BankCredentials | null {
  try {
    const stored = readTextFile(credentialsPath(mcId));
    const { username, password } = record(stored && parseJson(decryptText(stored)));
    return typeof username === 'string' && typeof password === 'string' ? { username, password } : null;
  } catch {
    return null;
  }
}

/** Whether the file is there, without opening it: a sign that this Mac reads the bank. */
export function hasBankCredentials(mcId: number): boolean {
  return existsSync(credentialsPath(mcId));
}

export function clearBankCredentials(mcId: number): void {
  removePath(credentialsPath(mcId));
}

export function bankCredentialsStatus(mcId: number): { saved: boolean; username: string | null } {
  const stored = getBankCredentials(mcId);
  return { saved: stored !== null, username: stored?.username ?? null };
}
