/** Keeps the stored program ids equal to the derived ones: it fills the missing, mends the stale and clears the lost. */
import { backgroundAfter, backgroundEvery } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { eachInSteps, inTurns, type Steps } from '#core/base/steps';
import { mcRow, stmtQzidOf, txnQzid } from '#core/sharing/program-ids';
import { lite } from '#core/store/companies';
import { fromSnapshot, sql, transaction } from '#core/store/db';
import { sumBy } from '#shared/collections';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { bankQzidOf, walletQzids } from './bank-ids';
import type { TransactionRow } from './transactions';

const FIRST_PASS_MS = 40 * SECOND_MS;
const PASS_EVERY_MS = 30 * MINUTE_MS;
const ROWS_PER_STEP = 2000;
const MAX_ERROR_LENGTH = 160;

const state = perRun(() => ({ started: false }));

/**
 * `IS NOT` treats null as a value to compare, which `<>` does not. A null `bankId` therefore
 * clears a stored id, and a row that already agrees is left alone and counts 0.
 */
function refreshBankId(mcId: number, bankId: string | null): number {
  const update = 'UPDATE managed_clients SET bank_qzid = @bankId WHERE id = @mcId AND bank_qzid IS NOT @bankId';
  return sql(update).run({ mcId, bankId }).changes;
}

/**
 * The ids are stored and compared as JSON text, so the same ids in another order are written
 * again. A null from `walletQzids` is passed on as it is and clears the column.
 */
function refreshWalletIds(mcId: number, bankId: string | null): number {
  const wanted = walletQzids(mcId, bankId);
  const update = 'UPDATE bank_wallets SET qzids = @ids WHERE managed_client_id = @mcId AND qzids IS NOT @ids';
  return sql(update).run({ mcId, ids: wanted && JSON.stringify(wanted) }).changes;
}

function storedIds(mcId: number) {
  const query = 'SELECT transfer_id, qzid FROM bank_transactions WHERE managed_client_id = ?';
  return sql<Pick<TransactionRow, 'transfer_id' | 'qzid'>>(query).iterate(mcId);
}

/**
 * Reads only; the keys are collected here and written later by `writeTransactionIds`. With a null
 * `bankId` the expected id is null, so each row that still has one is stale.
 */
function* staleTransferIds(mcId: number, bankId: string | null): Steps<string[]> {
  const stale: string[] = [];
  yield* eachInSteps(storedIds(mcId), ROWS_PER_STEP, ({ transfer_id, qzid }) => {
    if (qzid !== (bankId && txnQzid(bankId, transfer_id))) stale.push(transfer_id);
  });
  return stale;
}

/**
 * The list may have aged since the scan: a row deleted meanwhile matches nothing, and one that
 * already has its right id is not touched. Neither is counted.
 */
function writeTransactionIds(mcId: number, bankId: string | null, transferIds: string[]): number {
  const update = sql(`
    UPDATE bank_transactions SET qzid = @id WHERE managed_client_id = @mcId AND transfer_id = @key AND qzid IS NOT @id
  `);
  return sumBy(transferIds, (key) => update.run({ mcId, key, id: bankId && txnQzid(bankId, key) }).changes);
}

/** A bank's id and the ids under it change together. Answers the number of values written. */
export async function refreshAccountQzids(mcId: number): Promise<number> {
  if (!mcRow(mcId)) return 0;
  const bankId = bankQzidOf(mcId);
  const stale = await inTurns(fromSnapshot(staleTransferIds(mcId, bankId)));
  // Other code can run during the await. If the bank id was A at the scan and is B now, rows with
  // A's ids were passed as correct, so the list is useless and the work starts over. A client
  // removed meanwhile ends the new round with 0.
  if (!mcRow(mcId) || bankQzidOf(mcId) !== bankId) return refreshAccountQzids(mcId);
  // No await stands between the check above and these writes, so the bank id they use is still the
  // current one.
  return transaction(
    () => refreshBankId(mcId, bankId) + refreshWalletIds(mcId, bankId) + writeTransactionIds(mcId, bankId, stale),
  );
}

/**
 * Fills missing ids only; one that is already stored is not compared again. What was written
 * before a failure is still counted.
 */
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

export async function refreshAllQzids(): Promise<number> {
  let written = 0;
  for (const { id } of lite()) {
    // Caught for each company, so that one failure does not keep the others from their ids.
    try {
      written += await refreshAccountQzids(id);
    } catch (error) {
      log.warn(`[qzids] mc=${id}: ${errorText(error, MAX_ERROR_LENGTH)}`);
    }
  }
  return written + refreshStatementQzids();
}

async function runPass(): Promise<void> {
  try {
    const written = await refreshAllQzids();
    if (written > 0) log.info(`[qzids] ${written} Tolvik IDs written`);
  } catch (error) {
    log.warn(`[qzids] pass skipped — ${errorText(error, MAX_ERROR_LENGTH)}`);
  }
}

export function startQzids(): void {
  // A second call in the same run must not set up a second pair of timers.
  if (state().started) return;
  state().started = true;
  backgroundAfter(FIRST_PASS_MS, '[qzids] pass', runPass);
  backgroundEvery(PASS_EVERY_MS, '[qzids] pass', runPass);
}
