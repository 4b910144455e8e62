/** A bank can have been read already when there was nobody to share its data with. */
import type { Steps } from '#core/base/steps';
import { sql, transaction, writeInSteps } from '#core/store/db';
import { get } from '#core/store/managed-clients';
import { chunk } from '#shared/collections';
import { companyUidOf } from '#shared/managed-client';
import { categoriesWritten } from './transactions';
import { areAccountsUnconfirmed, loadCardBalance, loadWalletAccounts, loadWalletCards } from './wallets';
import { giveNotice } from './write-notices';

const ROWS_PER_STEP = 100;

/**
 * Gives notice of the bank's accounts and cards, and of each transaction that the log lacks, as if they had just been written.
 * What is known from the vault alone waits until the bank has told it too.
 */
export function* tellUnshared(mcId: number): Steps {
  transaction(() => {
    if (areAccountsUnconfirmed(mcId)) return;
    const accounts = loadWalletAccounts(mcId) ?? [];
    const cards = loadWalletCards(mcId) ?? [];
    giveNotice(mcId, { kind: 'accounts', accounts, previous: accounts });
    giveNotice(mcId, { kind: 'cards', cards, previous: cards, balanceOf: (cardId) => loadCardBalance(mcId, cardId) });
  });
  const keys = sql<string>('SELECT transfer_id FROM bank_transactions WHERE managed_client_id = ?').pluck().all(mcId);
  const unshared = sql<string>(
    `SELECT transfer_id FROM bank_transactions AS txn
     WHERE managed_client_id = ? AND transfer_id IN (SELECT value FROM json_each(?)) AND NOT unconfirmed
       AND NOT EXISTS (SELECT 1 FROM sync_objects WHERE company_uid = ? AND object = txn.qzid)`,
  ).pluck();
  const companyUid = companyUidOf(get(mcId));
  yield* writeInSteps(chunk(keys, ROWS_PER_STEP), 1, (some) =>
    categoriesWritten(mcId, unshared.all(mcId, JSON.stringify(some), companyUid)),
  );
}
