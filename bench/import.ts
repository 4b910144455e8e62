/** An export of 1,000 lines against 100,000 transactions and 10,000 documents. */
import { strictEqual } from 'node:assert';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { insertDocument } from '#core/documents/rows';
import { commitSession } from '#core/import/commit';
import { dextScan } from '#core/import/dext/scan';
import { dextPreview } from '#core/import/dext/wizard';
import { decide, setAutoAccept } from '#core/import/sessions/decisions';
import { lineView } from '#core/import/sessions/line-view';
import { readImportFile, startSession } from '#core/import/sessions/start';
import { allStoredCompany } from '#core/ledger/transaction-lists';
import { upsertTransactions } from '#core/ledger/transactions';
import { transaction } from '#core/store/db';
import { range } from '#shared/collections';
import { addDays } from '#shared/days';
import type { ImportSummary } from '#shared/import/sessions';
import { runCore } from '#testing/core-run';
import { addLocalBank, insertRow } from '#testing/fixtures/store';
import { type Benchmark, measure, timeOnce } from './frame/measure';
import { paymentsOf } from './frame/payments';

const ROWS = 100_000;
const DOCUMENTS = 10_000;
const LINES = 1000;
const COMPARED = 50;
/**
 * 7919 and 4,999,999 share no factor, so the 100,000 payments all differ in amount. Payment 1 is
 * -(500 + 7919) / 100 = -84.19.
 */
const payment = paymentsOf(4_999_999);

/** A document that is held and linked; its payment is none that a line names. */
function addHeld(mcId: number, index: number): void {
  // These are payments 1, 10, 19 and so on up to 89,992. The exports take multiples of 99, which
  // are multiples of 9 too, so the two sets cannot meet.
  const { id, date, amount, partnerName } = payment(index * 9 + 1);
  // Payments are negative and a document's total is positive, hence the sign.
  const columns = { vendor_name: partnerName, invoice_number: `H-${index}`, issue_date: date, total: -amount };
  const reading = {
    vendor: { name: partnerName },
    lineItems: range(8).map((line) => ({ description: `Item ${line}` })),
  };
  const invoiceId = insertDocument({ managed_client_id: mcId, ...columns, parsed_json: JSON.stringify(reading) });
  insertRow('document_links', { managed_client_id: mcId, invoice_id: invoiceId, transfer_id: String(id) });
}

/** Bills that were each paid three days later. */
function exportOf(path: string): string {
  // The highest index is 999 * 99 = 98,901, which is still within the stored payments.
  const rows = range(LINES).map((index) => {
    const { date, amount, partnerName } = payment(index * 99);
    return [addDays(date ?? '', -3), partnerName, `N-${index}`, -amount, 'EUR'].join(',');
  });
  writeFileSync(path, ['Date,Supplier,Invoice number,Total,Currency', ...rows].join('\n'));
  return path;
}

/** The same bills as Dext exports them. */
function dextExportOf(path: string): string {
  const rows = range(LINES).map((index) => {
    const { date, amount, partnerName } = payment(index * 99);
    // `join()` without an argument puts commas between the fields. Their order has to follow the
    // header below.
    return [`D${index}`, 'Invoice', addDays(date ?? '', -3), partnerName, -amount, 'EUR', 'https://a.example/1'].join();
  });
  writeFileSync(path, ['Receipt ID,Type,Date,Supplier,Total,Currency,Image', ...rows].join('\n'));
  return path;
}

/**
 * What reading the file finds out about platform, mapping and options is passed on unchanged, as
 * if a user had accepted it all.
 */
async function startImport(mcId: number, path: string): Promise<ImportSummary> {
  const { platform, mapping, options } = await readImportFile(path);
  return startSession(path, mcId, platform, mapping, options);
}

export const run: Benchmark = async (folder) => {
  const core = await runCore(folder, { jobs: false });
  try {
    const mcId = addLocalBank();
    upsertTransactions(mcId, range(ROWS).map(payment));
    // One transaction for the 10,000 documents with their links, instead of a commit for each row.
    transaction(() => {
      for (const index of range(DOCUMENTS)) addHeld(mcId, index);
    });
    const path = exportOf(join(folder, 'export.csv'));
    const floor = { name: 'reading the ledger', value: await measure(() => allStoredCompany(mcId), 3) };
    const { id } = await startImport(mcId, path);

    // Timed once and before any decision, because later calls no longer show what opening a new
    // session costs.
    const first = await timeOnce(() => lineView(id, 0));
    let index = 0;
    const next = await measure(async () => {
      // Each run decides the current line and shows the one after it. The index has to move on
      // with every run, or the same line would be decided again.
      decide(id, index, { action: 'no-payment' });
      await lineView(id, ++index);
    }, 25);
    // A second session over the same file, so that the lines decided as `no-payment` above do not
    // lower the number of matches.
    const fresh = await startImport(mcId, path);
    let accepted = 0;
    const all = await timeOnce(async () => {
      // `timeOnce` gives back the time, so the count leaves through the outer variable. The commit
      // is checked against it, and two figures carry it in their names.
      ({ accepted } = await setAutoAccept(fresh.id, true));
    });
    // The search for clear matches takes a short cut, which must not show.
    for (const at of range(COMPARED)) {
      // For the first 50 lines, the accepted payment must be the one that the full view calls
      // clear, and a line without a clear match must have no decision. A difference throws, so no
      // figures are reported.
      const { clear, decision } = await lineView(fresh.id, at);
      strictEqual(decision?.transferKey ?? null, clear);
    }
    // The preview stays outside the timing; the scan needs its token.
    const { token } = await dextPreview(mcId, dextExportOf(join(folder, 'dext.csv')));
    const scan = await timeOnce(() => dextScan(token));
    // Has to follow the automatic acceptance, whose decisions it commits. The check makes sure
    // that the time belongs to a commit of all the accepted matches.
    const commit = await timeOnce(async () => {
      const { result } = await commitSession(fresh.id);
      strictEqual(result?.matched, accepted);
    });
    return [
      { name: 'the first line', value: first, floor },
      { name: 'deciding a line and seeing the next', value: next, floor, target: { atMost: 50 } },
      { name: `accepting the ${accepted} clear matches`, value: all, floor, target: { atMost: 5000 } },
      { name: `scanning ${LINES} rows of a Dext export`, value: scan, floor, target: { atMost: 5000 } },
      { name: `committing the ${accepted} matches`, value: commit, floor, target: { atMost: 5000 } },
    ];
  } finally {
    await core.stop();
  }
};
