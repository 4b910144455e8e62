/*
 * Takes documents through reading and reading again, and checks which are due, how failures are
 * marked, whose figures win and what the report says. Most tests add a document, script the
 * reader's answer and run the job through the bridge, then look at the stored row or the counts.
 * The scripted reader stays in force until it is scripted again, so the order of scripts and runs
 * within a test matters. An answer of "Sorry." stands for a reading that fails.
 */
import { renameSync } from 'node:fs';
import { expect, test } from 'vitest';
import { READER_VERSION, TYPED_VERSION } from '#core/ai/reading/version';
import { setFigures } from '#core/documents/ingest/by-hand';
import { linkDocument } from '#core/documents/links';
import { documentRow, updateDocument } from '#core/documents/rows';
import { setCategory } from '#core/ledger/transactions';
import { processExternalReceipts } from '#core/sync/phone-receipts';
import { enqueueReceiptsVisibly } from '#core/sync/phone-receipts/queue';
import { invoicePdf } from '#sandbox/model/samples';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { column, insertRow } from '#testing/fixtures/store';
import { startSignedIn } from '#testing/sign-in';
import { dueDocuments, FAILED_ONCE, keepBaseline } from './documents';

test('only a company’s own unread documents are due, the linked and the new first and the failed last', async () => {
  const { mcId, bridge } = await startSignedIn();
  // Has the latest date of all, yet comes last, because a failure weighs more than the date.
  const failed = addDocument(mcId, { reader_version: FAILED_ONCE, issue_date: '2026-06-14' });
  const undated = addDocument(mcId, { issue_date: null });
  const linked = addDocument(mcId, { issue_date: '2025-01-01' });
  // Its original does not exist, so nothing else would bring its facts and it is read itself. The
  // next copy has its original and is skipped.
  const orphan = addDocument(mcId, { source: 'tolvik_pair', external_ref: 'tolvik-pair:999' });
  addDocument(mcId, { source: 'tolvik_pair', external_ref: `tolvik-pair:${linked}` });
  addDocument(mcId, { source: 'payslip' });
  addDocument(mcId, { source: 'network', document_type: 'payslip' });
  addDocument(mcId, { source: 'network', document_type: 'photo' });
  // An older reading is not due. It only counts as `older`.
  addDocument(mcId, { reader_version: 'tolvik-reader/1' });
  linkDocument(linked, addPayment(mcId, 'T1'));

  // The linked document leads despite its date in 2025. The undated one follows the dated one.
  expect(dueDocuments(mcId, 60).map(({ id }) => id)).toEqual([linked, orphan, undated, failed]);
  // The estimate covers the four that remain, at 0.03 each, and not the older one.
  expect(await bridge.rereadStatus(mcId)).toMatchObject({ total: 5, remaining: 4, older: 1, estimateUsd: 0.12 });
});

test('a missing file waits until it is back, and two failures make a document unreadable', async () => {
  const { mcId, bridge, sandbox, clock } = await startSignedIn();
  const path = documentRow(addDocument(mcId))?.file_path ?? '';
  renameSync(path, `${path}.away`);
  // The mark for a missing file takes the document out of the due ones, so it is not tried again
  // and again.
  expect(await clock.run(bridge.rereadRun(mcId))).toMatchObject({ missing: 1, remaining: 0 });
  // Nothing was read and nothing failed, so no run is booked.
  expect(column('SELECT id FROM reread_runs')).toEqual([]);

  renameSync(`${path}.away`, path);
  sandbox.model.script('reader', () => 'Sorry.');
  // The first failure leaves the document due for a second try. The run still ends, as it is
  // getting nowhere.
  expect(await clock.run(bridge.rereadAll(mcId, 5))).toMatchObject({ failed: 1, remaining: 1, why: 'no-progress' });
  // The second failure sets the mark that is no longer due.
  await clock.run(bridge.rereadRun(mcId));
  expect(await bridge.rereadStatus(mcId)).toMatchObject({ remaining: 0, unreadable: 1, read: 0 });
});

test('what somebody types while the reader fails at a document stands, also when all are read again', async () => {
  const { mcId, bridge, sandbox, clock } = await startSignedIn();
  // One more failure would make this document unreadable, unless the typed figures are noticed.
  const id = addDocument(mcId, { reader_version: FAILED_ONCE });
  // The figures are typed during the model call, and only then does the reading fail.
  sandbox.model.script('reader', () => {
    setFigures(id, { vendor: 'Port Vauban', issueDate: '2026-06-01', total: 77, currency: 'EUR' });
    return 'Sorry.';
  });
  // The failure finds the document typed meanwhile, counts it as read and leaves its mark alone.
  expect(await clock.run(bridge.rereadRun(mcId))).toMatchObject({ read: 1, failed: 0 });
  sandbox.model.script('reader', () => ({ total: 1000, currency: 'EUR' }));
  // Reading everything again passes over typed documents, so the scripted 1000 never reaches this
  // one.
  await clock.run(bridge.aiRecheckRun(mcId, ['read.doc'], 5));
  expect(documentRow(id)).toMatchObject({ reader_version: TYPED_VERSION, total: 77 });
});

test('a file that the gate has given up on is not counted as read, and does not stay due', async () => {
  const { mcId, bridge, sandbox, clock } = await startSignedIn();
  const id = addDocument(mcId);
  sandbox.model.script('reader', () => 'Sorry.');
  for (const _ of [1, 2]) await clock.run(bridge.rereadRun(mcId));
  // Makes the document due again by hand, while the gate still remembers its two failures.
  updateDocument(id, { reader_version: FAILED_ONCE });
  // The gate answers without a new reading, and the mark still says unread. That has to count as a
  // failure, which moves the mark on to the second one and ends the retries.
  expect(await clock.run(bridge.rereadRun(mcId))).toMatchObject({ read: 0, failed: 1, remaining: 0 });
});

test('what the crew typed of a receipt stays where its photo does not show it, and what they paid finds its payment', async () => {
  const { mcId, bridge, sandbox, clock } = await startSignedIn({ companies: ['aurelia'] });
  // Says what was paid but gives no total, which leaves the sum for the reader to find.
  const typed = { issue_date: '2026-06-09', supplier_name: 'Harbour Supplies', paid: { amount: 50, currency: 'EUR' } };
  enqueueReceiptsVisibly(mcId, [sandbox.network.phoneReceipts.send(typed)]);
  await clock.run(processExternalReceipts(mcId));
  // Names neither supplier nor date, so the typed ones must survive while the total is filled in.
  sandbox.model.script('reader', () => ({ total: 55, currency: 'USD' }));
  await clock.run(bridge.rereadRun(mcId));
  expect(documentRow(1)).toMatchObject({ vendor_name: 'Harbour Supplies', issue_date: '2026-06-09', total: 55 });
  // Matches the 50 EUR that the crew paid, not the 55 USD read from the photo.
  addPayment(mcId, 'market', 50);
  expect((await clock.run(processExternalReceipts(mcId))).relinked).toBe(1);
});

test('what To Pay says of a bill stays where its file cannot be made out, however often it is read', async () => {
  const { mcId, bridge, sandbox, clock } = await startSignedIn();
  const said = { vendor_name: 'Chantier Sud', invoice_number: 'CS-12', total: 6000, currency: 'EUR' };
  const id = addDocument(mcId, { ...said, source: 'bill' });
  // A valid answer that makes out nothing, unlike "Sorry.": it counts as read, but must not empty
  // the bill's fields.
  sandbox.model.script('reader', () => ({ documentType: 'unknown', total: null }));
  expect(await clock.run(bridge.rereadRun(mcId))).toMatchObject({ read: 1 });
  expect(documentRow(id)).toMatchObject(said);
  // Forcing a single document takes another way in, and the same rule has to hold there.
  expect(await clock.run(bridge.aiForce({ task: 'read.doc', invoiceId: id }))).toEqual({ ok: true });
  expect(documentRow(id)).toMatchObject(said);
});

test('an answer that makes out nothing takes the place of no reading and no import, only of its like', async () => {
  const { mcId, bridge, sandbox, clock } = await startSignedIn();
  const id = addDocument(mcId, { bytes: await invoicePdf({ total: 120 }) });
  await clock.run(bridge.rereadRun(mcId));
  // Kept to show later that the stored reading itself is untouched, not just the total.
  const read = documentRow(id)?.parsed_json;
  const imported = addDocument(mcId, { source: 'dext_csv' });
  // Has neither supplier nor total, so an empty answer has nothing to displace here.
  const paper = addDocument(mcId, { vendor_name: null, total: null });
  // The run reads what is still due, and the forced readings then put the same empty answer to the
  // document with a real reading and to the bare one.
  const answer = async (documentType: string) => {
    sandbox.model.script('reader', () => ({ documentType, total: null }));
    await clock.run(bridge.rereadRun(mcId));
    for (const invoiceId of [id, paper]) {
      expect(await clock.run(bridge.aiForce({ task: 'read.doc', invoiceId }))).toEqual({ ok: true });
    }
    return documentRow(paper)?.document_type;
  };
  // The calls run one after the other. The second empty answer replaces the first on the bare
  // document, since both are of the same kind.
  expect([await answer('unknown'), await answer('contract')]).toEqual(['unknown', 'contract']);
  expect(documentRow(id)).toMatchObject({ total: 120, parsed_json: read });
  expect(documentRow(imported)).toMatchObject({ total: 100, vendor_name: 'Harbour Supplies Ltd' });
});

test('a run books its cost, keeps to its cap, and is reported against the first baseline', async () => {
  const { mcId, bridge, clock, events } = await startSignedIn();
  // The flag makes the report call the earlier state `unread`, whatever the verdict was.
  const id = addDocument(mcId, { bytes: await invoicePdf({ total: 120 }), fiscal_flags: '["not-read"]' });
  expect(await bridge.rereadAll(mcId, 0)).toMatchObject({ batches: 0, why: 'cap' });
  // Both are asked for at once, and a company has one run at a time, so the second is turned away.
  const [first, second] = await clock.run(Promise.all([bridge.rereadAll(mcId, 5), bridge.rereadAll(mcId, 5)]));
  expect([first, second]).toMatchObject([{ read: 1, remaining: 0, why: 'done' }, { why: 'busy' }]);
  // Reads the document a second time. The baseline is kept from the first time only; if it were
  // taken anew, `totalBefore` would be 120.
  expect(await clock.run(bridge.aiForce({ task: 'read.doc', invoiceId: id }))).toEqual({ ok: true });
  expect(events('vatProgress').at(-1)).toMatchObject([{ phase: 'done' }]);

  // One row: the capped, the refused and the forced request have booked no run of their own.
  expect(column('SELECT usd > 0 AND input_tokens > 0 FROM reread_runs')).toEqual([1]);
  expect((await bridge.rereadReport(mcId)).documentChanges).toMatchObject([
    { totalBefore: 100, totalAfter: 120, verdictBefore: 'unread' },
  ]);
});

test.each(['payslip', 'network'] as const)('an issued payslip of source %s keeps its figures', async (source) => {
  const { mcId, bridge } = await startSignedIn();
  const bytes = await invoicePdf({ total: 120 });
  // The file says 120 and the payroll 3100. A reading that got through would show in the total.
  const invoiceId = addDocument(mcId, { bytes, source, document_type: 'payslip', total: 3100 });
  expect(await bridge.aiForce({ task: 'read.doc', invoiceId })).toMatchObject({ ok: false });
  expect(documentRow(invoiceId)).toMatchObject({ document_type: 'payslip', total: 3100 });
});

test('the CSV lists changed documents, and each recategorised payment once', async () => {
  const { mcId, bridge } = await startSignedIn();
  addPayment(mcId, 'T1');
  // Against the fixture's total of 100, the first differs by less than half a cent and the second
  // by a whole one, so only the second is listed.
  const ids = [100.004, 100.01].map((total) => {
    // The name holds a leading equals sign, a comma and quotes, to try the escaping.
    const id = addDocument(mcId, { vendor_name: '=Rigging, "Best"', invoice_number: 'A1' });
    // The link must exist before the baseline is taken, because the baseline records the
    // categories of linked payments. Both documents share T1, which therefore stands in two
    // baselines.
    linkDocument(id, 'T1');
    keepBaseline(id);
    // Without the current reader's mark, the report would leave the document out.
    updateDocument(id, { total, reader_version: READER_VERSION });
    return id;
  });
  // Both checks fail, but the one of severity `info` must not appear among the reasons.
  const checks = [
    { ok: false, severity: 'review', detail: 'no VAT number' },
    { ok: false, severity: 'info', detail: 'by the way' },
  ];
  updateDocument(ids[1] ?? 0, { fiscal_verdict: 'review', fiscal_checks: JSON.stringify(checks) });
  // Set after the baselines, so the payment goes from no category to Fuel.
  setCategory(mcId, 'T1', 'Fuel', 'invoice');
  // The smaller part is stored first, and the report has to turn the order round.
  for (const [category, cents] of [
    ['Crew', 3333],
    ['Fuel', 6667],
  ] as const) {
    insertRow('category_allocations', {
      managed_client_id: mcId,
      transfer_id: 'T1',
      category,
      amount_cents: cents,
      share: cents / 10_000,
    });
  }

  // The last empty string comes from the newline that ends the final line, the one in the middle
  // from the gap between the tables.
  expect((await bridge.rereadReportCsv(mcId)).split('\n')).toEqual([
    expect.stringMatching(/^Section,Date,Supplier/),
    `Document,2026-06-08,"'=Rigging, ""Best""",A1,EUR,100,100.01,,,Valid VAT invoice,To check,no VAT number`,
    '',
    expect.stringMatching(/^Section,Date,Transaction/),
    'Payment,2026-06-10,T1,EUR,-100,,Fuel,Fuel 66.7% · Crew 33.3%',
    '',
  ]);
});
