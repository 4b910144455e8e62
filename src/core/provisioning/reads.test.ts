/*
 * Runs the provisioning and budget reads through the bridge, against a log that each test fills
 * with its own records. A test starts the core, writes rows with logged, sometimes queues an
 * answer of the service with answerNext, and then checks what the bridge returns. Writing a row
 * again under the same id replaces it, and null removes it, so later steps of a test depend on the
 * rows that earlier steps left. Amounts are in minor units, and the day on which the tests run is
 * 15 June 2026. The last two tests call their functions directly, without a core.
 */
import { expect, test } from 'vitest';
import { linesOf } from '#core/budget/store';
import { linkDocument } from '#core/documents/links';
import { documentRow } from '#core/documents/rows';
import { currentPersonUid, updateSession } from '#core/identity/session-store';
import { apaQzid, budgetQzid, docQzidOf } from '#core/sharing/program-ids';
import { sql } from '#core/store/db';
import { exchange, keep as keepRates } from '#core/store/exchange-rates';
import { LAST_ORDER } from '#shared/budget/plan/bodies';
import { HOUR_MS } from '#shared/days';
import type { OrderBody } from '#shared/provisioning/records';
import type { JsonRecord } from '#shared/values';
import { logPlan } from '#testing/fixtures/budget';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { startWithLoggedOrders } from '#testing/fixtures/logged-orders';
import { orderBody } from '#testing/fixtures/order-rows';
import { succeeded } from '#testing/fixtures/provisioning';
import { AURELIA } from '#testing/sync-log';
import { approvalStale, orderFingerprint } from './orders/approval';
import { periodLabel } from './trips';

const id = (name: string) => `qz:prov:${name}`;
const CHARTER = 'qz:rec:charter';
/**
 * Used only to try saving a period, which is refused once the app has been offline too long.
 */
const JULY_TRIP = { kind: 'owner_trip', starts_on: '2026-07-04', ends_on: '2026-07-11' };
/**
 * The approval on 10 June matters beyond the status: where an order has no delivery day, the tests
 * below count its days from this date.
 */
const APPROVED = { approvals: [{ at: '2026-06-10T08:00:00Z' }], supplier_name: 'ABC Foods Ltd' };
const SUBMITTED = { state: 'submitted', submitted: { by: 'chef', at: '2026-06-15T08:00:00Z' } };
/**
 * The leading space, the small letters and the missing Ltd are deliberate, since the payee has to
 * match ABC Foods Ltd all the same. The currency is in small letters for the same reason.
 */
const BILL = { payee: ' abc foods', amountMinor: 11_000, currency: 'eur', date: '2026-06-15' };

/**
 * A bill with landed set, such as freight, is a cost on top of its order and does not stand for
 * the goods. Without it the bill takes the place of the order's own amount.
 */
function billOf(order: string, state: string, amount: number, landed?: string) {
  const money = { amount: String(amount), currency: 'EUR', issue_date: '2026-06-12' };
  return { state, money, payee: { name: 'ABC' }, budget: { order, landed } };
}

test('reading and writing orders down go on at sea and with an expired sign-in, and for the budget also once access was removed', async () => {
  const { bridge, clock, mcId, lines, sandbox, logged } = await startWithLoggedOrders();
  await logged('prov.order', { [id('galley')]: orderBody(10_000, SUBMITTED) });
  // Kept as a function because the same reads must hold in three states: long offline, with an
  // expired sign-in, and with access frozen.
  const read = async () => {
    expect(await bridge.budget2State(mcId)).toMatchObject({ on: true, can: { read: true, txn: true } });
    expect(await bridge.budget2Report(mcId, 2026)).toMatchObject({
      lines: expect.arrayContaining([expect.anything()]),
    });
    expect(await bridge.budget2Movements(mcId, 2026, lines.O03)).toMatchObject({ movements: [] });
    expect(await bridge.provOrders(mcId)).toHaveLength(1);
  };
  // The draft is discarded at the end, so that the next read again finds exactly one order.
  // Submitting has to fail in between, because only writing down works in these states, not
  // sending on.
  const writeDown = async () => {
    const order = { dept: 'galley', kind: 'provisions', funding: 'owner', lines: [{ text: 'Flour', qty_milli: 1000 }] };
    const { qzid } = succeeded(await bridge.provSaveDraft(mcId, null, order));
    await expect(bridge.provSubmit(mcId, qzid)).rejects.toThrow();
    expect(await bridge.provDiscardDraft(mcId, qzid)).toEqual({ ok: true });
  };
  const readHome = async () => expect(await bridge.provHome(mcId)).toHaveProperty('next_trip');
  sandbox.setOffline(true);
  // One hour more than three days, which is just enough for saving a period to be refused below
  // with the words about 3 days.
  await clock.jump(73 * HOUR_MS);
  await read();
  await readHome();
  await writeDown();
  expect(await bridge.b0250SavePeriod(mcId, null, JULY_TRIP)).toMatchObject({
    error: expect.stringContaining('over 3 days'),
  });
  // The sandbox is still offline here, so the expired session comes on top of the first state.
  updateSession({ state: 'expired' });
  await read();
  await readHome();
  await writeDown();
  // After this only read is repeated: the home and the drafts are not expected to outlast the
  // removal of access.
  sql("UPDATE account_access SET state = 'frozen'").run();
  await read();
});

test('an approved order is committed on its line until its bill or a cash payment takes over', async () => {
  const { bridge, mcId, logged, lines } = await startWithLoggedOrders();
  // Looks the line up anew on each call, since its figures change with every row that is logged.
  const galley = async () => (await bridge.budget2Report(mcId, 2026))?.lines.find(({ qzid }) => qzid === lines.O03);
  const expected = async () => (await bridge.provExpected(mcId)).map(({ order }) => order);
  // The first order is for 10,000. The cash order has one line at the fixture's default price,
  // which comes to 2000. The third is merely submitted, and its 70,000 must not show up in any
  // figure of the line.
  await logged('prov.order', {
    [id('billed')]: orderBody(10_000, { ...APPROVED, number: 'AUR-GAL-0001' }),
    [id('cash')]: orderBody([{ line: lines.O03 }], { ...APPROVED, pay_by: 'cash' }),
    [id('waits')]: orderBody(70_000, SUBMITTED),
  });
  await logged('bill', { 'qz:bill:freight': billOf(id('billed'), 'approved', 500, 'freight') });
  // Ordered is 10,000 + 2000. Committed adds the freight bill of 500 to that, because freight does
  // not replace the goods that are still to be billed.
  expect(await galley()).toMatchObject({ ordered_minor: 12_000, committed_minor: 12_500 });
  // The freight bill does not end the wait for the bill of the goods, and an order to be paid in
  // cash waits for no bill at all.
  expect(await expected()).toEqual([id('billed')]);
  expect(await bridge.provCashOrders(mcId)).toMatchObject([{ order: id('cash') }, { order: id('billed') }]);
  // The bill is for 11,000 and 10,000 of it is already committed through its order, so it adds
  // only 1000 to the line.
  const asked = await bridge.budget2BillBudget(mcId, { ...BILL, currency: 'EUR' });
  expect(asked).toMatchObject({ why: 'order', order: id('billed'), check: { adds_minor: 1000 } });

  await logged('bill', { 'qz:bill:goods': billOf(id('billed'), 'approved', 10_400) });
  const paid = { kind: 'expense', amount_minor: -500, date: '2026-06-14', order: id('cash') };
  await logged('cash.move', { 'qz:cash:deposit': paid });
  // 2000 less the deposit of 500 leaves 1500. The other order is gone from the list, as its goods
  // have been billed.
  expect(await bridge.provCashOrders(mcId)).toMatchObject([{ order: id('cash'), left_minor: 1500 }]);
  await logged('cash.move', { 'qz:cash:market': { ...paid, amount_minor: -1400 } });
  // 500 and 1400 in cash make 1900 of the 2000 ordered, which is near enough to end the order, so
  // the last 100 is no longer committed. What remains committed is the two bills, 10,400 + 500.
  expect(await galley()).toMatchObject({ ordered_minor: 0, committed_minor: 10_900, paid_minor: 1900 });
  expect(await expected()).toEqual([]);
  expect(await bridge.provCashOrders(mcId)).toEqual([]);
  const { movements } = await bridge.budget2Movements(mcId, 2026, lines.O03);
  expect(movements.map(({ what }) => what)).toContain('ABC · Freight · AUR-GAL-0001');
  // The order that is only submitted counts for nothing on the line, while the other two have been
  // taken over by a bill or by cash.
  expect((await bridge.provLineOrders(mcId, lines.O03)).map(({ counts }) => counts)).toEqual([
    'nothing',
    'paid',
    'paid',
  ]);
  // The landed total is the order's own 10,000 plus 500 of freight. It does not start from the
  // 10,400 that the goods were billed at.
  expect((await bridge.provOrder(mcId, id('billed')))?.answer.landed).toMatchObject({ total_minor: 10_500 });
});

test('what was agreed on account and paid in cash on the quay counts once, also when its invoice comes all the same', async () => {
  const { bridge, mcId, logged, lines, sandbox } = await startWithLoggedOrders();
  const ordered = { ...APPROVED, number: 'AUR-GAL-0001', pay_by: 'on_account' };
  await logged('prov.order', { [id('fish')]: orderBody(10_000, ordered) });
  // An order agreed on account is offered for cash as well, since it may be settled on the quay
  // after all.
  expect(await bridge.provCashOrders(mcId)).toMatchObject([{ order: id('fish'), left_minor: 10_000 }]);
  const spent = { kind: 'expense', amount_minor: -10_000, date: '2026-06-11', order: id('fish') };
  await logged('cash.move', { 'qz:cash:quay': spent });
  // The same three figures must hold before the invoice, once it is approved and once it is paid.
  const once = { paid_minor: 10_000, committed_minor: 0, ordered_minor: 0 };
  const galley = async () => {
    const here = await bridge.budget2Report(mcId, 2026);
    // The report reckoned here has to give the same totals as the one the sandbox's service makes
    // for that year, so each use of galley also checks that the two sides agree.
    expect(here?.totals).toEqual(sandbox.network.budget.reportOf(AURELIA, 2026)?.totals);
    return here?.lines.find(({ qzid }) => qzid === lines.O03);
  };
  expect(await galley()).toMatchObject(once);
  expect([await bridge.provCashOrders(mcId), await bridge.provExpected(mcId)]).toEqual([[], []]);

  const invoice = { payee: 'ABC Foods Ltd', amountMinor: 10_000, currency: 'EUR', date: '2026-06-12' };
  // The order is still proposed although it is paid, but with a warning: €100 in cash and an
  // invoice of €100 make €200 against the €100 that was approved.
  expect(await bridge.provBillOrder(mcId, invoice)).toMatchObject({
    proposed: { why: 'ABC Foods Ltd · €100.00 approved · €100.00 paid in cash' },
    tolerance: {
      result: 'reapprove',
      words: expect.stringMatching(/^With what was paid in cash above its order by €100/),
    },
  });
  // The cash already counts the full 10,000 of this order on its line, so an invoice for the same
  // 10,000 adds nothing.
  expect(await bridge.budget2BillBudget(mcId, { ...invoice, order: id('fish') })).toMatchObject({
    check: { adds_minor: 0 },
  });
  // Both rounds write the same bill, so the second changes its state and does not add another. The
  // state is passed to expect to tell which round failed.
  for (const state of ['approved', 'paid']) {
    await logged('bill', { 'qz:bill:fish': billOf(id('fish'), state, 10_000) });
    expect(await galley(), state).toMatchObject(once);
  }
  // Dollars from another box are told, too.
  await logged('cash.move', { 'qz:cash:quay': { ...spent, currency: 'USD', amount_minor: -11_000 } });
  const asked = await bridge.provBillOrder(mcId, { ...invoice, bill: 'fish', order: id('fish') });
  // The cash is now in dollars and the invoice in euros, yet the warning must still mention it.
  expect(asked.tolerance?.words).toContain('what was paid in cash');
  // What the supplier still asks after a deposit in cash does count.
  await logged('cash.move', { 'qz:cash:quay': { ...spent, amount_minor: -3000 } });
  await logged('bill', { 'qz:bill:fish': billOf(id('fish'), 'approved', 7000) });
  // The deposit of 3000 and the bill of 7000 make up exactly the 10,000 ordered, so neither hides
  // the other. Before, cash and bill were both for the whole sum and only one of them counted.
  expect(await galley()).toMatchObject({ paid_minor: 3000, committed_minor: 7000 });
});

test('a receipt from the market pays the order that was placed there, or the one that the service ties it to', async () => {
  const { bridge, mcId, logged, lines } = await startWithLoggedOrders();
  // Every order in this test comes to 2000 on the same line, so the committed figure tells how
  // many of them are still open: 4000 for two, 2000 for one.
  const order = (changes: Partial<OrderBody>) => orderBody([{ line: lines.O03 }], { ...APPROVED, ...changes });
  await logged('prov.order', { [id('market')]: order({ pay_by: 'cash' }), [id('deck')]: order({}) });
  const spent = { kind: 'expense', amount_minor: -1800, date: '2026-06-12', what: 'ABC FOODS', doc: 'qz:doc:slip' };
  // Rewrites the one slip with the given changes and returns what is paid, committed and
  // unbudgeted, and which orders are offered for cash. Since spent is spread in afresh, changes
  // from one call do not carry over to the next.
  const after = async (changes: JsonRecord) => {
    await logged('cash.move', { 'qz:cash:slip': { ...spent, ...changes } });
    const report = await bridge.budget2Report(mcId, 2026);
    const galley = report?.lines.find(({ qzid }) => qzid === lines.O03);
    const open = (await bridge.provCashOrders(mcId)).map((row) => row.order);
    return [galley?.paid_minor, galley?.committed_minor, report?.totals.unbudgeted_minor, open];
  };
  // Whoever enters its purchase by hand can still name an order that only seems to be paid.
  const both = [id('market'), id('deck')];
  // The slip of 1800 names no order, but payee, day and amount fit the market order. So it is paid
  // on that order's line, and only the 2000 of the other order stays committed. Had it not fitted,
  // the result would be 0 paid, 4000 committed and 1800 unbudgeted.
  expect(await after({})).toEqual([1800, 2000, 0, both]);
  // The order was priced without VAT.
  const paper = addDocument(mcId, { vendor_name: 'ABC Foods', document_type: 'receipt', total: 26.2, subtotal: 21.65 });
  const doc = docQzidOf(documentRow(paper) ?? {});
  // The slip of 2620 is too far from 2000, but its paper gives a subtotal of 21.65, and 2165 is
  // within a tenth. The line is still charged the full 2620 that was paid.
  expect(await after({ amount_minor: -2620, doc })).toEqual([2620, 2000, 0, both]);
  // Two slips of one purchase.
  await logged('cash.move', { 'qz:cash:more': { ...spent, amount_minor: -700, doc: 'qz:doc:more' } });
  // Neither 1100 nor 700 is near 2000 alone, but together they make 1800 and pay the order.
  expect(await after({ amount_minor: -1100 })).toEqual([1800, 2000, 0, both]);
  // With another payee on one slip the two no longer add up. The 700 left over pays nothing
  // either, so all 1800 is unbudgeted and both orders stay committed.
  expect(await after({ amount_minor: -1100, what: 'Ship Stores' })).toEqual([0, 4000, 1800, both]);
  // The second slip must go before the cases below, which each change one thing about a single
  // slip.
  await logged('cash.move', { 'qz:cash:more': null });
  // Each case breaks one condition of the match: the payee, a day before the approval, a day too
  // long after it, an amount far below 2000, no receipt, and money from a charterer's box.
  const others = [
    { what: 'Ship Stores' },
    { date: '2026-06-09' },
    { date: '2026-07-12' },
    { amount_minor: -900 },
    { doc: null },
    { box: 'qz:box:charterer' },
  ];
  // The box named in the last case has to be in the log before the loop reaches it.
  await logged('cash.box', { 'qz:box:charterer': { kind: 'charter_apa', currency: 'EUR' } });
  for (const other of others) {
    expect((await after(other))[1], JSON.stringify(other)).toBe(4000);
  }
  // A void slip is no spending at all, so it is missing from the unbudgeted total too, where the
  // cases above would have left it.
  expect(await after({ state: 'void' })).toEqual([0, 4000, 0, both]);

  // What is still owed stays in sight: what was agreed on account, the goods of a later day, the charterer's, and a bill.
  const open: Partial<OrderBody>[] = [
    { pay_by: 'on_account' },
    { deliver: { from: '2026-06-20T08:00:00Z' } },
    { pay_by: 'apa_cash', funding: 'apa' },
    { state: 'billed', links: { bills: ['qz:bill:fish'] } },
    { state: 'sent', links: { bills: ['qz:bill:fish'] } },
  ];
  for (const changes of open) {
    const isBilled = Boolean(changes.links);
    // The bill is logged only for the two cases that link it and is removed for the others, so no
    // case inherits it from the one before.
    await logged('bill', { 'qz:bill:fish': isBilled ? billOf(id('market'), 'approved', 2000) : null });
    await logged('prov.order', { [id('market')]: order({ pay_by: 'cash', ...changes }) });
    // An order on the charterer's advance is not committed on the budget line, which leaves only
    // the 2000 of the other order. In the other cases the market order, or its bill of 2000, still
    // counts beside it.
    const committed = changes.funding === 'apa' ? 2000 : 4000;
    expect((await after({})).slice(0, 3), JSON.stringify(changes)).toEqual([0, committed, 1800]);
  }
  // Nothing is owed any more of last week's, which was as dear.
  await logged('bill', { 'qz:bill:fish': null });
  // Ten at 180 make 1800, exactly the amount of the slip, so by price alone this order would fit
  // better than the one for 2000. It is closed, and so the slip must still go to the open one.
  const before = orderBody([{ line: lines.O03, price_minor: 180 }], { ...APPROVED, pay_by: 'cash', state: 'closed' });
  await logged('prov.order', { [id('market')]: order({ pay_by: 'cash' }), [id('before')]: before });
  expect(await after({})).toEqual([1800, 2000, 0, both]);
  // It may have been for the guests.
  const charter = { kind: 'charter', status: 'confirmed', starts_on: '2026-06-10', ends_on: '2026-06-17' };
  // The charter covers 12 June, the day of the slip, which is why the slip is offered below as a
  // possible cost of its advance.
  await logged('rec.period', { 'qz:rec:june': charter });
  expect(await bridge.budget2AdvanceCosts(mcId, 2026, 'qz:rec:june')).toMatchObject([{ target: 'qz:cash:slip' }]);
  const charge = (charged: boolean) =>
    bridge.budget2ChargeAdvance(mcId, 2026, 'qz:rec:june', ['qz:cash:slip'], charged);
  expect(await charge(true)).toEqual({ ok: true });
  // Once charged to the advance, the slip leaves the budget altogether: nothing is paid, nothing
  // is unbudgeted, and the market order is committed again.
  expect(await after({})).toEqual([0, 4000, 0, both]);
  await charge(false);
  expect(await after({})).toEqual([1800, 2000, 0, both]);
  await logged('prov.order', { [id('deck')]: order({ links: { cash_moves: ['qz:cash:slip'] } }) });
  // The slip's name no longer fits any order, so only the link ties it, and it pays the deck order
  // instead. A linked order also leaves the list of open cash orders, whereas one that was merely
  // matched stays on it.
  expect(await after({ what: 'Quay' })).toEqual([1800, 2000, 0, [id('market')]]);
});

test('an order whose paper never was a bill in To Pay waits for none once that is paid, and goes by its own bill if one comes', async () => {
  const { bridge, mcId, logged, lines } = await startWithLoggedOrders();
  const deliver = { from: '2026-06-20T08:00:00Z' };
  const order = (changes: Partial<OrderBody> = {}) =>
    orderBody(10_000, { ...APPROVED, dept: 'deck', deliver, ...changes });
  // Of this order 8000 has come and 2000 is still open, so a payment can settle the first part
  // while the second stays committed.
  const half = order({ state: 'part_received', received_minor: 8000, est_open_minor: 2000 });
  const tied = order({ links: { txns: ['tied'] } });
  await logged('prov.order', {
    [id('ropes')]: order(),
    [id('again')]: order(),
    [id('half')]: half,
    [id('tied')]: tied,
  });
  // Returns what is paid and committed on the deck's line, and how many orders still wait for a
  // bill.
  const waiting = async () => {
    const deck = (await bridge.budget2Report(mcId, 2026))?.lines.find(({ qzid }) => qzid === lines.O07);
    return [deck?.paid_minor, deck?.committed_minor, (await bridge.provExpected(mcId)).length];
  };
  const paper = (fields: Parameters<typeof addDocument>[1] = {}) =>
    addDocument(mcId, { vendor_name: 'ABC FOODS', issue_date: '2026-06-11', ...fields });
  const slip = (fields: Parameters<typeof addDocument>[1] = {}) => paper({ document_type: 'receipt', ...fields });
  // Links a paper to a payment by the payment's name. Calling it twice with one name puts two
  // papers on the same payment, which a few cases below rely on.
  const paid = (payment: string, document: number, amount = 100) =>
    linkDocument(document, addPayment(mcId, payment, amount), { force: true });
  await logged('bill', { 'qz:bill:rejected': billOf('', 'denied', 10_000) });
  // This paper came in as a bill that was then denied. It is created now but paid only further
  // down, so the first figures do not include it.
  const invoice = paper({ source: 'bill', external_ref: 'rejected' });
  // Most of these payments must not settle an order: another supplier, a paper from before the
  // approval, a bill in To Pay together with its slip, and a payment of 5 on an order of 100. Only
  // the 80 for what came and the tied one count.
  paid('elsewhere', paper({ vendor_name: 'Ship Stores' }));
  paid('before', paper({ issue_date: '2026-06-05' }));
  paid('for what came', paper({ total: 80 }), 80);
  paid('in To Pay', paper({ source: 'bill', external_ref: 'other' }));
  paid('in To Pay', slip());
  paid('tied', slip());
  paid('in part', paper(), 5);
  // Paid is 8000 for the goods that came plus 10,000 for the tied order. Committed is the two
  // untouched orders of 10,000 each and the open 2000 of the half-received one, and these three
  // are the ones that wait.
  expect(await waiting()).toEqual([18_000, 22_000, 3]);

  paid('from Records', invoice);
  paid('from Records', slip());
  // The invoice and the slip belong to one payment, so they settle one order and not two: 10,000
  // moves from committed to paid.
  expect(await waiting()).toEqual([28_000, 12_000, 2]);
  // The order was priced without VAT.
  paid('by card', slip({ issue_date: '2026-07-08', total: 118, subtotal: 100 }), 118);
  // Nothing changes yet, because the slip of 8 July is too late for goods that were due on 20
  // June.
  expect(await waiting()).toEqual([28_000, 12_000, 2]);
  await logged('prov.receipt', { [id('fetched')]: { order: id('ropes'), at: '2026-07-08T09:00:00Z', lines: [] } });
  // The receipt shows that the ropes were fetched on 8 July, so the slip of that day now fits. Its
  // subtotal of 100 matches the order, while its total of 118 is what gets paid: 28,000 + 11,800
  // is 39,800.
  expect(await waiting()).toEqual([39_800, 2000, 1]);

  await logged('bill', { 'qz:bill:late': billOf(id('ropes'), 'approved', 10_000) });
  await logged('prov.order', { [id('ropes')]: order({ state: 'billed', links: { bills: ['qz:bill:late'] } }) });
  // The order's own bill goes before the slip that had been matched to it. Committed is that bill
  // of 10,000 and the 2000 still open on the half-received order.
  expect((await waiting())[1]).toBe(12_000);
});

test('an order counts on the line that lists it: the first of its head, in the year of its goods', async () => {
  const { bridge, mcId, logged, lines } = await startWithLoggedOrders();
  // This gives the head O03 two lines in the same year, so that it matters which of them an order
  // falls on.
  expect(await bridge.budget2AddLine(mcId, 2026, 'O03', 'A second galley')).toMatchObject({ ok: true });
  const deliver = { from: '2025-12-28T09:00:00Z', to: '2025-12-28T11:00:00Z', place: 'quay' };
  // It was approved in June 2026 like the other one, but its goods came in December 2025, so it
  // must not appear in the report for 2026.
  const lastYears = orderBody(5000, { ...APPROVED, deliver });
  await logged('prov.order', { [id('food')]: orderBody(10_000, APPROVED), [id('before')]: lastYears });
  const galleys = (await bridge.budget2Report(mcId, 2026))?.lines.filter(({ head }) => head === 'O03') ?? [];
  const listed = await Promise.all(galleys.map(({ qzid }) => bridge.provLineOrders(mcId, qzid)));
  // All 10,000 falls on the first line and none on the second. The 5000 of last year's order is on
  // neither.
  expect(galleys.map((line) => line.ordered_minor)).toEqual([10_000, 0]);
  expect(listed.map((orders) => orders.length)).toEqual([1, 0]);

  const { body, qzid } = linesOf(mcId, budgetQzid(AURELIA, 2026)).find(({ qzid }) => qzid === lines.O03) ?? {};
  // The line keeps its body and only moves behind the second one. It is then no longer the first
  // of its head, and so it lists no order.
  await logged('rec.budget_line', { [qzid ?? '']: { ...body, order: LAST_ORDER + 1 } });
  expect(await bridge.provLineOrders(mcId, lines.O03)).toEqual([]);
});

test('a bill is proposed the nearest order of its payee within a tenth and the days around it', async () => {
  const { bridge, mcId, logged } = await startWithLoggedOrders();
  // The €6.00 of credit asked for leaves €94.00 of this order's €100.00, the figure looked for in
  // the credit words.
  const credit = { state: 'asked', requested_minor: 600 };
  await logged('prov.order', {
    [id('b')]: orderBody(10_000, { ...APPROVED, number: 'B' }),
    [id('a')]: orderBody(10_000, { ...APPROVED, number: 'A', credit }),
    [id('card')]: orderBody(11_000, { ...APPROVED, pay_by: 'card' }),
    [id('off')]: orderBody(11_000, { ...APPROVED, number: 'C', state: 'cancelled' }),
    [id('late')]: orderBody(14_000, { ...APPROVED, number: 'D', state: 'cancelled', send: { via: ['email'] } }),
  });
  // A and B cost the same and are equally near. The order by card and the cancelled C match the
  // bill's 11,000 exactly, but neither is proposed: the one expects no bill, and the other was
  // never sent.
  expect(await bridge.provBillOrder(mcId, BILL)).toMatchObject({
    proposed: { row: { number: 'A' }, why: 'ABC Foods Ltd · €100.00 approved · within 10% of this bill' },
    tolerance: { words: 'Within its order’s tolerance · €10.00 above (limit €50.00)' },
    credit_words: expect.stringContaining('€94.00'),
  });
  const matches = async (changes: object) =>
    (await bridge.provBillOrder(mcId, { ...BILL, ...changes })).proposed !== null;
  // These are the outer edges of a match. A tenth of the order's 10,000 allows 9000 to 11,000, and
  // the days run from three before the approval on 10 June to sixty after it, that is 7 June to 9
  // August.
  for (const near of [{ amountMinor: 9000 }, { date: '2026-06-07' }, { date: '2026-08-09' }]) {
    expect(await matches(near), JSON.stringify(near)).toBe(true);
  }
  // One day beyond either edge. The amount of 11,001 in the loop below likewise misses by a single
  // cent.
  const days = [{ date: '2026-06-06' }, { date: '2026-08-10' }];
  for (const far of [
    ...days,
    { amountMinor: 11_001 },
    { payee: 'ABC Sails' },
    { currency: 'USD' },
    { landed: 'duty' },
  ]) {
    expect(await matches(far), JSON.stringify(far)).toBe(false);
  }
  // The order is named outright, so its distance from the bill does not matter for finding it. The
  // bill is 6000 above the 10,000 approved, more than the limit of €50.00, so it needs approval
  // again.
  expect(await bridge.provBillOrder(mcId, { order: id('a'), amountMinor: 16_000 })).toMatchObject({
    tolerance: { result: 'reapprove' },
    credit_words: expect.stringContaining('€94.00'),
  });
  // Its supplier had it before it was cancelled.
  expect(await bridge.provBillOrder(mcId, { ...BILL, amountMinor: 14_000 })).toMatchObject({
    proposed: { row: { number: 'D' } },
    tolerance: { result: 'reapprove', words: 'Its order D was cancelled' },
  });
  // C is never proposed, but whoever names it is still warned, and the cancellation is told
  // whether or not the currencies agree.
  for (const currency of ['EUR', 'USD']) {
    expect(await bridge.provBillOrder(mcId, { order: id('off'), amountMinor: 11_000, currency })).toMatchObject({
      tolerance: { result: 'reapprove', words: 'Its order C was cancelled' },
    });
  }
  // Of several orders that were quoted without VAT, each bill is from its own, and from none that was cancelled.
  await logged('prov.order', { [id('more')]: orderBody(12_000, { ...APPROVED, number: 'E' }) });
  const numberFor = async (amountMinor: number, taxMinor: number) =>
    (await bridge.provBillOrder(mcId, { ...BILL, amountMinor, taxMinor })).proposed?.row.number;
  // Less its tax the first bill is 10,000 and belongs to A, although its gross 12,100 lies closer
  // to E. The second is 12,000 net and belongs to E, although its gross 14,520 lies near the
  // cancelled D.
  expect([await numberFor(12_100, 2100), await numberFor(14_520, 2520)]).toEqual(['A', 'E']);
});

test('orders are checked, routed and listed for whoever looks, whatever another holds', async () => {
  const plan = { status: 'approved', version: 1, approved_version: 1 } as const;
  const { bridge, mcId, logged, lines, answerNext } = await startWithLoggedOrders('manager', plan);
  const june = { kind: 'charter', name: 'Rossi', starts_on: '2026-06-28', ends_on: '2026-07-04', guests: 8, crew: 9 };
  await logged('rec.period', { [CHARTER]: june });
  await logged('apa.charter', { 'qz:apa:june': { period: CHARTER, received: [{ minor: 1_000_000 }] } });
  const onAdvance = { funding: 'apa', for: { period: CHARTER } };
  // The chosen quote of 150,000 has to replace the 50,000 in the order itself when the order is
  // checked against its budget.
  await logged('prov.quote', { [id('q')]: { for: { order: id('quoting') }, state: 'chosen', amount_minor: 150_000 } });
  await logged('prov.order', {
    [id('over')]: orderBody([{ line: lines.O07, price_minor: 22_345 }, { use: 'crew_mess' }], SUBMITTED),
    [id('apa')]: orderBody([{ price_minor: 70_000 }], { ...APPROVED, ...onAdvance }),
    [id('short')]: orderBody(300_001, { ...SUBMITTED, ...onAdvance }),
    [id('quoting')]: orderBody(50_000, { state: 'quoting', dept: 'deck', made: { by: currentPersonUid() } }),
    [id('theirs')]: orderBody(1, { state: 'draft', made: { by: 'chef' } }),
    [id('odd')]: {
      state: 'teleported',
      lines: [null, { qty_milli: 'x' }],
      deliver: { from: 7, contact: 7 },
      approvals: 3,
      rejected: { at: 'soon' },
    },
  });
  // The deck line has 100,000 to spend, so the quote exceeds it by 50,000 and ten at 22,345 by
  // 123,450. The approved 700,000 leaves 300,000 of the advance, one cent less than the next order
  // asks. The chef's draft is absent, and the malformed order is listed with its unknown state as
  // its words.
  expect(await bridge.provOrders(mcId)).toMatchObject([
    { status_words: 'teleported' },
    { check: { level: 'over', over_by_minor: 50_000 }, quotes: { received: 1, asked: 1 } },
    { waiting_for: 'manager', check: { level: 'over', note: 'The APA is €0.01 short' } },
    { status_words: 'Approved · paid from APA', check: { level: 'amber', apa_left_after_minor: 300_000 } },
    { waiting_for: 'captain', status_words: 'To approve · over plan', check: { over_by_minor: 123_450 } },
  ]);
  expect(await bridge.provOrders(mcId, { period: CHARTER })).toMatchObject([
    { order: id('short') },
    { order: id('apa') },
  ]);
  // Values of the wrong type are read as null, so one odd record does not keep the page from
  // opening.
  const odd = { deliver: { from: null, contact: null }, rejected: { at: null } };
  expect((await bridge.provOrder(mcId, id('odd')))?.answer.order).toMatchObject(odd);
  await logged('prov.order', { [id('back')]: orderBody(1, { ...SUBMITTED, review: { state: 'returned' } }) });
  // Three orders are submitted by now, but the one that was returned is back with whoever made it
  // and waits for no decision.
  expect((await bridge.provWaiting(mcId))?.decide).toHaveLength(2);
  expect(await bridge.provOrder(mcId, id('over'))).toMatchObject({
    answer: { approver: { needs_reason: true, can_decide: true } },
    line: { qzid: lines.O07 },
    moves_from: [{ qzid: lines.O03, left_minor: 1_000_000, movable_minor: 583_331 }],
  });

  answerNext('GET /prov/home', { next_trip: { period: CHARTER, prefs: { in: 6, of: 8, allergies: 1 } } });
  // The preferences come from the service's answer, while the rest of the advance is reckoned from
  // the log, since the answer says nothing of it.
  expect(await bridge.provHome(mcId)).toMatchObject({
    today: { to_approve: { count: 2, over_plan: 2 } },
    next_trip: { apa: { left_minor: 300_000, allowance_minor: 600_000 }, prefs: { in: 6 } },
    trips: [{ label: 'Charter 28 Jun – 4 Jul · Rossi' }],
    departments: [{ dept: 'galley', words: '€10,000 left of €10,000' }, { dept: 'deck' }],
  });
});

test('an order for a charter that was moved names the days on which that is now', async () => {
  const { bridge, mcId, logged } = await startWithLoggedOrders();
  await logged('rec.period', {
    [CHARTER]: { kind: 'charter', name: 'Rossi', starts_on: '2026-07-05', ends_on: '2026-07-11' },
  });
  // This is the label that was stored with the order while the charter still had its earlier days.
  const label = 'Charter 28 Jun – 4 Jul · Rossi';
  // Due on the day of the test, so that the order also appears among today's deliveries on the
  // home.
  const deliver = { from: '2026-06-15T12:00:00Z', to: '2026-06-15T13:00:00Z' };
  await logged('prov.order', {
    [id('guests')]: orderBody(1, { ...APPROVED, deliver, for: { period: CHARTER, label } }),
    [id('crew')]: orderBody(1, { ...APPROVED, for: { period: CHARTER, label: 'Crew mess' } }),
  });
  const now = 'Charter 5–11 Jul · Rossi';
  const listed = await bridge.provOrders(mcId, { group: 'all' });
  // Only the label made from the charter's days is renewed. Crew mess belongs to the same charter,
  // but it is a name of its own and stays.
  expect(listed.map((order) => order.for?.label).sort()).toEqual([now, 'Crew mess']);
  expect((await bridge.provOrder(mcId, id('guests')))?.answer.order.for?.label).toBe(now);
  expect((await bridge.provHome(mcId)).today.deliveries).toMatchObject([{ for: now }]);
});

test('an order is named from the day after its delivery until it is received or nothing of it is committed', async () => {
  const { bridge, mcId, logged } = await startWithLoggedOrders();
  const sent = (changes: Partial<OrderBody>) => orderBody(10_000, { ...APPROVED, state: 'sent', ...changes });
  const due = (day: string) => ({ deliver: { from: `${day}T08:00:00Z` } });
  // An order without a delivery day is named only when its approval lies long back. This one is
  // from 10 May, while the usual one of 10 June is still too recent.
  const longAgo = { approvals: [{ at: '2026-05-10T08:00:00Z' }] };
  await logged('prov.order', {
    [id('today')]: sent(due('2026-06-15')),
    [id('yesterday')]: sent(due('2026-06-14')),
    [id('billed')]: sent(due('2026-06-14')),
    [id('cheaper')]: sent(due('2026-06-14')),
    [id('received')]: sent({ ...due('2026-06-14'), state: 'received' }),
    [id('without a day')]: sent({}),
    [id('forgotten')]: sent(longAgo),
    [id('for a later trip')]: sent({ ...longAgo, for: { period: CHARTER } }),
    [id('rest to come')]: sent({ ...due('2026-06-01'), state: 'part_received' }),
    [id('rest overdue')]: sent({ ...due('2026-06-01'), state: 'part_received' }),
  });
  // The charter runs until 20 June, so an order for it is not overdue yet, however long ago it was
  // approved.
  await logged('rec.period', { [CHARTER]: { kind: 'charter', starts_on: '2026-06-10', ends_on: '2026-06-20' } });
  // When a part is to follow, the day promised on the receipt replaces the order's own delivery
  // day, which passed on 1 June for both of these orders.
  const receipt = (order: string, day: string) => ({
    order: id(order),
    at: '2026-06-01T08:00:00Z',
    lines: [{ n: 1, outcome: 'to_follow', received_milli: 400 }],
    to_follow_at: `${day}T08:00:00Z`,
  });
  await logged('prov.receipt', {
    [id('r1')]: receipt('rest to come', '2026-06-16'),
    [id('r2')]: receipt('rest overdue', '2026-06-14'),
  });
  // A paid bill of 9500 is close enough to 10,000 to leave nothing committed. One of 7500 is not,
  // so that order is still expected to bring something and is named.
  await logged('bill', {
    'qz:bill:whole': billOf(id('billed'), 'paid', 9500),
    'qz:bill:cheaper': billOf(id('cheaper'), 'paid', 7500),
  });
  const named = (await bridge.provHome(mcId)).today.overdue.map(({ order }) => order);
  expect(named.sort()).toEqual([id('cheaper'), id('forgotten'), id('rest overdue'), id('yesterday')]);
});

test('an order for next year names the budget in which the moves asked for it lie', async () => {
  const { bridge, mcId, logged, sandbox } = await startWithLoggedOrders();
  const approved = { fiscal_year: 2027, status: 'approved', version: 1, approved_version: 1 } as const;
  // Logs a second budget, for 2027, with a line of its own. The order and the move below both
  // point to that line and not to the one in this year's budget.
  const { O07: line } = logPlan(sandbox, { O07: { annual_minor: 100_000 } }, approved);
  const asked = { by: null, at: '2026-06-15T10:00:00Z' };
  await logged('rec.budget_move', {
    'qz:rec:move': { plan: budgetQzid(AURELIA, 2027), to: line, state: 'asked', asked },
  });
  const deliver = { from: '2027-01-11T09:00:00Z', to: '2027-01-11T10:00:00Z' };
  await logged('prov.order', {
    [id('january')]: orderBody([{ line, price_minor: 22_345 }], { ...SUBMITTED, deliver }),
  });
  const page = await bridge.provOrder(mcId, id('january'));
  // The year comes from the delivery in January, although the order was submitted in June 2026.
  // Taken from today, the page would miss the move that was asked for.
  expect(page).toMatchObject({ line: { qzid: line }, moves_asked: [{ qzid: 'qz:rec:move' }], fiscal_year: 2027 });
});

test('orders take from the advance of a charter that begins next year, less the credit asked on them', async () => {
  const { bridge, mcId, logged } = await startWithLoggedOrders();
  const charter = { crew_food: { charged: true } };
  const january = { kind: 'charter', name: 'Rossi', starts_on: '2027-01-03', ends_on: '2027-01-09', charter };
  const credited = { credit: { state: 'asked', requested_minor: 5000 } };
  await logged('rec.period', { [CHARTER]: january });
  await logged('apa.charter', { [apaQzid(CHARTER)]: { period: CHARTER, received: [{ minor: 1_000_000 }] } });
  await logged('prov.order', {
    [id('apa')]: orderBody(70_000, { ...APPROVED, ...credited, funding: 'apa', for: { period: CHARTER } }),
  });
  // The order takes 70,000 less the 5000 of credit asked on it, so 1,000,000 falls by 65,000 to
  // 935,000.
  expect(await bridge.provOrders(mcId)).toMatchObject([{ check: { apa_left_after_minor: 935_000 } }]);
  // As the statement will charge it.
  expect((await bridge.provHome(mcId)).next_trip?.crew_food).toContain('€30');
  await logged('apa.charter', { [apaQzid(CHARTER)]: { period: CHARTER, currency: 'USD' } });
  expect((await bridge.provHome(mcId)).next_trip?.crew_food).toContain('US$30');
});

test('crew who read no budget are shown the rest of an advance as the service tells it, or none', async () => {
  const { bridge, mcId, logged, sandbox } = await startWithLoggedOrders('chef');
  const onAdvance = { funding: 'apa', for: { period: CHARTER } };
  await logged('rec.period', { [CHARTER]: { kind: 'charter', starts_on: '2026-06-28', ends_on: '2026-07-04' } });
  await logged('apa.charter', { [apaQzid(CHARTER)]: { period: CHARTER, received: [{ minor: 1_000_000 }] } });
  await logged('prov.order', {
    [id('closed')]: orderBody(800_000, { ...APPROVED, ...onAdvance, state: 'received' }),
    [id('asked')]: orderBody(250_000, { ...SUBMITTED, ...onAdvance }),
  });
  const look = async () => {
    const { next_trip } = await bridge.provHome(mcId);
    const approver = (await bridge.provOrder(mcId, id('asked')))?.answer.approver;
    return { left: next_trip?.apa?.left_minor, needs: approver?.needs, top_up: approver?.top_up };
  };
  // Offline before the service was ever reached, so that no earlier figure can be used for the
  // first look.
  sandbox.setOffline(true);
  // The chef cannot reckon the advance alone, so the rest stays unknown instead of being shown
  // from part of the figures, and no top-up is claimed.
  expect(await look()).toEqual({ left: undefined, needs: 'captain', top_up: false });
  sandbox.setOffline(false);
  // Now the service tells that 1,000,000 less 800,000 leaves 200,000. The order of 250,000 does
  // not fit into that, so it needs a top-up and goes to the manager.
  expect(await look()).toEqual({ left: 200_000, needs: 'manager', top_up: true });
  sandbox.setOffline(true);
  // The figure that was told is kept, so going offline again does not bring back the unknown.
  expect(await look()).toMatchObject({ left: 200_000, needs: 'manager' });
});

// The first two columns only fill in the title of each case. The start date decides whether the
// charter falls in this year's budget or in the next.
test.each([
  ['pounds', 'this year’s charter, as this Mac reckons it', '2026-06-28', 'GBP', 100_000],
  ['pounds', 'next year’s, as the service does', '2027-01-03', 'GBP', 100_000],
  ['yen, which have no hundredths,', 'this year’s', '2026-06-28', 'JPY', 20_000_000],
])('an order in %s takes euros from the advance of %s', async (_, _charter, starts_on, currency, minor) => {
  const { bridge, mcId, logged } = await startWithLoggedOrders();
  await logged('rec.period', { [CHARTER]: { kind: 'charter', starts_on, ends_on: '2027-01-09' } });
  await logged('apa.charter', { [apaQzid(CHARTER)]: { period: CHARTER, received: [{ minor: 1_000_000 }] } });
  const onAdvance = { ...APPROVED, funding: 'apa', for: { period: CHARTER } };
  await logged('prov.order', {
    [id('apa')]: orderBody(minor, { ...onAdvance, currency }),
  });
  // The rate has to be kept before exchange is called on the next line. The table is that of 10
  // June, the day of the approval, which is also the day the expected amount is reckoned at.
  if (currency === 'JPY') keepRates({ latest: '2026-06-15', tables: { '2026-06-10': { JPY: '160' } } });
  const inEuros = exchange(minor, currency, 'EUR', '2026-06-10') ?? 0;
  // For pounds this makes sure that a rate was really applied: with no rate the amount would be 0,
  // and unconverted it would be exactly 100,000.
  expect(inEuros).toBeGreaterThan(100_000);
  const check = { apa_left_after_minor: 1_000_000 - inEuros, allowance_used_after_minor: inEuros };
  expect(await bridge.provOrders(mcId)).toMatchObject([{ check }]);
});

test('whoever sees no transactions is told the rest of an advance by the service, which knows them', async () => {
  const { bridge, mcId, logged, answerNext, sandbox } = await startWithLoggedOrders();
  await logged('rec.period', { [CHARTER]: { kind: 'charter', starts_on: '2026-06-28', ends_on: '2026-07-04' } });
  await logged('apa.charter', { [apaQzid(CHARTER)]: { period: CHARTER, received: [{ minor: 1_000_000 }] } });
  // The quotes are part of the search, so only the whole ability in the stored text is replaced
  // and the others stay as they are.
  sql(`UPDATE account_access SET abilities = replace(abilities, '"txn.read"', '"docs.read"')`).run();
  const left = async () => (await bridge.provHome(mcId)).next_trip?.apa?.left_minor;
  sandbox.setOffline(true);
  // The log holds the 1,000,000 received, but without the transactions the rest would look too
  // high, so no figure is given at all.
  expect(await left()).toBeUndefined();
  sandbox.setOffline(false);
  const figures = { received_minor: 1_000_000, spent_minor: 300_000, balance_minor: 700_000 };
  answerNext('GET /charters/', { figures });
  // The 700,000 can only come from the service, since the log knows nothing of the 300,000 spent.
  expect(await left()).toBe(700_000);
});

test('the service tells what December took of the advance of a charter over New Year', async () => {
  const core = await startWithLoggedOrders();
  const { mcId, logged, answerNext } = core;
  await logged('rec.period', { [CHARTER]: { kind: 'charter', starts_on: '2025-12-27', ends_on: '2026-01-03' } });
  await logged('apa.charter', { [apaQzid(CHARTER)]: { period: CHARTER, received: [{ minor: 1_000_000 }] } });
  const onAdvance = { ...SUBMITTED, funding: 'apa', for: { period: CHARTER } };
  await logged('prov.order', { [id('apa')]: orderBody(70_000, onAdvance) });
  // Queues one answer of the service. The balance is derived from what was spent, so the three
  // figures always agree.
  const tellNext = (spent_minor: number) =>
    answerNext('GET /charters/', {
      figures: { received_minor: 1_000_000, spent_minor, balance_minor: 1_000_000 - spent_minor },
    });
  const check = async () => (await core.bridge.provOrder(mcId, id('apa')))?.answer.check;
  tellNext(300_000);
  // 1,000,000 less the 300,000 spent leaves 700,000, and the order itself takes another 70,000 of
  // it.
  expect(await check()).toMatchObject({ apa_left_after_minor: 630_000 });
  // Nobody waits for the service again before the log tells of something new.
  tellNext(400_000);
  // An answer with 400,000 spent is already waiting, but it is not fetched while the log stands
  // still.
  expect(await check()).toMatchObject({ apa_left_after_minor: 630_000 });
  // The period has nothing to do with the charter. Any news in the log is enough to make the next
  // read ask the service again, which now gives 1,000,000 - 400,000 - 70,000.
  await logged('rec.period', { 'qz:rec:crew': { kind: 'crew_only', starts_on: '2026-02-01', ends_on: '2026-02-02' } });
  expect(await check()).toMatchObject({ apa_left_after_minor: 530_000 });
  // Nobody has told yet of what came while the app was closed.
  await core.restart();
  tellNext(500_000);
  // After the restart the service is asked once more, although the log has not changed since the
  // last answer.
  expect(await check()).toMatchObject({ apa_left_after_minor: 430_000 });
});

test('an order tells that its supplier is on the network before the suppliers were ever looked at', async () => {
  const { bridge, mcId, logged, answerNext } = await startWithLoggedOrders();
  const company = { uid: '0b0e7a52-5c1f-4d6e-9a3b-2f4c6d8e0a1b', name: 'ABC Foods Ltd' };
  await logged('prov.supplier', { [id('abc')]: { name: 'ABC', counterparty: company.uid } });
  await logged('prov.order', { [id('order')]: orderBody(1000, { supplier: id('abc') }) });
  // The order's page itself has to fetch this answer, because provSuppliers is never called in
  // this test.
  answerNext('GET /prov/suppliers', { suppliers: [{ supplier: id('abc'), on_tolvik: company }] });
  expect((await bridge.provOrder(mcId, id('order')))?.answer.supplier).toMatchObject({ on_tolvik: company });
});

test('the chef reads no budget, but sees which guests a line concerns', async () => {
  const { bridge, mcId, logged, answerNext, restart } = await startWithLoggedOrders('chef');
  // The check is stored with the order. As the chef cannot reckon the budget, this stored level is
  // what sends the order to the captain.
  const over = { kind: 'line', level: 'over', label: '', note: '', over_by_minor: 1 };
  await logged('prov.order', {
    [id('apa')]: orderBody([{ allergens: ['nuts', 'molluscs'] }, {}], { for: { period: CHARTER } }),
    [id('over')]: { ...orderBody(1, { ...SUBMITTED, submitted: { by: currentPersonUid() } }), check: over },
  });
  expect((await bridge.provOrder(mcId, id('over')))?.answer).toMatchObject({
    approver: { needs: 'captain' },
    knows_guests: null,
  });
  expect(await bridge.provState(mcId)).toMatchObject({ on: true, dept: 'galley', lead: true, can: { budget: false } });
  await expect(bridge.provLineOrders(mcId, 'line')).rejects.toThrow();
  const line = { line: 'food', name: 'Food', budget_minor: 900_000, paid_minor: 500_000, left_minor: 400_000 };
  // The service tells of two departments, but the home is asked for the galley alone, so the deck
  // must be dropped from the answer.
  const told = [
    { dept: 'galley', lines: [line] },
    { dept: 'deck', lines: [line] },
  ];
  answerNext('GET /prov/home', { currency: 'EUR', departments: told, time_zone: 'Pacific/Auckland' });
  expect(await bridge.provHome(mcId, 'galley')).toMatchObject({
    departments: [{ dept: 'galley', words: '€4,000 left of €9,000', lines: [{ paid_minor: 500_000 }] }],
    time_zone: 'Pacific/Auckland',
  });
  const nuts = { allergen: 'nuts', severity: 'severe' };
  const shellfish = { allergen: 'crustaceans', severity: 'mild' };
  answerNext('GET /prov/allergens', {
    period: CHARTER,
    guests: [{ guest: 'Anna', allergens: [nuts, { allergen: 'egg' }, shellfish] }],
  });
  const order = await bridge.provOrder(mcId, id('apa'));
  // Nuts match directly, and the order's molluscs also bring up the guest's allergy to
  // crustaceans. Egg is in no line and is left out, as is the second line, which names no
  // allergen.
  expect(order?.answer.knows_guests).toBe(true);
  expect(order?.answer.allergens).toEqual([
    { n: 1, allergens: ['nuts', 'molluscs'], guests: [nuts, shellfish].map((one) => ({ guest: 'Anna', ...one })) },
  ]);
  await restart();
  // The time zone came only with the answer for the home, so finding it here shows that it was
  // stored and outlasts a restart.
  expect(await bridge.provState(mcId)).toMatchObject({ time_zone: 'Pacific/Auckland' });
});

test('a deckhand sees the orders of the deck alone, on the home too', async () => {
  const { bridge, mcId, logged } = await startWithLoggedOrders('deckhand');
  await logged('prov.order', {
    [id('galley')]: orderBody(1, APPROVED),
    [id('deck')]: orderBody(1, { ...APPROVED, dept: 'deck' }),
  });
  // With this ability alone the deckhand no longer sees what other departments order, and the
  // galley's order has to vanish from both lists.
  sql(`UPDATE account_access SET abilities = '["prov.request"]'`).run();
  expect(await bridge.provOrders(mcId)).toMatchObject([{ order: id('deck') }]);
  expect((await bridge.provHome(mcId)).recent_orders).toMatchObject([{ order: id('deck') }]);
});

test('stock follows its moves, and says what to order and what to count', async () => {
  const { bridge, mcId, logged, answerNext } = await startWithLoggedOrders();
  const [store, milk, oil, belt] = [id('store'), id('milk'), id('oil'), id('belt')];
  const par = { min_milli: 10_000, max_milli: 12_000 };
  // The three places cover the three ways to set a count: by the month from the last one, from a
  // fixed first day, and at the start and end of a charter.
  await logged('prov.location', {
    [store]: { name: 'Dry store', count: { every: 'monthly' } },
    [id('new')]: { name: 'Hold', count: { every: 'weekly', first_on: '2026-07-01' } },
    [id('bar')]: { name: 'Bar', count: { every: 'charter_start_end' } },
  });
  await logged('rec.period', { [CHARTER]: { kind: 'charter', starts_on: '2026-06-15', ends_on: '2026-06-22' } });
  await logged('prov.supplier', { [id('abc')]: { name: 'ABC', terms: 'on_account' } });
  await logged('prov.item', {
    [milk]: {
      name: 'Milk, whole',
      unit: 'l',
      par,
      pack: { size: 6 },
      high_value: true,
      last_price: { minor: 100, on: '2026-01-05' },
    },
    [oil]: { name: 'Oil', par, critical: true },
    [belt]: { name: 'Belt', location: store },
  });
  const arrived = { to: store, qty_milli: 4000, at: '2026-01-10T10:00:00Z' };
  await logged('prov.move', { [id('m1')]: { ...arrived, item: milk }, [id('m2')]: { ...arrived, item: oil } });
  // The count finds 3000 where 4000 was expected. It still needs approval, so the stock goes on at
  // 4000 in everything checked below.
  const counted = [{ item: milk, counted_milli: 3000, expected_milli: 4000, cost_minor: 100 }];
  await logged('prov.count', {
    [id('c')]: { location: store, at: '2026-01-31T10:00:00Z', lines: counted },
    [id('today')]: { location: id('bar'), at: '2026-06-15T08:00:00Z', lines: [] },
  });
  const delivery = { supplier: id('abc'), deliver: { to: '2026-06-01T10:00:00Z' } };
  await logged('prov.order', {
    [id('came')]: orderBody([{ item: milk, price_minor: 399, received_milli: 10_000 }], {
      state: 'received',
      currency: 'USD',
      ...delivery,
    }),
    // Its day has passed, so nobody knows when it comes.
    [id('comes')]: orderBody(
      [
        { item: milk, qty_milli: 5000 },
        { item: oil, qty_milli: 8000 },
      ],
      { deliver: { from: '2026-06-14T10:00:00Z' } },
    ),
    [id('asked')]: orderBody(1000, { ...SUBMITTED, currency: 'USD' }),
    [id('quoted')]: orderBody([], { state: 'quoting', supplier: id('abc'), made: { at: '2026-06-02T10:00:00Z' } }),
  });
  const receiptAt = (at: string) => ({ order: id('came'), at });
  // The delivery was due by 10:00. The first receipt is exactly one hour later and the second one
  // second more, which puts them on either side of what still counts as on time.
  await logged('prov.receipt', {
    [id('r1')]: receiptAt('2026-06-01T11:00:00Z'),
    [id('r2')]: receiptAt('2026-06-01T11:00:01Z'),
  });

  // Two dollars to the euro, which halves the dollar amounts below.
  keepRates({ latest: '2026-06-15', tables: { '2026-06-15': { USD: '2' } } });
  // Four litres at $3.99 are $15.96, or €7.98. With 4 on hand and 5 on order, milk is at 9 and
  // below its minimum of 10, so 3 more are needed to reach 12, which takes one pack of 6. Oil
  // stands at 4 + 8 = 12 and needs nothing, though its shelf is still below the minimum. The belt
  // was never moved or counted, so its stock is unknown and not zero.
  expect(await bridge.provItems(mcId)).toMatchObject({
    stock_value_minor: 798,
    items: [
      {
        words: 'Below par · high value · order 6 l (1 pack) · on order',
        counted: true,
      },
      { attention: ['below_min', 'critical', 'on_order'], suggest: null },
      { on_hand_milli: null, attention: ['no_count'] },
    ],
  });
  // Without the catalogue's day, which is that of an earlier price.
  const [dearer] = (await bridge.provItems(mcId, { q: 'milk' })).items;
  expect(dearer?.last_price).toEqual({ minor: 399, currency: 'USD' });
  // The search ignores the blank and the capitals. The filter takes either of its words: the belt
  // is not critical, but it is untracked.
  expect((await bridge.provItems(mcId, { q: ' BEL', filter: 'critical,untracked' })).count).toBe(1);
  expect(await bridge.provSuggest(mcId)).toMatchObject({
    suggestions: [{ item: milk, packs: 1 }],
    covered: [{ item: oil }],
  });
  // The belt has its place in this store but no known stock, so only milk and oil are listed
  // there. Places that hold nothing are listed too.
  expect((await bridge.provStock(mcId)).places).toMatchObject([{ value_minor: 798, items: [{}, {}] }, {}, {}]);
  // A month after 31 January would be 31 February, which runs on to 3 March in 2026 and is long
  // past. The second place waits for its first day, and the third was counted at the start of the
  // charter, so its end comes next. The variance is one litre too few at a cost of 100.
  expect(await bridge.provCounts(mcId)).toMatchObject({
    places: [
      { next_on: '2026-03-03', due: true },
      { next_on: '2026-07-01', due: false },
      { next_on: '2026-06-22', due: false },
    ],
    counts: [{}, { variance_minor: -100, needs_approval: true }],
  });
  // A place may begin anew.
  const count = { every: 'monthly', first_on: '2026-07-05' };
  await logged('prov.location', { [store]: { name: 'Dry store', count } });
  // The new first day replaces the one reckoned from the January count, so the store is no longer
  // due.
  expect((await bridge.provCounts(mcId)).places).toMatchObject([{ next_on: '2026-07-05', due: false }, {}, {}]);
  answerNext('GET /prov/suppliers', { suppliers: [] });
  // One of two receipts was on time, hence 5000 of 10,000. The order still being quoted counts as
  // the last one, dated by the day it was made.
  expect((await bridge.provSuppliers(mcId)).suppliers).toMatchObject([
    { on_time_bp: 5000, payment_days: 30, last_order: { order: id('quoted'), on: '2026-06-02' } },
  ]);
  answerNext('GET /prov/home', {});
  // The order of $10.00 is worth €5.00. Only milk is named as below par, because what is on order
  // covers the oil, but oil is critical and its shelf is short until the goods arrive.
  expect((await bridge.provHome(mcId)).today).toMatchObject({
    to_approve: { count: 1, minor: 500 },
    below_par: { words: 'milk' },
    critical_below_min: [{ item: oil }],
  });
  // Only the second line of this order is for a critical item, and its 4000 on hand is below the
  // minimum.
  expect((await bridge.provOrder(mcId, id('comes')))?.critical).toMatchObject([{ n: 2, on_hand_milli: 4000 }]);
});

test('an approval goes stale with any change but a small one of the supplier', () => {
  const seen = orderBody(100_000);
  // The fingerprint is taken from the order as it was approved and the changes are laid over it
  // afterwards, so the two differ just by what each case alters.
  const stale = (changes: Partial<OrderBody>) =>
    approvalStale({ ...seen, approvals: [{ fingerprint: orderFingerprint(seen) }], ...changes });
  // The higher amount comes with the record of the supplier's change. Both are needed to show a
  // rise that the supplier made and not one made on board.
  const raisedTo = (minor: number) => ({
    est_minor: minor,
    supplier_changes: [{ before_minor: 100_000, after_minor: minor }],
  });
  // The department is not part of what was approved, but the supplier is. A rise by the supplier
  // of 5000 on 100,000 is still covered, and one cent more is not.
  expect([{ dept: 'deck' }, { supplier: 'other' }, raisedTo(105_000), raisedTo(105_001)].map(stale)).toEqual([
    false,
    true,
    false,
    true,
  ]);
});

test('an owner trip keeps a name that says so', () => {
  const label = (name: string) =>
    periodLabel({ kind: 'owner_trip', name, starts_on: '2026-06-03', ends_on: '2026-06-09' });
  // A name that already says it is an owner trip is used as it stands. Summer does not say so and
  // gives way to a label made from the days, in which a month shared by both days is written once.
  expect(['Owner trip with family', 'Summer'].map(label)).toEqual(['Owner trip with family', 'Owner trip 3–9 Jun']);
});
