import { describe, expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { mergeDocumentInto } from '#core/documents/consolidate/fold';
import { linkDocument } from '#core/documents/links';
import { listInvoicesCompany } from '#core/documents/lists';
import { documentRow } from '#core/documents/rows';
import type { PaymentOutcome } from '#core/payments/records';
import { saveCursor } from '#core/sharing/cursors';
import { sql } from '#core/store/db';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { SUPPLIERS } from '#sandbox/model/samples/parties';
import type { SampleFacts } from '#sandbox/model/samples/reading';
import { ANSWER_CODES } from '#shared/answer-codes';
import { DAY_MS, HOUR_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import type { PaymentDraft } from '#shared/payment-draft';
import { startDevice } from '#testing/device';
import { addCompanyHolder, connectBank, signInToBank } from '#testing/fixtures/bank';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { logOf } from '#testing/fixtures/log';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { EUR_ACCOUNT } from '#testing/fixtures/portal';
import { addCompanyBusiness, connectRevolut, REVOLUT_IBAN } from '#testing/fixtures/revolut';
import { sampleFile } from '#testing/samples';
import { type SignedInCore, signIn, startSignedIn } from '#testing/sign-in';
import { queueHistory, sendSlowly, writeVessels } from '#testing/sync-log';
import { companyPaymentRows, markInDoubt, markReleased, recordIntent } from '../intents';

const BY_OPERATOR = { actor: `qz:person:${DEMO_PEOPLE.operator.uid}` };
const FROM_BANK = { method: 'bank', fromAccount: EUR_ACCOUNT.number };

async function startPaying(options: Parameters<typeof startSignedIn>[0] = {}) {
  const core = await startSignedIn({ companies: ['aurelia'], ...options });
  const { id, holder } = await connectBank(core);
  const sent = () => holder.state.transfers.filter(({ authorised }) => authorised).map(({ amount }) => amount);
  return { core, id, holder, sent };
}

/** A bill that may be paid, of 1,180 euros unless given, with its document in Records. */
async function approvedBill({ bridge, clock, mcId }: SignedInCore, facts: SampleFacts = {}) {
  const { added } = await clock.run(bridge.billAddFiles(mcId, [await sampleFile(facts)]));
  const id = added[0]?.bill ?? '';
  await bridge.billAct(mcId, id, 'decide', { decision: 'approve' });
  const { invoiceId } = await clock.run(bridge.billToRecords(mcId, id));
  return { id, invoiceId: invoiceId ?? 0 };
}

function toldOf(outcome: PaymentOutcome): string[] {
  if (outcome.status !== 'paid_before') throw new Error(`The payment is ${JSON.stringify(outcome)}.`);
  return outcome.told;
}

describe('an invoice that was paid', () => {
  test('by a payment matched to it in Records is paid again only on purpose', async () => {
    const { core, id, sent } = await startPaying();
    const invoice = { ...FUEL_PAYMENT, sourceInvoiceId: addDocument(id, { total: 1250.5 }) };
    linkDocument(invoice.sourceInvoiceId, addPayment(id, 'by hand', 1250.5, { date: '2026-06-11' }));

    const first = await pay(core, core, id, invoice);
    expect(first).toMatchObject({ earlier: expect.stringMatching(/€1,250\.50 .*11 Jun/) });
    expect(sent()).toEqual([]);
    expect(await pay(core, core, id, invoice, undefined, toldOf(first))).toMatchObject({ status: 'executed' });
    expect(await pay(core, core, id, invoice, undefined, toldOf(first))).toMatchObject({ status: 'paid_before' });
    expect(sent()).toEqual([1250.5]);
  });

  test.each([
    ['read with another day', { issue_date: '2026-06-09' }],
    ['read in another currency', { currency: 'USD' }],
    ['read with another sum', { total: 1520.5 }],
  ])('is known by its copy, %s', async (_name, misread) => {
    const { core, id, sent } = await startPaying();
    const facts = { vendor_name: 'Riviera Bunkers', invoice_number: 'RB-2026/17', total: 1250.5 };
    const [first, second] = [addDocument(id, facts), addDocument(id, { ...facts, ...misread })];
    linkDocument(first, addPayment(id, 'by card', 1250.5, { date: '2026-06-11' }));
    const { amount } = await core.bridge.paymentDraftFromInvoice(id, second);
    const invoice = { ...FUEL_PAYMENT, amount, sourceInvoiceId: second };
    expect(await pay(core, core, id, invoice)).toMatchObject({ earlier: expect.stringMatching(/11 Jun/), rest: 0 });
    expect(sent()).toEqual([]);
  });

  test('at a bank that is not read here is told, though its own payment is ready and the log tells of others', async () => {
    const { core, id, sent } = await startPaying();
    const invoice = { ...FUEL_PAYMENT, sourceInvoiceId: addDocument(id, { total: 1250.5 }) };
    const { idempotencyKey } = recordIntent(id, invoice, 'ready');
    linkDocument(invoice.sourceInvoiceId, 'not listed here');
    expect(await pay(core, core, id, invoice, idempotencyKey)).toMatchObject({ status: 'paid_before' });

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

  test('less a credit note is paid whole', async () => {
    const { core, id } = await startPaying();
    const invoice = { ...FUEL_PAYMENT, sourceInvoiceId: addDocument(id, { total: 1250.5 }) };
    const papers = [invoice.sourceInvoiceId, addDocument(id, { document_type: 'credit_note', total: -250.5 })];
    addPayment(id, 'by hand', 1000);
    for (const paper of papers) linkDocument(paper, 'by hand');
    expect(await pay(core, core, id, invoice)).toMatchObject({
      earlier: expect.stringContaining('€250.50 was credited'),
      rest: 0,
    });
  });

  test('less a credit note that nobody has matched is paid whole, too, and the credit is told before', async () => {
    const { core, id, sent } = await startPaying();
    const bill = await approvedBill(core);
    const credited = { document_type: 'credit_note', total: -180, issue_date: '2026-06-14' };
    addDocument(id, { ...credited, vendor_name: SUPPLIERS.chandler.name });
    addDocument(id, { ...credited, vendor_name: 'Somebody else' });
    const press = () => core.clock.run(core.bridge.billPay(id, bill.id, FROM_BANK));
    const credit = '€180.00 was credited on 14 Jun 2026';
    const question = `${credit}. That may have been for something else. If that was a part of this bill, pay only the rest`;
    expect(await press()).toMatchObject({ error: expect.stringContaining(question) });

    const payee = { beneficiaryName: SUPPLIERS.chandler.name };
    const less = { ...FUEL_PAYMENT, ...payee, amount: 1000, sourceInvoiceId: bill.invoiceId };
    expect(await pay(core, core, id, less)).toMatchObject({ status: 'executed' });
    expect(await press()).toMatchObject({
      error: expect.stringMatching(`${credit}. If that was for this bill, mark it as paid`),
    });
    expect(await core.clock.run(core.bridge.toPayView(id))).toMatchObject({ open: [{ restMinor: 0 }] });
    expect(sent()).toEqual([1000]);

    await core.clock.jump(2 * DAY_MS);
    const next = { ...less, sourceInvoiceId: addDocument(id, { total: 1000, vendor_name: payee.beneficiaryName }) };
    expect(await core.bridge.paymentEarlier(id, next)).toBeNull();
  });

  test('in half is owed the other half, though the supplier once refunded such a sum', async () => {
    const { core, id } = await startPaying();
    addDocument(id, { document_type: 'credit_note', total: -500, issue_date: '2026-05-20' });
    const sourceInvoiceId = addDocument(id, { total: 1000 });
    const invoice = { ...FUEL_PAYMENT, beneficiaryName: 'Harbour Supplies Ltd', amount: 1000, sourceInvoiceId };
    linkDocument(sourceInvoiceId, addPayment(id, 'half', 500, { date: '2026-06-11' }));
    expect(await core.bridge.paymentEarlier(id, invoice)).toContain('was credited');
    addPayment(id, 'refund', -500, { date: '2026-05-18' });
    expect(await core.bridge.paymentEarlier(id, invoice)).toMatch(/11 Jun 2026. €500.00 of €1,000.00 is still owed/);
  });

  test('less a credit note that another invoice was paid less by is still owed its rest', async () => {
    const { core, id } = await startPaying();
    addDocument(id, { document_type: 'credit_note', total: -180, issue_date: '2026-05-20' });
    const invoices = ['2026-06-12', '2026-06-05'].map((date) => {
      const sourceInvoiceId = addDocument(id, { total: 1180 });
      linkDocument(sourceInvoiceId, addPayment(id, date, 1000, { date }));
      return { ...FUEL_PAYMENT, beneficiaryName: 'Harbour Supplies Ltd', amount: 1180, sourceInvoiceId };
    });
    const [later, first] = await Promise.all(invoices.map((invoice) => core.bridge.paymentEarlier(id, invoice)));
    expect(first).toContain('€180.00 was credited');
    expect(later).toContain('€180.00 of €1,180.00 is still owed');
  });

  test('is told of a credit note that came after another invoice was paid, until something is paid less by it', async () => {
    const { core, id } = await startPaying();
    const bought = () => addDocument(id, { total: 1180 });
    const pays = (day: string, amount: number) => linkDocument(bought(), addPayment(id, day, amount, { date: day }));
    pays('2026-06-10', 1180);
    addDocument(id, { document_type: 'credit_note', total: -180, issue_date: '2026-06-08' });
    const payee = { ...FUEL_PAYMENT, beneficiaryName: 'Harbour Supplies Ltd', amount: 1180 };
    const next = { ...payee, sourceInvoiceId: bought() };
    expect(await core.bridge.paymentEarlier(id, next)).toContain('€180.00 was credited');
    pays('2026-06-12', 1000);
    expect(await core.bridge.paymentEarlier(id, next)).toBeNull();
  });

  test('is told of a credit note once, also on the day on which others were paid', async () => {
    const { core, id } = await startPaying();
    const vendor_name = SUPPLIERS.chandler.name;
    const payee = { ...FUEL_PAYMENT, beneficiaryName: vendor_name };
    const buy = (amount: number) => ({
      ...payee,
      amount,
      sourceInvoiceId: addDocument(id, { total: amount, vendor_name }),
    });
    expect(await pay(core, core, id, buy(990))).toMatchObject({ status: 'executed' });
    await core.clock.advance(MINUTE_MS);
    const added = await core.clock.run(
      core.bridge.billAddFiles(id, [await sampleFile({ type: 'credit_note', total: 180 })]),
    );
    await core.clock.run(core.bridge.billToRecords(id, added.added[0]?.bill ?? ''));
    const next = buy(1180);
    const asked = await pay(core, core, id, next);
    expect(asked).toMatchObject({ earlier: expect.stringMatching(/^€180.00 was credited on 1 Jun 2026/) });
    expect(await pay(core, core, id, next, undefined, toldOf(asked))).toMatchObject({ status: 'executed' });
    expect(await core.bridge.paymentEarlier(id, buy(640))).toBeNull();
  });

  test('in part is still owed its rest beside a deposit of that sum, which is told until it is matched', async () => {
    const { core, id } = await startPaying();
    const earlier = (amount: number, sourceInvoiceId: number) =>
      core.bridge.paymentEarlier(id, {
        ...FUEL_PAYMENT,
        beneficiaryName: 'Harbour Supplies Ltd',
        amount,
        sourceInvoiceId,
      });
    const proforma = addDocument(id, { document_type: 'proforma', total: 500, issue_date: '2026-06-05' });
    const deposit = addPayment(id, 'deposit', 500, { date: '2026-06-06' });
    linkDocument(proforma, deposit);
    const [inHalves, final] = [addDocument(id, { total: 1000 }), addDocument(id, { total: 1800 })];
    linkDocument(inHalves, addPayment(id, 'half', 500, { date: '2026-06-12' }));
    const told = '€500.00 was paid from Tolvik on a pro forma on 6 Jun 2026';
    expect(await earlier(1000, inHalves)).toContain(`${told}. €500.00 of €1,000.00 may still be owed`);
    expect(await earlier(1800, final)).toContain(told);
    linkDocument(final, addPayment(id, 'rest', 1300, { date: '2026-06-13' }));
    expect(await earlier(500, final)).toContain(`${told}. €500.00 of €1,800.00 may still be owed`);

    linkDocument(final, deposit);
    expect(await earlier(1000, inHalves)).toMatch(/^€500.00 was paid [^,]*\. €500.00 of €1,000.00 is still owed\.$/);
    expect(await earlier(700, addDocument(id, { total: 700 }))).toBeNull();
  });

  test('is not asked about another bill that was paid by hand and marked as paid', async () => {
    const { core, id } = await startPaying();
    const [marked, next] = [
      await approvedBill(core, { number: 'A-1', total: 410 }),
      await approvedBill(core, { number: 'A-2' }),
    ];
    addPayment(id, 'by hand', 410, { narrative: 'thanks', partnerName: SUPPLIERS.chandler.name });
    const press = () => core.clock.run(core.bridge.billPay(id, next.id, FROM_BANK));
    expect(await press()).toMatchObject({ error: expect.stringContaining('€410.00 was paid') });
    await core.clock.run(core.bridge.billPay(id, marked.id, { method: 'outside' }));
    await core.clock.run(core.bridge.syncLogNow(null));
    expect(await press()).toMatchObject({ ok: true, state: 'paying' });
  });

  test('with a pro forma, and marked as paid, accounts for that deposit alone', async () => {
    const { core, id } = await startPaying();
    const vendor_name = SUPPLIERS.chandler.name;
    const proformaPaid = (date: string) => {
      const proforma = addDocument(id, { document_type: 'proforma', total: 500, issue_date: date, vendor_name });
      linkDocument(proforma, addPayment(id, date, 500, { date, partnerName: vendor_name }));
    };
    const earlier = (sourceInvoiceId: number, amount: number) =>
      core.bridge.paymentEarlier(id, { ...FUEL_PAYMENT, beneficiaryName: vendor_name, amount, sourceInvoiceId });
    proformaPaid('2026-06-05');
    const marked = await approvedBill(core, { total: 500 });
    await core.clock.run(core.bridge.billPay(id, marked.id, { method: 'outside' }));
    await core.clock.run(core.bridge.syncLogNow(null));

    const inHalves = addDocument(id, { total: 1000, vendor_name });
    const payHalf = (date: string) =>
      linkDocument(inHalves, addPayment(id, date, 500, { date, partnerName: vendor_name }));
    payHalf('2026-06-10');
    expect(await earlier(inHalves, 1000)).toContain('€500.00 of €1,000.00 is still owed');
    payHalf('2026-06-11');

    proformaPaid('2026-06-12');
    const final = addDocument(id, { total: 1800, issue_date: '2026-06-14', vendor_name });
    expect(await earlier(final, 1800)).toMatch(/^€500.00 was paid from Tolvik on a pro forma on 12 Jun 2026/);
  });

  test('less the deposit on its pro forma may be paid whole, and says so before its rest is paid', async () => {
    const { core, id } = await startPaying();
    const vendor_name = SUPPLIERS.chandler.name;
    const proforma = addDocument(id, { document_type: 'proforma', total: 500, issue_date: '2026-05-28', vendor_name });
    linkDocument(proforma, addPayment(id, 'deposit', 500, { date: '2026-06-05', partnerName: vendor_name }));
    const bill = await approvedBill(core);
    linkDocument(bill.invoiceId, addPayment(id, 'rest', 680, { date: '2026-06-12', partnerName: vendor_name }));
    expect(await core.clock.run(core.bridge.billPay(id, bill.id, FROM_BANK))).toMatchObject({
      error: expect.stringMatching(
        /on a pro forma .* may still be owed\. If all of that was for this bill, only mark it/,
      ),
      rest: { amount: 500 },
    });
  });

  test('by hand, and marked as paid, accounts for that payment, not for a deposit of its sum', async () => {
    const { core, id } = await startPaying();
    const vendor_name = SUPPLIERS.chandler.name;
    const proforma = addDocument(id, { document_type: 'proforma', total: 500, issue_date: '2026-06-05', vendor_name });
    linkDocument(proforma, addPayment(id, 'deposit', 500, { date: '2026-06-05', partnerName: vendor_name }));
    const marked = await approvedBill(core, { total: 500 });
    addPayment(id, 'by hand', 500, { date: '2026-06-10', narrative: 'thanks', partnerName: vendor_name });
    await core.clock.run(core.bridge.billPay(id, marked.id, { method: 'outside' }));
    await core.clock.run(core.bridge.syncLogNow(null));
    const final = addDocument(id, { total: 1800, issue_date: '2026-06-14', vendor_name });
    const invoice = { ...FUEL_PAYMENT, beneficiaryName: vendor_name, amount: 1800, sourceInvoiceId: final };
    const deposit = 'on a pro forma on 5 Jun 2026';
    expect(await core.bridge.paymentEarlier(id, invoice)).toContain(deposit);
    linkDocument(marked.invoiceId, 'by hand');
    expect(await core.bridge.paymentEarlier(id, invoice)).toContain(deposit);
  });

  test('is told of a deposit by card, though its pro forma was marked as paid, until the invoice is, too', async () => {
    const { core, id } = await startPaying();
    const proforma = await approvedBill(core, { type: 'proforma', number: 'PF-9', total: 500 });
    const merchant = SUPPLIERS.chandler.name;
    addPayment(id, 'deposit', 500, { date: '2026-06-10', partnerName: null, merchant, cardLast4: '4411' });
    const mark = async (bill: string, method: string) => {
      await core.clock.run(core.bridge.billPay(id, bill, { method }));
      await core.clock.run(core.bridge.syncLogNow(null));
    };
    await mark(proforma.id, 'card');
    const [final, next] = [
      await approvedBill(core, { number: 'RB-2026/17', total: 1800 }),
      await approvedBill(core, { number: 'A-2', total: 640 }),
    ];
    const press = (bill: string) => core.clock.run(core.bridge.billPay(id, bill, FROM_BANK));
    const told = {
      error: expect.stringMatching(/^€500.00 was paid from Tolvik on a pro forma .*until it is matched to its invoice/),
    };
    expect(await press(final.id)).toMatchObject(told);
    linkDocument(proforma.invoiceId, 'deposit');
    expect(await press(final.id)).toMatchObject(told);

    // By hand, as the question says.
    addPayment(id, 'rest', 1300, { date: '2026-06-12', narrative: 'RB-2026/17', partnerName: merchant });
    expect(await press(next.id)).toMatchObject(told);
    await mark(final.id, 'outside');
    expect(await press(next.id)).toMatchObject({ ok: true });
  });

  test('is told before the deposits of a year, of which only some are named', async () => {
    const { core, id } = await startPaying();
    const vendor_name = SUPPLIERS.chandler.name;
    const invoice = addDocument(id, { invoice_number: 'KM-7', total: 1180, issue_date: '2026-06-10', vendor_name });
    linkDocument(invoice, addPayment(id, 'by hand', 1180, { date: '2026-06-11' }));
    for (const month of [1, 2, 3, 4, 5]) {
      const [issue_date, total] = [`2026-0${month}-20`, 500 + month];
      const proforma = addDocument(id, { document_type: 'proforma', total, issue_date, vendor_name });
      linkDocument(proforma, addPayment(id, issue_date, total, { date: issue_date, partnerName: vendor_name }));
    }
    const draft = { ...FUEL_PAYMENT, beneficiaryName: vendor_name, amount: 1180, sourceInvoiceId: invoice };
    const earlier = await core.bridge.paymentEarlier(id, draft);
    expect(earlier).toMatch(/^€1,180.00 was paid from Tolvik on 11 Jun 2026, €503.00 .*€505.00 .*, and 2 more/);

    const { id: bill } = await approvedBill(core, { number: 'KM-8', total: 700 });
    expect(await core.clock.run(core.bridge.billPay(id, bill, FROM_BANK))).toMatchObject({
      error: expect.stringContaining('If that was a part of this bill, pay only the rest'),
    });
  });

  test('is not paid from To Pay, where the same file was added', async () => {
    const { core, id, sent } = await startPaying();
    const bill = await approvedBill(core);
    linkDocument(bill.invoiceId, addPayment(id, 'by hand', 1180));
    const press = () => core.clock.run(core.bridge.billPay(id, bill.id, FROM_BANK));
    expect(await press()).toMatchObject({ ok: false, error: expect.stringContaining('mark it as paid') });
    expect(sent()).toEqual([]);
  });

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
    expect(await add({ number: 'KM-2026-18', total: 655.4 })).toMatchObject({ ok: true });
    expect(sent()).toEqual([410]);
  });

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

  test('by another company, to which it was sent as well, is paid only on purpose', async () => {
    const { core, id, sent } = await startPaying({ companies: ['aurelia', 'boreas'] });
    const boreas = core.mcIdOf('boreas');
    const facts = { invoice_number: 'RB-2026/17', total: 1250.5 };
    const theirs = addDocument(boreas, { ...facts, parsed_json: JSON.stringify({ import: { paid_with: 'card' } }) });
    const invoice = { ...FUEL_PAYMENT, sourceInvoiceId: addDocument(id, facts) };
    expect(await core.bridge.paymentEarlier(id, invoice)).toContain('was paid by Boreas Marine Ltd by card');
    linkDocument(theirs, addPayment(boreas, 'theirs', 1250.5, { date: '2026-06-11' }));
    const asked = await pay(core, core, id, invoice);
    expect(asked).toMatchObject({
      earlier: expect.stringMatching(/paid by Boreas Marine Ltd .*11 Jun.*“RB-2026\/17”/),
    });
    expect(await pay(core, core, id, invoice, undefined, toldOf(asked))).toMatchObject({ status: 'executed' });
    expect(sent()).toEqual([1250.5]);
  });

  test('from the account of another company by mistake is paid only on purpose', async () => {
    const { core, id } = await startPaying({ companies: ['aurelia', 'boreas'] });
    const { beneficiaryName: partnerName, beneficiaryIban: partnerAccount } = FUEL_PAYMENT;
    const pays = (key: string, narrative: string) =>
      addPayment(core.mcIdOf('boreas'), key, 1250.5, { partnerName, partnerAccount, narrative, date: '2026-06-11' });
    const sourceInvoiceId = addDocument(id, { invoice_number: 'RB-2026/17', total: 1250.5 });
    const earlier = () => core.bridge.paymentEarlier(id, { ...FUEL_PAYMENT, sourceInvoiceId });
    pays('their own', 'RB-2026/18');
    expect(await earlier()).toBeNull();
    pays('for us', 'Invoice RB 2026 17');
    expect(await earlier()).toMatch(/^€1,250.50 was paid by Boreas Marine Ltd .*11 Jun 2026 \(“Invoice RB 2026 17”\)/);
  });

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
    const scan = addDocument(id, { total: 1180 });
    expect(mergeDocumentInto(scan, invoiceId, 'the same invoice')).toBe(true);
    expect(await core.clock.run(core.bridge.billPay(id, bill, FROM_BANK))).toMatchObject({ rest: { amount: 580 } });
    await core.clock.run(core.bridge.syncLogNow(null));
    expect(await core.clock.run(core.bridge.toPayView(id))).toMatchObject({ open: [{ restMinor: 58_000 }] });
    const invoice = { ...FUEL_PAYMENT, amount: 1180, sourceInvoiceId: scan };
    expect(await pay(core, core, id, invoice)).toMatchObject({ status: 'paid_before', rest: 580 });
    expect(sent()).toEqual([]);
  });

  test('in cash, for which there is only the till’s slip, is paid from To Pay only on purpose', async () => {
    const { core, id, sent } = await startPaying();
    const { id: bill } = await approvedBill(core);
    const slip = addDocument(id, { document_type: 'receipt', total: 1180, vendor_name: SUPPLIERS.chandler.name });
    const spent = { kind: 'expense', state: 'posted', currency: 'EUR', date: '2026-06-12', amount_minor: -118_000 };
    const doc = documentRow(slip)?.qzid;
    logOf(DEMO_COMPANIES.aurelia.uid).receive('cash.move', 'qz:cash:slip', { ...spent, doc, what: 'Ropes' });
    expect(listInvoicesCompany(id).find((listed) => listed.id === slip)).toMatchObject({ paidInCash: true });
    const asked = await core.clock.run(core.bridge.billPay(id, bill, FROM_BANK));
    expect(asked).toMatchObject({ error: expect.stringMatching(/in cash on 12 Jun 2026 \(“Ropes”\)/) });
    expect(sent()).toEqual([]);
  });

  test('in dollars is not said to be paid by a deposit in euros', async () => {
    const { core, id } = await startPaying();
    const { id: bill, invoiceId } = await approvedBill(core, { currency: 'USD', total: 14_000 });
    linkDocument(invoiceId, addPayment(id, 'deposit', 3000, { date: '2026-06-11' }));
    const press = () => core.clock.run(core.bridge.billPay(id, bill, FROM_BANK));
    expect(await press()).toMatchObject({ error: expect.stringMatching(/€3,000\.00 was paid .*pay only the rest/) });
    linkDocument(invoiceId, addPayment(id, 'part', 4000, { currency: 'USD' }));
    expect(await press()).toMatchObject({ error: expect.not.stringContaining('owed') });
  });

  test('in dollars is not said to be paid by a deposit in euros that nobody has matched', async () => {
    const { core, id } = await startPaying();
    const { id: bill } = await approvedBill(core, { currency: 'USD', total: 14_000, number: 'HP-2026/41' });
    const words = { narrative: 'Deposit HP-2026/41', partnerName: SUPPLIERS.chandler.name };
    addPayment(id, 'deposit', 3000, { date: '2026-06-11', ...words });
    const asked = await core.clock.run(core.bridge.billPay(id, bill, FROM_BANK));
    expect(asked).toMatchObject({ error: expect.stringMatching(/€3,000\.00 was paid .*pay only the rest/) });
  });

  test('in dollars that was paid in euros by hand is asked about before anybody matches it', async () => {
    const { core, id } = await startPaying();
    const sourceInvoiceId = addDocument(id, { invoice_number: 'RB-2026/17', total: 1400, currency: 'USD' });
    const words = { narrative: 'Invoice RB 2026 17', partnerAccount: FUEL_PAYMENT.beneficiaryIban };
    addPayment(id, 'by hand', 1204.1, words);
    const invoice = { ...FUEL_PAYMENT, amount: 1400, currency: 'USD', sourceInvoiceId };
    const earlier = () => core.bridge.paymentEarlier(id, invoice);
    expect(await earlier()).toMatch(/€1,204.10 was paid.*may have been for something else/);
    linkDocument(addDocument(id, { invoice_number: 'RB-2026/17 B', total: 1204.1 }), 'by hand');
    expect(await earlier()).toBeNull();
  });

  test('in part on a request is not said to be owed less than the request still asks for', async () => {
    const { core, id } = await startPaying();
    const { bills } = core.sandbox.network;
    const payee = { name: 'Port Vauban', iban: FUEL_PAYMENT.beneficiaryIban };
    const asked = { requester: payee.name, qz_ref: 'QZ-1A2B3C', assurance: 'strong', kind: 'request' };
    const source = { channel: 'qr', payreq: 'qz:rec:1' };
    const terms = { source, payee, payreq: asked, lock: { payee: true, amount: true } };
    // Of the €1,000 that it was at first.
    const money = { amount: '70000', currency: 'EUR', reference: asked.qz_ref };
    const bill = bills.create(DEMO_COMPANIES.aurelia.uid, { ...terms, money }, null);
    bills.move(bill, 'requested', 'to_review', null);
    addPayment(id, 'part', 300, { partnerName: payee.name, narrative: asked.qz_ref });
    expect(await core.clock.run(core.bridge.billPay(id, bill.id, FROM_BANK))).toMatchObject({
      error: expect.stringMatching(/€300.00 was paid .*€700.00 is not yet what is left/),
    });
  });

  test('is known by its payee, number and amount', async () => {
    const { core, id, sent } = await startPaying();
    const typed = (reference: string) => ({ ...FUEL_PAYMENT, reference });
    expect(await pay(core, core, id, typed('Invoice RB-2026/17'))).toMatchObject({ status: 'executed' });
    const scanned = addDocument(id, { invoice_number: 'RB-2026/17', total: 1250.5 });
    expect(await pay(core, core, id, { ...typed('Fuel'), sourceInvoiceId: scanned })).toMatchObject({
      status: 'paid_before',
    });
    expect(await pay(core, core, id, typed('RB-2026/17'))).toMatchObject({ status: 'paid_before' });
    expect(await pay(core, core, id, typed('RB-2026/171'))).toMatchObject({ status: 'executed' });
    expect(sent()).toHaveLength(2);
  });

  test('is not paid a second time because the owner was asked twice, from two devices', async () => {
    const { core, id, sent } = await startPaying();
    const invoice = { ...FUEL_PAYMENT, sourceInvoiceId: addDocument(id) };
    const ask = () => core.bridge.paymentAskOwner(id, invoice);
    expect(await ask()).toMatchObject({ ok: true });
    expect(await ask()).toMatchObject({ ok: false, error: expect.stringContaining('under way') });

    // What a colleague asked without a connection, and what both were answered.
    recordIntent(id, invoice, 'theirs', '{}');
    for (const row of companyPaymentRows(id)) markReleased(row.id);
    sql('UPDATE outgoing_payments SET approval_request_json = NULL').run();
    sql("UPDATE outgoing_payments SET status = 'executed' WHERE idempotency_key <> 'theirs'").run();
    expect(await pay(core, core, id, invoice, 'theirs')).toMatchObject({ status: 'paid_before' });
    expect(sent()).toEqual([]);
  });
});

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
  await signInToBank(core, core, id, holder);
  expect(await pay(core, core, id, fee)).toMatchObject({ status: 'executed' });
  expect(await pay(core, core, id, fee)).toMatchObject({ earlier: expect.stringContaining('€5,000.00 was paid') });
  expect(sent()).toEqual([5000]);
});

test('the next bill over the same sum can be paid while an earlier one waits', async () => {
  const { core, id } = await startPaying();
  const bill = (invoice_number: string, issue_date: string) => ({
    ...FUEL_PAYMENT,
    reference: 'Customer 40017',
    sourceInvoiceId: addDocument(id, { invoice_number, issue_date, total: 1250.5 }),
  });
  const earlier = (draft: PaymentDraft) => core.bridge.paymentEarlier(id, draft);
  addPayment(id, 'by hand', 1250.5, { narrative: 'Customer 40017', partnerAccount: FUEL_PAYMENT.beneficiaryIban });
  linkDocument(addDocument(id, { document_type: 'receipt', total: 1250.5 }), 'by hand');
  expect(await earlier(bill('A-1002', '2026-06-08'))).toContain('was paid');
  linkDocument(bill('A-1001', '2026-05-08').sourceInvoiceId, 'by hand');
  expect(await earlier(bill('A-1003', '2026-06-08'))).toBeNull();

  const [policy, next] = [bill('POL-4711', '2026-05-08'), bill('POL-4711', '2026-06-08')];
  expect(await core.bridge.paymentAskOwner(id, policy)).toMatchObject({ ok: true });
  expect(await earlier(policy)).toContain('under way');
  expect(await earlier(next)).toMatch(/waits for the owner.*may have been for something else/);

  for (const draft of [policy, next]) recordIntent(id, draft, draft.sourceInvoiceId.toString());
  const ready = (await core.bridge.paymentList(id)).filter(({ status }) => status === 'pending');
  expect(ready.map(({ rival }) => rival)).toEqual([null, null]);
});

test('a refund that may have left already is sent again only on purpose, also under other words', async () => {
  const { core, id, sent } = await startPaying();
  const refund = { ...FUEL_PAYMENT, reference: 'Charter refund' };
  const anew = { ...FUEL_PAYMENT, reference: 'Refund Mr Smith 2026' };
  core.sandbox.dropNext('PATCH /authorize');
  await pay(core, core, id, refund);
  await core.clock.advance(MINUTE_MS);
  const told = toldOf(await pay(core, core, id, refund));
  expect(toldOf(await pay(core, core, id, anew))).toEqual(told);
  expect(sent()).toHaveLength(1);
  expect(await pay(core, core, id, anew, undefined, told)).toMatchObject({ status: 'executed' });
  sql("UPDATE outgoing_payments SET status = 'executed', created_at = '2026-05-15 09:00:00', executed_at = NULL").run();
  expect(await pay(core, core, id, refund)).toMatchObject({ status: 'executed' });
});

test('a cancelled payment that its bank is still making stops the same invoice, and asks about another', async () => {
  const { core, id } = await startPaying();
  const first = { ...FUEL_PAYMENT, sourceInvoiceId: addDocument(id, { invoice_number: 'A-1001' }) };
  core.sandbox.dropNext('PATCH /authorize');
  await pay(core, core, id, first);
  await core.clock.advance(MINUTE_MS);
  await core.bridge.paymentCancel(id, companyPaymentRows(id)[0]?.id ?? 0);
  core.sandbox.failNext('GET /transactions/', { status: 200, body: { state: 'PROCESSING' }, times: 2 });
  expect(await pay(core, core, id, first)).toMatchObject({ problems: [expect.stringContaining('still making')] });
  expect(await pay(core, core, id)).toMatchObject({ earlier: expect.stringContaining('for something else') });
});

test('a colleague’s payment of which only the log tells stops a doubling, but not the next month’s fee', async () => {
  const { core, id, holder, sent } = await startPaying();
  const { receive } = logOf(DEMO_COMPANIES.aurelia.uid);
  const fee = { ...FUEL_PAYMENT, reference: 'Management fee' };
  const invoice = { ...FUEL_PAYMENT, reference: 'Invoice RB-2026/17' };
  function beginElsewhere(day: string): void {
    for (const { reference, amount, currency, beneficiaryIban: beneficiary_iban } of [fee, invoice]) {
      const state = { amount, currency, reference, beneficiary_iban, created_at: `${day} 09:00:00`, state: 'approved' };
      receive('pay', `qz:pay:${reference} ${day}`, { idempotency_key: reference + day, ...state }, BY_OPERATOR);
    }
  }

  beginElsewhere('2026-05-15');
  await core.clock.advance(HOUR_MS);
  await signInToBank(core, core, id, holder);
  expect(await pay(core, core, id, fee)).toMatchObject({ status: 'executed' });
  const asked = await pay(core, core, id, invoice);
  expect(asked).toMatchObject({ earlier: expect.stringContaining('was begun') });
  expect(await pay(core, core, id, invoice, undefined, toldOf(asked))).toMatchObject({ status: 'executed' });

  beginElsewhere('2026-06-15');
  expect(await pay(core, core, id, fee)).toMatchObject({ earlier: expect.stringContaining('from another device') });
  expect(await pay(core, core, id, invoice)).toMatchObject({ problems: [expect.stringContaining('another device')] });
  expect(sent()).toHaveLength(2);
});

test('a part that a colleague paid counts once, though the ledger and the log both tell of it', async () => {
  const { core, id } = await startPaying();
  const sourceInvoiceId = addDocument(id, { total: 1000, invoice_number: 'RB-2026/17' });
  const invoice = { ...FUEL_PAYMENT, amount: 1000, sourceInvoiceId };
  linkDocument(sourceInvoiceId, addPayment(id, '4711', 400));
  const { currency, beneficiaryIban: beneficiary_iban } = invoice;
  const payee = { currency, beneficiary_iban, reference: 'RB-2026/17' };
  const state = { ...payee, amount: 400, state: 'sent', idempotency_key: 'theirs', bank_transfer_id: '4711' };
  logOf(DEMO_COMPANIES.aurelia.uid).receive('pay', 'qz:pay:theirs', state, BY_OPERATOR);
  expect(await pay(core, core, id, invoice)).toMatchObject({ rest: 600 });
});

test.each([
  ['draft', 'waits for the owner'],
  ['approved', 'was begun'],
  ['sent', 'was begun'],
])('a payment by the word of a captain, “%s”, is told and stops nobody', async (state, words) => {
  const { core, id, sent } = await startPaying();
  const { reference, amount, currency, beneficiaryIban: beneficiary_iban } = FUEL_PAYMENT;
  const body = { amount, currency, reference, beneficiary_iban, created_at: '2099-01-01 00:00:00', state };
  const actor = `qz:person:${DEMO_PEOPLE.captain.uid}`;
  logOf(DEMO_COMPANIES.aurelia.uid).receive('pay', 'qz:pay:1', { idempotency_key: '1', ...body }, { actor });
  const asked = await pay(core, core, id);
  expect(asked).toMatchObject({ earlier: expect.stringContaining(words) });
  expect(await pay(core, core, id, FUEL_PAYMENT, undefined, toldOf(asked))).toMatchObject({ status: 'executed' });
  expect(sent()).toEqual([amount]);
});

test('an invoice that a colleague began to pay a moment ago is not paid from another bank', async () => {
  const { core, id, sent } = await startPaying();
  const device = await startDevice(core);
  const { mcId } = await signIn(device, core.sandbox, 'operator');
  const invoice = { ...FUEL_PAYMENT, reference: 'Invoice RB-2026/17' };
  expect(await device.bridge.paymentAskOwner(mcId, invoice)).toMatchObject({ ok: true });
  await core.clock.run(device.bridge.syncLogNow(null));
  expect(await pay(core, core, id, invoice)).toMatchObject({ problems: [expect.stringContaining('another device')] });
  expect(sent()).toEqual([]);
});

/** The core's company pays from Revolut, and a colleague's device from the portal bank. */
async function startAtTwoBanks({ jobs = false } = {}) {
  const core = await startSignedIn({ companies: ['aurelia'], jobs });
  const { holder } = await addCompanyHolder(core);
  const { business } = addCompanyBusiness(core);
  const revolut = await connectRevolut(core, core.mcId, business);
  const device = await startDevice(core, { jobs });
  const { mcId } = await signIn(device, core.sandbox, 'operator');
  await signInToBank(core, device, mcId, holder);
  const invoice = { ...FUEL_PAYMENT, reference: 'Invoice RB-2026/17' };
  return { core, holder, business, revolut, device, mcId, invoice };
}

test('of two people who pay one invoice at two banks within a second, one pays', async () => {
  const { core, holder, business, revolut, device, mcId, invoice } = await startAtTwoBanks();
  const atBank = core.sandbox.hold('POST /v2/transfer/outgoing');
  // From then on only the second payment moves the time, or the first one's bank would seem not to answer.
  const clock = {
    async run<Value>(call: Promise<Value>): Promise<Value> {
      await core.clock.run(Promise.race([call, atBank.arrived]));
      return call;
    },
  };
  const first = pay({ clock }, device, mcId, invoice);
  await atBank.arrived;
  const second = await pay(core, core, revolut, { ...invoice, fromAccount: REVOLUT_IBAN });
  atBank.release();
  await core.clock.run(first);
  expect(holder.state.transfers).toHaveLength(1);
  expect(second).toMatchObject({ status: 'invalid' });
  expect(business.state.transactions).toEqual([]);
});

test('what a colleague was paying when he was removed from the company can be paid on purpose after an hour', async () => {
  const { core, business, revolut, device, mcId, invoice } = await startAtTwoBanks();
  const atBank = core.sandbox.hold('POST /v2/transfer/outgoing');
  const first = device.bridge.paymentExecute(mcId, invoice);
  await core.clock.run(atBank.arrived);
  core.sandbox.network.directory.removeMember(DEMO_PEOPLE.operator, DEMO_COMPANIES.aurelia);
  atBank.release();
  await core.clock.run(first);
  const again = { ...invoice, fromAccount: REVOLUT_IBAN };
  expect(await pay(core, core, revolut, again)).toMatchObject({ problems: [expect.stringContaining('after an hour')] });
  await core.clock.advance(HOUR_MS);
  const asked = await pay(core, core, revolut, again);
  expect(asked).toMatchObject({ earlier: expect.stringMatching(/begun and may have been paid from another device/) });
  expect(business.state.transactions).toEqual([]);
  expect(await pay(core, core, revolut, again, undefined, toldOf(asked))).toMatchObject({ status: 'executed' });
});

test('what a colleague paid while the log took this payment is read before the bank hears of it', async () => {
  const { core, business, revolut, device, mcId, invoice } = await startAtTwoBanks();
  const log = core.sandbox.hold(({ path, body }) => path.endsWith('/entries') && body.includes('qz:pay'));
  const paying = core.bridge.paymentExecute(revolut, { ...invoice, fromAccount: REVOLUT_IBAN });
  await core.clock.run(log.arrived);
  expect(await pay(core, device, mcId, invoice)).toMatchObject({ status: 'executed' });
  core.sandbox.failNext('GET /changes', { status: 500 });
  log.release();
  expect(await core.clock.run(paying)).toMatchObject({ problems: [expect.stringContaining('at the same moment')] });
  expect(business.state.transactions).toEqual([]);
});

test.each([null, 'The bank has not answered.'])(
  'a payment that was recorded before the app stopped is not sent while the log is silent: %s',
  async (doubt) => {
    const { core, business, revolut, device, mcId, invoice } = await startAtTwoBanks();
    const draft = { ...invoice, fromAccount: REVOLUT_IBAN };
    const { id, idempotencyKey } = recordIntent(revolut, draft, 'recorded');
    markInDoubt(id, doubt);
    expect(await pay(core, device, mcId, invoice)).toMatchObject({ status: 'executed' });
    core.sandbox.failNext('GET /changes', { status: 500, times: 99 });
    const refused = { problems: [expect.stringContaining('Nothing was sent')] };
    expect(await pay(core, core, revolut, draft, idempotencyKey)).toMatchObject(refused);
    expect(business.state.transactions).toEqual([]);
  },
);

test('two payments for one invoice that are both ready stop each other, and both say which one to keep', async () => {
  const { core, id, sent } = await startPaying();
  const invoice = { ...FUEL_PAYMENT, reference: 'Invoice RB-2026/17' };
  // As two devices have shared them.
  const [first, second] = [recordIntent(id, invoice, 'a'), recordIntent(id, invoice, 'b')];
  const rivals = async () => (await core.bridge.paymentList(id)).map(({ rival }) => rival?.match(/Keep|Cancel/)?.[0]);
  expect(await rivals()).toEqual(['Cancel', 'Keep']);
  for (const key of ['a', 'b']) {
    expect(await pay(core, core, id, invoice, key)).toMatchObject({
      problems: [expect.stringContaining('each stops the other')],
    });
  }
  await core.bridge.paymentCancel(id, second.id);
  expect(await rivals()).toEqual([undefined, undefined]);
  expect(await pay(core, core, id, invoice, first.idempotencyKey)).toMatchObject({ status: 'executed' });
  expect(sent()).toHaveLength(1);

  // Where the service has begun the other, for a bill, nobody is told to cancel theirs before its row is here.
  const { reference, amount, currency, beneficiaryIban: beneficiary_iban } = invoice;
  const ordered = { idempotency_key: 'c', reference, amount, currency, beneficiary_iban, state: 'approved' };
  logOf(DEMO_COMPANIES.aurelia.uid).receive('pay', 'qz:pay:c', ordered, BY_OPERATOR);
  recordIntent(id, invoice, 'd');
  expect((await rivals())[0]).toBeUndefined();
});

test('the second half of an invoice can be paid while the first is under way, and no third', async () => {
  const { core, id } = await startPaying();
  const half = { ...FUEL_PAYMENT, amount: 500, sourceInvoiceId: addDocument(id, { total: 1000 }) };
  recordIntent(id, half, 'a');
  expect(await core.bridge.paymentEarlier(id, half)).toContain('is being paid');
  recordIntent(id, half, 'b');
  expect((await core.bridge.paymentList(id)).map(({ rival }) => rival)).toEqual([null, null]);
  expect(await core.bridge.paymentEarlier(id, half)).toContain('under way');
});

test('nothing is sent before the log holds it, though only one bank is known here', async () => {
  const { core, id, sent } = await startPaying();
  await core.clock.run(core.bridge.syncLogNow(null));
  const log = core.sandbox.hold('POST /entries');
  expect(await pay(core, core, id)).toMatchObject({ problems: [expect.stringContaining('Nothing was sent')] });
  log.release();
  await core.clock.run(core.bridge.syncLogNow(null));

  const { guards } = core.sandbox.network.log;
  guards.push(({ entry }) => (entry.type === 'pay' ? { code: 2178, message: 'Too much in one call.' } : null));
  expect(await pay(core, core, id)).toMatchObject({ problems: [expect.stringContaining('has not confirmed it')] });
  guards.pop();
  expect(sent()).toEqual([]);
  expect(await pay(core, core, id)).toMatchObject({ status: 'executed' });

  const body = { error: { innererror: { code: 2181 } } };
  core.sandbox.failNext('POST /entries', { status: 409, body, times: 9 });
  const tooOld = { problems: [expect.stringContaining('update the app')] };
  expect(await pay(core, core, id, { ...FUEL_PAYMENT, amount: 9 })).toMatchObject(tooOld);
});

test('nothing is sent before the log was read', async () => {
  const { core, id, sent } = await startPaying();
  const refusal = (words: string) => ({ problems: [expect.stringContaining(words)] });
  core.sandbox.failNext('GET /changes', { status: 500, times: 9 });
  expect(await pay(core, core, id)).toMatchObject(refusal('Nothing was sent'));
  saveCursor(DEMO_COMPANIES.aurelia.uid, { paused: ANSWER_CODES.stepUpNeeded });
  expect(await pay(core, core, id)).toMatchObject(refusal('authenticator code'));
  // What colleagues have paid since is not known here.
  saveCursor(DEMO_COMPANIES.aurelia.uid, { broken_seq: 1, broken_reason: 'hash' });
  expect(await pay(core, core, id)).toMatchObject(refusal('can’t be verified'));
  expect(sent()).toEqual([]);
});

test('a payment waits while a long log is read, as when a large company first sends its history', async () => {
  const { core, id, sent } = await startPaying();
  const pagesCome = (count: number, seconds: number) => {
    writeVessels(core.sandbox, DEMO_COMPANIES.aurelia.uid, count * 500);
    for (let page = 0; page < count; page++) core.sandbox.delay('GET /changes', seconds * SECOND_MS);
  };
  const payAmount = (amount: number) => pay(core, core, id, { ...FUEL_PAYMENT, amount });
  pagesCome(5, 3);
  expect(await payAmount(7)).toMatchObject({ status: 'executed' });
  pagesCome(1, 15);
  expect(await payAmount(8)).toMatchObject({ status: 'executed' });
  pagesCome(15, 3);
  expect(await payAmount(9)).toMatchObject({ problems: [expect.stringContaining('Nothing was sent')] });
  expect(sent()).toEqual([7, 8]);
});

test('a payment goes out while a long history is on its way over a yacht’s line', async () => {
  const { core, id, sent } = await startPaying();
  queueHistory(core.mcId, 1000, 1500);
  sendSlowly(core.sandbox, 20);
  void core.bridge.syncLogNow(null);
  await core.clock.advance(3 * SECOND_MS);
  expect(await pay(core, core, id)).toMatchObject({ status: 'executed' });
  expect(sent()).toEqual([FUEL_PAYMENT.amount]);
});

test('a new computer that the log has not answered yet sends nothing, though it knows of one bank only', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { holder } = await addCompanyHolder(core);
  const device = await startDevice(core);
  const { mcId } = await signIn(device, core.sandbox, 'operator');
  await signInToBank(core, device, mcId, holder);
  // The first is given up after a while, and asked again.
  const held = [core.sandbox.hold('GET /changes'), core.sandbox.hold('GET /changes')];
  expect(await pay(core, device, mcId)).toMatchObject({ problems: [expect.stringContaining('Nothing was sent')] });
  expect(holder.state.transfers).toEqual([]);
  for (const { release } of held) release();
  expect(await pay(core, device, mcId)).toMatchObject({ status: 'executed' });
});

test('an invoice whose payment waits for the bank’s code is not paid anew beside it', async () => {
  const { core, id, sent } = await startPaying();
  const invoice = { ...FUEL_PAYMENT, sourceInvoiceId: addDocument(id) };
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
  await backgroundIdle();

  expect(await press()).toMatchObject({
    ok: false,
    error: expect.stringContaining('€580.00'),
    rest: { amount: 580, sourceInvoiceId: bill.invoiceId, beneficiaryIban: expect.stringMatching(/^MT78/) },
  });
  const told = toldOf(await pay(core, core, id, part(580)));
  expect(await pay(core, core, id, part(580), undefined, told)).toMatchObject({ status: 'executed' });
  expect(await press()).toMatchObject({ ok: false, error: expect.stringContaining('mark it as paid') });
  expect(sent()).toEqual([600, 580]);
});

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

test('what was paid in a colleague’s bank is known once he has looked at a screen, and till then its last day is told', async () => {
  const { core, business, device, mcId, invoice, holder } = await startAtTwoBanks({ jobs: true });
  const unread = () => core.clock.run(device.bridge.paymentUnreadBanks(mcId));
  await core.clock.jump(DAY_MS);
  await signInToBank(core, device, mcId, holder);
  expect(await unread()).toMatch(/^Revolut Business was last read on 15 June? 2026\. What was paid there/);

  const { amount, currency, reference, beneficiaryIban } = invoice;
  const payee = business.addCounterparty('Riviera Bunkers', { iban: beneficiaryIban ?? '' });
  const receiver = { counterparty_id: payee.id, account_id: payee.accounts[0]?.id ?? '' };
  business.pay({ account_id: business.state.pockets[0]?.id ?? '', receiver, amount, currency, reference });
  await core.bridge.paymentReadBanks(core.mcId);
  await core.clock.advance(MINUTE_MS);
  expect(await unread()).toBeNull();
  const earlier = expect.stringMatching(/was paid from Revolut Business/);
  expect(await pay(core, device, mcId, invoice)).toMatchObject({ status: 'paid_before', earlier });
  expect(holder.state.transfers).toEqual([]);
});

test('whoever is usually paid from a colleague’s bank is asked about as long as that was not read', async () => {
  const { core, business, device, mcId, invoice, holder } = await startAtTwoBanks({ jobs: true });
  const payee = business.addCounterparty('Riviera Bunkers', { iban: invoice.beneficiaryIban ?? '' });
  const receiver = { counterparty_id: payee.id, account_id: payee.accounts[0]?.id ?? '' };
  const from = { account_id: business.state.pockets[0]?.id ?? '', receiver, currency: 'EUR' };
  business.pay({ ...from, amount: 75, reference: 'Last month' });
  await core.bridge.paymentReadBanks(core.mcId);
  await core.clock.advance(MINUTE_MS);
  await core.clock.jump(DAY_MS);
  await signInToBank(core, device, mcId, holder);
  business.pay({ ...from, amount: invoice.amount, reference: 'Paid in the bank’s app' });
  const earlier = expect.stringMatching(
    /^Riviera Bunkers was last paid from Revolut Business, .* read on 15 June? 2026/,
  );
  expect(await pay(core, device, mcId, invoice)).toMatchObject({ status: 'paid_before', earlier });
});

describe('a bill whose payment was cancelled', { timeout: 60_000 }, () => {
  test('by a colleague while it was being sent is not paid again', async () => {
    const { core, id, holder, sent } = await startPaying({ jobs: true });
    const bill = await approvedBill(core);
    const ordered = await core.clock.run(core.bridge.billPay(id, bill.id, FROM_BANK));
    const device = await startDevice(core);
    const { mcId } = await signIn(device, core.sandbox, 'operator');
    const press = () => core.clock.run(device.bridge.billPay(mcId, bill.id, FROM_BANK));
    const opened = await press();
    if (!ordered.ok || !ordered.payment || !opened.ok || !opened.payment)
      throw new Error('The bill is not being paid.');

    const held = core.sandbox.hold('PATCH /authorize');
    const sending = pay(core, core, id, ordered.payment, ordered.payment.idempotencyKey);
    await held.arrived;
    await core.clock.run(device.bridge.paymentCancel(mcId, opened.payment.id));
    await core.clock.run(device.bridge.syncLogNow(null));
    held.release();
    expect(await sending).toMatchObject({ status: 'executed' });

    expect(await press()).toMatchObject({ ok: false, error: expect.stringContaining('did not say what became of it') });
    await core.clock.run(device.bridge.bankLeaseTakeover(mcId));
    await signInToBank(core, device, mcId, holder);
    expect(await press()).toMatchObject({ ok: false, error: expect.stringContaining('was paid from') });
    expect(sent()).toEqual([1180]);
  });

  test('at Revolut is found there, although this computer’s clock is two days ahead', async () => {
    const core = await startSignedIn({ companies: ['aurelia'], jobs: true });
    const bankMc = await connectRevolut(core, core.mcId, addCompanyBusiness(core).business);
    const { id } = await approvedBill(core);
    const input = { method: 'bank', fromAccount: REVOLUT_IBAN, bankMc };
    const press = () => core.clock.run(core.bridge.billPay(core.mcId, id, input));
    const ordered = await press();
    if (!ordered.ok || !ordered.payment) throw new Error('The bill is not being paid.');
    core.sandbox.dropNext('POST /api/1.0/pay');
    await pay(core, core, bankMc, ordered.payment, ordered.payment.idempotencyKey);
    sql("UPDATE outgoing_payments SET created_at = datetime(created_at, '+2 days')").run();
    await core.bridge.paymentCancel(core.mcId, ordered.payment.id);
    await core.clock.advance(MINUTE_MS);
    expect(await press()).toMatchObject({ ok: false, error: expect.stringContaining('was paid from') });
  });
});
