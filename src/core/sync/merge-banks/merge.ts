/** Merges one managed client into another that is the same bank: all of it, or nothing. */

import { background } from '#core/base/background';
import { log } from '#core/base/log';
import { walletAccounts } from '#core/ledger/wallets';
import {
  clearBankCredentials,
  getBankCredentials,
  hasBankCredentials,
  setBankCredentials,
} from '#core/store/bank-credentials';
import { recordAlias } from '#core/store/companies/aliases';
import { clearDisconnected, isDisconnected } from '#core/store/companies/disconnected';
import { sql, transaction } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import {
  clearConnectorSecrets,
  hasConnectorSecrets,
  loadConnectorSecrets,
  saveConnectorSecrets,
} from '#core/store/secret-files';
import { COMPANY_FIELDS, companyUidOf, type ManagedClient } from '#shared/managed-client';
import { maxIso } from '#shared/stamps';
import { mergeDocumentLinks, mergeDocuments, mergeTransactionLinks } from './documents';
import type { MergePair } from './find';
import { BANK_TABLES, COMPANY_TABLES, mergeKeyedTable } from './keyed-tables';
import { count, type Merge, moveWhatFits, setAsideRest } from './rows';
import { mergeSettings } from './settings';

export interface MergeResult extends Pick<Merge, 'moved' | 'same'> {
  pair: MergePair;
  /** How many rows were written into the merge log instead of being kept. */
  setAside: number;
  /** The path of the safety copy. */
  backup: string | null;
}

/**
 * Each side of an own transfer names its client separately, so the out and in columns are
 * repointed in two passes. A row keeps the dropped id on a side where the kept client already has
 * a row with the same transfer id. With keep 3 and drop 7, a row with out_mc 7 and transfer "a"
 * becomes out_mc 3, unless a row with out_mc 3 and "a" exists.
 */
function mergeOwnTransfers(merge: Merge): void {
  const { keep, drop } = merge;
  for (const side of ['out', 'in']) {
    sql(`
      UPDATE internal_transfers AS pair SET ${side}_mc = @keep WHERE ${side}_mc = @drop AND NOT EXISTS (
        SELECT 1 FROM internal_transfers WHERE ${side}_mc = @keep AND ${side}_transfer_id = pair.${side}_transfer_id
      )
    `).run({ keep, drop });
  }
  // This has to come after both passes: only rows held back on at least one side still name the
  // dropped client then. They count as rows the kept client had already and do not go into the
  // set-aside list.
  const { changes } = sql('DELETE FROM internal_transfers WHERE ? IN (out_mc, in_mc)').run(drop);
  count(merge.same, 'internal_transfers', changes);
}

function repointAccessAndRecords({ keep, drop }: Merge): void {
  sql('UPDATE account_access SET managed_client_id = ? WHERE managed_client_id = ?').run(keep, drop);
  // The iif keeps ->> away from a body that is not valid JSON, where SQLite would raise an error
  // and so undo the whole merge. The cast makes json_set write a whole number such as 3, however
  // the parameter is bound, and not 3.0.
  sql(`
    UPDATE records SET body = json_set(body, '$.toMc', CAST(? AS INTEGER))
    WHERE iif(json_valid(body), body ->> '$.toMc', NULL) = ?
  `).run(keep, drop);
}

/**
 * Rows that clash with a unique rule are left behind by the move, then deleted and kept in
 * merge.setAside, so none of these tables still has a row of the dropped client afterwards.
 */
function mergeOtherTables(merge: Merge): void {
  for (const table of managed.perAccountTables()) {
    moveWhatFits(merge, table);
    setAsideRest(merge, table, 'managed_client_id', merge.drop, 'the kept account had the same row');
  }
}

function mergeClients(kept: ManagedClient, dropped: ManagedClient, canonical: string | null): void {
  // An empty string counts as a gap just as null does. A field that the kept client has filled in
  // is never replaced.
  const gaps = COMPANY_FIELDS.filter((field) => !kept[field]);
  managed.update(kept.id, Object.fromEntries(gaps.map((field) => [field, dropped[field]])));
  // The stamps are compared as text, and a missing one becomes the empty string, so a client that
  // never synced takes over any stamp of the other.
  if ((dropped.last_sync_at ?? '') > (kept.last_sync_at ?? '')) managed.setLastSync(kept.id, dropped.last_sync_at);
  // Its folder stays: the documents that moved over still lie there.
  sql('DELETE FROM managed_clients WHERE id = ?').run(dropped.id);
  // The uid is set only after the dropped row is deleted. Where the dropped client was the one
  // that had it, the two rows therefore never hold the same uid at once.
  if (canonical) managed.setConnectionUid(kept.id, canonical);
}

/** The vault then takes the bank's rows as new under the uid that stays. */
export function forgetVaultShadow(companyUid: string, connectionUid: string): void {
  for (const table of ['vault_shadow', 'vault_sent']) {
    sql(`DELETE FROM ${table} WHERE company_uid = ? AND bank = ?`).run(companyUid, connectionUid);
  }
}

/**
 * Does nothing when the pair has no uid to retire or none that stays. It runs inside the merge's
 * transaction, so the alias is recorded only if the data has moved as well.
 */
function retireUid({ companyUid, retired, canonical, reason }: MergePair): void {
  if (!retired || !canonical) return;
  recordAlias(companyUid, retired, canonical, `same bank: ${reason}`);
  forgetVaultShadow(companyUid, retired);
  // The slashes on both sides make the uid match a whole path segment: "ab" is found in "x/ab/y"
  // but not in "x/abc/y". Unlike LIKE, instr gives no special meaning to % or _.
  sql('DELETE FROM vault_foreign WHERE company_uid = ? AND instr(part, ?)').run(companyUid, `/${retired}/`);
}

/**
 * Must run after every step that can set rows aside, and in the same transaction: those rows are
 * already deleted from their tables, and this entry is where they live on. With none set aside the
 * column is null and not an empty list.
 */
function writeMergeLog(pair: MergePair, { moved, same, setAside }: Merge, labels: object, backup: string | null): void {
  sql(`
    INSERT INTO bank_merge_log
      (company_uid, kept_mc, dropped_mc, kept_uid, retired_uid, reason, summary, set_aside, backup_path)
    VALUES (@companyUid, @keep, @drop, @canonical, @retired, @reason, @summary, @setAside, @backup)
  `).run({
    ...pair,
    summary: JSON.stringify({ moved, same, labels }),
    setAside: setAside.length > 0 ? JSON.stringify(setAside) : null,
    backup,
  });
}

/** For a company that leaves this Mac. */
export function forgetMerges(companyUid: string): void {
  sql('DELETE FROM bank_merge_log WHERE company_uid = ?').run(companyUid);
}

/**
 * The general pass over the per-account tables comes after the steps for particular tables. It
 * picks rows by the dropped id, so whatever an earlier step has given to the kept client is no
 * longer touched by it.
 */
function mergeData(merge: Merge): void {
  for (const table of BANK_TABLES) mergeKeyedTable(merge, table);
  mergeTransactionLinks(merge);
  mergeDocuments(merge);
  mergeDocumentLinks(merge);
  for (const table of COMPANY_TABLES) mergeKeyedTable(merge, table);
  mergeOwnTransfers(merge);
  repointAccessAndRecords(merge);
  mergeOtherTables(merge);
  mergeSettings(merge);
}

/**
 * A bank that was signed out, or whose access had ended, and was then connected anew beside its old self stays connected: the
 * login that it answered last still works. Its accounts tell, as a first read of the history may take a while.
 */
function needsLoginOf(drop: number, keep: number): boolean {
  // A login that was signed out on the dropped side is never carried over, even if the kept client
  // has none.
  if (isDisconnected(drop)) return false;
  const hasLogin = hasBankCredentials(keep) || hasConnectorSecrets(keep);
  const answeredAt = (mcId: number) => maxIso(...walletAccounts(mcId).map(({ readAt }) => readAt)) ?? '';
  // A client without any read time counts as the empty string, which is earlier than every stamp.
  // When both are equal or both are missing, the kept client's own login stays.
  return !hasLogin || answeredAt(drop) > answeredAt(keep);
}

function takeOverLogin(keep: number, drop: number): void {
  const credentials = getBankCredentials(drop);
  const secrets = loadConnectorSecrets(drop);
  if (credentials) setBankCredentials(keep, credentials);
  if (secrets) saveConnectorSecrets(keep, secrets);
  // The kept client loses its disconnected mark only if a login really came over.
  if (credentials || secrets) clearDisconnected(keep);
}

/**
 * Checks the pair, merges all data in one transaction, and only then touches the logins. A throw
 * before or inside the transaction therefore leaves the rows and the secrets of both clients as
 * they were.
 */
export function mergeBankAccounts(pair: MergePair, backup: string | null): MergeResult {
  const { companyUid, keep, drop, canonical, retired, reason } = pair;
  const kept = managed.get(keep);
  const dropped = managed.get(drop);
  if (!kept || !dropped) throw new Error('an account of the pair is gone');
  if (!companyUidOf(kept) || companyUidOf(kept) !== companyUidOf(dropped)) throw new Error('not the same company');

  // Without the null test, a dropped client with no uid would count as canonical in a pair that
  // has no uid at all.
  const dropIsCanonical = canonical !== null && dropped.connection_uid === canonical;
  const merge: Merge = { keep, drop, dropIsCanonical, moved: {}, same: {}, setAside: [] };
  // Decided while both clients still have their own data, as the transaction moves or removes that
  // of the dropped one.
  const needsLogin = needsLoginOf(drop, keep);
  transaction(() => {
    mergeData(merge);
    mergeClients(kept, dropped, canonical);
    retireUid(pair);
    writeMergeLog(pair, merge, { kept: kept.label, dropped: dropped.label }, backup);
  });
  // Comes before the loop below, because the copy reads the very secrets that the loop deletes.
  if (needsLogin) background(`[bankMerge] the login of account ${drop}`, () => takeOverLogin(keep, drop));
  for (const clear of [managed.clearSession, clearBankCredentials, clearConnectorSecrets]) {
    background(`[bankMerge] deleting a secret of account ${drop}`, () => clear(drop));
  }

  const { moved, same, setAside } = merge;
  log.info(
    `[bankMerge] ${companyUid.slice(0, 8)}: account ${drop} (${dropped.label}) was the same bank as ${keep} (${kept.label}) — ${reason}; kept ${canonical ?? '-'}, retired ${retired ?? '-'}; moved ${JSON.stringify(moved)}, same ${JSON.stringify(same)}, set aside ${setAside.length}`,
  );
  return { pair, moved, same, setAside: setAside.length, backup };
}
