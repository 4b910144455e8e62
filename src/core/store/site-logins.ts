/** Saved site logins: a plain list in `accounts.json`, with each password in a secret file of its own. */
import { randomUUID } from 'node:crypto';
import { renameSync } from 'node:fs';
import { readJsonFile, readTextFile, userDataPath, writeFileAtomic } from '#core/base/files';
import { log } from '#core/base/log';
import { now } from '#shared/clock';
import { integerOrNull, parseJson, records, text } from '#shared/values';
import { deleteSecret, hasSecret, readSecret, storeSecret } from './secret-files';

interface SavedLogin {
  id: string;
  /** Null for a login of every company. */
  managed_client_id: number | null;
  label: string;
  username: string;
  url: string;
}

export interface CredentialAccount extends SavedLogin {
  hasSecret: boolean;
}

export interface NewAccount extends Omit<SavedLogin, 'id'> {
  password?: string;
}

export function loadMeta(): SavedLogin[] {
  return records(readJsonFile(listPath())).map((entry) => ({
    id: text(entry.id) || randomUUID(),
    managed_client_id: integerOrNull(entry.managed_client_id),
    label: text(entry.label),
    username: text(entry.username),
    url: text(entry.url),
  }));
}

/** The logins of one managed client with those of every company; for null, all of them. */
export function listAccounts(mcId: number | null): CredentialAccount[] {
  return loadMeta()
    .filter((login) => mcId === null || login.managed_client_id === null || login.managed_client_id === mcId)
    .map(publicForm);
}

/** When the password cannot be stored the call fails, and the login stays in the list without one. */
export function addAccount(input: NewAccount): CredentialAccount {
  const login: SavedLogin = {
    id: randomUUID(),
    managed_client_id: input.managed_client_id,
    label: input.label.trim(),
    username: input.username.trim(),
    url: input.url.trim(),
  };
  saveMeta([...loadMeta(), login]);
  if (input.password) storeSecret(login.id, input.password);
  return publicForm(login);
}

export function setCredential(id: string, password: string): void {
  if (!isListed(id)) throw new Error('Unknown account');
  storeSecret(id, password);
}

export function deleteAccount(id: string): void {
  if (!isListed(id)) return;
  saveMeta(loadMeta().filter((login) => login.id !== id));
  deleteSecret(id);
}

/** For a managed client that leaves this computer. Nothing would say any more who may use its logins. */
export function deleteAccountsOf(mcId: number): void {
  const logins = loadMeta();
  const leaving = logins.filter((login) => login.managed_client_id === mcId);
  if (leaving.length === 0) return;
  saveMeta(logins.filter((login) => !leaving.includes(login)));
  for (const { id } of leaving) deleteSecret(id);
}

export function getPassword(id: string): string | null {
  return isListed(id) ? readSecret(id) : null;
}

/** Ids come from a page, and the folder of passwords also holds the API keys. */
function isListed(id: string): boolean {
  return loadMeta().some((login) => login.id === id);
}

function publicForm(login: SavedLogin): CredentialAccount {
  return { ...login, hasSecret: hasSecret(login.id) };
}

function listPath(): string {
  return userDataPath('accounts.json');
}

function saveMeta(logins: SavedLogin[]): void {
  keepDamagedListAside();
  writeFileAtomic(listPath(), JSON.stringify(logins, null, 2));
}

/** A damaged list reads as empty, so saving over it would lose logins that a person could still recover. */
function keepDamagedListAside(): void {
  const stored = readTextFile(listPath());
  if (!stored || Array.isArray(parseJson(stored))) return;
  const aside = `${listPath()}.damaged-${now()}`;
  renameSync(listPath(), aside);
  log.warn(`[logins] the list of saved logins could not be read and was kept as ${aside}`);
}
