import { existsSync, linkSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { ensureDir, removePath, userDataPath } from '#core/base/files';
import { log } from '#core/base/log';
import { signals } from '#core/base/signals';
import { unique } from '#shared/collections';
import { errorText } from '#shared/errors';
import { companyUidOf } from '#shared/managed-client';
import { isUuid } from '#shared/values';
import { leaveOnlyInCopies, writeBackup } from './backups';
import { clearBankCredentials } from './bank-credentials';
import { entityMcIds, lite, primaryIdForUid } from './companies';
import { db, sql, transaction } from './db';
import { forgetGoneFolders, formerBanks, rememberFolder, removeAllButDrops } from './drop-folders';
import {
  ACCOUNT_SETTING_PREFIXES,
  ACCOUNT_SETTING_SCOPES,
  clearSession,
  clientFolder,
  get,
  perAccountTables,
} from './managed-clients';
import { clearConnectorSecrets } from './secret-files';
import { settingKeys, textSetting } from './settings';
import { deleteAccountsOf } from './site-logins';

/** Kept apart from `ACCOUNT_SETTING_PREFIXES`, which a merge of two banks carries over whole. */
const FURTHER_SETTING_PREFIXES = [
  'machine_restore_person',
  'bank_disconnected',
  'bank-lease',
  'bank_given_up',
  'bank_history_unread',
  'ownership_recheck',
  'fiscal_company',
  'topay0250:view',
  'topay:on',
  'topay:counts',
  'topay:people',
  'payreq:off',
  'payreq:unanswered',
  'receipt_queue_error',
] as const;

/** One row for each company, whichever of its banks it names. A company without an access row is open to everybody. */
const COMPANY_TABLES = ['account_access', 'company_cards', 'company_card_edits'];

function leaveToNextBank(id: number): void {
  const next = entityMcIds(id).find((bank) => bank !== id);
  if (next === undefined) return;
  for (const table of COMPANY_TABLES) {
    sql(`UPDATE ${table} SET managed_client_id = ? WHERE managed_client_id = ?`).run(next, id);
  }
  keepPaymentsOfDocuments(id, next);
  if (hasImports()) {
    sql(`
      UPDATE import_sessions SET managed_client_id = ?
      WHERE managed_client_id = ? AND (status = 'open' OR json_array_length(result_json, '$.unsent') > 0)
    `).run(next, id);
  }
}

/** The import makes its tables when it is first used. */
function hasImports(): boolean {
  return perAccountTables().includes('import_sessions');
}

/** Answers the folders in which the imports kept their papers. */
function deleteImports(id: number): string[] {
  if (!hasImports()) return [];
  const sessions = sql<string>('DELETE FROM import_sessions WHERE managed_client_id = ? RETURNING id').pluck().all(id);
  for (const session of sessions) sql('DELETE FROM import_session_lines WHERE session_id = ?').run(session);
  return sessions.map((session) => userDataPath('import-sessions', session));
}

/**
 * A document of another bank stays paid. As on a device that never had this bank, its link lies with the primary under
 * the payment's network id; without it, the document's next entry would remove the link everywhere.
 */
function keepPaymentsOfDocuments(id: number, next: number): void {
  const uid = get(id)?.connection_uid;
  if (!uid) return;
  const move = { id, next, prefix: `${uid}:` };
  // Those of a bank that went before this one have their network id already.
  const networkId = (column: string) => `iif(${column} GLOB 'bc_*:*', '', @prefix) || ${column}`;
  sql(`
    UPDATE OR REPLACE document_links SET managed_client_id = @next, transfer_id = ${networkId('transfer_id')}
    WHERE managed_client_id = @id AND invoice_id IN (SELECT id FROM parsed_invoices WHERE managed_client_id <> @id)
  `).run(move);
  sql(`
    UPDATE parsed_invoices SET linked_transfer_mc = @next, linked_transfer_id = ${networkId('linked_transfer_id')}
    WHERE linked_transfer_mc = @id AND managed_client_id <> @id
  `).run(move);
}

/** The other side of a transfer between two own banks outlives this one. */
function leaveOwnTransfers(id: number): void {
  sql('UPDATE internal_transfers SET out_mc = NULL, out_transfer_id = NULL WHERE out_mc = ?').run(id);
  sql('UPDATE internal_transfers SET in_mc = NULL, in_transfer_id = NULL WHERE in_mc = ?').run(id);
  sql('DELETE FROM internal_transfers WHERE out_mc IS NULL AND in_mc IS NULL').run();
}

function settingKeysOf(id: number): string[] {
  return [
    ...[...ACCOUNT_SETTING_PREFIXES, ...FURTHER_SETTING_PREFIXES].map((prefix) => `${prefix}:${id}`),
    ...ACCOUNT_SETTING_SCOPES.flatMap((scope) => settingKeys(`${scope}:${id}:`)),
  ];
}

/**
 * What the service last said of the company, from its invoices to its cash book, is kept under its uid. What was read in
 * employment contracts names no company, and can be read again.
 */
function forgetCompanySettings(companyUid: string): void {
  sql("DELETE FROM settings WHERE instr(lower(key), ?) > 0 OR key GLOB 'payroll_extract:*'").run(companyUid);
}

/** One file that is in use keeps no other on this Mac. */
function removeAll(folders: readonly string[]): void {
  const errors = folders.flatMap((path) => {
    try {
      removePath(path);
      return [];
    } catch (error) {
      return [error];
    }
  });
  if (errors.length > 0) throw errors[0];
}

/** The rows that name a file in the folder. */
function rowsNaming(folder: string) {
  return perAccountTables().flatMap((table) => {
    const columns = sql<string>("SELECT name FROM pragma_table_info(?) WHERE name GLOB '*_path'").pluck().all(table);
    return columns.flatMap((column) => {
      const query = `
        SELECT rowid AS rowId, managed_client_id AS mcId, ${column} AS path FROM "${table}" WHERE instr(${column}, ?) = 1`;
      const rows = sql<{ rowId: number; mcId: number; path: string }>(query).all(join(folder, '/'));
      return rows.map((row) => ({ ...row, table, column }));
    });
  });
}

/**
 * A bank that stays may have a document whose file lies in the folder of the one that leaves: earlier releases kept one file for
 * two companies with the same paper. It gets that file, for which even a full disk has room.
 */
function leaveFilesToOthers(folder: string): void {
  for (const { table, column, rowId, mcId, path } of rowsNaming(folder)) {
    const own = clientFolder(mcId, relative(folder, path));
    try {
      ensureDir(dirname(own));
      if (!existsSync(own)) linkSync(path, own);
      sql(`UPDATE "${table}" SET ${column} = ? WHERE rowid = ?`).run(own, rowId);
    } catch (error) {
      log.warn(`[managed] mc=${mcId}: a file was not taken over — ${errorText(error)}`);
    }
  }
}

/** Deletes the managed client and everything that carries its id: secrets, rows, settings keys and its folder. */
export function remove(id: number): void {
  const client = get(id);
  const companyUid = companyUidOf(client);
  const wasPrimary = primaryIdForUid(companyUid) === id;
  clearSession(id);
  clearBankCredentials(id);
  deleteAccountsOf(id);
  try {
    clearConnectorSecrets(id);
  } catch (error) {
    log.warn(`[managed] mc=${id}: connector secrets not deleted — ${errorText(error)}`);
  }
  const folders = transaction(() => {
    leaveToNextBank(id);
    const importFolders = deleteImports(id);
    for (const table of perAccountTables()) sql(`DELETE FROM "${table}" WHERE managed_client_id = ?`).run(id);
    leaveOwnTransfers(id);
    for (const key of settingKeysOf(id)) textSetting(key).clear();
    sql('DELETE FROM managed_clients WHERE id = ?').run(id);
    if (!companyUid) return [...importFolders, clientFolder(id)];
    const wasLast = primaryIdForUid(companyUid) === null;
    const leaving = wasLast ? [id, ...formerBanks(companyUid)] : [];
    if (wasLast && isUuid(companyUid)) forgetCompanySettings(companyUid);
    for (const bank of leaving) rememberFolder(bank, companyUid);
    signals().clientDeleted({ companyUid, connectionUid: client?.connection_uid ?? null, wasPrimary, wasLast });
    return [...importFolders, ...leaving.map((bank) => clientFolder(bank))];
  });
  try {
    for (const folder of unique([clientFolder(id), ...folders])) leaveFilesToOthers(folder);
    removeAll(folders);
    if (companyUid && primaryIdForUid(companyUid) !== null) removeAllButDrops(id, companyUid);
  } finally {
    if (companyUid) forgetGoneFolders(companyUid);
  }
}

/** What has been removed leaves the whole copies of the database too. It can take a while, so it is done once, at the end. */
export async function removeFromCopies(): Promise<void> {
  const staying = lite().map(({ id }) => id);
  await leaveOnlyInCopies(staying);
  // The reduced ones no longer hold the documents and the pay of the companies that stay.
  if (staying.length > 0) writeBackup(db(), 'removal');
}
