/*
 * These tests check that nothing is paid twice by accident, and that a payment which only looks
 * like an earlier one can still be made. Each sets up some trace of an earlier payment, such as a
 * bank row, a link, a log entry, cash, a card or an intent from this app, and then tries to pay
 * through pay, billPay or paymentAskOwner, or just reads the warning with paymentEarlier. A
 * question comes back with ids, and passing these on with the next attempt is what "on purpose"
 * means. Several tests also follow the sum that is left, in the draft as well as in To Pay.
 */
import { randomUUID } from 'node:crypto';
import { describe, expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { mergeDocumentInto } from '#core/documents/consolidate/fold';
import { linkDocument } from '#core/documents/links';
import { listInvoicesCompany } from '#core/documents/lists';
import { documentRow } from '#core/documents/rows';
import { sql } from '#core/store/db';
import { keep as keepRates } from '#core/store/exchange-rates';
import * as managed from '#core/store/managed-clients';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { SUPPLIERS } from '#sandbox/model/samples/parties';
import type { SampleFacts } from '#sandbox/model/samples/reading';
import { DAY_MS, MINUTE_MS, utcDay } from '#shared/days';
import type { PaymentDraft } from '#shared/payment-draft';
import { addCompanyHolder, signInToBank } from '#testing/fixtures/bank';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { logOf } from '#testing/fixtures/log';
import { orderBody } from '#testing/fixtures/order-rows';
import { approvedBill, FROM_BANK, startPaying, toldOf } from '#testing/fixtures/paying';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { EUR_ACCOUNT } from '#testing/fixtures/portal';
import { addCompanyBusiness, connectRevolut, REVOLUT_IBAN } from '#testing/fixtures/revolut';
import { sampleFile } from '#testing/fixtures/sample-files';
import { signIn, startSignedIn } from '#testing/sign-in';
import { companyPaymentRows, markExecuted, markReleased, noteBegunAt, recordIntent } from '../intents';

/**
 * Log entries are attributed to a person by this actor, here the operator.
 */
const BY_OPERATOR = { actor: `qz:person:${DEMO_PEOPLE.operator.uid}` };

describe('an invoice that was paid', () => {
  // The question has to name the sum and day of the linked payment, and nothing may reach the bank
  // before it is answered.
  test('by a payment matched to it in Records is paid again only on purpose', async () => {
    const { core, id, sent } = await startPaying();
    const invoice = { ...FUEL_PAYMENT, sourceInvoiceId: addDocument(id, { total: 1250.5 }) };
    linkDocument(invoice.sourceInvoiceId, addPayment(id, 'by hand', 1250.5, { date: '2026-06-11' }));

    const first = await pay(core, core, id, invoice);
    expect(first).toMatchObject({ earlier: expect.stringMatching(/€1,250\.50 .*11 Jun/) });
    expect(sent()).toEqual([]);
    expect(await pay(core, core, id, invoice, undefined, toldOf(first))).toMatchObject({ status: 'executed' });
    // The ids from the first question cover only the payment by hand. The one executed just now is
    // new, so the same answer does not let a third payment through.
    expect(await pay(core, core, id, invoice, undefined, toldOf(first))).toMatchObject({ status: 'paid_before' });
    expect(sent()).toEqual([1250.5]);
  });

  // In each row one fact of the second copy differs, while supplier and number agree. That has to
  // be enough to recognise the invoice, or a misread scan could be paid again.
  test.each([
    ['read with another day', { issue_date: '2026-06-09' }],
    ['read in another currency', { currency: 'USD' }],
    ['read with another sum', { total: 1520.5 }],
  ])('is known by its copy, %s', async (_name, misread) => {
    const { core, id, sent } = await startPaying();
    const facts = { vendor_name: 'Riviera Bunkers', invoice_number: 'RB-2026/17', total: 1250.5 };
    const [first, second] = [addDocument(id, facts), addDocument(id, { ...facts, ...misread })];
    linkDocument(first, addPayment(id, 'by card', 1250.5, { date: '2026-06-11' }));
    // The sum comes from the draft of the misread copy and not from the paid one. Nothing may be
    // left all the same: a larger misread total must not make the difference look unpaid.
    const { amount } = await core.bridge.paymentDraftFromInvoice(id, second);
    const invoice = { ...FUEL_PAYMENT, amount, sourceInvoiceId: second };
    expect(await pay(core, core, id, invoice)).toMatchObject({ earlier: expect.stringMatching(/11 Jun/), rest: 0 });
    expect(sent()).toEqual([]);
  });

  test('at a bank that is not read here is told, though its own payment is ready and the log tells of others', async () => {
    const { core, id, sent } = await startPaying();
    const invoice = { ...FUEL_PAYMENT, sourceInvoiceId: addDocument(id, { total: 1250.5 }) };
    // The payment that is about to be made is itself on record under this key. It must not be
    // taken for the earlier one, nor keep the link to an unlisted transfer from being noticed.
    const { idempotencyKey } = recordIntent(id, invoice, 'ready');
    linkDocument(invoice.sourceInvoiceId, 'not listed here');
    expect(await pay(core, core, id, invoice, idempotencyKey)).toMatchObject({ status: 'paid_before' });

    // With the own intent failed, the log adds a payment of 730 to the same account under another
    // reference. That one may not push aside the €1,250.50 which the link stands for.
    sql("UPDATE outgoing_payments SET status = 'failed'").run();
    const { currency, beneficiaryIban: beneficiary_iban } = invoice;
    const state = {
      amount: 730,
      currency,
      beneficiary_iban,
      reference: 'HP-7',
      state: 'sent',
      idempotency_key: 'theirs',
    };
    logOf(DEMO_COMPANIES.aurelia.uid).receive('pay', 'qz:pay:theirs', state, BY_OPERATOR);
    expect(await pay(core, core, id, invoice)).toMatchObject({
      earlier: expect.stringContaining('€1,250.50 was paid'),
    });
    expect(sent()).toEqual([]);
  });

  test('is not asked about another bill that was paid by hand and marked as paid', async () => {
    const { core, id } = await startPaying();
    const [marked, next] = [
      await approvedBill(core, { number: 'A-1', total: 410 }),
      await approvedBill(core, { number: 'A-2' }),
    ];
    // The 405 lies close to the 410 of A-1, but until that bill is settled it might as well have
    // been a part of A-2.
    addPayment(id, 'less a discount', 405, { narrative: 'thanks', partnerName: SUPPLIERS.chandler.name });
    const press = () => core.clock.run(core.bridge.billPay(id, next.id, FROM_BANK));
    expect(await press()).toMatchObject({ error: expect.stringContaining('€405.00 was paid') });
    // Marking A-1 as paid outside explains the transfer, as 405 is 410 less a small discount.
    // After the sync, A-2 is ordered without a question.
    await core.clock.run(core.bridge.billPay(id, marked.id, { method: 'outside' }));
    await core.clock.run(core.bridge.syncLogNow(null));
    expect(await press()).toMatchObject({ ok: true, state: 'paying' });
  });

  // The bill was approved after the money had left. Approving doesn't show that the approver knew
  // of the payment, so isAnswered stays false and the question is still put.
  test('is asked about again by whoever has approved its bill, perhaps only to mark it as paid', async () => {
    const { core, id } = await startPaying();
    const words = { narrative: 'thanks', partnerName: SUPPLIERS.chandler.name };
    addPayment(id, 'by hand', 1180, { date: '2026-06-10', ...words });
    const { id: bill } = await approvedBill(core);
    const answer = await core.clock.run(core.bridge.billPay(id, bill, FROM_BANK));
    expect(answer).toMatchObject({ error: expect.stringContaining('10 Jun'), isAnswered: false });
  });

  // Both bills have the same supplier and sum and differ in their number. Once A-2 is paid, A-1
  // might be the same debt, so the question names A-2 and lets the user compare.
  test('of the very sum of another is asked about once, by whoever approves both', async () => {
    const { core, id } = await startPaying();
    const press = (bill: string) => core.clock.run(core.bridge.billPay(id, bill, FROM_BANK));
    const first = await approvedBill(core, { number: 'A-1' });
    await core.clock.run(core.bridge.syncLogNow(null));
    const second = await approvedBill(core, { number: 'A-2' });
    const ordered = await press(second.id);
    if (!ordered.ok || !ordered.payment) return expect.unreachable();
    await pay(core, core, id, ordered.payment, ordered.payment.idempotencyKey);
    expect(await press(first.id)).toMatchObject({ error: expect.stringContaining('“A-2”'), isAnswered: true });
    // For the person who approved both bills the question counts as answered. The operator, who
    // signs in here, has not answered it, so isAnswered depends on who presses and not just on the
    // bills.
    await signIn(core, core.sandbox, 'operator');
    expect(await press(first.id)).toMatchObject({ error: expect.stringContaining('“A-2”'), isAnswered: false });
  });

  // Marking A-101 accounts for 410 of the 1500. The remaining 1090 may well include A-102, which
  // the range in the narrative covers without spelling it out, so here the mark does not settle
  // the transfer.
  test('with others at once is asked about, though one that the transfer names was marked as paid', async () => {
    const { core, id } = await startPaying();
    const [marked, next] = [
      await approvedBill(core, { number: 'A-101', total: 410 }),
      await approvedBill(core, { number: 'A-102', total: 500 }),
    ];
    addPayment(id, 'by hand', 1500, { narrative: 'A-101 to A-103', partnerName: SUPPLIERS.chandler.name });
    await core.clock.run(core.bridge.billPay(id, marked.id, { method: 'outside' }));
    await core.clock.run(core.bridge.syncLogNow(null));
    expect(await core.clock.run(core.bridge.billPay(id, next.id, FROM_BANK))).toMatchObject({
      error: expect.stringContaining('€1,500.00 was paid'),
    });
  });

  // At 1.10 dollars to the euro, $1,100 come to €1,000. A card payment of 1012 is near enough to
  // be asked about, while 86.30 at the same merchant is not and leaves the answer without any told
  // ids.
  test('in dollars is asked about where a card has paid what it comes to in euros', async () => {
    const { core, id } = await startPaying();
    keepRates({ latest: null, tables: { '2026-06-11': { USD: '1.10' } } });
    const bill = await approvedBill(core, { currency: 'USD', total: 1100 });
    const card = { merchant: SUPPLIERS.chandler.name, partnerName: null, cardLast4: '4411' };
    addPayment(id, 'another purchase', 86.3, { date: '2026-06-11', ...card });
    const press = () => core.clock.run(core.bridge.billPay(id, bill.id, FROM_BANK));
    expect(await press()).not.toHaveProperty('told');
    addPayment(id, 'by card', 1012, { date: '2026-06-11', ...card });
    expect(await press()).toMatchObject({ error: expect.stringMatching(/^€1,012\.00 was paid .* mark it as paid/) });
  });

  // The link is on the document in Records, while the payment is attempted on the bill in To Pay.
  // The two share the same invoice, so the link has to count there, too.
  test('is not paid from To Pay, where the same file was added', async () => {
    const { core, id, sent } = await startPaying();
    const bill = await approvedBill(core);
    linkDocument(bill.invoiceId, addPayment(id, 'by hand', 1180));
    const press = () => core.clock.run(core.bridge.billPay(id, bill.id, FROM_BANK));
    expect(await press()).toMatchObject({ ok: false, error: expect.stringContaining('mark it as paid') });
    expect(sent()).toEqual([]);
  });

  // The bill comes from a file that was added to To Pay alone, so there is no document to which a
  // payment could be linked. Supplier and sum have to suffice, even with a transfer made on 20 May
  // whose words name no invoice.
  test('by hand weeks ago is not paid from To Pay, where its paper is in no other place', async () => {
    const { core, id, sent } = await startPaying();
    const { bridge, clock } = core;
    const { added } = await clock.run(bridge.billAddFiles(id, [await sampleFile()]));
    const bill = added[0]?.bill ?? '';
    await bridge.billAct(id, bill, 'decide', { decision: 'approve' });
    const words = { narrative: 'thank you', partnerName: SUPPLIERS.chandler.name };
    addPayment(id, 'by hand', 1180, { date: '2026-05-20', ...words });
    const paid = await clock.run(bridge.billPay(id, bill, FROM_BANK));
    expect(paid).toMatchObject({
      ok: false,
      error: expect.stringMatching(/20 May 2026 \(“thank you”\).*mark it as paid/),
    });
    expect(sent()).toEqual([]);
  });

  // A statement can include invoices that were paid already. The €410 is a fraction of the
  // statement's 2345.40, so equal sums can't be the criterion here, and the question is asked
  // because of the kind of paper.
  test('is asked about when its supplier’s statement is paid, which came as a bill, too', async () => {
    const { core, id, sent } = await startPaying();
    const add = async (facts: SampleFacts) => {
      const { added } = await core.clock.run(core.bridge.billAddFiles(id, [await sampleFile(facts)]));
      await core.bridge.billAct(id, added[0]?.bill ?? '', 'decide', { decision: 'approve' });
      return core.clock.run(core.bridge.billPay(id, added[0]?.bill ?? '', FROM_BANK));
    };
    const ordered = await add({ number: 'KM-2026-17', total: 410 });
    if (!ordered.ok || !ordered.payment) throw new Error('The bill is not being paid.');
    await pay(core, core, id, ordered.payment, ordered.payment.idempotencyKey);
    const statement = { number: null, total: 2345.4, misread: { documentType: 'statement' } };
    expect(await add(statement)).toMatchObject({ ok: false, error: expect.stringContaining('€410.00 was paid') });
    // An ordinary bill of the same supplier over another sum goes through without a question. The
    // list of sent sums still ends at 410, because ordering a bill only prepares the payment and
    // pay is what sends it.
    expect(await add({ number: 'KM-2026-18', total: 655.4 })).toMatchObject({ ok: true });
    expect(sent()).toEqual([410]);
  });

  // There is no bank row and no link here. That the bill was settled by card in To Pay is the
  // whole evidence, and it has to reach a payment started from the invoice in Records.
  test('by card as a bill in To Pay is paid from Records only on purpose, on every Mac', async () => {
    const { core, id, sent } = await startPaying();
    const { bridge, clock } = core;
    const { id: bill, invoiceId } = await approvedBill(core);
    expect(await clock.run(bridge.billPay(id, bill, { method: 'card' }))).toMatchObject({ ok: true, state: 'paid' });
    await clock.run(bridge.syncLogNow(null));
    const invoice = { ...FUEL_PAYMENT, amount: 1180, sourceInvoiceId: invoiceId };
    expect(await pay(core, core, id, invoice)).toMatchObject({
      earlier: expect.stringMatching(/^€1,180.00 was paid as a bill in To Pay\./),
    });
    expect(sent()).toEqual([]);
  });

  // The number on a receipt is the till's own and can't be compared with the invoice's. Sum and
  // day decide instead: an invoice of 9 June is recognised by the slip, and one of 10 June is not.
  test('with the crew’s own money is known by its slip, whose number is the till’s', async () => {
    const { core, id } = await startPaying();
    const bought = { total: 500, issue_date: '2026-06-09' };
    const slip = addDocument(id, { ...bought, document_type: 'receipt', invoice_number: 'T-4471' });
    const earlier = (sourceInvoiceId: number) =>
      core.bridge.paymentEarlier(id, { ...FUEL_PAYMENT, amount: 500, sourceInvoiceId });
    expect(await earlier(addDocument(id, bought))).toContain('€500.00 was paid according to a receipt on 9 Jun 2026');
    expect(await earlier(addDocument(id, { ...bought, issue_date: '2026-06-10' }))).toBeNull();
    // This pays the crew back.
    expect(await earlier(slip)).toBeNull();
  });

  // Both companies hold the same invoice, with its number written as RB 2026-17 in one and
  // RB-2026/17 in the other. Differences in spaces and punctuation must not hide that it is one
  // invoice.
  test('by another company, to which it was sent as well, is paid only on purpose', async () => {
    const { core, id, sent } = await startPaying({ companies: ['aurelia', 'boreas'] });
    const boreas = core.mcIdOf('boreas');
    const facts = { invoice_number: 'RB-2026/17', total: 1250.5 };
    const parsed_json = JSON.stringify({ import: { paid_with: 'card' } });
    const theirs = addDocument(boreas, { ...facts, invoice_number: 'RB 2026-17', parsed_json });
    const invoice = { ...FUEL_PAYMENT, sourceInvoiceId: addDocument(id, facts) };
    expect(await core.bridge.paymentEarlier(id, invoice)).toContain('was paid by Boreas Marine Ltd by card');
    // So far the import only said that a card was used. With a bank payment linked to the other
    // company's copy, the question can name its day as well.
    linkDocument(theirs, addPayment(boreas, 'theirs', 1250.5, { date: '2026-06-11' }));
    const asked = await pay(core, core, id, invoice);
    expect(asked).toMatchObject({
      earlier: expect.stringMatching(/paid by Boreas Marine Ltd .*11 Jun.*“RB-2026\/17”/),
    });
    expect(await pay(core, core, id, invoice, undefined, toldOf(asked))).toMatchObject({ status: 'executed' });
    expect(sent()).toEqual([1250.5]);
  });

  // One payment leaves two traces at the other company: the intent made here, and the bank row
  // with the same transfer id 4711. They have to be joined, or the user would read of two payments
  // where there was one.
  test('from here by another company is told of once', async () => {
    const { core, id } = await startPaying({ companies: ['aurelia', 'boreas'] });
    const boreas = core.mcIdOf('boreas');
    const facts = { invoice_number: 'RB-2026/17', total: 1250.5 };
    recordIntent(boreas, { ...FUEL_PAYMENT, sourceInvoiceId: addDocument(boreas, facts) }, 'theirs');
    sql("UPDATE outgoing_payments SET status = 'executed', bank_transfer_id = '4711'").run();
    const { beneficiaryName: partnerName, beneficiaryIban: partnerAccount } = FUEL_PAYMENT;
    addPayment(boreas, '4711', 1250.5, { partnerName, partnerAccount, narrative: 'RB-2026/17', date: '2026-06-12' });
    const invoice = { ...FUEL_PAYMENT, sourceInvoiceId: addDocument(id, facts) };
    expect((await core.bridge.paymentEarlier(id, invoice))?.match(/Boreas Marine Ltd/g)).toHaveLength(1);
  });

  // The other company's transfer has the right payee, account and sum in each of the first three
  // cases, so its narrative and links decide whether it can have been for this invoice.
  test('from the account of another company by mistake is paid only on purpose', async () => {
    const { core, id } = await startPaying({ companies: ['aurelia', 'boreas'] });
    const { beneficiaryName: partnerName, beneficiaryIban: partnerAccount } = FUEL_PAYMENT;
    const pays = (key: string, narrative: string) =>
      addPayment(core.mcIdOf('boreas'), key, 1250.5, { partnerName, partnerAccount, narrative, date: '2026-06-11' });
    const sourceInvoiceId = addDocument(id, { invoice_number: 'RB-2026/17', total: 1250.5 });
    const earlier = () => core.bridge.paymentEarlier(id, { ...FUEL_PAYMENT, sourceInvoiceId });
    // A narrative that names RB-2026/18 belongs to another invoice, so equal sums raise no
    // question.
    pays('their own', 'RB-2026/18');
    expect(await earlier()).toBeNull();
    pays('for us', 'Invoice RB 2026 17');
    expect(await earlier()).toMatch(/^€1,250.50 was paid by Boreas Marine Ltd .*11 Jun 2026 \(“Invoice RB 2026 17”\)/);

    sql("DELETE FROM bank_transactions WHERE transfer_id = 'for us'").run();
    // Words without a number rule nothing out, so the transfer is told of. Once it is linked to
    // invoice RB-2026/19 it is explained, and the question goes away.
    pays('in mere words', 'Fuel June');
    expect(await earlier()).toMatch(/^€1,250.50 was paid by Boreas Marine Ltd .*“Fuel June”/);
    linkDocument(addDocument(core.mcIdOf('boreas'), { invoice_number: 'RB-2026/19', total: 1250.5 }), 'in mere words');
    expect(await earlier()).toBeNull();

    // This transfer names two invoices, ours among them, so it is told of although its 3000 is far
    // from 1250.50. Comparing sums alone would miss it.
    const both = { partnerName, partnerAccount, date: '2026-06-12', narrative: 'RB-2026/17, RB-2026/20' };
    addPayment(core.mcIdOf('boreas'), 'for both', 3000, both);
    expect(await earlier()).toMatch(/^€3,000.00 was paid by Boreas Marine Ltd .*12 Jun 2026/);
  });

  // The two bills agree in supplier, day and sum and differ only in their number. The other
  // company's transfer belongs to its own bill, which was marked as paid, so it must not raise a
  // question about KM-6120.
  test('by nobody is paid without a question, though another company has marked one of its sum as paid', async () => {
    const { core, id } = await startPaying({ companies: ['aurelia', 'boreas'] });
    const boreas = core.mcIdOf('boreas');
    const facts = { number: 'KM-6119', date: '2026-06-08' };
    const theirs = await approvedBill({ ...core, mcId: boreas }, facts);
    const partnerName = SUPPLIERS.chandler.name;
    addPayment(boreas, 'theirs', 1180, { partnerName, date: '2026-06-12', narrative: 'Fee for June' });
    await core.clock.run(core.bridge.billPay(boreas, theirs.id, { method: 'outside' }));
    await core.clock.advance(MINUTE_MS);
    const own = await approvedBill(core, { ...facts, number: 'KM-6120' });
    expect(await core.clock.run(core.bridge.billPay(id, own.id, FROM_BANK))).toMatchObject({ ok: true });
  });

  // A card row has a merchant but no partner name, so the merchant has to be compared with the
  // payee. As with transfers, a link to another invoice explains the payment and ends the
  // question.
  test('with another company’s card is paid only on purpose', async () => {
    const { core, id } = await startPaying({ companies: ['aurelia', 'boreas'] });
    const sourceInvoiceId = addDocument(id, { invoice_number: 'RB-2026/17', total: 1250.5 });
    const card = { merchant: FUEL_PAYMENT.beneficiaryName, partnerName: null, cardLast4: '4417', date: '2026-06-11' };
    const boreas = core.mcIdOf('boreas');
    addPayment(boreas, 'card', 1250.5, card);
    const earlier = () => core.bridge.paymentEarlier(id, { ...FUEL_PAYMENT, sourceInvoiceId });
    expect(await earlier()).toMatch(/^€1,250.50 was paid by Boreas Marine Ltd .*11 Jun 2026/);
    linkDocument(addDocument(boreas, { invoice_number: 'RB-2026/18', total: 1250.5 }), 'card');
    expect(await earlier()).toBeNull();
  });

  // Of 1180, 600 were paid in cash, which leaves 580. A part must not mark the document as paid in
  // cash, yet it has to lower what is offered in To Pay, in the payment sheet and in the list.
  test('in part from a cash box is paid whole only on purpose', async () => {
    const { core, id, sent } = await startPaying();
    const { id: bill, invoiceId } = await approvedBill(core);
    const spent = {
      kind: 'expense',
      state: 'posted',
      currency: 'EUR',
      date: '2026-06-12',
      doc: documentRow(invoiceId)?.qzid,
    };
    logOf(DEMO_COMPANIES.aurelia.uid).receive('cash.move', 'qz:cash:part', { ...spent, amount_minor: -60_000 });
    expect(listInvoicesCompany(id).some(({ paidInCash }) => paidInCash)).toBe(false);
    const asked = await core.clock.run(core.bridge.billPay(id, bill, FROM_BANK));
    // The payment sheet then doesn't ask about the same part once more.
    const told = [expect.any(String)];
    expect(asked).toMatchObject({ error: expect.stringContaining('in cash on 12 Jun'), rest: { amount: 580 }, told });
    // The cash move goes on naming the qzid of the first document, while the payment below is made
    // for the scan that it was merged with. The 600 must survive the merge, or the whole 1180
    // would seem owed again.
    const scan = addDocument(id, { total: 1180 });
    expect(mergeDocumentInto(scan, invoiceId, 'the same invoice')).toBe(true);
    expect(await core.clock.run(core.bridge.billPay(id, bill, FROM_BANK))).toMatchObject({ rest: { amount: 580 } });
    await core.clock.run(core.bridge.syncLogNow(null));
    expect(await core.clock.run(core.bridge.toPayView(id))).toMatchObject({ open: [{ restMinor: 58_000 }] });
    const invoice = { ...FUEL_PAYMENT, amount: 1180, sourceInvoiceId: scan };
    expect(await pay(core, core, id, invoice)).toMatchObject({ status: 'paid_before', rest: 580 });
    expect(sent()).toEqual([]);
  });

  // The cash move names the slip and not the bill's own document. Slip and bill agree in supplier
  // and sum, and through that the cash has to be found before the bill is paid from the bank.
  test('in cash, for which there is only the till’s slip, is paid from To Pay only on purpose', async () => {
    const { core, id, sent } = await startPaying();
    const { id: bill } = await approvedBill(core);
    const slip = addDocument(id, { document_type: 'receipt', total: 1180, vendor_name: SUPPLIERS.chandler.name });
    const spent = { kind: 'expense', state: 'posted', currency: 'EUR', date: '2026-06-12', amount_minor: -118_000 };
    const doc = documentRow(slip)?.qzid;
    logOf(DEMO_COMPANIES.aurelia.uid).receive('cash.move', 'qz:cash:slip', { ...spent, doc, what: 'Ropes' });
    // The slip itself counts as paid in cash, since the move covers its full 1180. The bill has no
    // such mark of its own, which is why the press below has to look beyond its document.
    expect(listInvoicesCompany(id).find((listed) => listed.id === slip)).toMatchObject({ paidInCash: true });
    const asked = await core.clock.run(core.bridge.billPay(id, bill, FROM_BANK));
    expect(asked).toMatchObject({ error: expect.stringMatching(/in cash on 12 Jun 2026 \(“Ropes”\)/) });
    expect(sent()).toEqual([]);
  });

  // This cash move names an order and no document, and its day is before the invoice came. The
  // order leads to the supplier and the sum, by which the later bill is recognised.
  test('in cash on the quay before its invoice was written is known by the order that the cash paid', async () => {
    const { core, id } = await startPaying();
    const { id: bill } = await approvedBill(core);
    const log = logOf(DEMO_COMPANIES.aurelia.uid);
    log.receive('prov.order', 'qz:prov:ropes', orderBody(118_000, { supplier_name: SUPPLIERS.chandler.name }));
    const spent = { kind: 'expense', state: 'posted', currency: 'EUR', date: '2026-05-28', amount_minor: -118_000 };
    log.receive('cash.move', 'qz:cash:quay', { ...spent, order: 'qz:prov:ropes' });
    const asked = await core.clock.run(core.bridge.billPay(id, bill, FROM_BANK));
    expect(asked).toMatchObject({ error: expect.stringContaining('in cash on 28 May 2026') });
  });

  // The sums are in different currencies and nothing is linked, but the narrative contains the
  // invoice number in another spelling. The warning stays careful and says that the payment may
  // have been for something else.
  test('in dollars that was paid in euros by hand is asked about before anybody matches it', async () => {
    const { core, id } = await startPaying();
    const sourceInvoiceId = addDocument(id, { invoice_number: 'RB-2026/17', total: 1400, currency: 'USD' });
    const words = { narrative: 'Invoice RB 2026 17', partnerAccount: FUEL_PAYMENT.beneficiaryIban };
    addPayment(id, 'by hand', 1204.1, words);
    const invoice = { ...FUEL_PAYMENT, amount: 1400, currency: 'USD', sourceInvoiceId };
    const earlier = () => core.bridge.paymentEarlier(id, invoice);
    expect(await earlier()).toMatch(/€1,204.10 was paid.*may have been for something else/);
    // As soon as the transfer is linked to RB-2026/18 it is accounted for, and the words in its
    // narrative no longer count against this invoice.
    linkDocument(addDocument(id, { invoice_number: 'RB-2026/18', total: 1204.1 }), 'by hand');
    expect(await earlier()).toBeNull();
  });

  // In both rows the request was for 1000 at first and is now lowered to what is left. The payment
  // must not be subtracted from it again: 700 less 300 would wrongly leave 400.
  test.each([
    [300, 700, /€300.00 was paid .*€700.00 is not yet what is left/],
    [700, 300, /€700.00 was paid .*If €300.00 is what that has left/],
  ])(
    'in part on a request, €%d, is not said to have paid the €%d that it still asks for',
    async (paid, left, words) => {
      const { core, id } = await startPaying();
      const { bills } = core.sandbox.network;
      const payee = { name: 'Port Vauban', iban: FUEL_PAYMENT.beneficiaryIban };
      const asked = { requester: payee.name, qz_ref: 'QZ-1A2B3C', assurance: 'strong', kind: 'request' };
      const source = { channel: 'qr', payreq: 'qz:rec:1' };
      const terms = { source, payee, payreq: asked, lock: { payee: true, amount: true } };
      // Of the €1,000 that it was at first.
      const money = { amount: `${left}00`, currency: 'EUR', reference: asked.qz_ref };
      const bill = bills.create(DEMO_COMPANIES.aurelia.uid, { ...terms, money }, null);
      bills.move(bill, 'requested', 'to_review', null);
      // The transfer quotes the reference of the request in its narrative and comes from no
      // payment made here.
      addPayment(id, 'part', paid, { partnerName: payee.name, narrative: asked.qz_ref });
      expect(await core.clock.run(core.bridge.billPay(id, bill.id, FROM_BANK))).toMatchObject({
        error: expect.stringMatching(words),
      });
    },
  );

  // First a typed reference, then a scanned invoice, then the bare number: each form has to be
  // recognised as RB-2026/17 although the words around it change.
  test('is known by its payee, number and amount', async () => {
    const { core, id, sent } = await startPaying();
    const typed = (reference: string) => ({ ...FUEL_PAYMENT, reference });
    expect(await pay(core, core, id, typed('Invoice RB-2026/17'))).toMatchObject({ status: 'executed' });
    const scanned = addDocument(id, { invoice_number: 'RB-2026/17', total: 1250.5 });
    expect(await pay(core, core, id, { ...typed('Fuel'), sourceInvoiceId: scanned })).toMatchObject({
      status: 'paid_before',
    });
    expect(await pay(core, core, id, typed('RB-2026/17'))).toMatchObject({ status: 'paid_before' });
    // RB-2026/171 begins with the same characters but is another number. Numbers have to be
    // compared whole, or this payment would be held back for no reason.
    expect(await pay(core, core, id, typed('RB-2026/171'))).toMatchObject({ status: 'executed' });
    expect(sent()).toHaveLength(2);
  });

  // On one device the second request is refused at once, as the first is under way. The rest plays
  // through the case that this check can't prevent, when two devices ask without knowing of each
  // other.
  test('is not paid a second time because the owner was asked twice, from two devices', async () => {
    const { core, id, sent } = await startPaying();
    const invoice = { ...FUEL_PAYMENT, sourceInvoiceId: addDocument(id) };
    const ask = () => core.bridge.paymentAskOwner(id, invoice);
    expect(await ask()).toMatchObject({ ok: true });
    expect(await ask()).toMatchObject({ ok: false, error: expect.stringContaining('under way') });

    // What a colleague asked without a connection, and what both were answered.
    recordIntent(id, invoice, 'theirs', '{}');
    // Both requests are released as if the owner had approved them, and then the one from here is
    // executed. The colleague's payment is still ready under its own key and must stop at the
    // question instead of going out as a second payment.
    for (const row of companyPaymentRows(id)) markReleased(row.id);
    sql('UPDATE outgoing_payments SET approval_request_json = NULL').run();
    sql("UPDATE outgoing_payments SET status = 'executed' WHERE idempotency_key <> 'theirs'").run();
    expect(await pay(core, core, id, invoice, 'theirs')).toMatchObject({ status: 'paid_before' });
    expect(sent()).toEqual([]);
  });
});

// An internal transfer has an account number and neither an IBAN nor an invoice. Payee and sum
// have to be recognised by that number, so the second fee of 5000 is asked about and sent() shows
// one.
test('what another customer of the bank was paid, who has no IBAN there, is paid again only on purpose', async () => {
  const { core, id, holder, sent } = await startPaying();
  const toAccount = '49990001';
  await addCompanyHolder(core, { username: 'broker', accounts: [{ ...EUR_ACCOUNT, number: toAccount }] });
  const { fromAccount } = FUEL_PAYMENT;
  const fee: PaymentDraft = {
    type: 'internal',
    fromAccount,
    toAccount,
    amount: 5000,
    currency: 'EUR',
    reference: 'Fee',
  };
  // The payer's holder signs in after the broker has been added as another customer, so that the
  // fee is paid from the payer's own accounts.
  await signInToBank(core, core, id, holder);
  expect(await pay(core, core, id, fee)).toMatchObject({ status: 'executed' });
  expect(await pay(core, core, id, fee)).toMatchObject({ earlier: expect.stringContaining('€5,000.00 was paid') });
  expect(sent()).toEqual([5000]);
});

// The reference is a customer number which stays the same from bill to bill, so it can't tell them
// apart. What a payment was matched to has to do so instead.
test('the next bill over the same sum can be paid while an earlier one waits', async () => {
  const { core, id } = await startPaying();
  // Each call adds another document. Calling it again with the same number makes a second invoice
  // and does not fetch the first.
  const bill = (invoice_number: string, issue_date: string) => ({
    ...FUEL_PAYMENT,
    reference: 'Customer 40017',
    sourceInvoiceId: addDocument(id, { invoice_number, issue_date, total: 1250.5 }),
  });
  const earlier = (draft: PaymentDraft) => core.bridge.paymentEarlier(id, draft);
  addPayment(id, 'by hand', 1250.5, { narrative: 'Customer 40017', partnerAccount: FUEL_PAYMENT.beneficiaryIban });
  // A receipt only proves that something was paid and not which invoice it was for, so A-1002 is
  // still asked about. The link to invoice A-1001 settles it, and then A-1003 is free.
  linkDocument(addDocument(id, { document_type: 'receipt', total: 1250.5 }), 'by hand');
  expect(await earlier(bill('A-1002', '2026-06-05'))).toContain('was paid');
  linkDocument(bill('A-1001', '2026-05-05').sourceInvoiceId, 'by hand');
  expect(await earlier(bill('A-1003', '2026-06-06'))).toBeNull();

  // A policy keeps its number from month to month, so the two bills differ only in their day. The
  // request for May blocks itself as under way, while June is merely told of it.
  const [policy, next] = [bill('POL-4711', '2026-05-08'), bill('POL-4711', '2026-06-08')];
  expect(await core.bridge.paymentAskOwner(id, policy)).toMatchObject({ ok: true });
  expect(await earlier(policy)).toContain('under way');
  expect(await earlier(next)).toMatch(/waits for the owner.*may have been for something else/);

  for (const draft of [policy, next]) recordIntent(id, draft, draft.sourceInvoiceId.toString());
  const ready = (await core.bridge.paymentList(id)).filter(({ status }) => status === 'pending');
  // Neither ready payment is the rival of the other, since they are for different documents
  // despite the equal number, payee and sum.
  expect(ready.map(({ rival }) => rival)).toEqual([null, null]);
});

// The name is compared without regard to capitals or to LIMITED against Ltd, so the addressee is
// found to be Boreas. It is a question and no refusal: once acknowledged, the payment goes out.
test('an invoice to another of the person’s companies is paid only on purpose', async () => {
  const { core, id, sent } = await startPaying({ companies: ['aurelia', 'boreas'] });
  const addressedTo = (name: string, paper = {}) => {
    const parsed_json = JSON.stringify({ buyer: { name } });
    return { ...FUEL_PAYMENT, sourceInvoiceId: addDocument(id, { parsed_json, ...paper }) };
  };
  const theirs = addressedTo('BOREAS MARINE LIMITED');
  const asked = await pay(core, core, id, theirs);
  expect(asked).toMatchObject({
    earlier: 'The invoice is addressed to Boreas Marine Ltd, and Aurelia Yachting Ltd would pay it.',
  });
  expect(sent()).toEqual([]);
  expect(await pay(core, core, id, theirs, undefined, toldOf(asked))).toMatchObject({ status: 'executed' });
  // Here the paying company is named first and the other one only as care of, so nothing is asked.
  // The sum and reference differ from the payment above, which would otherwise raise a question of
  // its own.
  const own = {
    ...addressedTo('Aurelia Yachting Ltd, c/o Boreas Marine Ltd', { total: 90 }),
    amount: 90,
    reference: 'Ours',
  };
  expect(await pay(core, core, id, own)).toMatchObject({ status: 'executed' });
  // A payslip is exempt from the question of the addressee, although its buyer names the other
  // company.
  const payslip = addressedTo('Boreas Marine Ltd', { source: 'payslip', document_type: 'payslip' });
  expect(await pay(core, core, id, { ...payslip, amount: 80, reference: 'Salary' })).toMatchObject({
    status: 'executed',
  });
});

// The payment is linked to a line of an imported list and not to the invoice. Each row changes one
// circumstance and says whether the payment may still be for invoice HS-1189.
test.each([
  ['a line without a number', {}, true],
  ['a line that is numbered itself', { number: '31' }, true],
  ['the line of another invoice', { number: 'HS-1188' }, false],
  ['its own line, of another day and with less of the name', { number: 'HS 1189', vendor_name: 'Harbour' }, true],
  ['a line, and names another invoice', { narrative: 'Invoice HS-1188' }, false],
  ['a line, and was made before this invoice came', { issue_date: '2026-06-13' }, false],
])('in an imported list, a payment is matched to %s', async (_what, facts, isAsked) => {
  // The issue date is taken out for the invoice, and the line keeps its own day of 12 June. The
  // narrative goes to the bank row, and what remains, such as a shorter supplier name, changes the
  // line.
  const { number, narrative = 'By card', issue_date = '2026-06-01', ...named }: Record<string, string> = facts;
  const { core, id } = await startPaying();
  const line = { invoice_number: number ?? null, issue_date: '2026-06-12', file_hash: 'csv:1', ...named };
  const listed = addDocument(id, line);
  linkDocument(listed, addPayment(id, 'paid', 100, { date: '2026-06-12', narrative }));
  // With a day of 13 June the invoice is younger than the payment of 12 June, so that row expects
  // no question.
  const invoice = addDocument(id, { invoice_number: 'HS-1189', issue_date });
  const fields = { amount: 100, reference: '', beneficiaryName: 'Harbour Supplies Ltd', sourceInvoiceId: invoice };
  const earlier = await core.bridge.paymentEarlier(id, { ...FUEL_PAYMENT, ...fields });
  expect(earlier !== null).toBe(isAsked);
});

// Banks write names without accents, in Latin letters and with other forms of the company type. As
// the rows have no account, a part of 60 out of 100 is found only if both spellings lead to the
// same name.
test.each([
  ['Žužić d.o.o.', 'ZUZIC DOO'],
  ['Mueller GmbH', 'MULLER'],
  ['Đukić d.o.o.', 'DJUKIC DOO'],
  ['Μαρίνα Ζέας Α.Ε.', 'MARINA ZEAS'],
])('a part that was paid to %s is known where the bank writes %s', async (beneficiaryName, partnerName) => {
  const { core, id } = await startPaying();
  addPayment(id, 'part', 60, { date: '2026-06-11', partnerName, partnerAccount: null });
  const fields = { amount: 100, reference: '', beneficiaryName, sourceInvoiceId: addDocument(id) };
  expect(await core.bridge.paymentEarlier(id, { ...FUEL_PAYMENT, ...fields })).toContain('€60.00');
});

test('whom an invoice is addressed to is asked only where another of the companies is meant', async () => {
  const { core, id } = await startPaying({ companies: ['aurelia', 'boreas', 'holding'] });
  const [, boreas, owner] = managed.list();
  managed.update(id, { vat_number: 'MT11111111' });
  managed.update(boreas?.id ?? 0, { vat_number: 'MT22222222' });
  managed.update(owner?.id ?? 0, { label: 'Aurelia Ltd', vat_number: 'MT33333333' });
  // Returns the company that the question names. It is null where nothing is asked, but undefined
  // where the question is about something else, so toBeNull below also fails on an unrelated
  // question.
  const addressee = async (buyer: object, { type = 'invoice', vendor = 'Harbour Supplies Ltd' } = {}) => {
    const parsed_json = JSON.stringify({ buyer, vendor: { name: vendor } });
    const sourceInvoiceId = addDocument(id, { parsed_json, document_type: type });
    const words = await core.bridge.paymentEarlier(id, { ...FUEL_PAYMENT, sourceInvoiceId });
    return words && /addressed to (.+), and/.exec(words)?.[1];
  };
  const manager = 'c/o Boreas Marine Ltd';
  // A manager named after "c/o" is a postal address and not the debtor, whether it is in the
  // address or in the name.
  expect(await addressee({ name: 'M/Y Serenade', address: `${manager}, 12 Quay, Valletta` })).toBeNull();
  expect(await addressee({ name: `M/Y Serenade ${manager}` })).toBeNull();
  // A yacht called Aurelia resembles the paying company, and that is no hint at another one. In
  // the next case the own name stands beside the VAT number of Boreas, and the name wins.
  expect(await addressee({ name: 'M/Y Aurelia' })).toBeNull();
  expect(await addressee({ name: 'Aurelia Yachting Ltd', vatId: 'MT22222222' })).toBeNull();
  // On this credit note the own company is the vendor, so another company as its buyer is not a
  // sign of a wrong payer.
  const credited = { type: 'credit_note', vendor: 'Aurelia Yachting Ltd' };
  expect(await addressee({ name: 'Boreas Marine Ltd' }, credited)).toBeNull();

  // Without "c/o" the second name counts as the addressee. Where no company's name is found, the
  // VAT number decides, as for Serenade Charter. Aurelia Ltd has to be told apart from the similar
  // Aurelia Yachting Ltd.
  expect(await addressee({ name: 'M/Y Serenade, Boreas Marine Ltd' })).toBe('Boreas Marine Ltd');
  expect(await addressee({ name: 'Serenade Charter', vatId: 'MT22222222' })).toBe('Boreas Marine Ltd');
  expect(await addressee({ name: 'Aurelia Ltd', vatId: 'MT33333333' })).toBe('Aurelia Ltd');
  // Of one VAT group.
  managed.update(boreas?.id ?? 0, { vat_number: 'MT11111111' });
  // Two companies now share a VAT number, so the number proves nothing by itself and the name has
  // to decide between them.
  expect(await addressee({ name: 'Aurelia Yachting Ltd', vatId: 'MT11111111' })).toBeNull();
  expect(await addressee({ name: 'Boreas Marine Ltd', vatId: 'MT11111111' })).toBe('Boreas Marine Ltd');
  // The paying company's label is now just "Aurelia", which is also the start of the other one's
  // name. The longer match has to win, with or without a VAT number, or the invoice would pass for
  // its own.
  managed.update(id, { label: 'Aurelia', vat_number: null });
  managed.update(owner?.id ?? 0, { label: 'Aurelia Charter Ltd' });
  expect(await addressee({ name: 'Aurelia Charter Ltd', vatId: 'MT33333333' })).toBe('Aurelia Charter Ltd');
  expect(await addressee({ name: 'Aurelia Charter Ltd' })).toBe('Aurelia Charter Ltd');
});

test('a refund that may have left already is sent again only on purpose, also under other words', async () => {
  const { core, id, sent } = await startPaying();
  const refund = { ...FUEL_PAYMENT, reference: 'Charter refund' };
  const anew = { ...FUEL_PAYMENT, reference: 'Refund Mr Smith 2026' };
  // The answer to the authorisation is lost, but the payment does reach the bank, as the single
  // sum in sent() shows below. From here it is in doubt.
  core.sandbox.dropNext('PATCH /authorize');
  await pay(core, core, id, refund);
  await core.clock.advance(MINUTE_MS);
  const told = toldOf(await pay(core, core, id, refund));
  // Without an invoice there are only payee and sum to go by. Other words must lead to the same
  // question with the same ids, or rewording the reference would be a way around it.
  expect(toldOf(await pay(core, core, id, anew))).toEqual(told);
  expect(sent()).toHaveLength(1);
  expect(await pay(core, core, id, anew, undefined, told)).toMatchObject({ status: 'executed' });
  // Both payments become settled ones of a month ago. An equal refund after that time is taken for
  // a new one and is paid without a question.
  sql("UPDATE outgoing_payments SET status = 'executed', created_at = '2026-05-15 09:00:00', executed_at = NULL").run();
  expect(await pay(core, core, id, refund)).toMatchObject({ status: 'executed' });
});

test('a cancelled request that the owner never approved is in no doubt, though nobody is signed in to its bank', async () => {
  const { core, id } = await startPaying();
  // The second bank makes it possible to pay at all after the sign-out below, while the state of a
  // payment at the first bank can't be looked up any more.
  const bank = await connectRevolut(core, core.mcId, addCompanyBusiness(core).business);
  // Asks the owner, optionally records a decision, cancels the request and then pays the same from
  // the other bank. The decision is written before the cancelling, so an approved request may have
  // left already.
  async function payCancelled(draft: PaymentDraft, decision?: string) {
    const asked = await core.bridge.paymentAskOwner(id, draft);
    const paymentId = (asked.ok && asked.paymentId) || expect.unreachable();
    if (decision) {
      await core.clock.run(core.bridge.syncLogNow(null));
      const [item] = await core.bridge.approvalsList(id);
      const { paymentRecordId: parent_id, version: fingerprint } = item ?? expect.unreachable();
      const record = { record_id: randomUUID(), kind: 'approval', parent_id, body: { decision, fingerprint } };
      core.sandbox.network.records.put(DEMO_COMPANIES.aurelia.uid, record);
    }
    await core.clock.run(core.bridge.paymentCancel(id, paymentId));
    return pay(core, core, bank, { ...draft, fromAccount: REVOLUT_IBAN });
  }
  await core.clock.run(core.bridge.bankLogout(id));
  // A request without the owner's yes can't have been sent, so cancelling it settles the matter
  // and the new payment goes straight through.
  expect(await payCancelled(FUEL_PAYMENT)).toMatchObject({ status: 'executed' });
  // Payee, account and sum are new, so the payment executed just before can't cause the question.
  // It comes from the approval alone: the first bank would have to say what became of the payment.
  const other = { beneficiaryName: 'Gozo Market', beneficiaryIban: 'DE89370400440532013000', amount: 77 };
  expect(await payCancelled({ ...FUEL_PAYMENT, ...other }, 'approved')).toMatchObject({
    earlier: expect.stringMatching(/did not say what became of it: this Mac is not signed in to it\.$/),
  });
});

test('a cancelled payment that its bank is still making stops the same invoice, and asks about another', async () => {
  const { core, id } = await startPaying();
  const first = { ...FUEL_PAYMENT, sourceInvoiceId: addDocument(id, { invoice_number: 'A-1001' }) };
  core.sandbox.dropNext('PATCH /authorize');
  await pay(core, core, id, first);
  await core.clock.advance(MINUTE_MS);
  await core.bridge.paymentCancel(id, companyPaymentRows(id)[0]?.id ?? 0);
  // The bank reports the cancelled payment as still processing, and does so twice, as there are
  // two attempts below. The same invoice is refused outright, while a payment without that invoice
  // is only told of it.
  core.sandbox.failNext('GET /transactions/', { status: 200, body: { state: 'PROCESSING' }, times: 2 });
  expect(await pay(core, core, id, first)).toMatchObject({ problems: [expect.stringContaining('still making')] });
  expect(await pay(core, core, id)).toMatchObject({ earlier: expect.stringContaining('for something else') });
});

// An entry in the shared log is somebody's word and not proof from a bank. Whatever its state, it
// leads to a question and never to a refusal, so nobody can block a payment with it.
test.each([
  ['draft', 'waits for the owner'],
  ['approved', 'was begun'],
  ['sent', 'was begun'],
])('a payment by the word of a captain, “%s”, is told and stops nobody', async (state, words) => {
  const { core, id, sent } = await startPaying();
  const { reference, amount, currency, beneficiaryIban: beneficiary_iban } = FUEL_PAYMENT;
  // The entry claims to be from 2099. A day in the future must not keep it from being told.
  const body = { amount, currency, reference, beneficiary_iban, created_at: '2099-01-01 00:00:00', state };
  const actor = `qz:person:${DEMO_PEOPLE.captain.uid}`;
  logOf(DEMO_COMPANIES.aurelia.uid).receive('pay', 'qz:pay:1', { idempotency_key: '1', ...body }, { actor });
  const asked = await pay(core, core, id);
  expect(asked).toMatchObject({ earlier: expect.stringContaining(words) });
  expect(await pay(core, core, id, FUEL_PAYMENT, undefined, toldOf(asked))).toMatchObject({ status: 'executed' });
  expect(sent()).toEqual([amount]);
});

// Two halves of 500 fit into 1000, so the second is only told of the first, and neither is the
// other's rival. With both on record nothing is left, and a third half is turned away as under
// way.
test('the second half of an invoice can be paid while the first is under way, and no third', async () => {
  const { core, id } = await startPaying();
  const half = { ...FUEL_PAYMENT, amount: 500, sourceInvoiceId: addDocument(id, { total: 1000 }) };
  recordIntent(id, half, 'a');
  expect(await core.bridge.paymentEarlier(id, half)).toContain('is being paid');
  recordIntent(id, half, 'b');
  expect((await core.bridge.paymentList(id)).map(({ rival }) => rival)).toEqual([null, null]);
  expect(await core.bridge.paymentEarlier(id, half)).toContain('under way');
});

test('an invoice whose payment waits for the bank’s code is not paid anew beside it', async () => {
  const { core, id, sent } = await startPaying();
  const invoice = { ...FUEL_PAYMENT, sourceInvoiceId: addDocument(id) };
  // Calling paymentExecute directly leaves the payment waiting for its code. Nothing has been
  // sent, yet it may still go out at any moment, so a second one is refused and not just asked
  // about.
  const waiting = await core.clock.run(core.bridge.paymentExecute(id, invoice));
  expect(waiting.status).toBe('needs_verification');
  expect(await pay(core, core, id, invoice)).toMatchObject({
    status: 'invalid',
    problems: [expect.stringContaining('under way')],
  });
  expect(sent()).toEqual([]);
});

test('a bill that was paid in part from Banking asks for the rest, and then for nothing', async () => {
  const { core, id, sent } = await startPaying();
  const bill = await approvedBill(core);
  const press = () => core.clock.run(core.bridge.billPay(id, bill.id, FROM_BANK));
  const part = (amount: number): PaymentDraft => ({ ...FUEL_PAYMENT, sourceInvoiceId: bill.invoiceId, amount });
  await pay(core, core, id, part(600));
  // The payment leaves work running in the background, and this waits for it, so that the press
  // below sees the 600 in its final state.
  await backgroundIdle();

  // 1180 less 600 leaves 580. The account offered is the bill's own and not the one to which the
  // part was paid, since the fixture's payment goes to another IBAN.
  expect(await press()).toMatchObject({
    ok: false,
    error: expect.stringContaining('€580.00'),
    rest: { amount: 580, sourceInvoiceId: bill.invoiceId, beneficiaryIban: expect.stringMatching(/^MT78/) },
  });
  const told = toldOf(await pay(core, core, id, part(580)));
  expect(await pay(core, core, id, part(580), undefined, told)).toMatchObject({ status: 'executed' });
  // 600 and 580 make up the 1180, so no rest is offered any more and the bill only has to be
  // marked as paid.
  expect(await press()).toMatchObject({ ok: false, error: expect.stringContaining('mark it as paid') });
  expect(sent()).toEqual([600, 580]);
});

test('a part that names only its bill, since it was paid before its paper came, lowers it in To Pay, too', async () => {
  const { core, id } = await startPaying();
  const bill = await approvedBill(core);
  // This payment names the bill and no document. The 600 have to be found through the bill's id,
  // both in the list of To Pay and when the bill is pressed.
  recordIntent(id, { ...FUEL_PAYMENT, amount: 600, billId: bill.id }, 'part');
  sql("UPDATE outgoing_payments SET status = 'executed'").run();
  await core.clock.run(core.bridge.syncLogNow(null));
  expect(await core.clock.run(core.bridge.toPayView(id))).toMatchObject({ open: [{ restMinor: 58_000 }] });
  expect(await core.clock.run(core.bridge.billPay(id, bill.id, FROM_BANK))).toMatchObject({ rest: { amount: 580 } });
});

test('the rest of a bill is offered only once the service would let the bill be paid', async () => {
  const { core, id } = await startPaying();
  const { id: billId, invoiceId } = await approvedBill(core);
  linkDocument(invoiceId, addPayment(id, 'part', 600, { date: '2026-06-11' }));
  const press = () => core.clock.run(core.bridge.billPay(id, billId, FROM_BANK));
  const bill = core.sandbox.network.bills.find(DEMO_COMPANIES.aurelia.uid, billId);
  if (!bill) throw new Error('There is no bill.');

  // An account that was added just now has to wait before it is paid. The 580 are mentioned, but
  // no draft comes with them, since such a draft would lead past the wait.
  bill.payeeAddedAt = core.sandbox.network.nowIso();
  const waits = await press();
  expect(waits).toMatchObject({ ok: false, error: expect.stringMatching(/€580\.00 .*Payable from/) });
  expect(waits).not.toHaveProperty('rest');
  // Whoever writes a false invoice names an account of their own.
  const [check, at] = [{ check: 'payee', verdict: 'stop', note: '' } as const, core.sandbox.network.nowIso()];
  bill.body.review.ai = { verdict: 'stop', checks: [check], summary: '', at };
  expect(await press()).not.toHaveProperty('rest');
  // Only this Mac's clock is a day further.
  core.sandbox.network.clockSkewMs = -DAY_MS;
  // The Mac's clock jumps a day while the network's is held back by just as much. The wait goes by
  // the network's time, so changing the clock of the computer does not shorten it.
  await core.clock.jump(DAY_MS);
  expect(await press()).not.toHaveProperty('rest');
  // With the skew gone, the day has passed for the service, too, and the rest of 580 is offered.
  core.sandbox.network.clockSkewMs = 0;
  expect(await press()).toMatchObject({ rest: { amount: 580 } });
  const { payee } = bill.body;
  // A payee with an account number and no IBAN can't be paid this way, and the error says so. The
  // old payee is put back afterwards for the last case.
  bill.body.payee = { name: payee.name, account_number: '4400128876' };
  expect(await press()).toMatchObject({ error: expect.stringContaining('Only an IBAN') });
  bill.body.payee = payee;

  // As when somebody corrects its account.
  core.sandbox.network.bills.move(bill, 'edit', 'to_review', null);
  const changed = await press();
  expect(changed).toMatchObject({ ok: false, error: expect.stringContaining('once the bill is approved') });
  expect(changed).not.toHaveProperty('rest');
});

// The rest is offered while the bill is in order, and the bill changes before that draft is paid.
// The draft must not carry the old approval along, so the change is told first.
test.each([
  ['was rejected', 'denied'],
  ['was marked as paid', 'paid'],
  ['was changed', 'to_review'],
  ['names another account', 'approved'],
] as const)('the rest of a bill that %s meanwhile is not simply paid', async (why, state) => {
  const { core, id, sent } = await startPaying();
  const { id: billId, invoiceId } = await approvedBill(core);
  linkDocument(invoiceId, addPayment(id, 'part', 600, { date: '2026-06-11' }));
  // This payment of 580 was returned, and the row after the next brings the money back. It counts
  // for nothing, so the rest is still 1180 less 600.
  linkDocument(invoiceId, addPayment(id, 'first', 580, { date: '2026-06-11', state: 'RETURNED' }));
  addPayment(id, 'back', -580, { date: '2026-06-12' });
  const press = () => core.clock.run(core.bridge.billPay(id, billId, FROM_BANK));
  const offered = await press();
  const { rest, told } = (!offered.ok && offered) || expect.unreachable();
  const { bills } = core.sandbox.network;
  const bill = bills.find(DEMO_COMPANIES.aurelia.uid, billId) ?? expect.unreachable();
  // In this row the bill stays approved and only its account changes, so the state alone would not
  // reveal that the draft is out of date.
  if (state === 'approved') bill.body.payee.iban = FUEL_PAYMENT.beneficiaryIban;
  if (state === 'paid') bill.body.payment = { method: 'outside', paid_at: core.sandbox.network.nowIso() };
  bills.move(bill, 'edit', state, DEMO_PEOPLE.manager);

  const draft = { ...(rest ?? expect.unreachable()), fromAccount: EUR_ACCOUNT.number };
  const asked = await pay(core, core, id, draft, undefined, told);
  expect(asked).toMatchObject({ earlier: `The bill ${why} in To Pay. Look at it there first.` });
  expect(sent()).toEqual([]);
  if (state !== 'approved') expect(await press()).not.toHaveProperty('rest');
  // Whoever has read the warning can still pay. It is a question for the user's judgement, not a
  // lock.
  expect(await pay(core, core, id, draft, undefined, toldOf(asked))).toMatchObject({ status: 'executed' });
});

describe('a bill that was corrected after its file was read', () => {
  // The total is what the file says in whole units, and the amount is what the bill asks after the
  // correction, in minor units: 1000 and "60000" stand for €1,000 and €600. The edit sends the
  // bill back for review, so it is approved again before anything is pressed.
  async function corrected(total: number, amount: string, currency = 'EUR') {
    const paying = await startPaying();
    const { core, id } = paying;
    const { id: billId, invoiceId } = await approvedBill(core, { total });
    const { bills } = core.sandbox.network;
    const bill = bills.find(DEMO_COMPANIES.aurelia.uid, billId) ?? expect.unreachable();
    Object.assign(bill.body.money, { amount, currency });
    bills.move(bill, 'edit', 'to_review', DEMO_PEOPLE.manager);
    await core.bridge.billAct(core.mcId, billId, 'decide', { decision: 'approve' });
    // Null means that To Pay shows no lowered rest, so the bill's own amount stands. Zero means
    // that nothing is left.
    const shown = async () => (await core.clock.run(core.bridge.toPayView(id, true))).open[0]?.restMinor;
    return { core, id, invoiceId, shown, press: () => core.clock.run(core.bridge.billPay(id, billId, FROM_BANK)) };
  }

  // The file was read as 11,800 and corrected to 1,180. The rest is taken from the corrected sum:
  // 1180 less 600 is 580, not 11,200.
  test('offers only what is left of it', async () => {
    const { id, invoiceId, press } = await corrected(11_800, '118000');
    linkDocument(invoiceId, addPayment(id, 'part', 600, { date: '2026-06-11' }));
    expect(await press()).toMatchObject({
      error: expect.stringContaining('€580.00 of €1,180.00'),
      rest: { amount: 580 },
    });
  });

  // 1000 less the deposit of 400 is just the 600 that the bill asks for, so the deposit is in that
  // sum already. Taking it off again would leave 200.
  test('takes a deposit off only once, where it asks for just what that has left', async () => {
    const { id, invoiceId, shown, press } = await corrected(1000, '60000');
    linkDocument(invoiceId, addPayment(id, 'deposit', 400, { date: '2026-06-11' }));
    const answer = await press();
    expect(answer).toMatchObject({ error: expect.stringContaining('€600.00 of €1,000.00 is still owed') });
    expect(answer).toMatchObject({ part: { amount: 600 } });
    expect(await shown()).toBeNull();
  });

  // The bill asks for 600 after a deposit of 400, and for 400 after one of 600. At first supplier
  // and sum alone tie the deposit to it, and later a link does. Both ways the whole asked sum has
  // to be offered.
  test.each([
    ['less than half', 400],
    ['more than half', 600],
  ])('before it came to Records is asked to be paid whole after a deposit of %s', async (_, deposit) => {
    const { core, id } = await startPaying();
    const { bridge, clock } = core;
    const { added } = await clock.run(bridge.billAddFiles(id, [await sampleFile({ total: 1000 })]));
    const bill = added[0]?.bill ?? '';
    const money = { amount: `${(1000 - deposit) * 100}` };
    await clock.run(bridge.billAct(id, bill, 'edit', { fields: { money } }));
    await clock.run(bridge.billAct(id, bill, 'decide', { decision: 'approve' }));
    const { name: partnerName } = SUPPLIERS.chandler;
    const payment = addPayment(id, 'deposit', deposit, { date: '2026-06-11', narrative: 'Thanks', partnerName });
    const press = () => clock.run(bridge.billPay(id, bill, FROM_BANK));
    expect(await press()).toMatchObject({ part: { amount: 1000 - deposit } });
    const { invoiceId } = await clock.run(bridge.billToRecords(id, bill));
    linkDocument(invoiceId ?? 0, payment);
    expect(await press()).toMatchObject({ error: expect.stringContaining('of €1,000.00 is still owed') });
    expect((await clock.run(bridge.toPayView(id, true))).open).toMatchObject([{ restMinor: null }]);
  });

  // 500 paid of 1000 leave 500, which is also what the bill asks, so sums can't tell a deposit
  // from the payment of the bill. The day decides: before the invoice's own day it is a deposit
  // and 500 are owed, afterwards the bill is covered.
  test.each([
    ['before its day, is a deposit', '2026-05-20', null, 'of €1,000.00 is still owed'],
    ['since, is what it asks', '2026-06-05', 0, 'If that covers all of this bill'],
  ])(
    'or that itself asks for the half that a deposit has left: the half that was paid %s',
    async (_, date, restMinor, words) => {
      const { core, id } = await startPaying();
      const { bridge, clock, sandbox } = core;
      const { added } = await clock.run(bridge.billAddFiles(id, [await sampleFile({ total: 1000 })]));
      // The amount is set on the bill directly before its first approval, without an edit. So
      // there is no later correction whose day could be used.
      const bill = sandbox.network.bills.find(DEMO_COMPANIES.aurelia.uid, added[0]?.bill ?? '') ?? expect.unreachable();
      bill.body.money.amount = '50000';
      await clock.run(bridge.billAct(id, bill.id, 'decide', { decision: 'approve' }));
      const { invoiceId } = await clock.run(bridge.billToRecords(id, bill.id));
      linkDocument(invoiceId ?? 0, addPayment(id, 'half', 500, { date }));
      expect((await clock.run(bridge.toPayView(id, true))).open).toMatchObject([{ restMinor }]);
      const answer = await clock.run(bridge.billPay(id, bill.id, FROM_BANK));
      expect(answer).toMatchObject({ error: expect.stringContaining(words) });
    },
  );

  // The same doubt as above, but here the bill was corrected and approved anew on 15 June, and
  // that day is the border. A payment on that very day still counts as a deposit, and one of the
  // 16th pays the bill.
  test.each([
    ['paid before it was approved so, is a deposit', '2026-06-11', null, 'is still owed'],
    ['paid by hand on the day on which it was approved so, is a deposit', '2026-06-15', null, 'is still owed'],
    ['paid since, is what it asks', '2026-06-16', 0, 'If that covers all of this bill'],
  ])('to one half of what its file names: the half that was %s', async (_, date, restMinor, words) => {
    const { id, invoiceId, shown, press } = await corrected(1000, '50000');
    linkDocument(invoiceId, addPayment(id, 'half', 500, { date }));
    expect(await shown()).toBe(restMinor);
    expect(await press()).toMatchObject({ error: expect.stringContaining(words) });
  });

  // The first 400 can't be the deposit behind the correction, since 1000 less 400 is 600 and the
  // bill asks for 500. So it is a part, even if it was paid before the approval: 100 are left, and
  // then nothing.
  test.each(['2026-06-11', '2026-06-15'])('to one half, and paid in two parts since %s, is paid', async (date) => {
    const { id, invoiceId, shown, press } = await corrected(1000, '50000');
    linkDocument(invoiceId, addPayment(id, 'part', 400, { date }));
    expect(await press()).toMatchObject({ rest: { amount: 100 } });
    linkDocument(invoiceId, addPayment(id, 'rest', 100, { date: '2026-06-16' }));
    expect(await shown()).toBe(0);
    expect(await press()).toMatchObject({ error: expect.stringContaining('If that covers all of this bill') });
  });

  // Neither payment is linked. The later 60 must not hide that the 500 before it was exactly what
  // the bill asks, so the advice stays the same.
  test('to one half tells what to do where another payment came after one of just that', async () => {
    const { id, press } = await corrected(1000, '50000');
    const { name: partnerName } = SUPPLIERS.chandler;
    addPayment(id, 'half', 500, { date: '2026-06-16', partnerName });
    addPayment(id, 'other', 60, { date: '2026-06-17', partnerName });
    expect(await press()).toMatchObject({ error: expect.stringContaining('If that covers all of this bill') });
  });

  test('says the same of what is left where its first part only names its invoice', async () => {
    const { id, invoiceId, press } = await corrected(1000, '60000');
    const { name: beneficiaryName, iban: beneficiaryIban } = SUPPLIERS.chandler;
    const reference = documentRow(invoiceId)?.invoice_number;
    // The payment names no document, only the invoice number as its reference, and it has to be
    // found by that.
    const part = { ...FUEL_PAYMENT, amount: 400, reference, beneficiaryName, beneficiaryIban };
    const paid = recordIntent(id, part, 'part');
    // The start is moved to 11 June, before the correction was approved. Otherwise the 400 would
    // count towards the 600 and leave 200.
    noteBegunAt(paid.id, '2026-06-11T10:00:00Z');
    markExecuted(paid.id, 'part');
    expect(await press()).toMatchObject({
      error: expect.stringContaining('€600.00 of €1,000.00 is still owed'),
      part: { amount: 600 },
    });
  });

  // The bill was lowered by 300, and 300 were paid, but only after the approval and from this app.
  // So it is no deposit and is taken off the 700: 400 are left.
  test('is owed only in part once just what it was lowered by was paid from here', async () => {
    const { id, invoiceId: sourceInvoiceId, shown, press } = await corrected(1000, '70000');
    markExecuted(recordIntent(id, { ...FUEL_PAYMENT, amount: 300, sourceInvoiceId }, 'part').id, 'part');
    expect(await shown()).toBe(40_000);
    expect(await press()).toMatchObject({ rest: { amount: 400 } });
  });

  // 1000 less 200 is 800 and not the 700 asked, so the 200 are a part of the bill and 500 remain.
  // 1000 less 300 is exactly 700, so that was a deposit and 700 remain.
  test.each([
    ['asks for 700, of which 200 were paid', 200, 500, '€500.00 of €700.00'],
    ['asks for the 700 that a deposit has left', 300, 700, '€700.00 of €1,000.00'],
  ])('is paid by its document as To Pay says: one that %s', async (_, paid, left, words) => {
    const { core, id, invoiceId } = await corrected(1000, '70000');
    linkDocument(invoiceId, addPayment(id, 'part', paid, { date: '2026-06-11' }));
    await core.clock.run(core.bridge.syncLogNow(id));
    const draft = await core.bridge.paymentDraftFromInvoice(id, invoiceId);
    expect(draft.amount).toBe(left);
    expect(await core.bridge.paymentEarlier(id, draft)).toContain(`${words} is still owed`);
    // The draft lacks what the user would fill in, the account to pay from and the supplier's
    // IBAN. Asking the owner has to come to the same rest as the warning.
    const complete = { ...draft, fromAccount: EUR_ACCOUNT.number, beneficiaryIban: SUPPLIERS.chandler.iban };
    expect(await core.bridge.paymentAskOwner(id, complete)).toMatchObject({ paidBefore: { rest: left } });
  });

  // The correction changes the currency as well as the sum. A draft that took only the number
  // would ask for 900 in euros.
  test('to another currency is paid in that by its document, too', async () => {
    const { core, id, invoiceId } = await corrected(1000, '90000', 'USD');
    await core.clock.run(core.bridge.syncLogNow(id));
    const draft = await core.bridge.paymentDraftFromInvoice(id, invoiceId);
    expect(draft).toMatchObject({ amount: 900, currency: 'USD' });
  });

  // At 1.1 dollars to the euro, $880 are €800, and 1000 less 800 is the 200 that the bill asks.
  // Compared without conversion, 880 would not explain the correction and the deposit would be
  // taken off again.
  test('is still owed where its deposit was paid in dollars', async () => {
    const { id, invoiceId, shown, press } = await corrected(1000, '20000');
    keepRates({ latest: null, tables: { '2026-06-11': { USD: '1.1' } } });
    linkDocument(invoiceId, addPayment(id, 'deposit', 880, { date: '2026-06-11', currency: 'USD' }));
    expect(await press()).toHaveProperty('part');
    expect(await shown()).toBeNull();
  });

  // 1250 was lowered to 1000, and one credit note of 250 accounts for just that. A second note of
  // the same sum is not used up by it and has to be asked about.
  test('does not ask about the credit by which it was lowered, but about the next of that sum', async () => {
    const { core, id, invoiceId, press } = await corrected(1250, '100000');
    const payee = { ...FUEL_PAYMENT, beneficiaryName: SUPPLIERS.chandler.name };
    const issue_date = '2026-06-12';
    const credit = () =>
      addDocument(id, { document_type: 'credit_note', total: -250, issue_date, vendor_name: payee.beneficiaryName });
    credit();
    expect(await core.bridge.paymentEarlier(id, { ...payee, amount: 1000, sourceInvoiceId: invoiceId })).toBeNull();
    credit();
    expect(await press()).toMatchObject({ error: expect.stringMatching(/^€250.00 was credited on 12 Jun 2026\./) });
  });
});

// The payment is made in the bank's own books after the connection was set up, and no sync is run
// here. The press can find it only if it reads the bank once more before ordering.
test('what was paid in the bank’s own app since it was last read here is not paid again', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { business, euros } = addCompanyBusiness(core);
  const bankMc = await connectRevolut(core, core.mcId, business);
  const { id } = await approvedBill(core);
  const { name, iban } = SUPPLIERS.chandler;
  const payee = business.addCounterparty(name, { iban });
  const receiver = { counterparty_id: payee.id, account_id: payee.accounts[0]?.id ?? '' };
  business.pay({ account_id: euros.id, receiver, amount: 1180, currency: 'EUR', reference: 'Ropes' });
  const press = () =>
    core.clock.run(core.bridge.billPay(core.mcId, id, { method: 'bank', fromAccount: REVOLUT_IBAN, bankMc }));
  expect(await press()).toMatchObject({
    ok: false,
    error: expect.stringMatching(/was paid from Revolut Business .*Ropes/),
  });
});

test('what was paid on the phone while somebody is signed in to the bank here is not paid again', async () => {
  const { core, id: bank, holder, sent } = await startPaying();
  const { id } = await approvedBill(core);
  await core.clock.advance(2 * MINUTE_MS);
  const { name: partnerName, iban: partnerAccount } = SUPPLIERS.chandler;
  const row = { account: EUR_ACCOUNT.number, date: utcDay(), amount: -1180, partnerName, partnerAccount };
  // The row is added after the sign-in, so nothing that was read then contains it. Payee, account
  // and sum match the bill, and its narrative shows up in the refusal.
  holder.addRows([{ ...row, narrative: 'Ropes' }]);
  expect(await core.clock.run(core.bridge.billPay(bank, id, FROM_BANK))).toMatchObject({
    ok: false,
    error: expect.stringMatching(/was paid from .*Ropes/),
  });
  expect(sent()).toEqual([]);
});

// The first attempt fails on an expired session and the user signs in again. The payment from the
// phone appears after that, so the retry has to look at the bank anew.
test('what was paid on the phone is known also to whoever had to sign in to the bank first', async () => {
  const { core, id, holder, sent } = await startPaying();
  holder.endSessions();
  expect(await pay(core, core, id)).toMatchObject({ status: 'failed', error: expect.stringContaining('expired') });
  await signInToBank(core, core, id, holder);
  await core.clock.advance(2 * MINUTE_MS);
  const row = { account: EUR_ACCOUNT.number, date: utcDay(), amount: -FUEL_PAYMENT.amount };
  // The row has the payee's name but no account, so name and sum are what make it known as the
  // same payment.
  holder.addRows([{ ...row, partnerName: 'Riviera Bunkers', narrative: 'Fuel June' }]);
  expect(await pay(core, core, id)).toMatchObject({ status: 'paid_before' });
  expect(sent()).toEqual([]);
});
