/** Storing, paging and searching a large ledger, and an id pass over it that finds nothing to do. */
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { recordLeaseState } from '#core/bank/lease/state';
import { refreshAllQzids } from '#core/ledger/program-id-pass';
import { getStored, getStoredCompany } from '#core/ledger/transaction-lists';
import { storedData, upsertTransactions } from '#core/ledger/transactions';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { pendingCount } from '#core/sharing/outbox/rows';
import { sql } from '#core/store/db';
import { installBankHooks } from '#core/sync/bank-entries';
import type { BankTransaction } from '#shared/bank-records';
import { range } from '#shared/collections';
import { addDays } from '#shared/days';
import { runCore } from '#testing/core-run';
import { bankTransaction, walletAccount } from '#testing/fixtures/bank-records';
import { addBank } from '#testing/fixtures/store';
import { type Benchmark, measure, timeOnce } from './frame/measure';

const ROWS = 100_000;
const OTHER_COMPANY_UID = '0b1f6a52-3c0e-4d5a-9a51-6f2f0c1d7e33';
/**
 * It stands in rows 0, 20,000, 40,000, 60,000 and 80,000 of the history, so a search for it has
 * five hits. The other 99,995 narratives hold the common word.
 */
const RARE_WORD = 'gennaker';

/**
 * Oldest first, 50 a day over 2,000 days. The end of the list is therefore the newest part, which
 * `run` relies on when it fills the second bank.
 */
function history(): BankTransaction[] {
  return range(ROWS).map((index) =>
    bankTransaction({
      id: 5_000_000 + index,
      date: addDays('2021-01-01', Math.floor(index / 50)),
      amount: index % 9 === 0 ? 4000 : -(index % 700) - 0.5,
      partnerName: `Supplier ${index % 400}`,
      narrative: index % 20_000 === 0 ? `New ${RARE_WORD}` : `Invoice ${index}`,
    }),
  );
}

/** The same texts in a table with nothing but its key. */
async function rawTable(folder: string, texts: string[]) {
  const database = new Database(join(folder, 'raw.db'));
  database.pragma('journal_mode = WAL');
  database.exec('CREATE TABLE rows (id TEXT PRIMARY KEY, data TEXT)');
  const insert = database.prepare('INSERT INTO rows VALUES (?, ?)');
  // One prepared statement in one transaction, so the floor is close to what SQLite itself needs
  // for the rows. This line only defines the function; the inserts happen when `timeOnce` calls
  // it.
  const fill = database.transaction(() => {
    // The texts come without their ids, so the key is counted up from the same 5,000,000 as in
    // `history`.
    for (const [index, data] of texts.entries()) insert.run(String(5_000_000 + index), data);
  });
  return { database, insertMs: await timeOnce(fill) };
}

/** As on the Mac that holds the bank's lease, where every new row also queues its entry for the sync log. */
async function storeAndShare(txns: BankTransaction[]): Promise<number> {
  // A bank of its own, where the transactions are new. At the first bank they are already stored
  // and would count as unchanged.
  const bank = addBank('Sea Holly Ltd', { tolvik_uid: OTHER_COMPANY_UID });
  // Hooks and lease have to be in place before the rows are stored, as the entries are queued
  // during the upsert. Nothing here takes the hooks out again, so `run` calls this function last
  // and the other figures are measured without them.
  installBankHooks();
  recordLeaseState(bank, { status: 'held', safeguard: 'network' });
  saveWalletAccounts(bank, [walletAccount()]);
  const ms = await timeOnce(() => upsertTransactions(bank, txns));
  // With fewer entries than rows, the time would be that of a plain store under the wrong name, so
  // the benchmark fails instead.
  if (pendingCount(OTHER_COMPANY_UID) < txns.length) throw new Error('The rows were stored without their entries.');
  return ms;
}

export const run: Benchmark = async (folder) => {
  const core = await runCore(folder, { jobs: false });
  const txns = history();
  // The raw table gets the very texts that `storedData` makes for the ledger, so both write and
  // search the same content.
  const raw = await rawTable(folder, txns.map(storedData));
  try {
    const bank = addBank();
    const secondBank = addBank('Sea Holly Ltd', { bank_kind: 'wise' });
    saveWalletAccounts(bank, [walletAccount()]);
    const inserting = { name: 'raw insert', value: raw.insertMs };
    // Timed while the bank is still empty. It also fills the ledger for all the readings below, so
    // it has to come first.
    const storeMs = await timeOnce(() => upsertTransactions(bank, txns));
    // The 500 newest transactions go to the second bank as well, so the newest page over both has
    // rows to merge.
    upsertTransactions(secondBank, txns.slice(-500));
    const counting = {
      name: 'count',
      value: await measure(() => sql('SELECT count(*) FROM bank_transactions WHERE managed_client_id = ?').get(bank)),
    };
    // A pattern that begins with `%` cannot use an index, so SQLite reads all 100,000 texts. That
    // makes it a fair floor for a search.
    const scan = raw.database.prepare('SELECT count(*) FROM rows WHERE data LIKE ?');
    const scanning = { name: 'raw scan', value: await measure(() => scan.get(`%${RARE_WORD}%`), 3) };
    // The entries are evaluated from top to bottom, each awaited before the next. Storing again
    // therefore meets rows that are all there already, and storing with log entries comes at the
    // end.
    return [
      { name: 'storing 100,000 transactions', value: storeMs, floor: inserting, target: { timesFloor: 5 } },
      {
        name: 'storing them again, unchanged',
        value: await timeOnce(() => upsertTransactions(bank, txns)),
        floor: inserting,
      },
      {
        name: 'the newest page with its total',
        value: await measure(() => getStored(bank)),
        floor: counting,
        target: { atMost: 10 },
      },
      {
        name: 'the same over two banks',
        value: await measure(() => getStoredCompany(bank)),
        floor: counting,
        target: { atMost: 10 },
      },
      {
        name: 'a search for a rare word',
        value: await measure(() => getStored(bank, { filter: { search: RARE_WORD } }), 3),
        floor: scanning,
        target: { timesFloor: 2 },
      },
      {
        name: 'a search for a common word',
        value: await measure(() => getStored(bank, { filter: { search: 'invoice' } }), 3),
        floor: scanning,
        target: { timesFloor: 4 },
      },
      {
        name: 'an id pass with nothing to do',
        value: await measure(refreshAllQzids, 3),
        floor: scanning,
        target: { atMost: 1000 },
      },
      {
        name: 'storing 100,000 with their log entries',
        value: await storeAndShare(txns),
        floor: inserting,
        target: { timesFloor: 10 },
      },
    ];
  } finally {
    // The raw database is opened here and not by the core, so it needs its own close, also after a
    // failure.
    raw.database.close();
    await core.stop();
  }
};
