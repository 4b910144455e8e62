/** Matching 1,000 unlinked documents of 10,000 against 100,000 transactions. */
import { deepStrictEqual } from 'node:assert';
import { insertDocument } from '#core/documents/rows';
import { allStoredCompany, upsertTransactions } from '#core/ledger/transactions';
import { autoReconcile, reconcileQueue } from '#core/reconcile/auto';
import { transaction } from '#core/store/db';
import { range } from '#shared/collections';
import { runCore } from '#testing/core-run';
import { insertRow } from '#testing/fixtures/store';
import { addBank } from '#testing/ledger';
import { scoreEveryPair } from '#testing/reconcile';
import { type Benchmark, measure } from './frame/measure';
import { paymentsOf } from './frame/payments';

const ROWS = 100_000;
const DOCUMENTS = 1000;
const LINKED_DOCUMENTS = 9000;
/** Scoring every pair takes minutes, so only some documents are compared. */
const COMPARED = 10;
const payment = paymentsOf(499_979);

/** One document in five names an amount that was never paid. */
function addInvoice(mcId: number, index: number): void {
  const { amount, date, partnerName } = payment(index * 97);
  const total = index % 5 === 0 ? 90_000 : -amount;
  const reading = { total, currency: 'EUR', issueDate: date, vendor: { name: partnerName } };
  insertDocument({ managed_client_id: mcId, file_path: '', total, parsed_json: JSON.stringify(reading) });
}

/** Its payment is none of those that `addInvoice` names. */
function addLinkedDocument(mcId: number, index: number): void {
  const { id, amount } = payment(Math.floor(index / 9) * 97 + (index % 9) + 1);
  const invoiceId = insertDocument({ managed_client_id: mcId, total: -amount, linked_transfer_id: String(id) });
  insertRow('document_links', { managed_client_id: mcId, invoice_id: invoiceId, transfer_id: String(id) });
}

export const run: Benchmark = async (folder) => {
  const core = await runCore(folder, { jobs: false });
  try {
    const mcId = addBank();
    upsertTransactions(mcId, range(ROWS).map(payment));
    transaction(() => {
      for (const index of range(DOCUMENTS)) addInvoice(mcId, index);
      for (const index of range(LINKED_DOCUMENTS)) addLinkedDocument(mcId, index);
    });
    const ledger = allStoredCompany(mcId);
    for (const { invoice, candidates } of reconcileQueue(mcId).slice(0, COMPARED)) {
      deepStrictEqual(candidates, scoreEveryPair(invoice, ledger, { minScore: 0.55, limit: 5 }));
    }

    const floor = { name: 'reading the ledger', value: await measure(() => allStoredCompany(mcId), 3) };
    const queueMs = await measure(() => reconcileQueue(mcId), 3);
    const start = performance.now();
    const { linked } = autoReconcile(mcId);
    return [
      { name: 'the queue of 1,000 documents', value: queueMs, floor },
      { name: `reconciling them, ${linked} linked`, value: performance.now() - start, floor, target: { atMost: 5000 } },
    ];
  } finally {
    await core.stop();
  }
};
