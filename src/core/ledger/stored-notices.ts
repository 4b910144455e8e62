/** A bank that comes under a company has been read already, when there was nobody to share its data with. */
import type { Steps } from '#core/base/steps';
import { sql, transaction, writeInSteps } from '#core/store/db';
import { chunk } from '#shared/collections';
import { categoriesWritten } from './transactions';
import { loadCardBalance, loadWalletAccounts, loadWalletCards } from './wallets';
import { giveNotice } from './write-notices';

const ROWS_PER_STEP = 100;

/** Gives notice of everything stored of the bank, as if it had just been written. */
export function* tellAllStored(mcId: number): Steps {
  transaction(() => {
    const accounts = loadWalletAccounts(mcId) ?? [];
    const cards = loadWalletCards(mcId) ?? [];
    giveNotice(mcId, { kind: 'accounts', accounts, previous: accounts });
    giveNotice(mcId, { kind: 'cards', cards, previous: cards, balanceOf: (cardId) => loadCardBalance(mcId, cardId) });
  });
  const keys = sql<string>('SELECT transfer_id FROM bank_transactions WHERE managed_client_id = ?').pluck().all(mcId);
  yield* writeInSteps(chunk(keys, ROWS_PER_STEP), 1, (some) => categoriesWritten(mcId, some));
}
