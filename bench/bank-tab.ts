/** What the Bank tab reads of a large ledger: before its first rows show, and after. */

import { recomputeCompliance } from '#core/documents/compliance';
import { upsertTransactions } from '#core/ledger/transactions';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { sql } from '#core/store/db';
import { range } from '#shared/collections';
import { addDays, localDay } from '#shared/days';
import { runCore } from '#testing/core-run';
import { addBank, bankTransaction, COMPANY_UID, walletAccount } from '#testing/ledger';
import { type Benchmark, measure } from './measure';

const ROWS = 100_000;
const ROWS_A_DAY = 50;

export const run: Benchmark = async (folder) => {
  const core = await runCore(folder, { jobs: false });
  try {
    const { bridge } = core.window.end;
    const id = addBank({ tolvik_uid: COMPANY_UID });
    const account = walletAccount();
    saveWalletAccounts(id, [account]);
    const rows = range(ROWS).map((index) =>
      bankTransaction({
        id: index + 1,
        date: addDays(localDay(), -Math.floor(index / ROWS_A_DAY)),
        walletLabel: `${account.number} - EUR`,
      }),
    );
    upsertTransactions(id, rows);
    recomputeCompliance(id);

    const firstRows = async () => {
      await bridge.companyScope(id);
      await bridge.listManagedClients();
      await Promise.all([bridge.bankStoredAccounts(id), bridge.bankStoredCards(id), bridge.bankIsLoggedIn(id)]);
      await bridge.bankStoredTransactions(id, { page: 1, limit: 100 });
    };
    const reads = {
      'all that comes before the first rows': firstRows,
      'the figures of a tile': () => bridge.bankWalletStats(id, { accounts: [account.number] }),
      'the chips': () => bridge.bankEntityOverview(id),
      'the freshness, read every few seconds': () => bridge.bankSyncState(id),
      'the documentation statuses': () => bridge.complianceSummaries(id),
      'the VAT answers': () => bridge.vatLineAnswers(id),
    };
    const scan = sql('SELECT transfer_id FROM bank_transactions WHERE managed_client_id = ?').pluck();
    const floor = { name: 'every id', ms: await measure(() => scan.all(id), 3) };
    const results = [];
    for (const [name, read] of Object.entries(reads)) results.push({ name, ms: await measure(read, 3), floor });
    return results;
  } finally {
    await core.stop();
  }
};
