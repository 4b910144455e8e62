/**
 * A new device takes its banks' transactions from the vault before it reads the log, and whoever reads the ledger can write
 * them there. They show neither that a payment was made nor that two banks are one until the bank or the log tells of them
 * too. Those of the time before their bank was in the log stay, as nothing else knows of them.
 */
import { emit } from '#bridge/events';
import { log } from '#core/base/log';
import { confirmTransaction } from '#core/ledger/transactions';
import { type VaultContext, vaultCtx } from '#core/network/vault/state';
import { ctxOf } from '#core/sharing/context';
import { cursorOf } from '#core/sharing/cursors';
import { keptStates, loggedObject } from '#core/sharing/objects';
import { txnQzid } from '#core/sharing/program-ids';
import { sql, transaction } from '#core/store/db';
import { unique } from '#shared/collections';
import { type JsonRecord, text } from '#shared/values';
import { bankAccountFor } from '../appliers/bank';
import { toPortable } from './build/portable';
import { Maps } from './maps';
import { partName } from './parts';
import { setAside } from './shadow';
import { specOf } from './tables';
import { BANK } from './tables/specs';

const UNTOLD = 'neither the bank nor the log tells of it';

/** An account that the log tells of. Only who holds the bank writes those, and its transactions with them. */
type LoggedAccount = ReturnType<typeof keptStates>[number];

/** The unconfirmed transactions that are younger than the log's first word of their bank. */
function youngerThanLog(companyUid: string, mcId: number, accounts: readonly LoggedAccount[]): JsonRecord[] {
  return sql<JsonRecord>(
    `SELECT * FROM bank_transactions WHERE managed_client_id = @mcId AND unconfirmed AND date > (
       SELECT date(min(at), '+1 day') FROM sync_entries
       WHERE company_uid = @companyUid AND object IN (SELECT value FROM json_each(@objects)))`,
  ).all({ companyUid, mcId, objects: JSON.stringify(accounts.map(({ object }) => object)) });
}

/** Whether it was set aside. The vault keeps it, and should the log tell of it later, it is there again. */
function setAsideIfUntold(ctx: VaultContext, maps: Maps, banks: readonly string[], row: JsonRecord): boolean {
  const [mcId, key] = [Number(row.managed_client_id), text(row.transfer_id)];
  // A bank that was here before has been told of already.
  if (banks.some((bank) => loggedObject(ctx.uid, txnQzid(bank, key)))) {
    confirmTransaction(mcId, key);
    return false;
  }
  const spec = specOf('bank_transactions');
  const portable = spec && toPortable(spec, row, ctx, maps);
  if (!portable) return false;
  const part = partName({ ...spec, bank: text(portable.row[BANK]) }, spec.bucket?.(portable.row) ?? 'all');
  setAside(ctx.uid, { tbl: spec.table, rkey: portable.key, part, row: portable.row, reason: UNTOLD });
  sql('DELETE FROM bank_transactions WHERE managed_client_id = ? AND transfer_id = ?').run(mcId, key);
  return true;
}

/** Waits until the log is read to its end. */
export function setAsideUntold(companyUid: string): void {
  const { seq, head_seq } = cursorOf(companyUid);
  const isAny = sql('SELECT 1 FROM bank_transactions WHERE unconfirmed').get() !== undefined;
  const company = ctxOf(companyUid);
  const ctx = company.primaryId === null ? null : vaultCtx(company.primaryId, false);
  if (!isAny || seq === 0 || seq < head_seq || !ctx) return;
  const accountsOf = Map.groupBy(keptStates(companyUid, 'account'), ({ state }) => bankAccountFor(company, state));
  for (const [mcId, accounts] of accountsOf) {
    if (mcId === null) continue;
    const younger = youngerThanLog(companyUid, mcId, accounts);
    if (younger.length === 0) continue;
    const maps = new Maps(ctx);
    const banks = unique(accounts.map(({ state }) => text(state.bank)));
    const untold = transaction(() => younger.filter((row) => setAsideIfUntold(ctx, maps, banks, row)));
    if (untold.length === 0) continue;
    log.warn(`[vault] mc=${mcId}: ${untold.length} transaction(s) set aside — ${UNTOLD}`);
    emit('bankSyncState', mcId);
  }
}
