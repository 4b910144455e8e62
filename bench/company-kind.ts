/** Gathering the evidence for a company's kind from a year of 100,000 transactions. */
import { typeEvidence } from '#core/company/kind-suggestion';
import { upsertTransactions } from '#core/ledger/transactions';
import { sql, transaction } from '#core/store/db';
import { range } from '#shared/collections';
import { addDays, utcDay } from '#shared/days';
import { runCore } from '#testing/core-run';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { addBank } from '#testing/fixtures/store';
import { type Benchmark, measure, watchStalls } from './frame/measure';

const TRANSACTIONS = 100_000;
const PARTNERS = 2000;

export const run: Benchmark = async (folder) => {
  const core = await runCore(folder, { jobs: false });
  const mcId = addBank();
  const txns = range(TRANSACTIONS).map((id) =>
    bankTransaction({ id, date: addDays(utcDay(), -(id % 365)), partnerName: `Chandler ${id % PARTNERS}` }),
  );
  transaction(() => upsertTransactions(mcId, txns));

  const value = await measure(() => typeEvidence(mcId), 3);
  // In a run of its own, when the garbage of filling the ledger has been collected.
  const longestStall = await watchStalls();
  await typeEvidence(mcId);
  const stall = await longestStall();
  const scan = () => sql('SELECT category, direction, data FROM bank_transactions').all();
  const floor = { name: 'reading the rows', value: await measure(scan, 3) };
  await core.stop();
  return [
    { name: 'the evidence', value, floor, target: { atMost: 1500 } },
    { name: 'its longest stall', value: stall, target: { atMost: 50 } },
  ];
};
