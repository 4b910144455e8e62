/*
 * Takes four of the demo's exports through the whole import: read, started as a session, accepted
 * where clear, and viewed line by line. The company's payments and documents are stored before any
 * session begins, since the suggestions are made by comparing lines with them. Each file gets its
 * own session, and its views are taken after the clear matches are accepted. Only the first
 * session is then decided, each line as suggested, and committed.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { linkDocument } from '#core/documents/links';
import { seedBills } from '#sandbox/demo/bills';
import { writeBooks } from '#sandbox/demo/books';
import { todaysExports } from '#sandbox/demo/exports';
import { sampleReading } from '#sandbox/model/samples/reading';
import { addDays, localDay } from '#shared/days';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { temporaryFolder } from '#testing/folder';
import { startSignedIn } from '#testing/sign-in';
import { commitSession } from '../commit';
import { decide, setAutoAccept } from './decisions';
import { lineView } from './line-view';
import { readImportFile, startSession } from './start';

/** Aurelia's last weeks, as the bank and the library have them. */
function keepBooks(mcId: number): void {
  const { entries } = writeBooks(localDay()).aurelia;
  // The comparison is strict, so an entry of exactly 60 days ago is left out.
  const recent = entries.filter(({ date }) => date > addDays(localDay(), -60));
  for (const [index, { date, time, amount, partnerName = null, narrative = null, papers = [] }] of recent.entries()) {
    // The books' sign is turned round: an entry of 50 is stored as a payment of -50. The index
    // keeps the ids apart: t0, t1 and so on.
    const payment = addPayment(mcId, `t${index}`, -amount, { date, time, partnerName, narrative });
    for (const facts of papers) {
      const { vendor, invoiceNumber, issueDate, dueDate, total, vatAmount, documentType } = sampleReading(facts);
      const document = addDocument(mcId, {
        vendor_name: vendor.name,
        invoice_number: invoiceNumber,
        issue_date: issueDate,
        due_date: dueDate,
        total,
        vat_amount: vatAmount,
        document_type: documentType,
      });
      // Each paper is linked to the payment of its own entry, while an entry without papers leaves
      // a payment that a line may still match.
      linkDocument(document, payment);
    }
  }
}

test("the demo's exports show everything that a line can be, and are committed", async () => {
  const { mcId, clock } = await startSignedIn({ companies: ['aurelia', 'management'], prepare: seedBills });
  keepBooks(mcId);
  const exports = await todaysExports();

  async function begin({ name, bytes }: { name: string; bytes: Uint8Array }) {
    const path = join(temporaryFolder(), name);
    writeFileSync(path, bytes);
    const read = await readImportFile(path);
    const session = await startSession(path, mcId, read.platform, read.mapping, read.options);
    const { accepted } = await clock.run(setAutoAccept(session.id, true));
    const views = await Promise.all(read.preview.map(({ index }) => lineView(session.id, index)));
    return { id: session.id, read, accepted, suggested: views.map((view) => view.suggested), views };
  }

  const dext = await begin(exports.dext);
  expect(dext.read).toMatchObject({ platform: 'dext', confident: true, problems: [] });
  expect(dext.suggested).toEqual(['match', 'match', 'duplicate', 'enrich', 'bill', 'cash', 'no-payment']);
  // Fewer than the two matches suggested: a suggestion needs only a free payment that fits, while
  // accepting by itself needs a clear one and no bill or same document beside it.
  expect(dext.accepted).toBe(1);

  const xero = await begin(exports.xero);
  expect(xero.read).toMatchObject({ platform: 'xero', confident: true, rows: 4, lines: 2, problems: [] });
  expect(xero.read.preview.map(({ total, vat }) => [total, vat])).toEqual([
    [1864.4, 284.4],
    [9680, 1680],
  ]);
  expect(xero.suggested).toEqual(['match', 'match']);

  const cash = await begin(exports.cash);
  // The order of day and month stays open here, but the decimal mark does not, so 27.5 below is
  // certain.
  expect(cash.read).toMatchObject({ platform: 'csv', date: { ambiguous: true }, decimal: { ambiguous: false } });
  expect(cash.read.preview[1]).toMatchObject({ supplier: 'Café de la Jetée', total: 27.5, currency: 'EUR' });
  expect(cash.suggested).toEqual(['cash', 'cash', 'cash']);

  const fuel = await begin(exports.fuel);
  expect(fuel.read).toMatchObject({ sheet: 'Fuel', problems: [] });
  expect(fuel.suggested).toEqual(['match', 'match', 'match']);

  // An accepted line is decided again here. That passes, because a payment claimed by the line
  // itself counts as free for it.
  for (const { index, suggested, candidates, duplicates, bills } of dext.views) {
    const transferKey = suggested === 'match' ? candidates[0]?.key : undefined;
    const [held, bill] = [duplicates[0]?.invoiceId, bills[0]?.bill];
    decide(dext.id, index, { action: suggested, transferKey, invoiceId: held, billUid: bill });
  }
  const { result } = await clock.run(commitSession(dext.id));
  // The seven lines add up: 4 imported, 1 duplicate, 1 enriched and 1 bill. The 4 imported are 2
  // matched, 1 without a payment and 1 in cash.
  const written = { imported: 4, withoutFile: 1, matched: 2, noPayment: 1, cash: 1, receipts: 2 };
  expect(result).toMatchObject({ ...written, duplicates: 1, enriched: 1, bills: 1, problems: [] });
});
