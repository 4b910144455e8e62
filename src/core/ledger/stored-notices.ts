/** A bank can have been read already when there was nobody to share its data with. */
import type { Steps } from '#core/base/steps';
import { sql, transaction } from '#core/store/db';
import { get } from '#core/store/managed-clients';
import { companyUidOf } from '#shared/managed-client';
import { categoriesWritten } from './transactions';
import { areAccountsUnconfirmed, loadCardBalance, loadWalletAccounts, loadWalletCards } from './wallets';
import { giveNotice } from './write-notices';

const ROWS_PER_STEP = 50;

/**
 * Gives notice of the bank's accounts and cards, and of each transaction that the log lacks, or of which it was last heard before
 * the row changed here, as if they had just been written.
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
  const companyUid = companyUidOf(get(mcId));
  let last = '';
  for (;;) {
    yield;
    const rows = sql<{ key: string; isUnshared: number }>(
      `SELECT transfer_id AS key, NOT unconfirmed
         AND NOT EXISTS (
           SELECT 1 FROM sync_objects AS logged
           WHERE company_uid = ? AND object = txn.qzid AND logged.updated_at >= txn.updated_at
         ) AS isUnshared
       FROM bank_transactions AS txn WHERE managed_client_id = ? AND transfer_id > ? ORDER BY transfer_id LIMIT ?`,
    ).all(companyUid, mcId, last, ROWS_PER_STEP);
    categoriesWritten(
      mcId,
      rows.filter(({ isUnshared }) => isUnshared).map(({ key }) => key),
    );
    if (rows.length < ROWS_PER_STEP) return;
    last = rows.at(-1)?.key ?? '';
  }
}
