/** The documentation status of 100,000 transactions with 10,000 documents. It must take less than two seconds. */
import { recomputeCompliance } from '#core/documents/compliance';
import { addOwnCounterparty } from '#core/documents/compliance/own-funds';
import { insertDocument } from '#core/documents/rows';
import { upsertTransactions } from '#core/ledger/transactions';
import { sql, transaction } from '#core/store/db';
import { range } from '#shared/collections';
import { addDays } from '#shared/days';
import { runCore } from '#testing/core-run';
import { addBank, insertRow } from '#testing/fixtures/store';
import { bankTransaction } from '#testing/ledger';
import { type Benchmark, measure } from './measure';

const TRANSACTIONS = 100_000;
const DOCUMENTS = 10_000;

function fill(mcId: number): void {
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
  const readRecords = () =>
    sql<string>('SELECT data FROM bank_transactions')
      .pluck()
      .all()
      .map((data) => JSON.parse(data));
  const floor = { name: 'reading the records', ms: await measure(readRecords) };
  // Only the first run has anything to write, so it is timed once.
  const started = performance.now();
  recomputeCompliance(mcId);
  const figures = [
    { name: 'the first time, writing every status', ms: performance.now() - started, floor },
    { name: 'again, with nothing to write', ms: await measure(() => recomputeCompliance(mcId)), floor },
  ];
  await core.stop();
  return figures;
};
