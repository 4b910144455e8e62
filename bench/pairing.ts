/** Pairing the transfers between two companies, in ledgers of 100,000 transactions of which every tenth is such a one. */
import { pairInternalTransfers } from '#core/ledger/internal-transfers';
import { upsertTransactions } from '#core/ledger/transactions';
import { sql } from '#core/store/db';
import { range } from '#shared/collections';
import { addDays } from '#shared/days';
import { runCore } from '#testing/core-run';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { addLocalBank } from '#testing/fixtures/store';
import { type Benchmark, measure, watchStalls } from './frame/measure';

const ROWS_PER_BANK = 50_000;

/** The two banks' ids differ, so each pair has to be found by amount, day and narrative. */
function history(sign: 1 | -1) {
  // The sign mirrors the second bank: index 0 gives id 4,999,999 with -100 at one and id 5,000,001
  // with 100 at the other, so no id occurs twice. Internal rows have only the amounts 100 and 110,
  // and 25 rows share a day. Indexes 0 and 20 therefore agree in day and amount, and only their
  // invoice numbers differ.
  return range(ROWS_PER_BANK).map((index) =>
    bankTransaction({
      id: 5_000_000 + sign * (index + 1),
      type: index % 10 === 0 ? 'INTERNAL' : 'SEPA',
      date: addDays('2021-01-01', Math.floor(index / 25)),
      amount: sign * (100 + (index % 20)),
      narrative: `Invoice INV-${100_000 + index}`,
    }),
  );
}

export const run: Benchmark = async (folder) => {
  const core = await runCore(folder, { jobs: false });
  try {
    upsertTransactions(addLocalBank(), history(-1));
    upsertTransactions(addLocalBank(), history(1));
    // A pattern that begins with a wildcard rules out an index lookup, so this reads the data of
    // every row.
    const scan = () => sql("SELECT count(*) FROM bank_transactions WHERE data LIKE '%gennaker%'").get();
    const scanning = { name: 'raw scan', value: await measure(scan, 3) };
    const longestStall = await watchStalls();
    // The watch covers this first pass over freshly stored rows. The timed runs below begin only
    // after the stall has been read.
    await pairInternalTransfers();
    const stall = await longestStall();
    return [
      {
        name: 'pairing 5,000 transfers',
        value: await measure(pairInternalTransfers, 3),
        floor: scanning,
        target: { atMost: 1000 },
      },
      { name: 'the longest stall meanwhile', value: stall, target: { atMost: 50 } },
    ];
  } finally {
    await core.stop();
  }
};
