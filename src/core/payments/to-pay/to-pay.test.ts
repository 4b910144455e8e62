/*
 * Runs a signed-in core against a simulated service and bank, and checks what a person sees and
 * can do with supplier bills still to be paid. A test puts bills into the sandbox, calls the core
 * through its bridge, and compares the view, the answer or the requests that were made. The
 * sandbox's bills are live objects, so tests change them in place to stand for what colleagues or
 * the service do meanwhile. Orders and bill events made on the sandbox's side are mostly followed
 * by a sync before the core is asked about them. Amounts in bills and orders are in minor units,
 * whereas payments and linked documents use whole currency units.
 */
import { describe, expect, test } from 'vitest';
import { bankBudget, bankRequestsLeft, budgetHost } from '#core/bank/request-budget';
import { refresh } from '#core/budget/network/rates';
import { linkDocument } from '#core/documents/links';
import { sql } from '#core/store/db';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import type { Bill, NewBill } from '#sandbox/network/bills/bills';
import { lockRows } from '#sandbox/network/budget/locks';
import { now } from '#shared/clock';
import { DAY_MS, HOUR_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { inKeychain, setUpPaymentKey } from '#testing/addon';
import { connectBank } from '#testing/fixtures/bank';
import { logPlan } from '#testing/fixtures/budget';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { logOf } from '#testing/fixtures/log';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { EUR_ACCOUNT, USD_ACCOUNT } from '#testing/fixtures/portal';
import { startProvisioning, succeeded } from '#testing/fixtures/provisioning';
import { sampleFile } from '#testing/fixtures/sample-files';
import { type SignedInCore, signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { companyPeople } from '../bills/client/people';
import { markExecuted, recordIntent } from '../intents';
import { apaFromBill, holdbackForOf } from './facts/apa';
import { orderBook } from './facts/orders';
import { rememberAct } from './kept';
import { seatOf } from './view/seat';

/**
 * The country is France although the IBAN begins with MT, so the “France” expected in the view
 * shows that the country comes from this field and not from the account number.
 */
const MARKET = { name: 'Gozo Market Ltd', iban: 'MT78HRBR22013000000040018823761', country: 'FR' };

/** A bill that has been read, for €1,298.00 unless told otherwise. */
function receive({ sandbox }: Pick<SignedInCore, 'sandbox'>, amount = '129800', more: Partial<NewBill> = {}): Bill {
  const { bills } = sandbox.network;
  const money = { amount, currency: 'EUR', invoice_number: 'KM-5144', issue_date: '2026-06-14' };
  // The extra fields are spread last and replace whole objects. A test that passes its own money
  // therefore loses the amount, number and date given here, which is why such calls pass an empty
  // amount.
  const bill = bills.create(AURELIA, { source: { channel: 'upload' }, payee: MARKET, money, ...more }, null);
  // Without this move the bill would not have reached to_review, the state in which it waits for a
  // decision.
  bills.move(bill, 'read', 'to_review', null);
  return bill;
}

/**
 * Reads the bill first because a decision must carry the fingerprint of what was read. Anything
 * changed between the two calls makes the fingerprint stale, and the decision is then refused with
 * code 2604.
 */
async function approve(core: SignedInCore, { id }: Bill) {
  const { bill } = succeeded(await core.bridge.toPayBill(core.mcId, id));
  return core.clock.run(core.bridge.toPayDecide(core.mcId, id, 'approve', null, null, bill.fingerprint));
}

describe('the view', () => {
  test('has the bills of every page, since it adds up what is still to pay', async () => {
    const core = await startProvisioning('manager');
    const bills = Array.from({ length: 5 }, () => receive(core).id);
    // Five bills at two to a page need three pages, so a view that stopped after the first page
    // would show only two.
    core.sandbox.network.bills.settings.pageSize = 2;
    const { open, more } = await core.clock.run(core.bridge.toPayView(core.mcId, true));
    expect([open.map(({ bill }) => bill).sort(), more]).toEqual([bills.sort(), false]);
    const refused = receive(core);
    // One bill that can't be read doesn't fail the view: the five others still come, and more
    // turns true to say that the list is incomplete.
    core.sandbox.failNext(`GET /bills/${refused.id}`, { status: 429 });
    expect(await core.clock.run(core.bridge.toPayView(core.mcId, true))).toMatchObject({
      open: { length: 5 },
      more: true,
    });
  });

  test('says where nobody may pay, as the owner’s approval would seem to be enough', async () => {
    const { bridge, clock, mcId } = await startSignedIn({
      as: 'owner',
      companies: ['aurelia'],
      // Takes away the manager and the operator before sign-in. The owner who remains can approve,
      // but nobody is left who can pay.
      prepare({ network: { directory, members } }) {
        for (const who of ['manager', 'operator'] as const)
          members.remove(directory.membership(DEMO_PEOPLE[who], { uid: AURELIA }));
      },
    });
    const { seat } = await clock.run(bridge.toPayView(mcId, true));
    expect(seat).toMatchObject({ canApprove: true, hasNoPayer: true });
    // Blanks the abilities of everybody but the signed-in person. An empty list must not be read
    // as proof that nobody can pay, so the seat leaves the flag out altogether.
    const people = (await clock.run(companyPeople(mcId))).map((person) =>
      person.isMe ? person : { ...person, abilities: [] },
    );
    expect(await clock.run(seatOf(mcId, people, null))).not.toHaveProperty('hasNoPayer');
  });

  test('reads only what has changed, and is kept for when the connection drops half way', async () => {
    const core = await startProvisioning('manager');
    const { bridge, mcId, sandbox, clock } = core;
    const bill = receive(core);
    // The summary already fetches the bill. The single request counted below is this one, and the
    // views that follow have to manage with what it brought.
    await clock.run(bridge.toPaySummary([mcId], true));
    await bridge.syncLogPrefer(mcId);
    await clock.advance(2 * SECOND_MS);
    // While the person looked at another tab.
    expect(sandbox.requests(`GET /bills/${bill.id}`)).toHaveLength(1);
    // Counts the budget reports asked for so far, so that the later check covers only what the two
    // views add.
    const reports = sandbox.requests('GET /budget/2026').length;
    const read = () => clock.run(bridge.toPayView(mcId, true));
    expect(await read()).toMatchObject({
      seat: { company: 'Aurelia Yachting Ltd', companyKind: 'Vessel', canPay: true, payerName: 'Odile Ferrand' },
      open: [
        { bill: bill.id, amountMinor: 129_800, country: 'France', from: 'operating', check: { addsMinor: 129_800 } },
      ],
    });
    await read();
    expect(sandbox.requests(`GET /bills/${bill.id}`)).toHaveLength(1);
    // Each bill tells whether its period is locked, and a whole report would take the service a while.
    expect(sandbox.requests('GET /budget/2026')).toHaveLength(reports);

    const second = receive(core, '5000', { kind: 'apa_repay' });
    // Cuts the connection on the second bill alone. The view still answers ok with the first bill
    // and marks itself offline, and the next read completes the list.
    sandbox.dropNext(`GET /bills/${second.id}`);
    expect(await read()).toMatchObject({ ok: true, seat: { offline: true }, open: [{ bill: bill.id }] });
    // The yacht repays the advances with her own money.
    expect((await read()).open.map(({ from }) => from)).toEqual(['operating', 'operating']);
    core.setOnline(false);
    // After a restart without a connection, only what was stored on disk can fill the view. The
    // calls from here go through core, since the destructured bridge was taken before the restart.
    await core.restart();
    expect(await core.clock.run(core.bridge.toPayView(mcId))).toMatchObject({ seat: { offline: true }, error: null });
    // The last view holds both bills, so the complete read replaced the earlier one that was cut
    // short.
    expect(await core.bridge.toPayLastView(mcId)).toMatchObject({ seat: { offline: true }, open: [{}, {}] });
    core.setOnline(true);

    // When a new payee can be paid goes by the service's clock.
    sandbox.network.clockSkewMs = HOUR_MS;
    const { seat } = await core.clock.run(core.bridge.toPayView(mcId, true));
    // Half an hour is margin enough: the service runs an hour ahead, so a seat that used the local
    // clock would show a difference near zero.
    expect(Date.parse(seat?.now ?? '') - now()).toBeGreaterThan(HOUR_MS / 2);

    // Another person on this Mac is shown nothing of it.
    await signIn(core, sandbox, 'captain');
    // Offline again, so whatever the captain saw could only come from what was kept for the
    // manager. The view must fail with an empty list instead.
    core.setOnline(false);
    expect(await core.clock.run(core.bridge.toPayView(mcId))).toMatchObject({
      ok: false,
      open: [],
      seat: { me: { name: 'You' } },
    });
  });

  // The rest is 0 when a bill is wholly paid, a number when the part paid is known, and null when
  // nothing was paid or the rest can't be told.
  test('tells what is left of a bill that was paid in part, or whole', async () => {
    const core = await startProvisioning('manager');
    const [part, lessCredit, open] = [receive(core), receive(core), receive(core, '5000')];
    const [inDollars, partInDollars, inDirhams] = [receive(core), receive(core), receive(core)];
    // The bill is for 1,298.00. Paying 500 leaves 798.00, shown as 79,800, and 1,098 with a credit
    // note of 200 leaves 0. In another currency, 1,450 dollars count as the whole, while for 500
    // dollars or 5,600 dirhams no rest is given.
    for (const [{ id }, amount, currency] of [
      [part, 500, 'EUR'],
      [lessCredit, 1098, 'EUR'],
      [inDollars, 1450, 'USD'],
      [partInDollars, 500, 'USD'],
      [inDirhams, 5600, 'AED'],
    ] as const) {
      const paper = { source: 'bill', external_ref: id, total: 1298 } as const;
      linkDocument(addDocument(core.mcId, paper), addPayment(core.mcId, id, amount, { currency }));
    }
    // The payment was added under the bill's id, so linking the credit note to that id puts it
    // beside the payment: 1,098 + 200 = 1,298.
    linkDocument(addDocument(core.mcId, { document_type: 'credit_note', total: -200 }), lessCredit.id);
    const withoutPaper = receive(core);
    // This payment has no linked document and is tied to its bill only by the intent's billId. It
    // has to lower the rest just as a linked one does.
    markExecuted(recordIntent(core.mcId, { ...FUEL_PAYMENT, amount: 500, billId: withoutPaper.id }, 'part').id, 'part');
    const view = await core.clock.run(core.bridge.toPayView(core.mcId, true));
    const shown = [part, withoutPaper, lessCredit, inDollars, partInDollars, inDirhams, open].map(({ id }) =>
      view.open.find(({ bill }) => bill === id),
    );
    expect(shown.map((bill) => bill?.restMinor)).toEqual([79_800, 79_800, 0, 0, null, null, null]);
    // What was paid is on the budget line already.
    expect(shown[0]?.check?.addsMinor).toBe(79_800);
  });

  test('says nothing is paid of a bill whose payment a colleague has only begun at the bank', async () => {
    const core = await startProvisioning('manager');
    // The bill's document is linked below to a bank transfer of which this computer has no row, so
    // the link alone must not count as money paid.
    const { id } = receive(core);
    // The link comes by the log at once, and the payment's row later or, if they have left the company, never.
    linkDocument(addDocument(core.mcId, { source: 'bill', external_ref: id, total: 1298 }), '4711');
    const shown = async () => (await core.clock.run(core.bridge.toPayView(core.mcId, true))).open[0]?.restMinor;
    // The transfer id is the one that the document is linked to. It ties the colleague's payment
    // from the log to this bill.
    const begun = { amount: 1298, currency: 'EUR', idempotency_key: 'theirs', bank_transfer_id: '4711' };
    const { receive: hear } = logOf(AURELIA);
    const byOperator = { actor: `qz:person:${DEMO_PEOPLE.operator.uid}` };
    hear('pay', 'qz:pay:theirs', { ...begun, state: 'approved' }, byOperator);
    // Approved is not yet sent, so the bill still counts as unpaid. Only the sent state brings the
    // rest to 0.
    expect(await shown()).toBeNull();
    hear('pay', 'qz:pay:theirs', { ...begun, state: 'sent' }, byOperator);
    expect(await shown()).toBe(0);
  });

  test('does not wait for one bill before it asks for the next', async () => {
    const core = await startProvisioning('manager');
    // Holds back the answers to both bills until the test lets them go.
    const held = [receive(core), receive(core, '5000')].map(({ id }) => core.sandbox.hold(`GET /bills/${id}`));
    const view = core.bridge.toPayView(core.mcId);
    // Both requests have to arrive while neither has been answered. If the view read the bills one
    // after the other, the second would never arrive and the test would hang here until it timed
    // out.
    await Promise.all(held.map(({ arrived }) => arrived));
    for (const { release } of held) release();
    expect((await core.clock.run(view)).open).toHaveLength(2);
  });

  test('shows each bill beside its order, and proposes one until a person says there is none', async () => {
    const core = await startProvisioning('manager');
    const { bridge, mcId, clock } = core;
    const order = await core.order(100_000);
    await core.sync();
    const open = async () => (await clock.run(bridge.toPayView(mcId))).open[0];
    // The bill is 2,000 above its order of 100,000, which is still within tolerance. As the
    // order's 100,000 is on the budget line already, the check adds only 102,000 − 100,000 =
    // 2,000.
    const bill = receive(core, '102000');
    const proposed = { order, link: 'proposed', tolerance: { result: 'ok' } };
    // The order is committed already, so of the bill only what it asks beyond that is new.
    expect(await open()).toMatchObject({ order: proposed, check: { addsMinor: 2000 } });
    expect(await bridge.toPayOrders(mcId, bill.id)).toMatchObject([{ order, link: 'proposed' }]);

    // An order that isn't in the book is refused before any link is made, so the proposal stays as
    // it was.
    expect(await clock.run(bridge.toPayLink(mcId, bill.id, 'qz:order:gone'))).toMatchObject({
      error: expect.stringMatching(/^This order is not on/),
    });
    succeeded(await clock.run(bridge.toPayLink(mcId, bill.id, order)));
    await core.sync();
    expect(await open()).toMatchObject({ order: { order, link: 'confirmed' } });
    // Linking to null is an answer of its own: the person says that there is no order. It is kept
    // as saidWithoutOrder, and the same order isn't proposed again.
    succeeded(await clock.run(bridge.toPayLink(mcId, bill.id, null)));
    await core.sync();
    const fromNone = { order: null, saidWithoutOrder: true };
    expect(await open()).toMatchObject(fromNone);

    const other = receive(core, '102000');
    // Reads the bill anew each time, because the dismissal below comes from another computer and
    // not from a call of this one.
    const read = async () => succeeded(await clock.run(bridge.toPayBill(mcId, other.id))).bill;
    expect(await read()).toMatchObject({ order: { link: 'proposed' } });
    // Somebody has said so on another computer.
    core.sandbox.network.bills.move(other, 'order_match_dismissed', other.state, null);
    expect(await read()).toMatchObject(fromNone);
    // They were wrong.
    succeeded(await clock.run(bridge.toPayLink(mcId, other.id, order)));
    expect(await read()).toMatchObject({ order: { order, link: 'confirmed' } });
  });

  test('asks of every bill whose supplier has an order that waits for one, such as a deposit', async () => {
    const core = await startProvisioning('manager');
    const { bridge, clock, mcId } = core;
    await core.order(100_000);
    await core.sync();
    const read = async ({ id }: Bill) => succeeded(await clock.run(bridge.toPayBill(mcId, id))).bill;
    const asks = { order: null, mayBeFromOrder: true };
    // At 30,000 against an order of 100,000 the bill is too far off to be proposed as its match.
    // The person is asked instead, and so too at 150,000, above the order.
    const deposit = receive(core, '30000');
    expect(await read(deposit)).toMatchObject(asks);
    expect(await read(receive(core, '150000'))).toMatchObject(asks);
    // The IBAN is still the market's and only the name differs, yet nothing is asked: suppliers
    // are matched to their orders by name here.
    expect(await read(receive(core, '30000', { payee: { ...MARKET, name: 'Bunkeraggi' } }))).not.toMatchObject(asks);
    // Accents, case, hyphens and full stops don't count when names are compared, so this spelling
    // still finds the order.
    const otherwiseWritten = receive(core, '100000', { payee: { ...MARKET, name: 'GÖZO-MARKET L.T.D.' } });
    expect(await read(otherwiseWritten)).toMatchObject({ order: { link: 'proposed' } });
    // Replaces the whole money object to set the date. A bill dated some weeks before the order is
    // still asked about, but one from the December before is too old to belong to it.
    const datedOn = (issue_date: string) => ({ money: { amount: '30000', currency: 'EUR', issue_date } });
    expect(await read(receive(core, '', datedOn('2026-05-20')))).toMatchObject(asks);
    expect(await read(receive(core, '', datedOn('2025-12-20')))).not.toMatchObject(asks);
    // Once the person has said that there is no order, the question must not come back.
    succeeded(await clock.run(bridge.toPayLink(mcId, deposit.id, null)));
    expect(await read(deposit)).not.toMatchObject(asks);
  });

  test('asks of a yard’s last bill too, though its order counts as billed once the work is done', async () => {
    const core = await startProvisioning('manager');
    const { bridge, clock, mcId, sandbox } = core;
    const order = await core.order(100_000);
    // Adds a bill that names the order and is already approved, because it is the approved bills
    // that use up an order.
    const stage = (amount: string) => {
      const bill = receive(core, amount, { budget: { order } });
      sandbox.network.bills.move(bill, 'decide', 'approved', DEMO_PEOPLE.manager);
    };
    const asks = async (last: Bill) => succeeded(await clock.run(bridge.toPayBill(mcId, last.id))).bill.mayBeFromOrder;
    stage('62000');
    core.aboard('captain').receive(order);
    await core.sync();
    const last = receive(core, '100000');
    // With 62,000 of 100,000 billed and the work received there is no question yet. The next stage
    // of 8,000 brings it to 70,000, and then there is.
    expect(await asks(last)).toBeUndefined();
    stage('8000');
    await core.sync();
    expect(await asks(last)).toBe(true);
    succeeded(await clock.run(bridge.toPayLink(mcId, last.id, order)));
    // 62,000 + 8,000 + 100,000 = 170,000, which is 70,000 above the order and is told as €700.00.
    const words = expect.stringContaining('With its other bills above its order by €700.00');
    expect(await clock.run(bridge.toPayBill(mcId, last.id))).toMatchObject({
      bill: { order: { tolerance: { words } } },
    });
    const toleranceNow = async () =>
      succeeded(await clock.run(bridge.toPayBill(mcId, last.id))).bill.order?.tolerance?.words;
    expect(await toleranceNow()).toContain('needs approving again');
    // Approving the bill answers the warning, so the words no longer ask for approval although the
    // sums are the same.
    sandbox.network.bills.move(last, 'decide', 'approved', DEMO_PEOPLE.manager);
    await core.sync();
    expect(await toleranceNow()).not.toContain('needs approving again');
    // Reopens the last bill so that it no longer counts as approved. The approved stages then come
    // to 62,000 + 8,000 + 30,000 = 100,000, the whole order, and a further bill isn't asked about.
    sandbox.network.bills.move(last, 'reopen', 'to_review', DEMO_PEOPLE.manager);
    stage('30000');
    await core.sync();
    expect(await asks(receive(core, '5000'))).toBeUndefined();
  });

  test('asks of the invoice that follows a pro forma, which would be paid twice', async () => {
    const core = await startProvisioning('manager');
    const { bridge, clock, mcId, sandbox } = core;
    // An order that is paid on its pro forma expects an invoice afterwards for money that has
    // already gone out.
    const order = await core.order(100_000, { pay_by: 'proforma' });
    const proforma = receive(core, '100000', { kind: 'proforma', budget: { order } });
    sandbox.network.bills.move(proforma, 'pay', 'paid', DEMO_PEOPLE.manager);
    await core.sync();
    const read = async ({ id }: Bill) => succeeded(await clock.run(bridge.toPayBill(mcId, id))).bill;
    // The invoice equals the order to the cent and still isn't proposed. It only raises the
    // question, since a match accepted without a thought would have it paid a second time.
    const invoice = receive(core, '100000');
    expect(await read(invoice)).toMatchObject({ order: null, mayBeFromOrder: true });
    succeeded(await clock.run(bridge.toPayLink(mcId, invoice.id, order)));
    await core.sync();
    // Pro forma and invoice together are 200,000 against an order of 100,000, hence €1,000.00
    // above.
    const words = expect.stringMatching(
      /^Its order was paid on the pro forma.* · with its other bills above its order by €1,000\.00/,
    );
    expect(await read(invoice)).toMatchObject({ order: { tolerance: { words } } });
    const adds = (await clock.run(bridge.provOrderBills(mcId, order))).map(({ adds_minor }) => adds_minor);
    // The pro forma fills the order's place and adds nothing, so the invoice adds its full
    // 100,000.
    expect(adds).toEqual([0, 100_000]);
    // Its invoice has come.
    expect((await read(receive(core, '5000'))).mayBeFromOrder).toBeUndefined();

    // The whole of a small order is within what a bill may ask above it.
    const small = await core.order(4_000, { pay_by: 'proforma' });
    sandbox.network.bills.move(
      receive(core, '4000', { kind: 'proforma', budget: { order: small } }),
      'pay',
      'paid',
      null,
    );
    await core.sync();
    const again = await read(receive(core, '3800', { budget: { order: small } }));
    const tolerance = { result: 'reapprove', words: expect.stringMatching(/^Its order was paid on the pro forma/) };
    expect(again).toMatchObject({ order: { tolerance } });
  });

  test('tells of a bill whose order nobody has approved yet', async () => {
    const core = await startProvisioning('manager');
    // An order of this size waits for approval, unlike the orders of 100,000 in other tests. The
    // bill asks for exactly the same sum, so the order's state is the only reason for the result.
    const order = await core.order(2_300_000);
    const { id } = receive(core, '2300000', { kind: 'proforma', budget: { order } });
    const { bill } = succeeded(await core.clock.run(core.bridge.toPayBill(core.mcId, id)));
    const tolerance = { result: 'reapprove', words: expect.stringMatching(/^Its order AUR-.* is not approved yet$/) };
    expect(bill.order).toMatchObject({ approvedAt: null, tolerance });
  });

  test('takes neither a credit note nor a statement for an order’s bill', async () => {
    const core = await startProvisioning('manager');
    await core.order(100_000);
    await core.sync();
    // Gives the proposal and the question together. The amount equals the order's each time, so
    // the kind of document alone decides: an invoice gets both, a credit note or a statement
    // neither.
    const orderOf = async (kind: string) => {
      const { id } = receive(core, '100000', { kind });
      const { bill } = succeeded(await core.clock.run(core.bridge.toPayBill(core.mcId, id)));
      return [bill.order?.link, bill.mayBeFromOrder];
    };
    expect(await orderOf('invoice')).toEqual(['proposed', true]);
    expect(await orderOf('credit_note')).toEqual([undefined, undefined]);
    expect(await orderOf('statement')).toEqual([undefined, undefined]);
  });

  test('proposes an order that was called off only until its bill is settled', async () => {
    const core = await startProvisioning('manager');
    const order = await core.order(100_000);
    // A supplier may bill an order that was cancelled, so it is still proposed while the bill is
    // open, with words that tell of the cancellation.
    core.aboard('captain').step(order, 'cancel', { reason: 'Not needed' });
    await core.sync();
    const bill = receive(core, '100000');
    const orderNow = async () => succeeded(await core.clock.run(core.bridge.toPayBill(core.mcId, bill.id))).bill.order;
    expect(await orderNow()).toMatchObject({
      link: 'proposed',
      tolerance: { words: expect.stringMatching(/was cancelled$/) },
    });
    // Once the bill is paid there is nothing left to decide, and the proposal goes.
    core.sandbox.network.bills.move(bill, 'pay', 'paid', DEMO_PEOPLE.manager);
    await core.sync();
    expect(await orderNow()).toBeNull();
  });

  test('tells that a bill is above its order by its VAT alone', async () => {
    const core = await startProvisioning('manager');
    const order = await core.order(100_000);
    await core.sync();
    // The VAT is 22,000 each time. A bill of 122,000 without it is exactly the order's 100,000, so
    // the words name the VAT. At 132,000 there would still be 110,000, and VAT alone doesn't
    // explain the difference.
    const wordsOf = async (amount: string, named: Partial<NewBill> = {}) => {
      const { id } = receive(core, amount, { vat: { total: '22000' }, ...named });
      return succeeded(await core.clock.run(core.bridge.toPayBill(core.mcId, id))).bill.order?.tolerance?.words;
    };
    const above = 'Above its order by €220.00 (limit €50.00) · needs approving again';
    const told = `Its order seems priced without VAT · ${above}`;
    // The words must be the same whether the order was only proposed or is named on the bill
    // itself.
    expect([await wordsOf('122000'), await wordsOf('122000', { budget: { order } })]).toEqual([told, told]);
    expect(await wordsOf('132000', { budget: { order } })).toMatch(/^Above its order/);
  });

  test('tells that a bill of this year takes money from it, though its order is for the next', async () => {
    const core = await startProvisioning('manager');
    // Delivery in 2027 puts the order on next year's budget. Nothing of it is committed in 2026,
    // the year of the bill's date, so the whole 100,000 is new there.
    const order = await core.order(100_000, { deliver: { from: '2027-01-04T08:00:00Z' } });
    const { id } = receive(core, '100000', { budget: { order } });
    const { bill } = succeeded(await core.clock.run(core.bridge.toPayBill(core.mcId, id)));
    expect(bill.check).toMatchObject({ addsMinor: 100_000, pctAfter: 5 });
  });

  test('tells what a second bill of an order adds once the first has taken the order’s place', async () => {
    const core = await startProvisioning('manager');
    const order = await core.order(100_000);
    // Both bills name one order of 100,000. While neither is approved, the second fits into what
    // the order has committed and adds 0.
    const [first, second] = [
      receive(core, '100000', { budget: { order } }),
      receive(core, '90000', { budget: { order } }),
    ];
    await core.sync();
    const added = async () => {
      const { open } = await core.clock.run(core.bridge.toPayView(core.mcId, true));
      return open.find(({ bill }) => bill === second.id)?.check?.addsMinor;
    };
    expect(await added()).toBe(0);
    // The first bill, once approved, takes up the full 100,000. The order has no room left, and
    // the second bill's 90,000 is new in full.
    core.sandbox.network.bills.move(first, 'approve', 'approved', DEMO_PEOPLE.captain);
    await core.sync();
    expect(await added()).toBe(90_000);
  });

  // Each row gives the pro forma's amount, the invoices paid after it, the invoice now open and
  // what that adds. In the last row, 60,000 less the 50,000 asked ahead leaves 10,000, and 50,000
  // + 40,000 + 10,000 comes to the order's 100,000.
  test.for([
    ['the whole was asked ahead, and is asked once more', 100_000, [], 100_000, 0],
    ['the whole was asked ahead, and the first delivery is invoiced', 100_000, [], 40_000, 0],
    ['after a deposit and a first delivery, the last one is invoiced', 50_000, [40_000], 60_000, 10_000],
  ] as const)('what a pro forma has asked already adds nothing: %s', async ([, ahead, before, asked, adds]) => {
    const core = await startProvisioning('manager');
    const order = await core.order(100_000);
    for (const [index, amount] of [ahead, ...before].entries()) {
      // Only the first amount becomes a pro forma; spreading false adds no field, so the others
      // keep the usual kind.
      const paid = receive(core, String(amount), { ...(index === 0 && { kind: 'proforma' }), budget: { order } });
      core.sandbox.network.bills.move(paid, 'pay', 'paid', DEMO_PEOPLE.captain);
    }
    const invoice = receive(core, String(asked), { budget: { order } });
    await core.sync();
    const { open } = await core.clock.run(core.bridge.toPayView(core.mcId, true));
    expect(open.find(({ bill }) => bill === invoice.id)?.check).toMatchObject({ addsMinor: adds });
  });

  test('offers the supplier’s latest orders too, since a last invoice can come once they count as billed', async () => {
    const core = await startProvisioning('manager');
    const { bridge, mcId, clock, sandbox, sync } = core;
    const order = await core.order(100_000);
    // Receiving the goods and then paying 80,000 of the 100,000 makes the order count as billed.
    // It must stay on offer for the last 20,000.
    succeeded(await clock.run(bridge.provReceive(mcId, order, [])));
    sandbox.network.bills.move(receive(core, '80000', { budget: { order } }), 'pay', 'paid', DEMO_PEOPLE.captain);
    await sync();
    const offered = (bill: Bill) => bridge.toPayOrders(mcId, bill.id);
    const last = receive(core, '20000');
    expect(await offered(last)).toMatchObject([{ order, billed: true }]);
    // The name lacks its “Ltd” and still finds the order, whereas the other name below finds none
    // although it has the same IBAN.
    const otherwiseWritten = receive(core, '20000', { payee: { ...MARKET, name: 'Gozo Market' } });
    expect(await offered(otherwiseWritten)).toMatchObject([{ order }]);
    expect(await offered(receive(core, '20000', { payee: { ...MARKET, name: 'Bunkeraggi' } }))).toEqual([]);
    succeeded(await clock.run(bridge.toPayLink(mcId, last.id, order)));
    await sync();
    const { bill } = succeeded(await bridge.toPayBill(mcId, last.id));
    // 80,000 + 20,000 is exactly the order's 100,000.
    expect(bill.order).toMatchObject({ order, tolerance: { words: 'With its other bills the same as its order' } });
    // An order that counts as billed no longer holds money for its remainder, so the last 20,000
    // is new on the line in full.
    expect(bill.check).toMatchObject({ addsMinor: 20_000 });
    expect(await offered(last)).toEqual([]);
  });

  test('warns of what the AI review stopped, and of a bill that may be paid already, another company’s or forged', async () => {
    const core = await startProvisioning('manager');
    const reviewed = async (check: string, verdict: 'check' | 'stop') => {
      const bill = receive(core);
      // Sets the review's finding directly on the sandbox's bill. The note is made from the
      // check's name, so the expected text proves that the warning is the note of that very check.
      bill.body.review.ai = { verdict, summary: '', at: '', checks: [{ check, verdict, note: `${check}!` }] };
      return succeeded(await core.bridge.toPayBill(core.mcId, bill.id)).bill.warning;
    };
    expect(await reviewed('iban_owner', 'stop')).toBe('iban_owner!');
    expect(await reviewed('iban_changed', 'check')).toBe('iban_changed!');
    expect(await reviewed('duplicate', 'check')).toBe('duplicate!');
    expect(await reviewed('addressed', 'check')).toBe('addressed!');
    expect(await reviewed('sums', 'check')).toBe('sums!');
    // Not every finding becomes a warning: a due date that wants checking stays silent, while the
    // same verdict on a changed IBAN, a duplicate, the addressee or the sums is shown.
    expect(await reviewed('due', 'check')).toBeNull();
  });

  test('holds a bill against the year that it is for, also while its order is still under way', async () => {
    const core = await startProvisioning('manager');
    const { aboard, bridge, clock, mcId, sandbox, sync } = core;
    // Gives 2025 a plan of its own with 400,000 on the order's line, so that the percentage below
    // can only come from that year.
    logPlan(
      sandbox,
      { O03: { annual_minor: 400_000 } },
      { fiscal_year: 2025, status: 'approved', approved_version: 1 },
    );
    const order = await core.order(100_000);
    const captain = aboard('captain');
    // Moves the delivery into December 2025 by writing the order again. The rest of its body is
    // spread in first, since the new body replaces the old one.
    captain.put('prov.order', order, { ...captain.order(order).body, deliver: { from: '2025-12-23T09:00:00Z' } });
    await sync();
    const money = { amount: '140000', currency: 'EUR', issue_date: '2025-12-28' };
    const bill = receive(core, '', { money, budget: { order } });
    await sync();
    const read = succeeded(await clock.run(bridge.toPayBill(mcId, bill.id)));
    // The bill is 140,000 − 100,000 = 40,000 above its order, and 140,000 of the planned 400,000
    // is 35%.
    expect(read.bill.check).toMatchObject({ addsMinor: 40_000, pctAfter: 35 });
  });

  test('compares a bill with its order also in another currency', async () => {
    const core = await startProvisioning('manager');
    // The rates are fetched first, because a bill in dollars can be compared with an order in
    // euros only by converting it.
    await core.clock.run(refresh(core.mcId));
    const order = await core.order(1_000_000);
    await core.sync();
    const toleranceOf = async (amount: string) => {
      const money = { amount, currency: 'USD', issue_date: '2026-06-14' };
      const { id } = receive(core, '', { money, budget: { order } });
      await core.sync();
      return succeeded(await core.clock.run(core.bridge.toPayBill(core.mcId, id))).bill.order?.tolerance;
    };
    // Null means that there is nothing to tell: 9,000 dollars are not above an order of 10,000
    // euros. At 20,000 dollars they are, and the words say “about” because the sum is converted.
    expect(await toleranceOf('900000')).toBeNull();
    expect(await toleranceOf('2000000')).toMatchObject({
      result: 'reapprove',
      words: expect.stringMatching(/^The bill is in USD and its order in EUR: it is about €[\d,]+ above it$/),
    });
  });

  test('tells what an order in another currency did to its line in the plan’s', async () => {
    const core = await startProvisioning('manager');
    await core.clock.run(refresh(core.mcId));
    const order = await core.order(3_000_000, { currency: 'USD' });
    const book = await orderBook(core.mcId);
    // The order is in dollars, but its effect on the line is told in euros, the currency of the
    // plan.
    expect(book.find(order)?.checkWords).toMatch(/^Takes .+ to \d+% · €[\d,.]+ over$/);

    const money = { amount: '4000000', currency: 'USD', issue_date: '2026-06-14' };
    const bill = receive(core, '', { money, budget: { order } });
    const read = succeeded(await core.clock.run(core.bridge.toPayBill(core.mcId, bill.id)));
    expect(read.bill).toMatchObject({ currency: 'USD', check: { currency: 'EUR' } });
    // The bill is 1,000,000 US cents above its order. Without conversion the check would add
    // exactly that, and in euros it is less.
    expect(read.bill.check?.addsMinor).toBeLessThan(1_000_000);
  });
});

describe('a decision', () => {
  test('covers the bill that was seen, and is confirmed with the payment key', async () => {
    const core = await startProvisioning('manager');
    const { bridge, mcId, clock } = core;
    await setUpPaymentKey(core);
    const bill = receive(core);
    const { fingerprint } = succeeded(await bridge.toPayBill(mcId, bill.id)).bill;
    // Sends the same fingerprint on each call, so only the bill and the key's answer differ
    // between the three attempts.
    const decide = () =>
      clock.run(bridge.toPayDecide(mcId, bill.id, 'approve', null, 'approve €1,298.00', fingerprint));

    // Queues one refusal for the next prompt. Cancelling must stop the decision on this computer,
    // which is why no request to decide may have gone out.
    inKeychain(core, ({ refusals }) => refusals.push('canceled'));
    expect(await decide()).toMatchObject({ ok: false, canceled: true, code: 2930 });
    expect(core.sandbox.requests('POST /decide')).toEqual([]);
    // The amount changes after the bill was seen, so the old fingerprint no longer fits. Setting
    // it back makes the same fingerprint valid again: it stands for the contents and not for the
    // time of reading.
    Object.assign(bill.body.money, { amount: '929800' });
    expect(await decide()).toMatchObject({ ok: false, code: 2604 });
    Object.assign(bill.body.money, { amount: '129800' });
    expect(await decide()).toEqual({ ok: true, state: 'approved', via: 'touch_id' });
    const [shown] = (await clock.run(bridge.toPayView(mcId))).open;
    expect(shown?.approvals).toMatchObject([{ isMe: true, via: 'touch_id' }]);
  });

  test('asks beside an approved bill for the same, as both would be paid at a bank that can’t be read', async () => {
    const core = await startProvisioning('manager');
    // No bank is connected in this test, so the comparison can rest only on bills that are already
    // approved.
    await setUpPaymentKey(core);
    // Receives a bill, gives it its own number and date, and tries to approve it. The sync
    // afterwards matters, as each later bill is compared with those approved before it.
    const add = async (number: string, more: Partial<NewBill> = {}, amount = '2562000', issue_date = '2026-06-14') => {
      const bill = receive(core, amount, more);
      Object.assign(bill.body.money, { invoice_number: number, issue_date });
      const answer = await approve(core, bill);
      await core.sync();
      return answer;
    };
    expect(await add('31/2026')).toMatchObject({ ok: true });
    const error = expect.stringContaining('The same sum is already approved for this supplier (“31/2026”');
    const told = [expect.any(String)];
    const printed = { payee: { ...MARKET, name: 'GOZO MARKET LTD' } };
    expect(await add('FPR 31/26', printed)).toMatchObject({ ok: false, error, told });
    // The name is quite different but the IBAN is the market's, and the account is enough to
    // recognise the supplier.
    const underTradingName = { payee: { ...MARKET, name: 'Xlendi Provisions' } };
    expect(await add('31-2026', underTradingName)).toMatchObject({ ok: false, error });
    // The sum is the same, but number and date both differ, so this passes as a bill of its own.
    expect(await add('32/2026', {}, '2562000', '2026-06-13')).toMatchObject({ ok: true });
    const corrected = expect.stringContaining('already approved for this supplier (“32/2026”)');
    // Here the sum differs and the number gives it away: “32/2026-R” is taken for a corrected
    // “32/2026”.
    expect(await add('32/2026-R', {}, '2400000')).toMatchObject({ ok: false, error: corrected });
    // A pro forma has a number of its own.
    expect(await add('AP-7', { kind: 'proforma' })).toMatchObject({ ok: false, error });
    // An invoice may ask for less than its pro forma did.
    expect(await add('AP-8', { kind: 'proforma' }, '900000')).toMatchObject({ ok: true });
    const about = expect.stringContaining('About the same sum is already approved for this supplier (“AP-8”)');
    // 8,600.00 against a pro forma of 9,000.00 is close enough to be told as about the same sum.
    expect(await add('40/2026', {}, '860000')).toMatchObject({ ok: false, error: about });
  });

  test('that the service wants confirmed anew is confirmed once more, and no oftener', async () => {
    const core = await startProvisioning('manager');
    await setUpPaymentKey(core);
    const bill = receive(core);
    // Both refusals share status and code and differ only in why, which decides whether the core
    // tries again.
    const refusal = (why: string) => ({
      status: 403,
      body: { error: { innererror: { code: 2930 }, details: { why } } },
    });
    core.sandbox.failNext('POST /decide', refusal('signature'));
    expect(await approve(core, bill)).toMatchObject({ code: 2930, why: 'signature' });
    core.sandbox.failNext('POST /decide', refusal('stale'));
    expect(await approve(core, bill)).toMatchObject({ ok: true });
    // The refusal for the signature took one request and was not repeated. The stale one took two,
    // the first refused and the second accepted, which makes three.
    expect(core.sandbox.requests('POST /decide')).toHaveLength(3);
  });

  test('needs an open period, a reason to reject, and a connection', async () => {
    const core = await startProvisioning('manager');
    const { bridge, mcId, sandbox } = core;
    await setUpPaymentKey(core);
    const bill = receive(core);
    // Reads the fingerprint just before each attempt, so a refusal can only be about the reason
    // and not about an outdated bill.
    const reject = async (reason: string | null) => {
      const { fingerprint } = succeeded(await bridge.toPayBill(mcId, bill.id)).bill;
      return core.clock.run(bridge.toPayDecide(mcId, bill.id, 'deny', reason, null, fingerprint));
    };
    const locks = lockRows(sandbox.network, AURELIA);
    // The lock reaches to the end of June and so covers the bill's date of 14 June. Taking it off
    // the list again opens the period for the steps below.
    locks.push({ through: '2026-06-30', by: '', by_name: '', at: '', note: null });
    expect(await approve(core, bill)).toMatchObject({ code: 2885 });
    expect(await core.clock.run(bridge.toPayView(mcId))).toMatchObject({
      open: [{ locked: { through: '2026-06-30' } }],
    });
    locks.pop();
    expect(await reject(null)).toMatchObject({ ok: false });
    expect(await reject('Not ours')).toMatchObject({ ok: true, state: 'denied' });
    const rejected = expect.stringMatching(/^\w+ \w+ has rejected this bill: Not ours$/);
    expect(await approve(core, bill)).toMatchObject({ code: 2602, error: rejected });
    core.host.machine.online = false;
    // The fingerprint “x” fits no bill, yet the answer is about the connection: that is checked
    // before the bill is compared.
    expect(await bridge.toPayDecide(mcId, bill.id, 'approve', null, null, 'x')).toMatchObject({ offline: true });
    expect(await bridge.toPayAsk(mcId, bill.id, { via: 'ask', title: null }, 'Why?')).toMatchObject({
      error: expect.stringContaining('the question goes when you are online'),
    });
  });
});

describe('paying', () => {
  test('begins one payment, which is opened again without an account or a confirmation', async () => {
    const core = await startProvisioning('manager');
    const { bridge, mcId, clock } = core;
    await setUpPaymentKey(core);
    await connectBank(core);
    const bill = receive(core);
    succeeded(await approve(core, bill));
    // Takes the input as it comes, so that calls can leave out the account or name what was seen.
    const pay = (input: object) => clock.run(bridge.toPayPay(mcId, bill.id, input));
    expect(await pay({})).toEqual({ ok: false, code: 2605, error: 'Pick the account to pay from' });

    // A payee that was added just now can be paid only a day later. Until then paying gives 2608,
    // and the view tells the time as payableAt.
    bill.payeeAddedAt = core.sandbox.network.nowIso();
    const account = { fromAccount: EUR_ACCOUNT.number };
    expect(await pay(account)).toMatchObject({ code: 2608 });
    const payableAt = new Date(Date.parse(bill.payeeAddedAt) + DAY_MS).toISOString();
    const view = await clock.run(bridge.toPayView(mcId));
    expect(view).toMatchObject({
      open: [{ payableAt }],
      accounts: expect.arrayContaining([expect.objectContaining({ number: EUR_ACCOUNT.number, mc: mcId })]),
    });
    // The account was misread, and the right one is known.
    const { iban } = bill.body.payee;
    bill.body.payee.iban = 'DE89370400440532013000';
    // The edit is recorded as an event because the view doesn't fetch a bill again while nothing
    // about it has changed.
    core.sandbox.network.bills.move(bill, 'edit', 'approved', null);
    expect((await clock.run(bridge.toPayView(mcId))).open[0]?.payableAt).toBeUndefined();
    Object.assign(bill.body.payee, { iban });
    bill.payeeAddedAt = undefined;

    // What the person saw is compared before anything is begun, so a payment meant for other
    // contents stops with 2604.
    expect(await pay({ ...account, seen: 'another bill' })).toMatchObject({ code: 2604 });
    const begun = succeeded(await pay(account));
    expect(begun).toMatchObject({ via: 'touch_id', payment: { amount: 1298, status: 'pending' } });
    // The queued refusal would cancel any prompt. Since the second call still succeeds, with via
    // null and the same payment, it asked for no key and began nothing new.
    inKeychain(core, ({ refusals }) => refusals.push('canceled'));
    expect(await pay({})).toEqual({ ok: true, via: null, payment: begun.payment });
    // However often the bill was pressed, one row is left: the refused attempts leave no payment
    // behind.
    expect(sql('SELECT count(*) FROM outgoing_payments').pluck().get()).toBe(1);
  });

  test.each(['toPayPay', 'billPay'] as const)(
    '%s says what stops a payment before it asks for the payment key',
    async (pays) => {
      const core = await startProvisioning('manager');
      const { bridge, mcId, clock, sandbox } = core;
      await setUpPaymentKey(core);
      const { id } = await connectBank(core);
      const bill = receive(core);
      succeeded(await approve(core, bill));
      // Makes the service want a confirmation for every act, so a missing prompt below can only
      // mean that the payment was stopped earlier.
      sandbox.network.bills.settings.confirmsEveryAct = true;
      const prompts = () => inKeychain(core, (keychain) => keychain.prompts.length);
      // Approving may have prompted already, so the prompts are compared with this count and not
      // with zero.
      const before = prompts();
      const press = ({ number: fromAccount }: typeof EUR_ACCOUNT): Promise<object> =>
        clock.run<object>(bridge[pays](mcId, bill.id, { method: 'bank', fromAccount }));
      const refusal = (words: string) => ({ ok: false, error: expect.stringContaining(words) });

      expect(await press(USD_ACCOUNT)).toMatchObject(refusal('account in EUR'));
      const company = sandbox.network.directory.company(DEMO_COMPANIES.aurelia);
      // The limit of 1,000 lies below the bill's 1,298. The companies are refreshed after each
      // change of the rules, as the core goes by its own copy of them.
      company.rules = { payment_limit: { amount: 1000, currency: 'EUR' } };
      await clock.run(bridge.companiesRefresh());
      expect(await press(EUR_ACCOUNT)).toMatchObject(refusal('limit of €1,000'));
      company.rules = {};
      await clock.run(bridge.companiesRefresh());
      // Uses up the bank's request budget until five are left, too few to send a payment. The
      // refusal then says when it can be sent.
      while (bankRequestsLeft(id) > 5) bankBudget().admit(budgetHost(id), id);
      expect(await press(EUR_ACCOUNT)).toMatchObject(refusal('This payment can be sent from'));
      // After three refusals no prompt has appeared and the bill is still approved, so it can be
      // paid once the obstacle is gone.
      expect([prompts(), bill.state]).toEqual([before, 'approved']);
    },
  );

  test('a bank that was disconnected is not offered to pay from', async () => {
    const core = await startProvisioning('manager');
    const { bridge, clock, mcId } = core;
    const { id } = await connectBank(core);
    const accounts = async () => (await clock.run(bridge.toPayView(mcId))).accounts.length;
    expect(await accounts()).toBeGreaterThan(0);
    expect(await clock.run(bridge.bankDisconnectConnection(id))).toEqual({ ok: true });
    expect(await accounts()).toBe(0);
  });

  test('a bill paid on another Mac is not this person’s', async () => {
    const core = await startProvisioning('manager');
    const bill = receive(core);
    const { uid, name } = DEMO_PEOPLE.operator;
    bill.body.payment = { method: 'outside', paid_at: core.sandbox.network.nowIso() };
    core.sandbox.network.bills.move(bill, 'pay', 'paid', { uid, name });
    // The confirmation is a separate event after the payment. It gives the paid bill its matchedOn
    // date.
    core.sandbox.network.bills.move(bill, 'confirmed', 'paid', null);
    expect(await core.clock.run(core.bridge.toPayView(core.mcId))).toMatchObject({
      open: [],
      paid: [{ paid: { on: '2026-06-15', byMe: false, byName: name, matchedOn: expect.any(String) } }],
    });
  });

  test('a bill is no longer this person’s payment once that ended and somebody else paid', async () => {
    const core = await startProvisioning('manager');
    const { sandbox, clock, bridge, mcId } = core;
    const { bills } = sandbox.network;
    const bill = receive(core);
    const [me, other] = [DEMO_PEOPLE.manager, DEMO_PEOPLE.operator];
    bills.move(bill, 'pay', 'paying', me);
    // Leaves a note on this computer that the manager paid with Touch ID. It must not be held
    // against the bill for good, or the colleague's payment would be shown as the manager's.
    rememberAct(mcId, bill.id, 'paid', 'touch_id');
    // Puts the end of the payment clearly later than the remembered act, so the order of the two
    // is not in doubt.
    await clock.advance(MINUTE_MS);
    bills.move(bill, 'payment_ended', 'approved', me);
    bills.move(bill, 'pay', 'paid', other);
    expect(await clock.run(bridge.toPayView(mcId))).toMatchObject({
      paid: [{ paid: { byMe: false, byName: other.name, via: null } }],
    });
  });

  test('a bill that was marked as paid by mistake is corrected and paid after all', async () => {
    const core = await startProvisioning('manager');
    const { bridge, mcId, clock } = core;
    await setUpPaymentKey(core);
    await connectBank(core);
    // The amount was entered as €129.80 instead of €1,298.00, one digit short.
    const bill = receive(core, '12980');
    const proofPath = await sampleFile({}, 'slip.jpg');
    succeeded(await approve(core, bill));
    succeeded(await clock.run(bridge.toPayPay(mcId, bill.id, { method: 'outside', proofPath })));
    const fields = { money: { amount: '129800', currency: 'EUR' } };
    // A paid bill can't be edited, so it has to be reopened first, and the view offers just that.
    expect(await clock.run(bridge.billAct(mcId, bill.id, 'edit', { fields }))).toMatchObject({ ok: false });
    expect(await clock.run(bridge.toPayView(mcId))).toMatchObject({ open: [], paid: [{ can: { reopen: true } }] });
    succeeded(await clock.run(bridge.billAct(mcId, bill.id, 'reopen')));
    // The answer to a question does not bring back the earlier approval.
    succeeded(await clock.run(bridge.billAct(mcId, bill.id, 'ask', { question: 'Which berth?' })));
    // An edit without any fields answers the question. The bill goes back to to_review and not to
    // approved, so the new amount needs an approval of its own.
    succeeded(await clock.run(bridge.billAct(mcId, bill.id, 'edit', { fields: {} })));
    const open = [{ state: 'to_review', canCorrect: true }];
    expect(await clock.run(bridge.toPayView(mcId))).toMatchObject({ open, paid: [] });
    succeeded(await clock.run(bridge.billAct(mcId, bill.id, 'edit', { fields })));
    succeeded(await approve(core, bill));
    const order = { method: 'bank', fromAccount: EUR_ACCOUNT.number };
    expect(await clock.run(bridge.toPayPay(mcId, bill.id, order))).toMatchObject({ payment: { amount: 1298 } });
  });

  test('a bill that is paid while the lists are read counts once', async () => {
    const core = await startProvisioning('manager');
    const { sandbox, clock, bridge, mcId } = core;
    const bill = receive(core);
    // Holds only the list of paid bills, to leave a gap between the answers to the two lists.
    const paidList = sandbox.hold(({ query }) => query.state === 'paid');
    const view = bridge.toPayView(mcId);
    await paidList.arrived;
    // Waits until the open list has been answered with the bill still in it. If the bill were paid
    // sooner, it would be in one list only and the overlap would not be tested.
    await expect
      .poll(() => sandbox.requests(({ query, status }) => query.state === 'open' && status === 200))
      .not.toEqual([]);
    bill.body.payment = { method: 'outside', paid_at: sandbox.network.nowIso() };
    sandbox.network.bills.move(bill, 'pay', 'paid', DEMO_PEOPLE.operator);
    paidList.release();
    // The bill came back in both lists, first as open and then as paid. The later state has to
    // win, or it would be added up as still to pay.
    expect(await clock.run(view)).toMatchObject({ open: [], paid: [{ bill: bill.id, paid: { on: '2026-06-15' } }] });
  });
});

test('a question goes to whom the service names, or to the supplier by a link', async () => {
  const core = await startProvisioning('manager');
  const { bridge, mcId } = core;
  const bill = receive(core);
  // The question has spaces around it by default. The view shows it trimmed, and one that consists
  // of spaces alone is refused as empty.
  const ask = (to: object, question = ' Which charter? ') =>
    core.clock.run(bridge.toPayAsk(mcId, bill.id, { title: 'Helena', ...to } as never, question));
  expect(await ask({ via: 'ask' }, '  ')).toMatchObject({ error: 'Write your question first' });
  // The answer repeats the title that was passed in, while the view afterwards shows the full name
  // that comes from the service.
  expect(await ask({ via: 'ask' })).toEqual({ ok: true, state: 'needs_info', to: 'Helena', linkSent: false });
  expect(await core.clock.run(bridge.toPayView(mcId))).toMatchObject({
    open: [{ infoNeeded: { what: 'Which charter?', to: 'Helena Voss' } }],
  });
  // Only the way by e-mail sends a link; a question to a colleague reports linkSent as false.
  expect(await ask({ via: 'supplier_email', email: 'bills@market.example' })).toMatchObject({ linkSent: true });
  expect(await ask({ via: 'supplier_email', email: 'no address' })).toMatchObject({ error: 'No such bill' });
});

test('the advance behind a refund is told by its bill, and filled in from the charter', () => {
  const statement = { seq: 1, sentAt: '2026-05-08T09:00:00Z', sentBy: null, doc: null, leftoversMinor: null };
  // The figures add up: 1,000 received + 200 topped up − 700 spent − 0 held back = 500 to refund.
  const figures = { receivedMinor: 1000, topupsMinor: 200, spentMinor: 700, holdbackMinor: 0, refundMinor: 500 };
  const own = {
    period: { id: 'p', name: 'Charter Portofino · May', startsOn: '2026-05-03', endsOn: null },
    charter: { id: null, number: 'AC-1' },
    statement: { ...statement, ...figures, dueBackMinor: null, holdbackFor: 'the wine' },
    acknowledged: null,
  };
  // Top-ups count as received, so 1,000 + 200 gives 1,200. With no dueBackMinor the refund of 500
  // takes its place, and because nothing is held back “the wine” is left out. The place is taken
  // from the period's name, and a missing end becomes an empty text.
  expect(apaFromBill(own, null)).toMatchObject({
    ...{ place: 'Portofino', from: '2026-05-03', until: '', charterRef: 'AC-1', statementOn: '2026-05-08' },
    ...{ receivedMinor: 1200, dueBackMinor: 500, heldBackWhat: null, acknowledged: null },
  });
  // Without a field for it, what the money is held back for is taken from the start of the note's
  // sentence, in lower case and without the words that follow.
  expect(holdbackForOf({ note: 'The engine parts are to come.' })).toBe('the engine parts');
  // The field outweighs the note when both are there, and is trimmed.
  expect(holdbackForOf({ holdback_for: ' the wine ', note: 'The parts are to come.' })).toBe('the wine');
});
