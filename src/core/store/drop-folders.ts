/**
 * The folders into which people, scanners and mail rules drop a company's documents. The app shows the one of its first
 * bank. A scanner that was given another one, before that bank was merged, removed or no longer the first, goes on with it.
 */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { removePath } from '#core/base/files';
import { nowIso } from '#shared/clock';
import { unique } from '#shared/collections';
import { idOf } from '#shared/values';
import { entityOf } from './companies';
import { sql } from './db';
import { clientFolder } from './managed-clients';
import { settingKeys, textSetting } from './settings';

const DROP_FOLDER = 'inbox';

const outlivingPrefix = (companyUid: string) => `drop-folder:${companyUid}:`;

/** The company's former banks of which a folder is still here. */
export function formerBanks(companyUid: string): number[] {
  const merged = sql<number>('SELECT dropped_mc FROM bank_merge_log WHERE company_uid = ?').pluck().all(companyUid);
  const prefix = outlivingPrefix(companyUid);
  return unique([...merged, ...settingKeys(prefix).map((key) => idOf(key.slice(prefix.length)))]);
}

export function dropFolderOf(mcId: number): string {
  return clientFolder(mcId, DROP_FOLDER);
}

/** That of the first bank leads. The others need not be there. */
export function dropFolders(mcId: number): string[] {
  const { uid, mcIds } = entityOf(mcId);
  return unique([...mcIds, ...(uid ? formerBanks(uid) : [])]).map(dropFolderOf);
}

/** For a bank that leaves. What can't be deleted of its folder, as a file in use, goes with the company's next removal. */
export function rememberFolder(mcId: number, companyUid: string): void {
  textSetting(`${outlivingPrefix(companyUid)}${mcId}`).set(nowIso());
}

export function forgetGoneFolders(companyUid: string): void {
  const prefix = outlivingPrefix(companyUid);
  for (const key of settingKeys(prefix)) {
    if (!existsSync(clientFolder(idOf(key.slice(prefix.length))))) textSetting(key).clear();
  }
}

/** Deletes the folder of a bank whose company stays, but for what was dropped there. */
export function removeAllButDrops(mcId: number, companyUid: string): void {
  const folder = clientFolder(mcId);
  rememberFolder(mcId, companyUid);
  if (existsSync(dropFolderOf(mcId))) {
    for (const name of readdirSync(folder)) if (name !== DROP_FOLDER) removePath(join(folder, name));
  } else removePath(folder);
}
