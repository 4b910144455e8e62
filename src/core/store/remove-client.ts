import { removePath } from '#core/base/files';
import { log } from '#core/base/log';
import { signals } from '#core/base/signals';
import { errorText } from '#shared/errors';
import { companyUidOf } from '#shared/managed-client';
import { clearBankCredentials } from './bank-credentials';
import { primaryIdForUid } from './companies';
import { sql, transaction } from './db';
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

/** Kept apart from `ACCOUNT_SETTING_PREFIXES`, which a merge of two banks carries over whole. */
const FURTHER_SETTING_PREFIXES = [
  'machine_restore_person',
  'bank_disconnected',
  'bank-lease',
  'bank_given_up',
  'ownership_recheck',
  'fiscal_company',
  'topay0250:view',
] as const;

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

/** Deletes the managed client and everything that carries its id: secrets, rows, settings keys and its folder. */
export function remove(id: number): void {
  const folder = clientFolder(id);
  const client = get(id);
  const companyUid = companyUidOf(client);
  const wasPrimary = primaryIdForUid(companyUid) === id;
  clearSession(id);
  clearBankCredentials(id);
  try {
    clearConnectorSecrets(id);
  } catch (error) {
    log.warn(`[managed] mc=${id}: connector secrets not deleted — ${errorText(error)}`);
  }
  transaction(() => {
    for (const table of perAccountTables()) sql(`DELETE FROM "${table}" WHERE managed_client_id = ?`).run(id);
    leaveOwnTransfers(id);
    for (const key of settingKeysOf(id)) textSetting(key).clear();
    sql('DELETE FROM managed_clients WHERE id = ?').run(id);
    if (!companyUid) return;
    const wasLast = primaryIdForUid(companyUid) === null;
    signals().clientDeleted({ companyUid, connectionUid: client?.connection_uid ?? null, wasPrimary, wasLast });
  });
  removePath(folder);
}
