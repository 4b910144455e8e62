/** The documentation status of 100,000 transactions with 10,000 documents. */
import { addOwnCounterparty, recomputeCompliance } from '#core/documents/compliance';
import { insertDocument } from '#core/documents/rows';
import { upsertTransactions } from '#core/ledger/transactions';
import { sql, transaction } from '#core/store/db';
import { range } from '#shared/collections';
import { addDays } from '#shared/days';
import { runCore } from '#testing/core-run';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { addBank, insertRow } from '#testing/fixtures/store';
import { type Benchmark, measure, timeOnce } from './frame/measure';

const TRANSACTIONS = 100_000;
const DOCUMENTS = 10_000;

/**
 * The transactions go in before the links that name them. Document n is linked to transaction n
 * and has its sum: transaction 0 is −1 and its document 1. So the first tenth of the ledger has a
 * document, and the rest has none.
 */
function fill(mcId: number): void {
  // The days repeat after 1500, which spreads the ledger over a little more than four years.
  const txns = range(TRANSACTIONS).map((id) =>
    bankTransaction({ id, amount: -1 - id, date: addDays('2022-01-01', id % 1500), partnerName: `Chandler ${id}` }),
  );
  upsertTransactions(mcId, txns);
  for (const id of range(DOCUMENTS)) {
    const invoiceId = insertDocument({ managed_client_id: mcId, total: 1 + id, fiscal_verdict: 'valid' });
    insertRow('document_links', { managed_client_id: mcId, invoice_id: invoiceId, transfer_id: String(id) });
  }
  addOwnCounterparty(mcId, { namePattern: 'Smith Holdings' });
}

export const run: Benchmark = async (folder) => {
  const core = await runCore(folder, { jobs: false });
  const mcId = addBank();
  transaction(() => fill(mcId));
  // Fetches and parses the data of all transactions, and does nothing with them.
  const readRecords = () =>
    sql<string>('SELECT data FROM bank_transactions')
      .pluck()
      .all()
      .map((data) => JSON.parse(data));
  // The same call serves both figures. What differs is how much of its result is stored already.
  const recompute = () => recomputeCompliance(mcId);
  // Only the first run has anything to write. The floor comes last, or its garbage would be collected during a run.
  const [first, again] = [await timeOnce(recompute), await measure(recompute, 3)];
  const floor = { name: 'reading the records', value: await measure(readRecords, 3) };
  // Milliseconds, and the same for both: writing every status may take no longer than finding
  // nothing to write.
  const target = { atMost: 2000 };
  await core.stop();
  return [
    { name: 'the first time, writing every status', value: first, floor, target },
    { name: 'again, with nothing to write', value: again, floor, target },
  ];
};
