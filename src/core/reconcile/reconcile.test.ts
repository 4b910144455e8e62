/*
 * Runs the matching of documents with bank payments against a started core whose model is a
 * sandbox that tests can script. A typical test stores payments and sample invoices, runs the
 * automatic pass, the strict pass or a check over the bridge, and reads back the active links with
 * paymentsOf. `core` and `mcId` are shared by the tests and set anew before each. Time belongs to
 * the core's own clock, so strict passes are awaited through core.clock.run, and a test moves the
 * clock on when a payment has to be newer than an earlier pass.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { linkDocument, unlinkDocument } from '#core/documents/links';
import { listLinksForInvoice, listLinksForTransfer } from '#core/documents/links/lists';
import { type DocumentColumns, documentRow } from '#core/documents/rows';
import { allStoredCompany } from '#core/ledger/transaction-lists';
import { keep as keepRates } from '#core/store/exchange-rates';
import { invoicePdf } from '#sandbox/model/samples';
import { SUPPLIERS } from '#sandbox/model/samples/parties';
import { type SampleFacts, sampleReading } from '#sandbox/model/samples/reading';
import type { BankTransaction } from '#shared/bank-records';
import { range } from '#shared/collections';
import { addDays, DAY_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { startCore } from '#testing/core';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { addBank, addLocalBank, insertRow } from '#testing/fixtures/store';
import { runDocCheck } from './document-check';
import { resolveDuplicateLinks } from './duplicate-links';
import { reconcileResolve } from './queue';

const VENDOR = SUPPLIERS.chandler.name;
/**
 * The supplier and the day of the default sample. A payment with these facts agrees with it in
 * name and date, so a test changes just the fact that it is about; "Zed" is the name that agrees
 * with nothing.
 */
const PAID = { partnerName: VENDOR, date: '2026-06-01' };

let core: Awaited<ReturnType<typeof startCore>>;
let mcId: number;

// A new core for each test is what lets them reuse payment ids such as 'p' and leave scripted
// answers behind.
beforeEach(async () => {
  core = await startCore();
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  mcId = addBank();
});

/** A stored sample: the chandler's invoice over 100 euros of 1 June, unless the facts differ. */
async function addSample(given: SampleFacts = {}, columns: DocumentColumns = {}): Promise<number> {
  const facts = { total: 100, ...given };
  // The PDF and the stored reading are made from the same facts, so they agree. To make a row
  // disagree with its own file, pass `columns`, which is spread last and replaces what the reading
  // gave.
  const reading = sampleReading(facts);
  return addDocument(mcId, {
    bytes: await invoicePdf(facts),
    parsed_json: JSON.stringify(reading),
    vendor_name: reading.vendor.name,
    invoice_number: reading.invoiceNumber,
    issue_date: reading.issueDate,
    total: reading.total,
    document_type: reading.documentType,
    ...columns,
  });
}

function paymentsOf(documentId: number): string[] {
  // Links that are no longer active fall out through the empty list. Several ids mean that several
  // payments share the document, and their order is that of listLinksForInvoice, which some
  // expectations depend on.
  return listLinksForInvoice(documentId).flatMap((link) => (link.status === 'active' ? link.transferId : []));
}

describe('automatic reconciliation', () => {
  test('a lone candidate at 0.92 links itself, and a second document finds the payment taken', async () => {
    // One euro more than the invoice and four days after it, with the right supplier: near enough
    // to link without a person, though not perfect.
    addPayment(mcId, 'p', 101, { ...PAID, date: '2026-06-05' });
    const [first, second] = [await addSample(), await addSample({ number: '2' })];
    // toBeCloseTo compares to two decimals unless told otherwise, so the score must lie within
    // 0.005 of 0.925.
    expect((await core.bridge.reconcileQueue(mcId))[0]?.candidates[0]?.score).toBeCloseTo(0.925);
    expect(await core.bridge.reconcileAuto(mcId)).toEqual({ ok: true, linked: 1, queued: 1 });
    expect([paymentsOf(first), paymentsOf(second)]).toEqual([['p'], []]);
  });

  test('0.94 against 0.85 waits for a person, who may dismiss it and still link it', async () => {
    // Each candidate fails in one respect: 'near' has the supplier but is one euro off, and
    // 'stranger' has the exact sum under another name. The lead of the first is too small to link
    // by itself.
    addPayment(mcId, 'near', 101, PAID);
    addPayment(mcId, 'stranger', 100, { ...PAID, partnerName: 'Zed' });
    const id = await addSample();
    expect(await core.bridge.reconcileAuto(mcId)).toMatchObject({ linked: 0, queued: 1 });
    // Null in place of a payment dismisses the document. It leaves the queue, yet the calls below
    // show that it can still be linked by hand.
    await core.bridge.reconcileResolve(id, null);
    expect(await core.bridge.reconcileQueue(mcId)).toEqual([]);
    // 'near' was stored under mcId, so naming another bank for it must fail, and must not spoil
    // the right call that follows.
    expect(await core.bridge.reconcileResolve(id, 'near', addLocalBank())).toEqual({ ok: false });
    expect(await core.bridge.reconcileResolve(id, 'near', mcId)).toEqual({ ok: true });
    expect(documentRow(id)?.linked_by).toBe('manual');
  });

  test('a payment that a pass finds while a person chooses gives way to theirs', async () => {
    const id = await addSample();
    // Plays the part of a pass that finished while the person was still looking. Because it is
    // marked 'auto', the person's choice replaces it and does not become a second payment of the
    // same document.
    linkDocument(id, addPayment(mcId, 'by the pass', 100, PAID), { by: 'auto' });
    await core.bridge.reconcileResolve(id, addPayment(mcId, 'theirs', 100, PAID), mcId);
    expect(paymentsOf(id)).toEqual(['theirs']);
  });

  test('a payment that has its invoice is offered to no other, save one that only nearly fits it', async () => {
    const paid = await addSample();
    // A link made without `by` counts as a person's. The payment's 100 is fully explained by this
    // invoice, so the next invoice over 100 must not be offered it.
    linkDocument(paid, addPayment(mcId, 'june', 100, { ...PAID, date: '2026-06-10' }));
    await addSample({ number: 'of July', date: '2026-06-30' });
    // Right supplier and right day, but 55 against 100: it shows that the queue does not fall back
    // on any payment of the same supplier.
    addPayment(mcId, 'of another sum', 55, { ...PAID, date: '2026-06-30' });
    expect(await core.bridge.reconcileQueue(mcId)).toEqual([]);

    unlinkDocument(listLinksForInvoice(paid)[0]?.id ?? 0);
    // Now the payment of 100 is held by an invoice over 99, automatically and one euro off. Such a
    // link is open to doubt, so July's invoice is offered the payment after all.
    linkDocument(await addSample({ number: 'with a fee', total: 99 }), 'june', { by: 'auto' });
    // On an array, toMatchObject checks the length too. So the first invoice, which was just
    // unlinked by hand, must not return to the queue.
    expect(await core.bridge.reconcileQueue(mcId)).toMatchObject([{ invoice: { invoiceNumber: 'of July' } }]);
  });

  // The columns are the type that the payment already has, the type and date of the new document,
  // and how many queue entries are expected. A slip and an invoice can belong to one purchase, so
  // the other kind is still offered when its date fits the payment of 10 June.
  test.each([
    ['receipt', 'invoice', '2026-06-01', 1],
    ['receipt', 'invoice', '2026-06-30', 0],
    ['invoice', 'receipt', '2026-06-10', 1],
    ['invoice', 'receipt', '2026-05-20', 0],
  ] as const)(
    'a payment that has its %s is offered for the %s of %s only if that may be of the same purchase',
    async (held, type, date, offered) => {
      const payment = addPayment(mcId, 'p', 100, { ...PAID, date: '2026-06-10' });
      // The held document keeps the default date of 1 June; only the second document's date varies
      // between the rows.
      linkDocument(await addSample({ type: held }), payment, { by: 'auto' });
      const id = await addSample({ type, number: 'other', date });
      expect(await core.bridge.reconcileQueue(mcId)).toHaveLength(offered);
      // Even where the payment is offered, linking a second paper to it is left to a person, so no
      // row expects an automatic link.
      expect(await core.bridge.reconcileAuto(mcId)).toMatchObject({ linked: 0 });
      expect(paymentsOf(id)).toEqual([]);
    },
  );

  test('a person is offered what an invoice in dollars may have cost in euros, by the day’s rate or by name', async () => {
    addPayment(mcId, 'paid', 500.8, { ...PAID, date: '2026-06-04' });
    addPayment(mcId, 'other sum', 440, { ...PAID, date: '2026-06-04' });
    addPayment(mcId, 'stranger', 210, { partnerName: 'Zed', date: '2026-06-04' });
    const id = await addSample({ total: 540, currency: 'USD' }, { currency: 'USD' });
    // A function, because the same question is asked twice: before the core knows a rate, and
    // after.
    const offered = async () =>
      (await core.bridge.invoiceFindCandidates(id, allStoredCompany(mcId))).map(({ txn }) => txn.id);
    // Without a rate, the supplier's name decides, so both of its payments are offered whatever
    // their sums. They are sorted here because their order is not part of the test.
    expect((await offered()).sort()).toEqual(['other sum', 'paid']);
    // At 1.087 dollars to the euro, 540 dollars are about 496.78 euros. The payment of 500.80 is
    // less than 1% above that and stays; 440 is more than 11% below and drops out.
    keepRates({ latest: '2026-06-04', tables: { '2026-06-04': { USD: '1.087' } } });
    expect(await offered()).toEqual(['paid']);
  });

  test('a retired pro forma looks for no payment again', async () => {
    addPayment(mcId, 'p', 100, PAID);
    const [proforma, final] = [await addSample({ type: 'proforma' }), await addSample({ number: 'final' })];
    for (const id of [proforma, final]) linkDocument(id, 'p');
    // Both papers hang on one payment, and the final invoice now replaces the pro forma. That
    // leaves the pro forma without a payment, which must not put it back into the queue as unpaid.
    await core.bridge.docLinksSupersede(proforma, final);
    expect(await core.bridge.reconcileQueue(mcId)).toEqual([]);
    expect((await core.bridge.invoiceList(mcId)).filter(({ retired }) => retired)).toMatchObject([{ id: proforma }]);
  });

  test('a sales invoice looks for money coming in', async () => {
    // The helper takes money going out as positive, so a negative amount is money received.
    addPayment(mcId, 'income', -100, PAID);
    // The side is part of the stored reading, so the whole reading is replaced here with one that
    // has the `import` entry added.
    const id = await addSample(
      {},
      { parsed_json: JSON.stringify({ ...sampleReading({ total: 100 }), import: { side: 'sale' } }) },
    );
    expect(await core.bridge.invoiceFindCandidates(id, allStoredCompany(mcId))).toMatchObject([{ score: 1 }]);
    expect(await core.bridge.reconcileAuto(mcId)).toMatchObject({ linked: 1 });
  });
});

test('a colleague’s receipt that nobody has read yet waits for a person, who is shown its payment first', async () => {
  addPayment(mcId, 'salary', 3800, { partnerName: 'Zed', date: '2026-06-04' });
  addPayment(mcId, 'p', 100, PAID);
  // With an empty reading, the supplier, total and date exist only in the row's own columns. They
  // are enough to rank the payments for a person, with a score of 1 for the right one, but not to
  // link without one.
  const id = await addSample({}, { parsed_json: '{}', currency: 'EUR' });
  expect(await core.bridge.reconcileAuto(mcId)).toMatchObject({ linked: 0 });
  const [best] = await core.bridge.invoiceFindCandidates(id, allStoredCompany(mcId));
  expect(best).toMatchObject({ txn: { id: 'p' }, score: 1 });
});

describe('the document check', () => {
  test('a wrong total is flagged and keeps a perfect match in the queue', async () => {
    addPayment(mcId, 'p', 100, PAID);
    // The row claims 10 while the PDF and the reading say 100, which is also what was paid. The
    // match looks perfect, so the flag alone has to hold it back.
    await addSample({}, { source: 'dext_csv', total: 10 });
    await addSample({ number: 'read here', currency: 'USD' });
    const otherBank = addBank('Sea Holly Ltd', { bank_kind: 'wise' });
    addDocument(otherBank, { bytes: await invoicePdf({ number: 'elsewhere' }), source: 'dext_csv', total: 70 });
    expect(await core.bridge.docCheckRun(mcId)).toEqual({ ok: true, checked: 2, remaining: 0 });
    expect(core.events('vatProgress').at(-1)).toMatchObject([{ phase: 'done' }]);
    expect(await core.bridge.reconcileAuto(mcId)).toMatchObject({ linked: 0, queued: 1 });
    // `observed` is what the model found in the PDF, the 100, and not the row's 10.
    expect((await core.bridge.reconcileQueue(mcId))[0]?.flags).toMatchObject([{ field: 'total', observed: 100 }]);
  });

  test('failed calls never count as a check, and stop after two until one is forced', async () => {
    const id = await addSample({}, { source: 'bank_attachment' });
    // Plain words where JSON is expected: the call succeeds, but its answer cannot be used, and
    // that counts as a failed check.
    core.sandbox.model.script('document check', () => 'I cannot tell.');
    // Three runs but two calls: the third run no longer asks. The status stays null, so the
    // document does not pass for checked.
    for (let run = 0; run < 3; run++) expect(await core.bridge.docCheckRun(mcId)).toMatchObject({ checked: 0 });
    expect(core.sandbox.model.calls.filter(({ name }) => name === 'document check')).toHaveLength(2);
    expect(documentRow(id)?.ai_check_status).toBeNull();

    // A usable answer with rough edges: it is fenced as Markdown, its confidence of 1.3 is stored
    // as 1, and a discrepancy that names nothing is dropped, which leaves the status at 'ok'.
    core.sandbox.model.script('document check', () => '```json\n{"confidence": 1.3, "discrepancies": [{}]}\n```');
    // `force` gets past the limit of two failed attempts reached above.
    await runDocCheck(mcId, { only: id, force: true });
    expect(documentRow(id)).toMatchObject({ ai_check_status: 'ok', ai_confidence: 1, ai_discrepancies: '[]' });
  });
});

describe('the strict pass', () => {
  test('links by exact amount and merchant, unlinks what has no payment, and leaves the exempt alone', async () => {
    const otherBank = addBank('Sea Holly Ltd', { bank_kind: 'wise' });
    addPayment(mcId, 'stranger', 100, { partnerName: 'Zed' });
    // A cent off still counts as the exact amount, and the payment may sit in another bank than
    // the document. The stranger's payment matches to the cent but has the wrong merchant.
    addPayment(otherBank, 'right', 100.01, PAID);
    const paid = await addSample();
    // One document for each reason to keep or lose a link. The totals all differ, so none of them
    // can pick up a payment that was meant for another.
    const [wrong, byHand, unseen, proforma, split] = [
      await addSample({ total: 70 }),
      await addSample({ total: 70.2 }),
      await addSample({ total: 70.5 }),
      await addSample({ total: 71, type: 'proforma' }),
      await addSample({ total: 72 }),
    ];
    // 70 against 69, linked automatically: the one link that the pass has to undo. The next line
    // has a similar gap but is a person's link, so it stays.
    linkDocument(wrong, addPayment(mcId, 'a', 69), { by: 'auto' });
    linkDocument(byHand, addPayment(mcId, 'less the fee', 69));
    // No payment with this id is stored. The pass cannot judge what it does not see, so the link
    // is left alone.
    linkDocument(unseen, 'not on this Mac', { by: 'auto' });
    linkDocument(proforma, 'b', { by: 'auto' });
    // An allocated amount says that the link covers a part on purpose, so the difference from the
    // total of 72 is no reason to drop it.
    linkDocument(split, 'c', { by: 'auto', allocatedAmount: 10 });
    // Supplier, day and sum all fit the dismissed document, so nothing but the dismissal can keep
    // it unlinked.
    addPayment(mcId, 'another', 73, PAID);
    const dismissed = await addSample({ total: 73 });
    await core.bridge.reconcileResolve(dismissed, null);
    const result = await core.clock.run(core.bridge.reconcileStrictRun(mcId));
    // All seven documents count as checked, including those that are exempt. The one linked is
    // `paid`, and the one unlinked is `wrong`.
    expect(result).toMatchObject({ ok: true, checked: 7, linked: 1, unlinked: 1, remaining: 0 });
    const payments = [['right'], [], ['less the fee'], ['not on this Mac'], ['b'], ['c'], []];
    expect([paid, wrong, byHand, unseen, proforma, split, dismissed].map(paymentsOf)).toEqual(payments);
    // The row records the bank of the payment, which differs here from the bank that holds the
    // document.
    expect(documentRow(paid)?.linked_transfer_mc).toBe(otherBank);
  });

  test('the surer of two documents gets the payment, and a reset asks the model again', async () => {
    addPayment(mcId, 'p', 100, PAID);
    // The invoice numbers double as the model's confidence, which the script below reads back. The
    // surer document is added second, so being first cannot win it the payment.
    const ids = [await addSample({ number: '0.8' }), await addSample({ number: '0.9' })];
    const { model } = core.sandbox;
    model.script('merchant match', ({ files }) => ({ match: 0, confidence: files[0]?.reading?.invoiceNumber }));
    await core.clock.run(core.bridge.reconcileStrictRun(mcId));
    expect(ids.map(paymentsOf)).toEqual([[], ['p']]);

    // Just under what is needed: another test links at 0.8. After the reset, the link made at 0.9
    // has to go as well.
    model.script('merchant match', () => ({ match: 0, confidence: 0.79 }));
    await core.bridge.reconcileStrictReset(mcId);
    expect(await core.bridge.reconcileStrictStatus(mcId)).toEqual({ pending: 2 });
    await core.clock.run(core.bridge.reconcileStrictRun(mcId));
    expect(ids.map(paymentsOf)).toEqual([[], []]);
  });

  test('a document finds a payment that the bank shows only after the first match', async () => {
    const id = await addSample();
    const match = () => core.clock.run(core.bridge.reconcileStrictRun(mcId));
    await match();
    // Time moves on first, so that the payment is newer than the match that found nothing. That is
    // what has the document looked at again.
    await core.clock.advance(MINUTE_MS);
    addPayment(mcId, 'p', 100, PAID);
    expect(await match()).toMatchObject({ checked: 1, linked: 1 });
    expect(paymentsOf(id)).toEqual(['p']);
  });

  test('a payment with a fee is matched, too, until either of the two finds what agrees exactly', async () => {
    const match = () => core.clock.run(core.bridge.reconcileStrictRun(mcId));
    // Four euros over an invoice of 1000 passes for a fee, as long as nothing agrees better.
    addPayment(mcId, '1004', 1004, PAID);
    const first = await addSample({ total: 1000 });
    expect([await match(), paymentsOf(first)]).toMatchObject([{ linked: 1, remaining: 0 }, ['1004']]);

    // This invoice agrees with the payment of 1004 to the cent, so it takes the payment over and
    // the first one is left without.
    const second = await addSample({ total: 1004, number: '2' });
    await match();
    expect([first, second].map(paymentsOf)).toEqual([[], ['1004']]);

    addPayment(mcId, '1005', 1005, PAID);
    await match();
    await core.clock.advance(MINUTE_MS);
    expect(paymentsOf(first)).toEqual(['1005']);
    // The first invoice had settled for 1005. A payment of exactly 1000 replaces that one, while
    // the second keeps its exact match.
    addPayment(mcId, '1000', 1000, PAID);
    await match();
    expect([first, second].map(paymentsOf)).toEqual([['1000'], ['1004']]);
  });

  test('a payment that the model turns down is not linked for its likeness', async () => {
    addPayment(mcId, 'p', 100, PAID);
    const id = await addSample();
    // Name, day and sum agree completely, so likeness alone would link the two. The model's answer
    // of no match has to prevail over that.
    core.sandbox.model.script('merchant match', () => ({ match: null, confidence: 1 }));
    expect(await core.clock.run(core.bridge.reconcileStrictRun(mcId))).toMatchObject({ checked: 1, linked: 0 });
    expect(paymentsOf(id)).toEqual([]);
  });

  test('a match that the model turns down is dropped, however odd its sum', async () => {
    // Two equal sums as odd as 854.96 are seldom a coincidence, which speaks for the link in spite
    // of the other name. The test shows that this does not outweigh the model's no.
    addPayment(mcId, 'p', 854.96, { ...PAID, partnerName: 'Sultana' });
    const id = await addSample({ total: 854.96 });
    linkDocument(id, 'p', { by: 'auto' });
    core.sandbox.model.script('merchant match', () => ({ match: null, confidence: 1 }));
    expect(await core.clock.run(core.bridge.reconcileStrictRun(mcId))).toMatchObject({ checked: 1, unlinked: 1 });
    expect(paymentsOf(id)).toEqual([]);
  });

  test('a forced match asks again about one document, and leaves the others waiting', async () => {
    addPayment(mcId, 'p', 100, PAID);
    const id = await addSample();
    core.sandbox.model.script('merchant match', () => ({ match: null, confidence: 0 }));
    await core.clock.run(core.bridge.reconcileStrictRun(mcId));
    // Added after the run, so it has not been matched yet. The forced match must leave it pending,
    // which the count of 1 at the end confirms.
    await addSample({ total: 70 });

    // 0.8 is enough for a link, where 0.79 is refused in the test of two rival documents.
    core.sandbox.model.script('merchant match', () => ({ match: 0, confidence: 0.8 }));
    expect(await core.clock.run(core.bridge.aiForce({ task: 'check.strict', invoiceId: id }))).toEqual({ ok: true });
    expect(paymentsOf(id)).toEqual(['p']);
    expect(await core.bridge.reconcileStrictStatus(mcId)).toEqual({ pending: 1 });
  });

  test('a payment keeps the papers that stand beside its invoice', async () => {
    const [invoice, proof] = [await addSample(), await addSample({ number: 'copy' }, { source: 'bank_attachment' })];
    linkDocument(invoice, addPayment(mcId, 'p', 100, PAID));
    // The role marks this paper as a proof beside the invoice and not as a rival for the payment.
    // So the pass keeps both links although they share one payment.
    linkDocument(proof, 'p', { by: 'auto', role: 'payment_proof' });
    expect(await core.clock.run(core.bridge.reconcileStrictRun(mcId))).toMatchObject({ checked: 2, unlinked: 0 });
    expect([invoice, proof].map(paymentsOf)).toEqual([['p'], ['p']]);
  });

  test('a document keeps the payment that was sent for it from here, whatever the model reads in it', async () => {
    const payslip = await addSample({}, { document_type: 'payslip' });
    // An automatic link, which the pass would be free to drop when the model finds no match.
    linkDocument(payslip, addPayment(mcId, 'salary', 100, PAID), { by: 'auto' });
    const sent = { managed_client_id: mcId, amount: 100, currency: 'EUR', status: 'executed' };
    // This row is what protects the link: it says that the payment was sent from here for this
    // very document, which is better evidence than any reading.
    insertRow('outgoing_payments', { ...sent, source_invoice_id: payslip });
    core.sandbox.model.script('merchant match', () => ({ match: null, confidence: 0 }));
    expect(await core.clock.run(core.bridge.reconcileStrictRun(mcId))).toMatchObject({ checked: 1, unlinked: 0 });
    expect(paymentsOf(payslip)).toEqual(['salary']);
  });

  test('what a person links or dismisses while the model reads is left as it is', async () => {
    addPayment(mcId, 'p', 100, PAID);
    addPayment(mcId, 'q', 200, PAID);
    const [linked, dismissed] = [await addSample(), await addSample({ total: 200 })];
    // The script runs while the pass is waiting for its answer, so whatever it links or dismisses
    // happens in the middle of the run.
    core.sandbox.model.script('merchant match', ({ files }) => {
      if (files[0]?.reading?.total === 100) linkDocument(linked, addPayment(mcId, 'instalment', 60, PAID));
      else reconcileResolve(dismissed, '');
      // Each answer goes against what the person has just done: no match for the document they
      // linked, and a match for the one they dismissed. Acting on either would overwrite their
      // choice.
      return { match: files[0]?.reading?.total === 100 ? null : 0, confidence: 1 };
    });
    await core.clock.run(core.bridge.reconcileStrictRun(mcId));
    expect([linked, dismissed].map(paymentsOf)).toEqual([['instalment'], []]);
    expect(await core.bridge.reconcileStrictStatus(mcId)).toEqual({ pending: 0 });
  });

  test('a model that keeps failing costs a document none of its links', async () => {
    const id = await addSample();
    linkDocument(id, addPayment(mcId, 'p', 100, PAID), { by: 'auto' });
    // Two failures for three runs: the first two end with ok false, and the third gets its answer.
    core.sandbox.failNext('POST /v1/messages', { status: 400, times: 2 });
    for (const ok of [false, false, true]) {
      expect(await core.clock.run(core.bridge.reconcileStrictRun(mcId))).toMatchObject({ ok });
      // A failed run reports 'done' as well; without that, whoever shows the progress would wait
      // on.
      expect(core.events('reconcileStrictProgress').at(-1)).toMatchObject([{ phase: 'done' }]);
    }
    expect(paymentsOf(id)).toEqual(['p']);
    expect(await core.bridge.reconcileStrictStatus(mcId)).toEqual({ pending: 0 });
  });
});

describe('the days of a payment', () => {
  // Both passes run one after the other, so a link that either of them makes wrongly fails the
  // test.
  const passes = async () => {
    await core.bridge.reconcileAuto(mcId);
    await core.clock.run(core.bridge.reconcileStrictRun(mcId));
  };

  // The last column is the index of the payment expected, or null for none. A lone payment 37 days
  // after its invoice is linked (4 May, 10 June), but not one 52 days after (20 December, 10
  // February). One dated 10 days before the invoice is linked, but not one 21 days before. A slip
  // does not take even a payment five days older.
  test.each([
    ['an unpaid invoice and a payment long before it', { date: '2026-12-20' }, ['2026-02-10'], null],
    ['an unpaid invoice and a lone payment long after it', { date: '2025-12-20' }, ['2026-02-10'], null],
    ['a later invoice and a lone payment of the month before', { date: '2026-07-01' }, ['2026-06-10'], null],
    [
      'a slip and an older payment, while its own is on its way',
      { type: 'receipt', date: '2026-06-10' },
      ['2026-06-05'],
      null,
    ],
    ['July’s invoice and the payments of May and June', { date: '2026-07-01' }, ['2026-05-10', '2026-06-10'], null],
    ['an unpaid invoice and the next months’ payments', { date: '2026-04-01' }, ['2026-05-10', '2026-06-10'], null],
    [
      'June’s invoice and the payments of three months',
      { date: '2026-06-01' },
      ['2026-05-10', '2026-06-10', '2026-07-10'],
      1,
    ],
    ['one paid a week late', { date: '2026-05-04' }, ['2026-06-10'], 0],
    ['one billed after it was paid', { date: '2026-06-15' }, ['2026-06-05'], 0],
  ] as const)('%s', async (_name, facts, dates, expected) => {
    for (const [index, date] of dates.entries()) addPayment(mcId, String(index), 100, { ...PAID, date });
    const id = await addSample(facts);
    await passes();
    expect(paymentsOf(id)).toEqual(expected === null ? [] : [String(expected)]);
  });

  test('a monthly sum that is paid when due does not go onto the next invoice', async () => {
    const months = ['02', '03', '04', '05'];
    const facts = months.map((month) => ({ number: month, date: `2026-${month}-02` }));
    const ids: number[] = [];
    for (const given of facts) ids.push(await addSample(given));
    // Thirty days after 2 February is 4 March, two days after the next invoice. Going by the
    // nearest date would put each payment onto the wrong month.
    for (const { number, date } of facts) addPayment(mcId, number, 100, { ...PAID, date: addDays(date, 30) });
    await passes();
    // An invoice may stay without a payment here, since waiting for a person is acceptable. What
    // fails is a payment of another month.
    const isOwnOrNone = ids.map((id, index) => paymentsOf(id).every((payment) => payment === months[index]));
    expect(isOwnOrNone).toEqual([true, true, true, true]);
  });

  test('weekly bills with a month to pay wait for a person, whose word on one tells of the others', async () => {
    const days = ['2026-05-01', '2026-05-08', '2026-05-15', '2026-05-22'];
    const ids: number[] = [];
    for (const date of days) {
      ids.push(await addSample({ number: date, date }));
      // Each payment comes a day after one bill but eight days after the bill before it. With
      // equal sums and a month to pay, the dates cannot tell which bill it settles.
      addPayment(mcId, date, 100, { ...PAID, date: addDays(date, 1) });
    }
    await passes();
    expect(ids.map(paymentsOf)).toEqual([[], [], [], []]);
    // The person's link shows that this supplier is paid after one day. The reset then lets the
    // pass judge the other three again in that light.
    linkDocument(ids[0] ?? 0, days[0] ?? '');
    await core.bridge.reconcileStrictReset(mcId);
    await passes();
    expect(ids.flatMap(paymentsOf)).toEqual(days);
  });

  test('of two invoices, the unpaid one does not take the payment of the other', async () => {
    // Nine days after June's invoice and 26 after May's. Either would do alone, so the nearer one
    // has to win and May's stays unpaid.
    addPayment(mcId, 'june', 100, { ...PAID, date: '2026-06-10' });
    const [may, june] = [await addSample({ date: '2026-05-15' }), await addSample({ date: '2026-06-01', number: '6' })];
    await passes();
    expect([may, june].map(paymentsOf)).toEqual([[], ['june']]);
  });

  // Revolut and Wise keep what was written on a payment as its reference.
  const WRITTEN = ['narrative', 'reference'] as const;

  test.each(WRITTEN)('months apart, a payment is for the invoice that its %s names in full', async (field) => {
    // Written with other separators than on the invoice, so these must not matter. The number also
    // begins like RB-2026/17, which must not be enough for a match.
    addPayment(mcId, 'p', 100, { ...PAID, date: '2026-06-10', [field]: 'Invoice RB 2026-171' });
    const ids = [];
    for (const number of ['RB-2026/17', 'RB-2026/171']) {
      // The passes run after each document, so the wrong invoice gets its chance while it is the
      // only one. With both present, it might merely lose to the better match.
      ids.push(await addSample({ number, date: '2026-02-10' }));
      await passes();
    }
    expect(ids.map(paymentsOf)).toEqual([[], ['p']]);
  });

  test.each(WRITTEN)(
    'a payment whose %s names last month’s invoice, which nobody has added, is not for this month’s',
    async (field) => {
      // Supplier, day and sum fit invoice 18 completely. Only the number 17 in the text speaks
      // against it, and that must suffice, even though no invoice 17 is stored.
      addPayment(mcId, 'p', 100, { ...PAID, [field]: 'Invoice RB 2026-17' });
      const id = await addSample({ number: 'RB-2026/18' });
      await passes();
      expect(paymentsOf(id)).toEqual([]);
    },
  );

  test('a number that the bank gave the payment names no invoice', async () => {
    // The reference equals the bank's own number for the payment, so it is not something the payer
    // wrote. Taken for an invoice number, it would contradict 2026-117 and block the link.
    addPayment(mcId, 'p', 100, { ...PAID, reference: '8841207', bankReference: '8841207' });
    const id = await addSample({ number: '2026-117' });
    await passes();
    expect(paymentsOf(id)).toEqual(['p']);
  });
});

describe('amounts that are no single document’s', () => {
  type Paid = [amount: number, day: string, fields?: Partial<BankTransaction>];
  // 110.35 and 210.40 make 320.75, the payment in the rows below. Sums this uneven are unlikely to
  // add up by chance, unlike the 100 and 200 of a later row.
  const together: SampleFacts[] = [{ total: 110.35 }, { total: 210.4 }];
  const slip: SampleFacts = { type: 'receipt', total: 84 };
  const whole = { total: 3000.15 };
  // An unrelated payment that shows the bank's records reaching 20 June. With it, the slip's own
  // payment would have appeared by now, so 92 for 84 may be a tip; without it, the same slip has
  // to wait.
  const later: Paid = [5, '2026-06-20', { partnerName: 'Zed' }];

  // Each row gives the documents, the payments, and for each document the ids of the payments
  // expected, an id being the payment's place in the row. Where the bank states its rate, that
  // settles it: 500.80 at 1.078275 makes 540.00 dollars, while 510.07 at 1.078283 makes 550.00 and
  // so does not pay an invoice over 540.
  test.each<[string, SampleFacts[], Paid[], string[][]]>([
    ['one payment for two invoices', together, [[320.75, '2026-06-18']], [['0'], ['0']]],
    [
      'the same, beside an invoice of the whole sum',
      [...together, { total: 320.75 }],
      [[320.75, '2026-06-18']],
      [[], [], ['0']],
    ],
    [
      'the same, when another choice makes the sum as well',
      [...together, { total: 210.4 }],
      [[320.75, '2026-06-18']],
      [[], [], []],
    ],
    ['a payment of that sum before the invoices', together, [[320.75, '2026-05-30']], [[], []]],
    [
      'two payments for one invoice',
      [whole],
      [
        [1200, '2026-06-08'],
        [1800.15, '2026-06-22'],
      ],
      [['1', '0']],
    ],
    [
      'parts of which one is next month’s',
      [whole],
      [
        [1200, '2026-07-08'],
        [1800.15, '2026-06-22'],
      ],
      [[]],
    ],
    [
      'invoices of round sums, which also make a missing one’s',
      [{ total: 100 }, { total: 200 }],
      [[300, '2026-06-18']],
      [[], []],
    ],
    [
      'the same in krónur',
      [
        { total: 112_500, currency: 'ISK' },
        { total: 124_800, currency: 'ISK' },
      ],
      [[237_300, '2026-06-18', { currency: 'ISK' }]],
      [[], []],
    ],
    [
      'two months’ fees that make another month’s sum',
      [{ total: 99.98 }],
      [
        [49.99, '2026-06-05'],
        [49.99, '2026-06-28'],
      ],
      [[]],
    ],
    ['a slip, and the next visit', [slip], [[92, '2026-06-08'], later], [[]]],
    ['dollars, and a whole sum in euros', [{ total: 540, currency: 'USD' }], [[500, '2026-06-04'], later], [[]]],
    ['a slip with a tip', [slip], [[92, '2026-06-02'], later], [['0']]],
    ['the same, while its own payment may be on its way', [slip], [[92, '2026-06-02']], [[]]],
    ['dollars paid in euros', [{ total: 540, currency: 'USD' }], [[500.8, '2026-06-04'], later], [['0']]],
    [
      'two purchases in dollars of one day',
      [
        { total: 540, currency: 'USD' },
        { total: 1080, currency: 'USD' },
      ],
      [[500.8, '2026-06-04'], [1001.4, '2026-06-04'], later],
      [['0'], ['1']],
    ],
    [
      'two of nearly one sum, by the bank’s own rate',
      [
        { total: 540, currency: 'USD' },
        { total: 550, currency: 'USD' },
      ],
      [[500.8, '2026-06-04', { rate: 1.078275 }], [510.07, '2026-06-04', { rate: 1.078283 }], later],
      [['0'], ['1']],
    ],
    [
      'dollars, and what the bank has exchanged into a few more of them',
      [{ total: 540, currency: 'USD' }],
      [[510.07, '2026-06-04', { rate: 1.078283 }], later],
      [[]],
    ],
    ['euros paid in krónur', [{ total: 289 }], [[42_317, '2026-06-04', { currency: 'ISK' }], later], [['0']]],
    ['euros, and a round sum in krónur', [{ total: 289 }], [[42_300, '2026-06-04', { currency: 'ISK' }], later], [[]]],
    [
      'dollars paid in euros when they are due, and at once, by the invoices’ numbers',
      [
        { total: 540, currency: 'USD', number: 'KM-6120' },
        { total: 1080, currency: 'USD', number: 'KM-6121' },
      ],
      [
        [500, '2026-07-02', { narrative: 'Invoice KM-6120' }],
        [1000, '2026-06-04', { narrative: 'Invoice KM-6121' }],
      ],
      [['0'], ['1']],
    ],
    [
      'a refund in euros that names the invoice in dollars',
      [{ total: 540, currency: 'USD', number: 'KM-6120' }],
      [[-500, '2026-06-04', { narrative: 'Refund KM-6120' }], later],
      [[]],
    ],
    [
      'what a discount leaves of an invoice that it names, and what is merely near',
      [{ number: 'KM-6120' }, { total: 200, number: 'KM-6121' }],
      [
        [97, '2026-06-30', { narrative: 'Invoice KM-6120' }],
        [194, '2026-06-30'],
      ],
      [['0'], []],
    ],
    [
      'dollars, and a payment that the day’s rate does not explain',
      [{ total: 540, currency: 'USD' }],
      [[440, '2026-06-04'], later],
      [[]],
    ],
  ])('%s', async (_name, papers, payments, expected) => {
    // Units for one euro. An invoice of 289 euros comes to 41,905 krónur, so the 42,317 paid lie
    // about 1% above; 540 dollars come to about 496.78 euros, so a payment of 440 is left
    // unexplained.
    const rates = { USD: '1.087', ISK: '145' };
    keepRates({ latest: '2026-07-02', tables: { '2026-06-04': rates, '2026-07-02': rates } });
    for (const [index, [amount, date, fields]] of payments.entries()) {
      // A row's own fields come last, so they can replace the supplier, as `later` does.
      addPayment(mcId, String(index), amount, { partnerName: VENDOR, date, ...fields });
    }
    const ids: number[] = [];
    for (const [index, facts] of papers.entries())
      ids.push(await addSample({ number: `N-${index}`, ...facts }, { currency: facts.currency ?? 'EUR' }));
    await core.bridge.reconcileAuto(mcId);
    // Without the reset, the strict pass might skip what has been dealt with. With it, the links
    // of the automatic pass must also stand up to the strict one.
    await core.bridge.reconcileStrictReset(mcId);
    await core.clock.run(core.bridge.reconcileStrictRun(mcId));
    expect(ids.map(paymentsOf)).toEqual(expected);
  });
});

test('monthly invoices paid a month late wait for a person, whose word on one tells of the others', async () => {
  const ids: number[] = [];
  // It shows that the bank's records begin before the first invoice, so that no earlier payment is
  // merely out of sight.
  addPayment(mcId, 'the first that the bank shows', 7, { partnerName: 'Zed', date: '2025-12-20' });
  for (const month of ['01', '02', '03', '04']) {
    ids.push(await addSample({ number: month, date: `2026-${month}-01` }));
    // 33 days after 1 January is 3 February, two days after the next invoice. So each payment
    // looks like a prompt one for the wrong month.
    addPayment(mcId, month, 100, { ...PAID, date: addDays(`2026-${month}-01`, 33) });
  }
  const match = async () => {
    await core.bridge.reconcileStrictReset(mcId);
    await core.clock.run(core.bridge.reconcileStrictRun(mcId));
    return ids.map(paymentsOf);
  };
  expect(await match()).toEqual([[], [], [], []]);
  // One link by hand shows the delay of 33 days, and after the next reset the same delay places
  // the other three.
  linkDocument(ids[0] ?? 0, '01');
  expect(await match()).toEqual([['01'], ['02'], ['03'], ['04']]);
});

test('pay that is sent by the middle of the next month is matched to its own payslip', async () => {
  const slips: number[] = [];
  // Each payment comes 15 days after its own payslip, and the April and May ones are also about as
  // far before the next. The dates alone hardly decide, so it matters that pay follows its slip.
  for (const [number, date, paid] of [
    ['3', '2026-03-31', '2026-04-15'],
    ['4', '2026-04-30', '2026-05-15'],
    ['5', '2026-05-31', '2026-06-15'],
  ] as const) {
    // The type is set in the reading, as the sample's facts describe an ordinary invoice. The PDF
    // and the other columns are left as they are.
    const reading = { ...sampleReading({ total: 100, number, date }), documentType: 'payslip' };
    slips.push(await addSample({ number, date }, { parsed_json: JSON.stringify(reading) }));
    addPayment(mcId, number, 100, { ...PAID, date: paid });
  }
  await core.bridge.reconcileAuto(mcId);
  expect(slips.map(paymentsOf)).toEqual([['3'], ['4'], ['5']]);
});

test('a slip is matched once the bank shows its payment, though the model had found none before', async () => {
  // The same sum one day after the slip, from somebody else. The model thus has a candidate to
  // turn down, and the document counts as dealt with.
  addPayment(mcId, 'other', 100, { partnerName: 'Zed', date: '2026-06-11' });
  const id = await addSample({ type: 'receipt', date: '2026-06-10' });
  const match = () => core.clock.run(core.bridge.reconcileStrictRun(mcId));
  await match();
  expect([paymentsOf(id), await core.bridge.reconcileStrictStatus(mcId)]).toEqual([[], { pending: 0 }]);
  await core.clock.advance(DAY_MS);
  addPayment(mcId, 'its own', 100, { ...PAID, date: '2026-06-12' });
  // The new payment alone makes the document pending again; nobody has reset or forced anything.
  expect(await core.bridge.reconcileStrictStatus(mcId)).toEqual({ pending: 1 });
  await match();
  expect([paymentsOf(id), await core.bridge.reconcileStrictStatus(mcId)]).toEqual([['its own'], { pending: 0 }]);
});

test('a payment that the bank shows while the model reads is looked at next', async () => {
  addPayment(mcId, 'other', 100, { partnerName: 'Zed', date: '2026-06-11' });
  const id = await addSample();
  core.sandbox.delay('POST /v1/messages', 30 * SECOND_MS);
  // Deliberately not awaited: the run has to be still waiting for the model when the payment is
  // added, ten seconds into a delay of thirty.
  const first = core.bridge.reconcileStrictRun(mcId);
  await core.clock.advance(10 * SECOND_MS);
  addPayment(mcId, 'its own', 100, PAID);
  // The model was asked before the payment existed, so its answer does not cover it. The document
  // has to count as remaining, or the next run would pass it over.
  expect(await core.clock.run(first)).toMatchObject({ linked: 0, remaining: 1 });
  expect(await core.clock.run(core.bridge.reconcileStrictRun(mcId))).toMatchObject({ linked: 1, remaining: 0 });
  expect(paymentsOf(id)).toEqual(['its own']);
});

describe('matching everything again', () => {
  test('keeps the links whose amounts differ for a reason', async () => {
    // Each link has a reason for its gap: a tip on a slip (84 and 92), another currency (70
    // dollars and 66 euros), and a paper that the bank itself attached (50 and 53).
    const links: [SampleFacts, DocumentColumns, number][] = [
      [{ type: 'receipt', total: 84 }, {}, 92],
      [{ total: 70, currency: 'USD' }, {}, 66],
      [{ total: 50 }, { source: 'bank_attachment', vendor_name: 'Unlike' }, 53],
    ];
    const ids: number[] = [];
    for (const [index, [facts, columns, paid]] of links.entries()) {
      const id = await addSample({ number: String(index), ...facts }, columns);
      linkDocument(id, addPayment(mcId, String(index), paid, PAID), { by: 'auto' });
      ids.push(id);
    }
    await core.bridge.reconcileStrictReset(mcId);
    await core.clock.run(core.bridge.reconcileStrictRun(mcId));
    expect(ids.map(paymentsOf)).toEqual([['0'], ['1'], ['2']]);
  });

  test('asks the model about every document, however many there are', async () => {
    for (const index of range(101)) {
      // A different total for each document, so that each has exactly one payment to be asked
      // about.
      const total = 200 + index;
      addPayment(mcId, String(index), total, PAID);
      const reading = { total, currency: 'EUR', issueDate: PAID.date, vendor: { name: VENDOR } };
      addDocument(mcId, { total, parsed_json: JSON.stringify(reading) });
    }
    core.sandbox.model.script('merchant match', () => ({ match: 0, confidence: 1 }));
    const matchAll = async () => {
      // The count is checked after two runs together, so the test does not demand that a single
      // run get through all 101.
      for (const _run of range(2)) await core.clock.run(core.bridge.reconcileStrictRun(mcId));
      return core.sandbox.model.calls.length;
    };
    const first = await matchAll();
    await core.bridge.reconcileStrictReset(mcId);
    // The calls add up over both rounds: 101 and then 101 more, so the second round asked about
    // each document again and none twice.
    expect([first, await matchAll()]).toEqual([101, 202]);
  });
});

describe('the chain check', () => {
  // Links a pro forma over 200 and a final invoice to the same payment, which is the pair that the
  // check has to judge. The final invoice's facts decide whether it can take the pro forma's
  // place.
  async function addChain(final: SampleFacts): Promise<[proforma: number, final: number]> {
    const ids: [number, number] = [await addSample({ type: 'proforma', total: 200 }), await addSample(final)];
    addPayment(mcId, 'balance', 100, PAID);
    for (const id of ids) linkDocument(id, 'balance', { by: 'auto' });
    return ids;
  }

  test('a final invoice of 200.80 takes over every payment of a pro forma of 200.00', async () => {
    const [proforma, final] = await addChain({ total: 200.8 });
    const otherBank = addBank('Sea Holly Ltd', { bank_kind: 'wise' });
    // Linked to the pro forma alone, and from another bank. It has to move along with the shared
    // payment, or the final invoice would seem half paid.
    linkDocument(proforma, addPayment(otherBank, 'deposit'), { txnMc: otherBank });
    expect(await core.bridge.chainVerifyRun(mcId)).toMatchObject({ ok: true, superseded: 1, remaining: 0 });
    expect(paymentsOf(proforma)).toEqual([]);
    expect(listLinksForInvoice(final)).toMatchObject([
      { transferId: 'balance', verifyStatus: 'ok' },
      { transferId: 'deposit' },
    ]);
    expect(listLinksForTransfer(otherBank, 'deposit')[0]).toMatchObject({ invoiceId: final, status: 'active' });
    // Neither payment equals 200.80, so matching everything again must not undo what the chain
    // check has moved.
    await core.bridge.reconcileStrictReset(mcId);
    await core.clock.run(core.bridge.reconcileStrictRun(mcId));
    expect(paymentsOf(final)).toEqual(['balance', 'deposit']);
  });

  test('a payment that a person has taken the final invoice off keeps its pro forma', async () => {
    const [proforma, final] = await addChain({ total: 200 });
    const kept = addPayment(mcId, 'kept');
    for (const id of [proforma, final]) linkDocument(id, kept);
    // The person has said that this payment is not the final invoice's. Handing it over with the
    // rest would bring back the link they removed, so it stays with the pro forma.
    unlinkDocument(listLinksForInvoice(final).find(({ transferId }) => transferId === kept)?.id ?? 0);
    expect(await core.bridge.chainVerifyRun(mcId)).toMatchObject({ ok: true, superseded: 1, remaining: 0 });
    expect([paymentsOf(proforma), paymentsOf(final)]).toEqual([['kept'], ['balance']]);
  });

  test('one of 201.20 is flagged until a person accepts it', async () => {
    // 1.20 above the pro forma goes to a person, where 0.80 above was settled without one.
    const [proforma] = await addChain({ total: 201.2 });
    expect(await core.bridge.chainVerifyRun(mcId)).toMatchObject({ flagged: 1 });
    const { flagged } = await core.bridge.chainQueue(mcId);
    expect(flagged).toMatchObject([{ invoiceId: proforma }]);
    // Accepting clears the flag and leaves the payment on both papers, so the pro forma is not
    // replaced.
    for (const link of flagged) await core.bridge.chainResolve(link.id, 'accept');
    expect(await core.bridge.chainQueue(mcId)).toEqual({ pending: 0, flagged: [] });
    expect(paymentsOf(proforma)).toEqual(['balance']);
  });

  test('a forced check replaces the verdict on a payment, but only with another verdict', async () => {
    const [proforma] = await addChain({ total: 200 });
    // Just under the 0.8 that settles the pair further down, so the yes is flagged and not acted
    // on.
    core.sandbox.model.script('pro-forma pair', () => ({ coversProforma: true, confidence: 0.79 }));
    expect(await core.bridge.chainVerifyRun(mcId)).toMatchObject({ flagged: 1 });

    const force = () => core.bridge.aiForce({ task: 'check.chain', mcId, transferId: 'balance' });
    // The forced check fails here, and the old verdict has to survive: a failure is no new
    // verdict, and dropping the flag would hide the pair from the person.
    core.sandbox.failNext('POST /v1/messages', { status: 400 });
    expect(await force()).toMatchObject({ ok: false });
    expect((await core.bridge.chainQueue(mcId)).flagged).toHaveLength(1);

    core.sandbox.model.script('pro-forma pair', () => ({ coversProforma: true, confidence: 0.8 }));
    expect(await force()).toEqual({ ok: true });
    expect(paymentsOf(proforma)).toEqual([]);
    expect(await core.bridge.chainQueue(mcId)).toEqual({ pending: 0, flagged: [] });
  });

  test('a failed call leaves the pair pending; another supply leaves both linked', async () => {
    // The final invoice comes from another supplier than the pro forma, so it cannot replace it.
    // Once the call succeeds, that is a verified outcome, and both links stay.
    const ids = await addChain({ total: 200, vendor: SUPPLIERS.fuel });
    core.sandbox.failNext('POST /v1/messages', { status: 400 });
    expect(await core.bridge.chainVerifyRun(mcId)).toMatchObject({ ok: true, checked: 1, verified: 0, remaining: 1 });
    expect(await core.bridge.chainVerifyRun(mcId)).toMatchObject({ verified: 1, remaining: 0 });
    expect(ids.map(paymentsOf)).toEqual([['balance'], ['balance']]);
  });

  test('only a person’s allocations are checked, each against its counterparty', async () => {
    const id = await addSample({ total: 300 });
    linkDocument(id, addPayment(mcId, 'right', 100, PAID), { allocatedAmount: 100 });
    linkDocument(id, addPayment(mcId, 'wrong', 100, { partnerName: 'Zed' }), { allocatedAmount: 100 });
    // Marked 'auto', so it is not among the two that are checked, and it is still there after the
    // flagged link is removed.
    linkDocument(id, addPayment(mcId, 'automatic'), { allocatedAmount: 100, by: 'auto' });
    expect(await core.bridge.chainVerifyRun(mcId)).toMatchObject({ checked: 2, verified: 1, flagged: 1 });
    for (const link of (await core.bridge.chainQueue(mcId)).flagged) await core.bridge.chainResolve(link.id, 'remove');
    expect(paymentsOf(id)).toEqual(['right', 'automatic']);
  });
});

// Each row gives the expected reason, then what sets the keeper and the loser apart. In the
// second, an AI check at 0.875, shown as 88%, outweighs a reading confidence of 1 on the other
// document.
test.each<[string, DocumentColumns, 'manual' | 'network', DocumentColumns]>([
  ['manual link (kept over auto)', {}, 'manual', { ai_confidence: 1 }],
  ['AI-verified (88%)', { ai_confidence: 0.875, confidence: 0.1 }, 'network', { confidence: 1 }],
  ['invoice over other documents', {}, 'network', { document_type: 'receipt' }],
])('of duplicate links one is kept: %s', (reason, keeperColumns, by, loserColumns) => {
  const [keeper, loser, split] = [addDocument(mcId, keeperColumns), addDocument(mcId, loserColumns), addDocument(mcId)];
  linkDocument(keeper, addPayment(mcId, 'p'), { by });
  linkDocument(loser, 'p', { by: 'network' });
  // An allocated amount means that this document claims part of the payment on purpose. So it is
  // no duplicate and must appear in neither list.
  linkDocument(split, 'p', { allocatedAmount: 10 });
  const preview = resolveDuplicateLinks(mcId, { apply: false });
  expect(preview.actions).toMatchObject([{ keptInvoiceId: keeper, unlinkedInvoiceIds: [loser], reason }]);
  // The applied run reports the same actions as the preview, which it could not do if the preview
  // had already changed the links.
  expect(resolveDuplicateLinks(mcId, { apply: true })).toEqual(preview);
  expect([keeper, loser, split].map(paymentsOf)).toEqual([['p'], [], ['p']]);
});

test('invoices that one payment covers are no duplicates', () => {
  const ids = [40, 60].map((total) => addDocument(mcId, { total }));
  // The payment is named again on each round under the same id, so both invoices end up on one
  // payment.
  for (const id of ids) linkDocument(id, addPayment(mcId, 'p'), { by: 'auto', force: true });
  expect(resolveDuplicateLinks(mcId, { apply: true })).toMatchObject({ invoicesUnlinked: 0, actions: [] });
  expect(ids.map(paymentsOf)).toEqual([['p'], ['p']]);
});

test('only https and mailto links leave the app', async () => {
  // Upper case on purpose: the scheme is compared without regard to case, and the link reaches the
  // host just as it was written.
  await core.bridge.openExternal('HTTPS://example.com');
  await expect(core.bridge.openExternal('file:///etc/passwd')).rejects.toThrow('only https and mailto');
  expect(core.host.shown.links).toEqual(['HTTPS://example.com']);
});
