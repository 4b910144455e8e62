/*
 * Checks when a bill counts as owed again after the bank gave its money back, for how much, and
 * what To Pay, the budget and the cash forecast then say of it. Some tests write bank lines,
 * documents and log entries straight into the store and read billsGivenBack; others pay through
 * the bridge and let a sandbox bank revert the payment. The result hangs on the order of three
 * moments: when a payment left, when it came back, and when the bill was marked as paid. The dates
 * in a test are therefore its real input, and moving one by a day can turn the result around.
 */
import { expect, test } from 'vitest';
import { atOnce } from '#core/base/steps';
import { linkDocument } from '#core/documents/links';
import { openInvoices } from '#core/homes/reads/invoices';
import { setCategory } from '#core/ledger/transactions';
import { sql } from '#core/store/db';
import { keep as keepRates } from '#core/store/exchange-rates';
import { SUPPLIERS } from '#sandbox/model/samples/parties';
import { DAY_MS, localDay, MINUTE_MS } from '#shared/days';
import { setUpPaymentKey } from '#testing/addon';
import { logPlan, startWithBudget } from '#testing/fixtures/budget';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { logOf } from '#testing/fixtures/log';
import { approvedBill } from '#testing/fixtures/paying';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { succeeded } from '#testing/fixtures/provisioning';
import { addCompanyBusiness, connectRevolut, REVOLUT_IBAN } from '#testing/fixtures/revolut';
import { startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { recordIntent } from '../intents';
import { matchPaidAnew } from './filing/marked/paid-anew';
import { billsGivenBack } from './money-back';

const PAYEE = { name: 'Gozo Market Ltd', iban: 'MT78HRBR22013000000040018823761', country: 'MT' };

test('a bill whose money came back is owed again in To Pay and in the budget, until it is paid anew', async () => {
  const core = await startSignedIn({
    companies: ['aurelia'],
    jobs: true,
    prepare: ({ network }) => network.budgetPilot.turnOn(AURELIA),
  });
  const { bridge, clock, mcId, sandbox } = core;
  const { business } = addCompanyBusiness(core);
  const id = await connectRevolut(core, mcId, business);
  const { O08: line } = logPlan(sandbox, { O08: {} }, { status: 'approved', version: 1, approved_version: 1 });
  await setUpPaymentKey(core);

  // Without a file, only the bill itself ties its payments together.
  const { bills } = sandbox.network;
  // The bill's sum is text in minor units, so '118000' is the same €1,180.00 that the offered rest
  // below gives as 1180.
  const money = { amount: '118000', currency: 'EUR', invoice_number: 'KM-5144', issue_date: '2026-06-14' };
  const bill = bills.create(AURELIA, { source: { channel: 'upload' }, payee: PAYEE, money, budget: { line } }, null);
  bills.move(bill, 'decide', 'approved', null);
  bill.payeeAddedAt = undefined;
  await clock.run(bridge.syncLogNow(null));
  await bridge.budget2State(mcId);
  // Pressed with the same arguments before and after the return. The first answer carries a
  // payment; the second is a refusal that offers what is owed as a rest.
  const order = () =>
    clock.run(bridge.billPay(mcId, bill.id, { method: 'bank', fromAccount: REVOLUT_IBAN, bankMc: id }));

  // Fetches the bank's lines before it syncs the log, and reads only then, so that the budget, To
  // Pay and the cash note are seen in one and the same state. An empty open means that the bill is
  // not in To Pay; otherwise it holds the sentence shown with the bill.
  async function standing() {
    await clock.advance(MINUTE_MS);
    await clock.run(bridge.bankSyncHistory(id));
    await clock.run(bridge.syncLogNow(null));
    const report = await clock.run(bridge.budget2Report(mcId, 2026, {}));
    const { open } = await clock.run(bridge.toPayView(mcId, true));
    const { paid_minor, committed_minor } = report?.lines.find(({ qzid }) => qzid === line) ?? {};
    const { leftOut } = await clock.run(bridge.cash(mcId));
    return { paid_minor, committed_minor, open: open.map(({ moneyBack }) => moneyBack), leftOut };
  }

  const { payment } = succeeded(await order());
  if (!payment) throw new Error('The bill is not being paid.');
  expect(await pay(core, core, id, payment, payment.idempotencyKey)).toMatchObject({ status: 'executed' });
  // leftOut is null because leftOutOfCash speaks only of bills that the service calls paid and
  // that are owed again.
  expect(await standing()).toEqual({ paid_minor: 118_000, committed_minor: 0, open: [], leftOut: null });

  // By then it is no longer among the bills paid this month.
  await clock.jump(20 * DAY_MS);
  business.endPayment('reverted');
  const back = expect.stringContaining('gave the money back — €1,180.00 is owed again');
  const leftOut = expect.stringContaining('€1,180.00 to Gozo Market Ltd came back and is owed again.');
  // The whole sum moves from paid to committed. The forecast comes from the service, which still
  // calls the bill paid, so the note has to name the sum that the forecast misses.
  expect(await standing()).toEqual({ paid_minor: 0, committed_minor: 118_000, open: [back], leftOut });

  // The bill is not paid anew by the mere press: the answer is an error that says why, with a rest
  // that has to be paid in a step of its own.
  const refused = await order();
  if (refused.ok || !refused.rest) throw new Error('The bill is not offered again.');
  expect(refused).toMatchObject({ error: back, cameBack: true, rest: { amount: 1180, fromAccount: REVOLUT_IBAN } });
  expect(await pay(core, core, id, refused.rest)).toMatchObject({ status: 'executed' });
  expect(await standing()).toEqual({ paid_minor: 118_000, committed_minor: 0, open: [], leftOut: null });
  // The very same rest once more. As the bill is settled again by now, it must be answered as paid
  // before and not leave the bank twice.
  expect(await pay(core, core, id, refused.rest)).toMatchObject({ status: 'paid_before' });
});

test('a bill whose money came back is still owed after a deposit in another currency', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { mcId } = core;
  keepRates({ tables: { '2026-06-10': { USD: '1.10' } }, latest: null });
  const paper = addDocument(mcId, { source: 'bill', external_ref: 'b1', total: 1000 });
  const back = { state: 'RETURNED', date: '2026-06-12' } as const;
  linkDocument(paper, addPayment(mcId, 'back', 1000, back));
  // At the kept rate, 200 dollars are about €181.82. They must not lower what is owed to some
  // €818: only the payee knows how much of the bill they settled.
  linkDocument(paper, addPayment(mcId, 'deposit', 200, { currency: 'USD', date: '2026-06-14' }));
  expect(billsGivenBack(mcId).get('b1')).toMatchObject({ amount: 1000, currency: 'EUR' });
});

test('what came back by a line of its own counts once, though the app sent it and its invoice names it', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { mcId } = core;
  const sourceInvoiceId = addDocument(mcId, { source: 'bill', external_ref: 'b1', total: 1180 });
  linkDocument(sourceInvoiceId, addPayment(mcId, 'rest', 680, { state: 'RETURNED', date: '2026-06-12' }));
  // The same €680 can now be found in two ways: as the app's own failed payment and as the bank
  // line linked to the document. The transfer id 'rest' ties the two, so that the line is left out
  // of what was matched by hand. Counted twice, what came back would add up to 1360.
  recordIntent(mcId, { ...FUEL_PAYMENT, amount: 680, sourceInvoiceId }, 'rest');
  sql("UPDATE outgoing_payments SET status = 'failed', bank_state = 'RETURNED', bank_transfer_id = 'rest'").run();
  const payment = { method: 'outside', paid_at: '2026-06-15T12:00:00Z' };
  logOf(AURELIA).receive('bill', 'qz:bill:b1', { state: 'paid', payment });
  // The bill asks for 1180 and nothing known here stayed paid, yet only 680 is owed: of a bill
  // that is marked as paid, no more is owed than what came back.
  expect(billsGivenBack(mcId).get('b1')).toMatchObject({ amount: 680 });
});

test('a rest that came back twice is owed once, though nothing ties its deposit to the bill', async () => {
  const { mcId } = await startSignedIn({ companies: ['aurelia'] });
  const paper = addDocument(mcId, { source: 'bill', external_ref: 'b1', total: 1180 });
  const payment = { method: 'outside', paid_at: '2026-06-05T12:00:00Z' };
  logOf(AURELIA).receive('bill', 'qz:bill:b1', { state: 'paid', payment });
  // Each round pays 680 and gets it back. After the second, 1360 has come back in all, but the
  // payment of June 9 left after the return of June 8 and so counts as paying the first one anew:
  // 1360 − 680 = 680.
  for (const [id, date, back] of [
    ['first', '2026-06-04', '2026-06-08'],
    ['anew', '2026-06-09', '2026-06-12'],
  ] as const) {
    linkDocument(paper, addPayment(mcId, id, 680, { bankReference: id, state: 'RETURNED', date }));
    // Linked to no document; the shared bank reference is what pairs the return with its payment.
    addPayment(mcId, `${id} back`, -680, { bankReference: id, date: back });
    expect(billsGivenBack(mcId).get('b1')).toMatchObject({ amount: 680 });
  }
});

test('an owner who pays nothing here sees, too, what is owed again', async () => {
  // The bill was paid outside the app, so no outgoing payment exists. Its return is found through
  // the bank line linked to its document.
  const { bridge, clock, mcId, sandbox } = await startSignedIn({ companies: ['aurelia'], as: 'owner' });
  const { bills } = sandbox.network;
  const money = { amount: '118000', currency: 'EUR', invoice_number: 'KM-5144', issue_date: '2026-05-14' };
  const payment = { method: 'outside', paid_at: '2026-05-20T12:00:00Z' };
  const bill = bills.create(AURELIA, { source: { channel: 'upload' }, payee: PAYEE, money, payment }, null);
  // The supplier heard of the payment from the service, and of its return from nobody.
  bill.body.mirror = { issuer_uid: 'kalkara', invoice_id: '1', issuer_status: 'paid', at: payment.paid_at };
  bills.move(bill, 'mark_paid', 'paid', null);
  await clock.run(bridge.syncLogNow(null));
  const paper = addDocument(mcId, { source: 'bill', external_ref: bill.id, total: 1180 });
  linkDocument(paper, addPayment(mcId, 'paid', 1180, { bankReference: '7', state: 'RETURNED', date: '2026-05-20' }));
  // The return must lie after the day of paid_at, May 20. One that was in before the marking would
  // count as made good, and nothing would be owed.
  addPayment(mcId, 'back', -1180, { bankReference: '7', date: '2026-05-26' });
  const moneyBack = expect.stringContaining('€1,180.00 is owed again');
  // To Pay has to show no issuer status, although the mirror says 'paid', since that would
  // contradict the sentence beside it.
  const owed = { bill: bill.id, moneyBack, issuerStatus: null };
  expect((await clock.run(bridge.toPayView(mcId, true))).open).toMatchObject([owed]);
  expect(await clock.run(bridge.billCautions(mcId, bill.id))).toEqual([]);
});

test('a bill that was marked as paid is owed again when its dollars come back', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { mcId } = core;
  keepRates({ tables: { '2026-06-10': { USD: '1.10' } }, latest: null });
  const paper = addDocument(mcId, { source: 'bill', external_ref: 'b1', total: 1000 });
  // At the kept rate, 770 dollars are €700. Because what came back is not in the bill's currency,
  // it sets no limit, and the bill is owed with its full 1000 instead of 700.
  linkDocument(paper, addPayment(mcId, 'rest', 770, { currency: 'USD', state: 'RETURNED', date: '2026-06-12' }));
  logOf(AURELIA).receive('bill', 'qz:bill:b1', { state: 'paid', payment: { paid_at: '2026-06-15T12:00:00Z' } });
  expect(billsGivenBack(mcId).get('b1')).toMatchObject({ amount: 1000, currency: 'EUR' });
});

test('a bill that was marked as paid by card on the day on which its first payment came back is not owed again', async () => {
  const { mcId } = await startSignedIn({ companies: ['aurelia'] });
  const paper = addDocument(mcId, { source: 'bill', external_ref: 'b1', total: 1180 });
  linkDocument(paper, addPayment(mcId, 'first', 1180, { state: 'RETURNED', date: '2026-06-08' }));
  // The return is known by its day alone, without a time. That is what the comparison below turns
  // on.
  addPayment(mcId, 'back', -1180, { date: '2026-06-12' });
  const mark = (day: string) => {
    const payment = { method: 'card', paid_at: `${day}T09:00:00Z` };
    logOf(AURELIA).receive('bill', 'qz:bill:b1', { state: 'paid', payment });
    return billsGivenBack(mcId).size;
  };
  // Days and times are compared as text, and a bare day sorts before its own times: '2026-06-12'
  // comes before '2026-06-12T09:00:00Z', so that return was known when the bill was marked, and
  // nothing is owed. Marked on June 11, the bill was paid before the return and is owed. The calls
  // run in this order, on the same bill.
  expect([mark('2026-06-12'), mark('2026-06-11')]).toEqual([0, 1]);
});

test('a bill that was marked as paid is owed again once the payment that the service has tied to it comes back', async () => {
  const { mcId } = await startSignedIn({ companies: ['aurelia'] });
  const { name, iban } = PAYEE;
  // Both bills name the same payee, but the money of b2 went to somebody else. The service ties
  // payments by sum and day, so its tie alone does not prove that a line paid the bill.
  const parties = { b1: { partnerName: name, partnerAccount: iban }, b2: { partnerName: 'Port Vauban' } };
  for (const [id, party] of Object.entries(parties)) {
    const txn = `qz:txn:${id}`;
    addPayment(mcId, id, 1180, { ...party, state: 'RETURNED', date: '2026-06-08' });
    // No document exists in this test. The bill finds its bank line only by this id, which has to
    // equal the txn in the bill's logged payment.
    sql('UPDATE bank_transactions SET qzid = ? WHERE transfer_id = ?').run(txn, id);
    const payment = { method: 'outside', paid_at: '2026-06-09T12:00:00Z', txn };
    const money = { amount: '118000', currency: 'EUR', invoice_number: id };
    logOf(AURELIA).receive('bill', `qz:bill:${id}`, { state: 'paid', payee: { name, iban }, money, payment });
  }
  const comeBack = (date: string) => {
    for (const [id, party] of Object.entries(parties)) addPayment(mcId, `${id} back`, -1180, { ...party, date });
    return [...billsGivenBack(mcId)];
  };
  // Whoever marks a bill knows of that day's returns.
  expect(comeBack('2026-06-09')).toEqual([]);
  // The return of June 12 lies after the marking of June 9, so b1 is owed. b2 stays out even now,
  // as its line does not go to the payee that the bill names.
  expect(comeBack('2026-06-12')).toEqual([['b1', expect.objectContaining({ amount: 1180 })]]);
});

test('the June bill of a service contract stays owed here and in the budget, though July’s payment names the same number', async () => {
  const { bridge, mcId } = await startWithBudget({ P09: { annual_minor: 10_000_000 } });
  const party = { partnerName: PAYEE.name, partnerAccount: PAYEE.iban, narrative: 'SC-4711' };
  const category = 'Maintenance & repairs';
  // Sets up one month as paid by hand: a bank line, the bill in the log tied to that line by txn,
  // and a document that is not linked to the line. June and July differ in their dates and ids,
  // but share payee, sum and number.
  const payByHand = (month: string, state?: string) => {
    const [money, txn] = [{ amount: '118000', currency: 'EUR', invoice_number: 'SC-4711' }, `qz:txn:${month}`];
    addPayment(mcId, month, 1180, { ...party, date: `${month}-05`, state });
    setCategory(mcId, month, category, 'manual');
    sql('UPDATE bank_transactions SET qzid = ? WHERE transfer_id = ?').run(txn, month);
    const payment = { method: 'outside', paid_at: `${month}-06T12:00:00Z`, txn };
    const told = {
      state: 'paid',
      payee: PAYEE,
      money: { ...money, issue_date: `${month}-01` },
      payment,
      budget: { category },
    };
    logOf(AURELIA).receive('bill', `qz:bill:${month}`, told);
    addDocument(mcId, { source: 'bill', external_ref: month, total: 1180, invoice_number: 'SC-4711' });
  };
  const totals = async () => (await bridge.budget2Report(mcId, 2026))?.totals;
  payByHand('2026-06', 'RETURNED');
  // The state RETURNED is not enough for a payment that only the service has tied to the bill.
  // Until the bank shows the line that brings the money back, it counts as paid.
  expect(await totals()).toMatchObject({ paid_minor: 118_000, committed_minor: 0 });
  addPayment(mcId, 'back', -1180, { ...party, date: '2026-06-12' });
  expect(await totals()).toMatchObject({ paid_minor: 0, committed_minor: 118_000 });
  payByHand('2026-07');
  // July's payment fits June's bill by payee, sum and number, and it left after the return. Were
  // it taken as paying June anew, 1180 − 1180 would leave nothing owed, and June's debt would
  // vanish.
  matchPaidAnew(mcId);
  expect([...billsGivenBack(mcId).keys()]).toEqual(['2026-06']);
  // July is what was paid and June is what is committed, each with 118,000.
  expect(await totals()).toMatchObject({ paid_minor: 118_000, committed_minor: 118_000 });
});

test('the budget commits no more of a returned rest than is owed, though nothing ties its deposit to the bill', async () => {
  const { bridge, mcId } = await startWithBudget({ P09: { annual_minor: 10_000_000 } });
  const [party, category] = [{ partnerName: PAYEE.name, partnerAccount: PAYEE.iban }, 'Maintenance & repairs'];
  addPayment(mcId, 'deposit', 400, { ...party, date: '2026-06-02' });
  setCategory(mcId, 'deposit', category, 'manual');
  const paper = addDocument(mcId, { source: 'bill', external_ref: 'b1', total: 1180 });
  // Only the rest is linked. The deposit of 400 above goes to the same payee, but nothing connects
  // it with the bill.
  linkDocument(paper, addPayment(mcId, 'rest', 780, { ...party, state: 'RETURNED', date: '2026-06-08' }));
  addPayment(mcId, 'back', -780, { ...party, date: '2026-06-12' });
  const money = { amount: '118000', currency: 'EUR', issue_date: '2026-06-01' };
  const payment = { method: 'outside', paid_at: '2026-06-09T12:00:00Z' };
  logOf(AURELIA).receive('bill', 'qz:bill:b1', { state: 'paid', payee: PAYEE, money, payment, budget: { category } });
  // Nothing linked stayed paid, so the bill by itself would leave 1180 open. The sum that came
  // back limits that to 780, and the difference of 400 is taken as paid by something unseen here.
  // The budget must agree: 780 committed and 400 paid make up the 1180.
  expect(billsGivenBack(mcId).get('b1')).toMatchObject({ amount: 780 });
  expect((await bridge.budget2Report(mcId, 2026))?.totals).toMatchObject({
    committed_minor: 78_000,
    paid_minor: 40_000,
  });
  // Paid on the very day of the return, and later than the marking of June 9. That is enough to
  // count as paid anew: 780 − 780 leaves nothing, and the bill drops out of the map.
  linkDocument(paper, addPayment(mcId, 'anew', 780, { ...party, date: '2026-06-12' }));
  expect(billsGivenBack(mcId).size).toBe(0);
});

test('the budget commits what came back of a bill again, though dollars had paid a part of it', async () => {
  const { bridge, mcId } = await startWithBudget({ P09: { annual_minor: 10_000_000 } });
  const paper = addDocument(mcId, { source: 'bill', external_ref: 'b1', total: 1180 });
  // Linked and in dollars, so the bill's known payments are not all in its own currency. Then no
  // unseen part is taken off the whole of the bill.
  linkDocument(paper, addPayment(mcId, 'deposit', 220, { currency: 'USD', date: '2026-06-02' }));
  linkDocument(paper, addPayment(mcId, 'whole', 1180, { state: 'RETURNED', date: '2026-06-08' }));
  addPayment(mcId, 'back', -1180, { date: '2026-06-12' });
  const money = { amount: '118000', currency: 'EUR', issue_date: '2026-06-01' };
  const payment = { method: 'outside', paid_at: '2026-06-09T12:00:00Z' };
  logOf(AURELIA).receive('bill', 'qz:bill:b1', {
    state: 'paid',
    money,
    payment,
    budget: { category: 'Maintenance & repairs' },
  });
  // No rate is set here, so the test fixes no euro value for the dollars, only that paid and
  // committed add up to the bill. The default of 0 makes a missing report fail the next check.
  const { paid_minor = 0, committed_minor } = (await bridge.budget2Report(mcId, 2026))?.totals ?? {};
  expect(paid_minor).toBeGreaterThan(0);
  expect(committed_minor).toBe(118_000 - paid_minor);
});

// The columns are: the wording for the title, the total read on the paper, the sum that the
// service asks, the sum that was paid and came back, and the bill's state. The expected debt is
// the sum paid. Only in the third case is that less than the sum asked, 780 of 1180.
test.for([
  ['was corrected to more than was read on its paper', 1000, 1180, 1180, 'paid'],
  ['was corrected to less, and is opened again by the service', 1180, 980, 980, 'approved'],
  ['was paid beside a deposit that nothing ties to it', 1180, 1180, 780, 'paid'],
  ['was corrected to the half that such a deposit had left', 1000, 500, 500, 'paid'],
] as const)('a bill that %s is owed again as it was paid', async ([, total, asked, paid, state]) => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { mcId } = core;
  const sourceInvoiceId = addDocument(mcId, { source: 'bill', external_ref: 'b1', total, due_date: '2026-06-20' });
  recordIntent(mcId, { ...FUEL_PAYMENT, amount: paid, sourceInvoiceId }, 'whole');
  sql("UPDATE outgoing_payments SET status = 'failed', bank_state = 'RETURNED'").run();
  const bill = { state, money: { amount: `${asked * 100}`, currency: 'EUR' } };
  logOf(AURELIA).receive('bill', 'qz:bill:b1', { ...bill, payment: { paid_at: '2026-06-16T12:00:00Z' } });
  expect(billsGivenBack(mcId).get('b1')).toMatchObject({ amount: paid });
  // The list of open invoices must show the same sum as the bill, and not the total on the paper:
  // in the first case 1180, though the document says 1000.
  expect(atOnce(openInvoices([mcId], { from: '2026-06-01' }))).toMatchObject([{ total: paid }]);
});

test('of a bill that was paid in part in dollars, only the euros that came back are owed again', async () => {
  const { mcId } = await startSignedIn({ companies: ['aurelia'] });
  keepRates({ tables: { '2026-06-10': { USD: '1.10' } }, latest: null });
  const paper = addDocument(mcId, { source: 'bill', external_ref: 'b1', total: 1000 });
  // At the kept rate, 660 dollars are €600, which with the 400 below make up the 1000. The dollars
  // stayed paid, so only the 400 is owed again.
  linkDocument(paper, addPayment(mcId, 'deposit', 660, { currency: 'USD', date: '2026-06-10' }));
  linkDocument(paper, addPayment(mcId, 'rest', 400, { state: 'RETURNED', date: '2026-06-12' }));
  logOf(AURELIA).receive('bill', 'qz:bill:b1', { state: 'paid', payment: { paid_at: '2026-06-13T12:00:00Z' } });
  expect(billsGivenBack(mcId).get('b1')).toMatchObject({ amount: 400 });
});

test('of a bill that was corrected to what dollars had left, only that is owed again', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { mcId } = core;
  keepRates({ tables: { '2026-06-10': { USD: '1.10' } }, latest: null });
  const paper = addDocument(mcId, { source: 'bill', external_ref: 'b1', total: 1000 });
  linkDocument(paper, addPayment(mcId, 'deposit', 880, { currency: 'USD', date: '2026-06-10' }));
  linkDocument(paper, addPayment(mcId, 'rest', 200, { state: 'RETURNED', date: '2026-06-12' }));
  // The service now asks just the 200 that 880 dollars, worth €800, had left of 1000. The dollars
  // are already allowed for in that sum and must not be taken off it once more.
  const bill = { state: 'paid', money: { amount: '20000', currency: 'EUR' } };
  logOf(AURELIA).receive('bill', 'qz:bill:b1', { ...bill, payment: { paid_at: '2026-06-13T12:00:00Z' } });
  expect(billsGivenBack(mcId).get('b1')).toMatchObject({ amount: 200 });
});

test('the rest of a corrected bill is owed again as a whole, though its deposit was paid by hand on the same day', async () => {
  const { mcId } = await startSignedIn({ companies: ['aurelia'] });
  const sourceInvoiceId = addDocument(mcId, { source: 'bill', external_ref: 'b1', total: 1000 });
  recordIntent(mcId, { ...FUEL_PAYMENT, amount: 600, sourceInvoiceId }, 'rest');
  sql("UPDATE outgoing_payments SET status = 'failed', bank_state = 'RETURNED'").run();
  // Dated today, like the app's payment recorded above, so the day does not tell which of the two
  // came first.
  linkDocument(sourceInvoiceId, addPayment(mcId, 'deposit', 400, { date: localDay() }));
  const bill = { state: 'paid', money: { amount: '60000', currency: 'EUR' } };
  logOf(AURELIA).receive('bill', 'qz:bill:b1', { ...bill, payment: { paid_at: '2026-06-16T12:00:00Z' } });
  // The corrected sum of 600 already leaves the deposit out. Were the 400 taken off it again, or
  // taken for money paid anew, only 200 would be owed.
  expect(billsGivenBack(mcId).get('b1')).toMatchObject({ amount: 600 });
});

/** A bill that may be paid from Revolut, whose payments take a while there. */
async function startAtRevolut() {
  const core = await startSignedIn({ companies: ['aurelia'], jobs: true });
  const { bridge, clock, mcId } = core;
  const { business } = addCompanyBusiness(core);
  const id = await connectRevolut(core, mcId, business);
  const bill = await approvedBill(core);
  // Moves time on before it fetches, so that what the log hears now is later than what was pressed
  // before. To be called after each change at the bank whose effect is to be seen.
  async function refresh(): Promise<void> {
    await clock.advance(MINUTE_MS);
    await clock.run(bridge.bankSyncHistory(id));
    await clock.run(bridge.syncLogNow(null));
  }
  // With 'bank' this asks for a payment or an offer; with 'outside' or 'card' it marks the bill as
  // paid, and from then on earlier returns count as made good.
  const press = (method: string) =>
    clock.run(bridge.billPay(mcId, bill.id, { method, fromAccount: REVOLUT_IBAN, bankMc: id }));
  // Undefined, and never 0, when nothing is owed, since bills with nothing left to pay are not in
  // the map.
  const owed = () => billsGivenBack(mcId).get(bill.id)?.amount;
  return { core, id, bill, business, refresh, press, owed };
}

test('only what came back is owed again, not the deposit that nothing ties to the bill', async () => {
  const { core, id, business, refresh, press, owed } = await startAtRevolut();
  addPayment(id, 'deposit', 500, { date: '2026-06-05', partnerName: SUPPLIERS.chandler.name });
  const asked = await press('bank');
  // The deposit is not linked, so the press is refused and offers a part instead of paying at
  // once. An answer that is ok would end the test here.
  const { part, told } = (!asked.ok && asked) || expect.unreachable();
  const rest = { ...(part ?? expect.unreachable()), fromAccount: REVOLUT_IBAN };
  expect(await pay(core, core, id, rest, undefined, told)).toMatchObject({ status: 'executed' });
  // Marks the bill as paid while only 680 of its 1180 went through the app. The other 500 stays
  // unproven, which is why the debt later has to be 680 and not 1180.
  expect(await press('outside')).toMatchObject({ state: 'paid' });
  await refresh();
  expect(owed()).toBeUndefined();

  await core.clock.jump(DAY_MS);
  business.endPayment('reverted');
  await refresh();
  expect(owed()).toBe(680);
  const again = await press('bank');
  expect(again).toMatchObject({ cameBack: true, rest: { amount: 680 } });
  // The part that was paid before may be paid again, as its money came back. This payment began
  // after the marking, so it counts as paid anew: 680 − 680 leaves nothing.
  expect(await pay(core, core, id, rest, undefined, told)).toMatchObject({ status: 'executed' });
  await refresh();
  expect(owed()).toBeUndefined();
});

test('a rest that comes back on the day of its deposit is owed again as a whole', async () => {
  const { core, id, bill, business, refresh, press, owed } = await startAtRevolut();
  // Linked this time, and dated on the day on which the bill gets marked. The bank line belongs to
  // the bank's company, so the link names that one.
  linkDocument(bill.invoiceId, addPayment(id, 'deposit', 500, { date: localDay() }), { txnMc: id });
  const asked = await press('bank');
  const { rest, told } = (!asked.ok && asked) || expect.unreachable();
  const payment = { ...(rest ?? expect.unreachable()), fromAccount: REVOLUT_IBAN };
  expect(await pay(core, core, id, payment, undefined, told)).toMatchObject({ status: 'executed' });
  expect(await press('outside')).toMatchObject({ state: 'paid' });
  await refresh();
  business.endPayment('reverted');
  await refresh();
  // A payment known only by its day has to be later than the day of the marking to count as paid
  // anew. The deposit is not; otherwise 680 − 500 would leave a debt of 180.
  expect(owed()).toBe(680);
});

test('a bill whose payment came back before it was paid by card is not owed again', async () => {
  const { core, id, bill, business, refresh, press, owed } = await startAtRevolut();
  // The payment stays on its way, so that it can fail before anybody has marked the bill as paid.
  business.state.takesTime = true;
  const { payment } = succeeded(await press('bank'));
  if (!payment) throw new Error('The bill is not being paid.');
  expect(await pay(core, core, id, payment, payment.idempotencyKey)).toMatchObject({ status: 'on_its_way' });
  await refresh();
  business.endPayment('reverted');
  await refresh();
  expect(owed()).toBe(1180);
  const shown = await core.clock.run(core.bridge.billGet(core.mcId, bill.id));
  expect(shown).toMatchObject({ owedAgain: 'Money for this bill came back, and €1,180.00 is owed.' });
  // The return is older than this marking, so it counts as made good by the card. The warning read
  // just before is the last chance to learn that the money had come back.
  expect(await press('card')).toMatchObject({ ok: true, state: 'paid' });
  await refresh();
  expect(owed()).toBeUndefined();
});

test('a bill whose money came back is not owed any more once it was paid anew on the phone', async () => {
  const { core, id, business, refresh, press, owed } = await startAtRevolut();
  const { payment } = succeeded(await press('bank'));
  if (!payment) throw new Error('The bill is not being paid.');
  expect(await pay(core, core, id, payment, payment.idempotencyKey)).toMatchObject({ status: 'executed' });
  await refresh();
  await core.clock.jump(DAY_MS);
  business.endPayment('reverted');
  await refresh();
  expect(owed()).toBe(1180);
  const { name: partnerName, iban: partnerAccount } = SUPPLIERS.chandler;
  const anew = { date: '2026-06-16', partnerName, partnerAccount };
  // Payee, account and sum fit, but the narrative does not name the bill. That is too little to
  // clear the debt, as it may have paid something else.
  addPayment(id, 'in other words', 1180, { ...anew, narrative: '2026' });
  await refresh();
  expect(owed()).toBe(1180);
  // The same transfer, now with the reference of the payment that came back. That ties it to the
  // bill without a link made by hand, and the debt is gone.
  addPayment(id, 'anew', 1180, { ...anew, narrative: payment.reference });
  await refresh();
  expect(owed()).toBeUndefined();
});
