/** Keeps the stored program ids equal to the derived ones: it fills the missing, mends the stale and clears the lost. */
import { perRun } from '#core/app/lifecycle';
import { log } from '#core/app/log';
import { lite } from '#core/store/companies';
import { sql, transaction } from '#core/store/db';
import { after, every } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { bankQzidOf, mcRow, stmtQzidOf, txnQzid, walletQzids } from './program-ids';
import type { TransactionRow } from './transactions';

const FIRST_PASS_MS = 40 * SECOND_MS;
const PASS_EVERY_MS = 30 * MINUTE_MS;
const MAX_ERROR_LENGTH = 160;

const state = perRun(() => ({ started: false }));

function refreshBankId(mcId: number, bankId: string | null): number {
  const update = 'UPDATE managed_clients SET bank_qzid = @bankId WHERE id = @mcId AND bank_qzid IS NOT @bankId';
  return sql(update).run({ mcId, bankId }).changes;
}

function refreshWalletIds(mcId: number, bankId: string | null): number {
  const wanted = walletQzids(mcId, bankId);
  const update = 'UPDATE bank_wallets SET qzids = @ids WHERE managed_client_id = @mcId AND qzids IS NOT @ids';
  return sql(update).run({ mcId, ids: wanted && JSON.stringify(wanted) }).changes;
}

function refreshTransactionIds(mcId: number, bankId: string | null): number {
  const rows = sql<Pick<TransactionRow, 'transfer_id' | 'qzid'>>(
    'SELECT transfer_id, qzid FROM bank_transactions WHERE managed_client_id = ?',
  ).all(mcId);
  const update = sql('UPDATE bank_transactions SET qzid = ? WHERE managed_client_id = ? AND transfer_id = ?');
  let written = 0;
  for (const row of rows) {
    const wanted = bankId && txnQzid(bankId, row.transfer_id);
    if (row.qzid !== wanted) written += update.run(wanted, mcId, row.transfer_id).changes;
  }
  return written;
}

/** A bank's id and the ids under it change together. Answers the number of values written. */
export function refreshAccountQzids(mcId: number): number {
  if (!mcRow(mcId)) return 0;
  const bankId = bankQzidOf(mcId);
  return transaction(
    () => refreshBankId(mcId, bankId) + refreshWalletIds(mcId, bankId) + refreshTransactionIds(mcId, bankId),
  );
}

function refreshStatementQzids(): number {
  let written = 0;
  try {
    const rows = sql<{ hash: string; payload: string }>(
      "SELECT hash, payload FROM statement_archive WHERE qzid IS NULL AND payload <> ''",
    ).all();
    for (const { hash, payload } of rows) {
      written += sql('UPDATE statement_archive SET qzid = ? WHERE hash = ?').run(stmtQzidOf(payload), hash).changes;
    }
  } catch {
    // The next pass takes up the statements that are left.
  }
  return written;
}

export function refreshAllQzids(): number {
  let written = 0;
  for (const { id } of lite()) {
    try {
      written += refreshAccountQzids(id);
    } catch (error) {
      log.warn(`[qzids] mc=${id}: ${errorText(error, MAX_ERROR_LENGTH)}`);
    }
  }
  return written + refreshStatementQzids();
}

function runPass(): void {
  try {
    const written = refreshAllQzids();
    if (written > 0) log.info(`[qzids] ${written} Tolvik IDs written`);
  } catch (error) {
    log.warn(`[qzids] pass skipped — ${errorText(error, MAX_ERROR_LENGTH)}`);
  }
}

export function startQzids(): void {
  if (state().started) return;
  state().started = true;
  after(FIRST_PASS_MS, runPass);
  every(PASS_EVERY_MS, runPass);
}
