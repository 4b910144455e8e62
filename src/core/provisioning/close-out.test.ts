import { expect, test } from 'vitest';
import { txnQzidOf } from '#core/ledger/bank-ids';
import { categorizeStored } from '#core/ledger/categorize';
import { setCategory, upsertTransactions } from '#core/ledger/transactions';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { allocQzid } from '#core/sharing/program-ids';
import { addBankConnection, networkTransferId } from '#core/store/companies/connections';
import { markDisconnected } from '#core/store/companies/disconnected';
import { exchange } from '#core/store/exchange-rates';
import { seedBills } from '#sandbox/demo/bills';
import { CHARTERERS } from '#sandbox/demo/books/traders';
import { seedBudgets } from '#sandbox/demo/budget';
import { DEMO_PEOPLE } from '#sandbox/demo/people';
import { seedProvisioning } from '#sandbox/demo/provisioning';
import type { Bill } from '#sandbox/network/bills/bills';
import { advanceIdOf } from '#sandbox/network/provisioning/charters/account';
import type { Category } from '#shared/categories';
import { unique } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import type { CharterAccount } from '#shared/provisioning/charter';
import { checklistOf, draftOf } from '#shared/provisioning/close-out';
import { ORDER_ENDS, ORDER_STATES } from '#shared/provisioning/order/states';
import { text } from '#shared/values';
import { bankTransaction, walletAccount } from '#testing/fixtures/bank-records';
import { logForAurelia, logPlan } from '#testing/fixtures/budget';
import { orderBody } from '#testing/fixtures/order-rows';
import { startProvisioning, succeeded } from '#testing/fixtures/provisioning';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';

const TRIP = 'qz:rec:charter-in-june';

test('a charter goes from its statement to a refund in To Pay and a true-up, and reads offline after a restart', async () => {
  const core = await startProvisioning('captain');
  const { mcId, clock, sandbox } = core;
  const { bills, provisioning } = sandbox.network;
  const captain = core.aboard('captain');
  const charter = { terms: 'myba_wmt', broker: CHARTERERS.broker };
  captain.put('rec.period', TRIP, {
    kind: 'charter',
    starts_on: '2026-06-05',
    ends_on: '2026-06-12',
    guests: 8,
    charter,
  });
  captain.payIn(TRIP, { minor: 1_000_000 });
  await core.sync();
  const wine = await core.order(45_000, { funding: 'apa', for: { period: TRIP } });
  const step = (name: string, body = {}) => clock.run(core.bridge.provApaStep(mcId, TRIP, name, body));
  const read = async () => succeeded(await clock.run(core.bridge.provCharter(mcId, TRIP)));
  function pay(bill: Bill | undefined, txn?: string): void {
    if (!bill) throw new Error('There is no such bill.');
    bill.body.payment = { method: 'outside', paid_at: sandbox.network.nowIso(), txn };
    bills.move(bill, 'pay', 'paid', DEMO_PEOPLE.manager);
  }

  const statement = { email: 'broker@example.com', holdback_minor: 45_000, holdback_for: 'the wine invoice to come' };
  captain.tickChecklist(TRIP);
  expect(await step('send', statement)).toMatchObject({ code: 2903 });
  captain.receive(wine);
  expect(await step('refund')).toMatchObject({ code: 2902 });
  expect(await step('send', { ...statement, holdback_minor: 955_001 })).toMatchObject({ code: 2905 });
  expect(await step('send', { ...statement, holdback_for: 'x'.repeat(81) })).toMatchObject({
    error: expect.stringContaining('80 characters'),
  });
  const link = text(succeeded(await step('send', statement)).data.ack_link);
  expect(await step('send', statement)).toMatchObject({ code: 2904 });
  provisioning.acknowledge(link);
  expect(() => provisioning.acknowledge(link)).toThrow();

  succeeded(await step('refund'));
  const [refund] = bills.of(AURELIA);
  expect(refund).toMatchObject({ state: 'to_review', body: { kind: 'apa_refund', money: { amount: '910000' } } });
  for (const state of ['denied', 'to_review'] as const) {
    if (refund) bills.move(refund, 'decide', state, DEMO_PEOPLE.manager);
    await core.sync();
    expect((await read()).detail.dropped_refund).toBe(state === 'denied' ? refund?.id : null);
  }
  pay(refund, 'qz:txn:refund');
  const late = { source: { channel: 'api' }, money: { amount: '52000', currency: 'EUR' }, budget: { order: wine } };
  bills.create(AURELIA, late, null);
  expect((await read()).detail).toMatchObject({
    statement: { note: 'The wine invoice is to come.', estimated_minor: 45_000, guest_days: 56 },
    apa: { state: 'settled', refund: { state: 'matched' }, true_up_due: { refund_minor: 38_000 } },
  });
  await core.sync();
  expect(await core.bridge.budget2Report(mcId, 2026)).toMatchObject({ totals: { unbudgeted_minor: 0, paid_minor: 0 } });

  succeeded(await step('true-up'));
  succeeded(await step('acknowledged', { how: 'manual', note: 'By e-mail' }));
  expect(bills.of(AURELIA)[0]?.body.money.amount).toBe('38000');
  pay(bills.of(AURELIA)[0], 'qz:txn:true-up');
  const { detail } = await read();
  expect(detail).toMatchObject({
    apa: { state: 'closed' },
    statements: [{ spent_minor: 45_000 }, { spent_minor: 52_000 }],
  });
  const { charters } = await clock.run(core.bridge.budget2Charters(mcId, 2026));
  expect(charters).toMatchObject([{ refund: { minor: 910_000 }, apa: { second_refund_minor: 38_000 } }]);

  core.setOnline(false);
  await core.restart();
  expect(await read()).toEqual({ ok: true, detail, kept_at: expect.stringMatching(/^2026-06-15T/) });
  expect(await step('refund')).toMatchObject({ ok: false, offline: true });
});

test.each([
  ['its bill comes in part', 40_000, { actual_minor: 40_000, refund_minor: 5000 }],
  ['no bill comes', 0, { actual_minor: 0, refund_minor: 45_000 }],
])('what was held back for no order is settled when %s', async (_when, amount, trueUp) => {
  const { bridge, mcId, clock, sandbox, lines, aboard, sync } = await startProvisioning('captain');
  const { bills, provisioning } = sandbox.network;
  const captain = aboard('captain');
  captain.put('rec.period', TRIP, { kind: 'charter', starts_on: '2026-06-05', ends_on: '2026-06-12' });
  captain.payIn(TRIP, { minor: 1_000_000 });
  captain.tickChecklist(TRIP);
  await sync();
  const step = async (name: string, body = {}) =>
    succeeded(await clock.run(bridge.provApaStep(mcId, TRIP, name, body))).data;
  const statement = { email: 'broker@example.com', holdback_minor: 45_000, holdback_for: 'the port dues to come' };
  provisioning.acknowledge(text((await step('send', statement)).ack_link));
  await step('refund');
  for (const bill of bills.of(AURELIA)) {
    bill.body.payment = { method: 'outside', paid_at: sandbox.network.nowIso(), txn: 'qz:txn:refund' };
    bills.move(bill, 'pay', 'paid', DEMO_PEOPLE.manager);
  }
  if (amount > 0) {
    const budget = { line: lines.O03, funding: 'apa', period: TRIP };
    const dues = { source: { channel: 'api' }, money: { amount: String(amount), currency: 'EUR' }, budget } as const;
    bills.move(bills.create(AURELIA, dues, null), 'decide', 'approved', DEMO_PEOPLE.manager);
  }
  await step('true-up');
  expect(succeeded(await clock.run(bridge.provCharter(mcId, TRIP))).detail).toMatchObject({
    apa: { state: 'true_up_sent', true_ups: [trueUp] },
    statements: [{ spent_minor: 0 }, { spent_minor: amount, refund_now_minor: trueUp.refund_minor }],
  });
});

test('To Pay waits only briefly for a charter that it knows, and reads again when it has changed meanwhile', async () => {
  const core = await startProvisioning('captain');
  const { bridge, mcId, clock, sandbox } = core;
  const captain = core.aboard('captain');
  const dates = { kind: 'charter', starts_on: '2026-06-05', ends_on: '2026-06-12' };
  const book = (name: string) => captain.put('rec.period', TRIP, { ...dates, charter: { broker: { name } } });
  book('Cove Brokers');
  captain.payIn(TRIP, { minor: 1_000_000 });
  captain.tickChecklist(TRIP);
  await core.sync();
  const { data } = succeeded(await clock.run(bridge.provApaStep(mcId, TRIP, 'send', { email: 'broker@example.com' })));
  sandbox.network.provisioning.acknowledge(text(data.ack_link));
  succeeded(await clock.run(bridge.provApaStep(mcId, TRIP, 'refund')));
  const brokerShown = async () => (await clock.run(bridge.toPayView(mcId))).open[0]?.apa?.acknowledged?.company;
  expect(await brokerShown()).toBe('Cove Brokers');

  book('Bay Brokers');
  const told = sandbox.hold('GET /charters/');
  expect(await brokerShown()).toBe('Cove Brokers');
  const notices = core.events('billsChanged').length;
  told.release();
  await clock.settle();
  expect(core.events('billsChanged')).toHaveLength(notices + 1);
  expect(await brokerShown()).toBe('Bay Brokers');
});

/** Of a charter's €10,000, €700 are held back for an invoice that is still to come. */
async function startHoldingBack() {
  const core = await startProvisioning('manager');
  const captain = core.aboard('captain');
  captain.put('rec.period', TRIP, { kind: 'charter', starts_on: '2026-06-05', ends_on: '2026-06-12' });
  captain.payIn(TRIP, { minor: 1_000_000 });
  captain.tickChecklist(TRIP);
  const { ack_link = '' } = captain.close(TRIP, 'send', { email: 'broker@example.com', holdback_minor: 70_000 });
  core.sandbox.network.provisioning.acknowledge(ack_link);
  return { ...core, captain };
}

test('an invoice without an order can be put on the advance for which its money was held back', async () => {
  const { bridge, mcId, clock, sandbox, sync } = await startHoldingBack();
  const { bills } = sandbox.network;
  const money = { amount: '62000', currency: 'EUR', issue_date: '2026-06-14', invoice_number: 'BP-88' };
  const laundry = bills.create(AURELIA, { source: { channel: 'mail' }, money, payee: { name: 'Laundry' } }, null);
  bills.move(laundry, 'decide', 'approved', DEMO_PEOPLE.manager);
  await sync();
  const [cost] = await clock.run(bridge.budget2AdvanceCosts(mcId, 2026, TRIP));
  expect(cost).toMatchObject({ amount_minor: 62_000, charged: false });
  const chargeWithLock = async (through: string) => {
    succeeded(await clock.run(bridge.p3Lock(mcId, through)));
    return clock.run(bridge.budget2ChargeAdvance(mcId, 2026, TRIP, [cost?.target ?? ''], true));
  };
  expect(await chargeWithLock('2026-06-14')).toMatchObject({ ok: false, code: 2885 });
  expect(await chargeWithLock('2026-06-13')).toEqual({ ok: true });
  await sync();
  const { detail } = succeeded(await clock.run(bridge.provCharter(mcId, TRIP)));
  expect(detail.apa).toMatchObject({ late_bills: [{ minor: 62_000 }], true_up_due: { refund_minor: 8000 } });
});

test('the charterer is asked for what a late invoice costs beyond the money held back, and their payment closes the advance', async () => {
  const { bridge, mcId, clock, sandbox, sync, captain } = await startHoldingBack();
  const { bills, provisioning } = sandbox.network;
  const refund = bills.find(AURELIA, captain.close(TRIP, 'refund').apa.refund?.bill ?? '');
  if (refund) bills.move(refund, 'pay', 'paid', DEMO_PEOPLE.manager);
  await clock.advance(MINUTE_MS);
  const money = { amount: '75000', currency: 'EUR', issue_date: '2026-06-14' };
  const laundry = bills.create(AURELIA, { source: { channel: 'mail' }, money }, null);
  bills.move(laundry, 'decide', 'approved', DEMO_PEOPLE.manager);
  await sync();
  await clock.run(bridge.budget2ChargeAdvance(mcId, 2026, TRIP, [`qz:bill:${laundry.id}`], true));
  await sync();
  provisioning.acknowledge(captain.close(TRIP, 'true-up').ack_link ?? '');

  const read = async () => succeeded(await clock.run(bridge.invTopupData(mcId, TRIP))).data;
  const spent = { received_minor: 1_000_000, spent_minor: 75_000, refunded_minor: 930_000 };
  expect(await read()).toMatchObject({ ...spent, topup_minor: 5000, invoice: null });
  const { invoice } = succeeded(await clock.run(bridge.invTopup(mcId, TRIP, 5000)));
  expect(await read()).toMatchObject({ invoice: { number: invoice?.number } });
  captain.payIn(TRIP, { minor: 5000, number: invoice?.number }, 'topups');
  expect(await read()).toMatchObject({ topup_minor: 0 });
  expect(succeeded(await clock.run(bridge.provCharter(mcId, TRIP))).detail.apa?.state).toBe('closed');
});

test('what a charterer gets back of an advance is nobody’s spending, whatever else its payee is paid for', async () => {
  const { bridge, mcId, clock, sandbox, aboard, sync } = await startProvisioning('manager');
  const { bills, provisioning } = sandbox.network;
  const captain = aboard('captain');
  captain.put('rec.period', TRIP, { kind: 'charter', starts_on: '2026-06-05', ends_on: '2026-06-12' });
  captain.payIn(TRIP, { minor: 1_000_000 });
  captain.tickChecklist(TRIP);
  provisioning.acknowledge(captain.close(TRIP, 'send', { email: 'broker@example.com' }).ack_link ?? '');
  const refund = bills.find(AURELIA, captain.close(TRIP, 'refund').apa.refund?.bill ?? '');
  const wise = addBankConnection(mcId, 'wise');
  const data = bankTransaction({
    id: 'rest',
    date: '2026-06-15',
    amount: -10_000,
    partnerName: 'Blue Charter Brokers',
  });
  upsertTransactions(wise.id, [data]);
  setCategory(wise.id, 'rest', 'Agency & management', 'ai');
  if (refund) {
    refund.body.payment = { method: 'outside', txn: txnQzidOf(wise.id, 'rest') ?? undefined };
    bills.move(refund, 'pay', 'paid', DEMO_PEOPLE.manager);
  }
  await sync();
  await clock.run(categorizeStored(wise.id));
  expect(await bridge.budget2Report(mcId, 2026)).toMatchObject({ totals: { unbudgeted_minor: 0, paid_minor: 0 } });
});

test('a charter that is cancelled after its advance came stays in sight until the money is back', async () => {
  const { bridge, mcId, clock, sandbox, aboard, sync } = await startProvisioning('captain');
  const { bills, provisioning } = sandbox.network;
  const captain = aboard('captain');
  const charter = { kind: 'charter', starts_on: '2026-09-05', ends_on: '2026-09-12' };
  captain.put('rec.period', TRIP, charter);
  captain.payIn(TRIP, { minor: 1_500_000 });
  captain.put('rec.period', TRIP, { ...charter, status: 'cancelled' });
  await sync();
  const cancelled = async () => (await clock.run(bridge.provTrips(mcId, 2026))).cancelled;
  expect(await cancelled()).toMatchObject([{ period: { qzid: TRIP }, apa: { received_minor: 1_500_000 } }]);

  captain.tickChecklist(TRIP);
  provisioning.acknowledge(captain.close(TRIP, 'send', { email: 'broker@example.com' }).ack_link ?? '');
  const bill = bills.find(AURELIA, captain.close(TRIP, 'refund').apa.refund?.bill ?? '');
  if (bill) {
    bill.body.payment = { method: 'outside', txn: 'qz:txn:refund' };
    bills.move(bill, 'pay', 'paid', DEMO_PEOPLE.manager);
  }
  await sync();
  expect(await cancelled()).toEqual([]);
});

test('an order with a deposit stands in the statement as a whole, and its last bill settles it', async () => {
  const { bridge, mcId, clock, sandbox, aboard, order, sync } = await startProvisioning('captain');
  const { bills, provisioning } = sandbox.network;
  const captain = aboard('captain');
  captain.put('rec.period', TRIP, { kind: 'charter', starts_on: '2026-06-05', ends_on: '2026-06-12' });
  captain.payIn(TRIP, { minor: 1_000_000 });
  captain.tickChecklist(TRIP);
  await sync();
  const wine = await order(100_000, { funding: 'apa', for: { period: TRIP } });
  const pay = (amount: string) => {
    const bill = { source: { channel: 'api' }, money: { amount, currency: 'EUR' }, budget: { order: wine } };
    bills.move(bills.create(AURELIA, bill, null), 'pay', 'paid', DEMO_PEOPLE.manager);
  };
  const read = async () => succeeded(await clock.run(bridge.provCharter(mcId, TRIP))).detail;
  pay('30000');
  captain.receive(wine);
  await clock.advance(MINUTE_MS);
  const sent = await clock.run(bridge.provApaStep(mcId, TRIP, 'send', { email: 'broker@example.com' }));
  provisioning.acknowledge(text(succeeded(sent).data.ack_link));
  expect(await read()).toMatchObject({ statement: { refund_now_minor: 900_000 }, apa: { true_up_due: null } });
  await clock.advance(MINUTE_MS);
  pay('75000');
  expect(await read()).toMatchObject({
    apa: { true_up_due: { actual_minor: 105_000, due_from_charterer_minor: 5000 } },
  });
});

test('an advance keeps what its last delivery cost, though the bill of the first one is paid', async () => {
  const { bridge, mcId, clock, sandbox, aboard, order, sync, detail } = await startProvisioning('captain');
  const { bills } = sandbox.network;
  const captain = aboard('captain');
  captain.put('rec.period', TRIP, { kind: 'charter', starts_on: '2026-06-05', ends_on: '2026-06-12' });
  captain.payIn(TRIP, { minor: 1_000_000 });
  await sync();
  const wine = await order(100_000, { funding: 'apa', for: { period: TRIP } });
  const pay = (amount: string) => {
    const bill = { source: { channel: 'api' }, money: { amount, currency: 'EUR' }, budget: { order: wine } };
    bills.move(bills.create(AURELIA, bill, null), 'pay', 'paid', DEMO_PEOPLE.manager);
  };
  const left = async () => {
    await sync();
    const { figures, draft } = succeeded(await clock.run(bridge.provCharter(mcId, TRIP))).detail;
    const { state } = (await detail(wine)).answer.order;
    return [state, figures.balance_minor, draft?.due_back_minor, (await bridge.provExpected(mcId)).length];
  };
  succeeded(await clock.run(bridge.provReceive(mcId, wine, [{ n: 1, outcome: 'to_follow', received_milli: 6500 }])));
  pay('64000');
  await clock.advance(MINUTE_MS);
  succeeded(await clock.run(bridge.provReceive(mcId, wine, [])));
  expect(await left()).toEqual(['received', 900_000, 900_000, 1]);
  pay('34000');
  expect(await left()).toEqual(['closed', 902_000, 902_000, 0]);
});

test('a credit note and the charterers’ cash leave the same of an advance here and in its statement', async () => {
  const { bridge, mcId, clock, sandbox, lines, aboard, sync } = await startProvisioning('manager');
  const captain = aboard('captain');
  captain.put('rec.period', TRIP, { kind: 'charter', starts_on: '2026-06-12', ends_on: '2026-06-19' });
  captain.payIn(TRIP, { minor: 1_000_000 });
  const bill = (id: string, state: string, amount: number, payment = {}) => {
    const money = { amount: String(amount), currency: 'EUR', issue_date: '2026-06-13', invoice_number: 'G-7' };
    const budget = { line: lines.O03, funding: 'apa', period: TRIP };
    logForAurelia(sandbox, 'bill', `qz:bill:${id}`, { state, money, payee: { name: 'Grocer' }, budget, payment });
  };
  const spend = (id: string, minor: number, more = {}) => {
    const cash = { kind: 'expense', amount_minor: -minor, currency: 'EUR', state: 'posted', date: '2026-06-14' };
    logForAurelia(sandbox, 'cash.move', id, {
      ...cash,
      box: 'qz:box:guests',
      category: 'Provisions & supplies',
      ...more,
    });
  };
  logForAurelia(sandbox, 'cash.box', 'qz:box:guests', { name: 'APA', kind: 'charter_apa' });
  spend('qz:cash:grocer', 70_000, { bill: 'grocer' });
  bill('grocer', 'paid', 90_000, { cash_move: 'qz:cash:grocer' });
  bill('credit', 'approved', -20_000);
  spend('qz:cash:ice', 5000);
  await sync();

  const { detail } = succeeded(await clock.run(bridge.provCharter(mcId, TRIP)));
  expect(detail).toMatchObject({ figures: { balance_minor: 925_000 }, draft: { due_back_minor: 925_000 } });
  expect((await clock.run(bridge.provHome(mcId))).next_trip).toMatchObject({ apa: { left_minor: 925_000 } });
});

test('what an advance has paid stays on it once its bill has come, until somebody takes it off', async () => {
  const { bridge, mcId, clock, sandbox, lines, aboard, sync } = await startProvisioning('manager');
  const captain = aboard('captain');
  captain.put('rec.period', TRIP, { kind: 'charter', starts_on: '2026-06-05', ends_on: '2026-06-12' });
  captain.payIn(TRIP, { minor: 1_000_000 });
  const spend = (id: string, minor: number, more = {}) => {
    const cash = { kind: 'expense', amount_minor: -minor, currency: 'EUR', state: 'posted', date: '2026-06-07' };
    logForAurelia(sandbox, 'cash.move', id, { ...cash, category: 'Provisions & supplies', ...more });
  };
  const bill = (id: string, minor: number) => {
    const money = { amount: String(minor), currency: 'EUR', issue_date: '2026-06-07' };
    const payment = { cash_move: `qz:cash:${id}` };
    logForAurelia(sandbox, 'bill', `qz:bill:${id}`, { state: 'paid', money, payment, budget: { line: lines.O03 } });
  };
  const charge = (target: string, charged: boolean) =>
    clock.run(bridge.budget2ChargeAdvance(mcId, 2026, TRIP, [target], charged));
  const left = async () => {
    await sync();
    const { draft } = succeeded(await clock.run(bridge.provCharter(mcId, TRIP))).detail;
    return [draft?.due_back_minor, (await bridge.budget2Report(mcId, 2026))?.totals.paid_minor];
  };
  logForAurelia(sandbox, 'cash.box', 'qz:box:guests', { name: 'APA', kind: 'charter_apa' });
  spend('qz:cash:ice', 7000, { box: 'qz:box:guests' });
  spend('qz:cash:fish', 50_000);
  await sync();
  await charge('qz:cash:fish', true);
  expect(await left()).toEqual([943_000, 0]);
  bill('ice', 7000);
  bill('fish', 50_000);
  expect(await left()).toEqual([943_000, 0]);
  await charge('qz:bill:fish', false);
  expect(await left()).toEqual([993_000, 50_000]);
  await charge('qz:bill:ice', false);
  expect(await left()).toEqual([1_000_000, 57_000]);
});

test('what the charterers’ cash bought on other days is the owner’s until it is put on their advance', async () => {
  const { bridge, mcId, clock, sandbox, aboard, order, sync } = await startProvisioning('captain');
  const captain = aboard('captain');
  captain.put('rec.period', TRIP, { kind: 'charter', starts_on: '2026-06-05', ends_on: '2026-06-12' });
  captain.put('rec.period', 'qz:rec:delivery', { kind: 'delivery', starts_on: '2026-06-01', ends_on: '2026-06-05' });
  logForAurelia(sandbox, 'cash.box', 'qz:box:guests', { name: 'APA', kind: 'charter_apa' });
  const spend = (minor: number, date: string, more = {}) => {
    const cash = {
      kind: 'expense',
      currency: 'EUR',
      state: 'posted',
      box: 'qz:box:guests',
      amount_minor: -minor,
      date,
    };
    logForAurelia(sandbox, 'cash.move', `qz:cash:${minor}`, { ...cash, ...more });
  };
  const category = 'Food & dining';
  spend(5000, '2026-06-04', { category });
  spend(3000, '2026-06-12', { category });
  spend(200, '2026-06-05');
  spend(10, '2026-06-08', { kind: 'adjust' });
  spend(40_000, '2026-06-09', { order: await order(40_000) });
  const charged = async () => {
    await sync();
    const { draft } = succeeded(await clock.run(bridge.provCharter(mcId, TRIP))).detail;
    const costs = await clock.run(bridge.budget2AdvanceCosts(mcId, 2026, TRIP));
    const { paid_minor = 0, unbudgeted_minor = 0 } = (await bridge.budget2Report(mcId, 2026))?.totals ?? {};
    return [draft?.spent_minor, paid_minor + unbudgeted_minor, ...costs.map((cost) => cost.charged)];
  };
  expect(await charged()).toEqual([3200, 45_010, true, true, false]);
  await clock.run(bridge.budget2ChargeAdvance(mcId, 2026, TRIP, ['qz:cash:5000'], true));
  await clock.run(bridge.budget2ChargeAdvance(mcId, 2026, TRIP, ['qz:cash:3000'], false));
  expect(await charged()).toEqual([5200, 43_010, false, true, true]);
  // It has no line, and the filters are the yacht's own.
  spend(900, '2026-06-10', { category: 'Maintenance & repairs' });
  expect(await charged()).toEqual([6100, 43_010, false, true, true, true]);
  await clock.run(bridge.budget2ChargeAdvance(mcId, 2026, TRIP, ['qz:cash:200', 'qz:cash:900'], false));
  expect(await charged()).toEqual([5000, 44_110, false, false, false, true]);
});

test('an order that cash has paid stands in the statement as what it cost, and nothing is held back for it', async () => {
  const { bridge, mcId, clock, sandbox, aboard, order, sync } = await startProvisioning('captain');
  const captain = aboard('captain');
  captain.put('rec.period', TRIP, { kind: 'charter', starts_on: '2026-06-12', ends_on: '2026-06-19' });
  captain.payIn(TRIP, { minor: 1_000_000 });
  await sync();
  const fish = await order(100_000, { funding: 'apa', pay_by: 'apa_cash', for: { period: TRIP } });
  captain.receive(fish);
  const spent = { kind: 'expense', state: 'posted', currency: 'EUR', date: '2026-06-14', what: 'Fish', order: fish };
  for (const minor of [60_000, 35_000])
    logForAurelia(sandbox, 'cash.move', `qz:cash:${minor}`, { ...spent, amount_minor: -minor });
  await sync();
  const { detail } = succeeded(await clock.run(bridge.provCharter(mcId, TRIP)));
  expect(detail).toMatchObject({
    figures: { balance_minor: 905_000, committed_minor: 0 },
    draft: { due_back_minor: 905_000, estimated_minor: 0, holdback_minor: 0 },
  });
  expect((await clock.run(bridge.provHome(mcId))).next_trip).toMatchObject({ apa: { left_minor: 905_000 } });
});

test('what was bought for a charter over New Year, shortly before it or after it can be put on its advance', async () => {
  const { bridge, mcId, clock, sandbox, aboard, sync } = await startProvisioning('manager');
  logPlan(sandbox, { O03: { annual_minor: 1_000_000 } }, { fiscal_year: 2025 });
  aboard('captain').put('rec.period', TRIP, { kind: 'charter', starts_on: '2025-12-27', ends_on: '2026-01-03' });
  await sync();
  const wise = addBankConnection(mcId, 'wise');
  const days = ['2026-01-04', '2026-01-02', '2025-12-28', '2025-12-26', '2026-02-02'];
  const buy = (date: string, more = {}) => {
    upsertTransactions(wise.id, [bankTransaction({ id: date, date, amount: -500, ...more })]);
    setCategory(wise.id, date, 'Provisions & supplies', 'manual');
  };
  for (const date of [...days, '2025-12-12']) buy(date);
  buy('2026-01-12', { cardLast4: '4417' });
  const costs = () => clock.run(bridge.budget2AdvanceCosts(mcId, 2025, TRIP));
  const targets = (await costs()).map(({ target }) => target);
  const charge = (charged: boolean, ...chosen: string[]) =>
    clock.run(bridge.budget2ChargeAdvance(mcId, 2025, TRIP, chosen, charged));
  expect(await charge(true, ...targets)).toEqual({ ok: true });
  expect(await costs()).toMatchObject(days.map((on) => ({ on, charged: true })));
  await charge(false, ...targets);
  expect(await costs()).toMatchObject(days.map((on) => ({ on, charged: false })));
});

test('what was bought since the advance came can be put on it, also where the charter was cancelled long before its days', async () => {
  const { bridge, mcId, clock, sandbox, aboard, sync } = await startProvisioning('manager');
  logPlan(sandbox, { O02: { annual_minor: 1_000_000 } }, { fiscal_year: 2025 });
  const captain = aboard('captain');
  captain.put('rec.period', TRIP, {
    kind: 'charter',
    status: 'cancelled',
    starts_on: '2026-01-20',
    ends_on: '2026-01-27',
  });
  captain.payIn(TRIP, { minor: 1_000_000, on: '2025-12-10' });
  const days = ['2026-01-02', '2025-12-12'];
  const berth = {
    state: 'posted',
    kind: 'expense',
    currency: 'EUR',
    amount_minor: -50_000,
    category: 'Berthing & port',
  };
  for (const date of [...days, '2025-12-09'])
    logForAurelia(sandbox, 'cash.move', `qz:cash:${date}`, { ...berth, date });
  await sync();
  const costs = () => clock.run(bridge.budget2AdvanceCosts(mcId, 2026, TRIP));
  const targets = (await costs()).map(({ target }) => target);
  expect(await clock.run(bridge.budget2ChargeAdvance(mcId, 2026, TRIP, targets, true))).toEqual({ ok: true });
  expect(await costs()).toMatchObject(days.map((on) => ({ on, charged: true })));
  await sync();
  const { detail } = succeeded(await clock.run(bridge.provCharter(mcId, TRIP)));
  expect(detail.draft).toMatchObject({ spent_minor: 100_000, refund_now_minor: 900_000 });
});

test('what an advance has paid before the year began is not left of it', async () => {
  const { bridge, mcId, clock, sandbox, aboard, sync } = await startProvisioning('manager');
  for (const fiscal_year of [2025, 2026]) {
    logPlan(sandbox, { O02: { annual_minor: 1_000_000 } }, { fiscal_year, start_month: 6 });
  }
  const captain = aboard('captain');
  captain.put('rec.period', TRIP, { kind: 'charter', starts_on: '2026-06-18', ends_on: '2026-06-25' });
  captain.payIn(TRIP, { minor: 1_000_000, on: '2026-05-20' });
  const berth = { kind: 'expense', amount_minor: -300_000, category: 'Berthing & port', date: '2026-05-28' };
  logForAurelia(sandbox, 'cash.move', 'qz:cash:berth', { ...berth, state: 'posted', currency: 'EUR' });
  await sync();
  await clock.run(bridge.budget2ChargeAdvance(mcId, 2026, TRIP, ['qz:cash:berth'], true));
  await sync();
  expect((await clock.run(bridge.provHome(mcId))).next_trip).toMatchObject({ apa: { left_minor: 700_000 } });
});

test('a charter and the home name the year of the budget in which their costs lie, which may begin in July', async () => {
  const { bridge, mcId, clock, sandbox, aboard, sync } = await startProvisioning('manager');
  for (const fiscal_year of [2025, 2026]) logPlan(sandbox, {}, { fiscal_year, start_month: 7 });
  aboard('captain').put('rec.period', TRIP, { kind: 'charter', starts_on: '2026-06-05', ends_on: '2026-06-12' });
  await sync();
  const { detail } = succeeded(await clock.run(bridge.provCharter(mcId, TRIP)));
  expect(detail.fiscal_year).toBe(2025);
  expect((await clock.run(bridge.provHome(mcId))).fiscal_year).toBe(2025);
});

test('a bank that was disconnected before the charter is not said to lack its payments', async () => {
  const { bridge, mcId, clock, aboard, sync } = await startProvisioning('manager');
  aboard('captain').put('rec.period', TRIP, { kind: 'charter', starts_on: '2026-06-05', ends_on: '2026-06-12' });
  await sync();
  const ended = addBankConnection(mcId, 'wise').id;
  for (const [id, readAt] of [
    [mcId, '2026-06-14T12:00:00.000Z'],
    [ended, '2026-04-20T12:00:00.000Z'],
  ] as const) {
    saveWalletAccounts(id, [walletAccount({ readAt })]);
  }
  const bankAt = async () => succeeded(await clock.run(bridge.provCharter(mcId, TRIP))).detail.bank_at;
  expect(await bankAt()).toContain('2026-04-20');
  markDisconnected(ended);
  expect(await bankAt()).toContain('2026-06-14');
});

test('what a supplier gives back in January of a December charter goes to the charterer', async () => {
  const { bridge, mcId, clock, sandbox, aboard, sync } = await startProvisioning('manager');
  const { O03: line } = logPlan(sandbox, { O03: { annual_minor: 1_000_000 } }, { fiscal_year: 2025 });
  aboard('captain').put('rec.period', TRIP, { kind: 'charter', starts_on: '2025-12-12', ends_on: '2025-12-19' });
  aboard('captain').payIn(TRIP, { minor: 1_000_000 });
  const wise = addBankConnection(mcId, 'wise');
  const book = (partnerName: string, date: string, amount: number, category: Category) => {
    const id = `${partnerName} ${date}`;
    const data = bankTransaction({ id, date, amount, direction: amount < 0 ? 'out' : 'in', partnerName });
    upsertTransactions(wise.id, [data]);
    setCategory(wise.id, id, category, 'manual');
    const [target = '', transfer_id] = [txnQzidOf(wise.id, id) ?? '', networkTransferId(wise.id, id)];
    logForAurelia(sandbox, 'txn', target, { transfer_id, data, category, category_source: 'manual' });
    return target;
  };
  for (const [partner, funding] of Object.entries({ Grocer: 'apa', Baker: 'owner', Butcher: 'apa' })) {
    const target = book(partner, '2025-12-13', -900, 'Provisions & supplies');
    const place = { line, funding, period: TRIP };
    if (partner === 'Butcher') {
      const money = { amount: '90000', currency: 'EUR', issue_date: '2025-12-13' };
      const bill = { state: 'paid', money, budget: place, payment: { txn: target } };
      logForAurelia(sandbox, 'bill', 'qz:bill:butcher', bill);
    } else {
      const parts = [60_000, 30_000].map((amount_minor) => ({ ...place, amount_minor }));
      const alloc = { v: 1, target, currency: 'EUR', amount_minor: 90_000, by: 'person', rule: 'person', parts };
      logForAurelia(sandbox, 'rec.alloc', allocQzid(target), alloc);
    }
    book(partner, '2026-01-08', 100, 'Refunds');
  }
  await sync();
  const { detail } = succeeded(await clock.run(bridge.provCharter(mcId, TRIP)));
  expect(detail).toMatchObject({ draft: { spent_minor: 160_000, due_back_minor: 840_000 } });
  // Only the baker's is the owner's.
  const totals = { paid_minor: -10_000, unbudgeted_minor: 0 };
  expect(await bridge.budget2Report(mcId, 2026)).toMatchObject({ totals });
  expect(sandbox.network.budget.reportOf(AURELIA, 2026)).toMatchObject({ totals });
});

test('an advance in dollars counts in the plan’s euros, and its own page is all in dollars', async () => {
  const core = await startProvisioning('manager');
  const { bridge, mcId, clock, sandbox, aboard, sync } = core;
  aboard('captain').put('rec.period', TRIP, { kind: 'charter', starts_on: '2026-06-12', ends_on: '2026-06-19' });
  const received = [{ on: '2026-06-10', minor: 1_000_000 }];
  logForAurelia(sandbox, 'apa.charter', advanceIdOf(TRIP), { period: TRIP, state: 'open', currency: 'USD', received });
  logForAurelia(sandbox, 'cash.box', 'qz:box:guests', { name: 'APA', kind: 'charter_apa' });
  const ice = { kind: 'expense', amount_minor: -100_000, currency: 'EUR', state: 'posted', date: '2026-06-14' };
  logForAurelia(sandbox, 'cash.move', 'qz:cash:ice', {
    ...ice,
    box: 'qz:box:guests',
    category: 'Provisions & supplies',
  });
  const ordered = { state: 'sent', currency: 'GBP', funding: 'apa', for: { period: TRIP } } as const;
  logForAurelia(sandbox, 'prov.order', 'qz:prov:tea', orderBody(20_000, { ...ordered, number: 'AUR-GAL-0001' }));
  await sync();
  await bridge.budget2Report(mcId, 2026);
  const worth = (minor: number, from: string, to: string, day: string) => exchange(minor, from, to, day) ?? 0;
  const received_minor = worth(1_000_000, 'USD', 'EUR', '2026-06-10');
  expect(received_minor).toBeLessThan(1_000_000);
  const committed = worth(20_000, 'GBP', 'EUR', '2026-06-15');
  const home = await clock.run(bridge.provHome(mcId));
  const left_minor = received_minor - 100_000 - committed;
  expect(home.next_trip).toMatchObject({ apa: { received_minor, left_minor } });
  expect(await bridge.budget2Report(mcId, 2026)).toMatchObject({ totals: { apa: { received_minor } } });

  const spent_minor = worth(100_000, 'EUR', 'USD', '2026-06-14');
  const committed_minor = worth(20_000, 'GBP', 'USD', '2026-06-15');
  const { detail } = succeeded(await clock.run(bridge.provCharter(mcId, TRIP)));
  const balance_minor = 1_000_000 - spent_minor - committed_minor;
  expect(detail).toMatchObject({
    apa: { received_minor: 1_000_000 },
    orders: [{ est_minor: committed_minor }],
    figures: { received_minor: 1_000_000, committed_minor, balance_minor },
    draft: { currency: 'USD', received_minor: 1_000_000, spent_minor, due_back_minor: 1_000_000 - spent_minor },
  });
  // By way of the plan's euros, these would be a cent more.
  const tips = {
    ...ice,
    box: 'qz:box:guests',
    category: 'Provisions & supplies',
    currency: 'USD',
    amount_minor: -7010,
  };
  logForAurelia(sandbox, 'cash.move', 'qz:cash:tips', tips);
  await sync();
  expect(succeeded(await clock.run(bridge.provCharter(mcId, TRIP))).detail.draft).toMatchObject({
    spent_minor: spent_minor + 7010,
    lines: [{ original: { minor: 100_000, currency: 'EUR' } }, { amount_minor: 7010, original: null }],
  });
  const asked = succeeded(await clock.run(bridge.invTopup(mcId, TRIP, 50_000)));
  expect(asked.invoice).toMatchObject({ currency: 'USD', total_minor: 50_000 });
  // Whoever is not sent the bank's transactions knows of it only what the service tells.
  await signIn(core, sandbox, 'chef');
  const theirs = (await clock.run(bridge.provHome(mcId))).next_trip;
  expect(theirs?.apa).toMatchObject({ left_minor: worth(balance_minor - 7010, 'USD', 'EUR', '2026-06-15') });
});

test('the chef, who orders for the charters, reads their advances but not what they earn', async () => {
  const core = await startProvisioning('captain');
  const { bridge, mcId, clock, aboard, sandbox } = core;
  const captain = aboard('captain');
  const charter = {
    kind: 'charter',
    starts_on: '2026-06-05',
    ends_on: '2026-06-12',
    charter: { fee_minor: 9_000_000 },
  };
  captain.put('rec.period', TRIP, charter);
  captain.payIn(TRIP, { minor: 1_000_000 });
  await core.sync();
  const trips = () => clock.run(bridge.provTrips(mcId, 2026));
  const earned = { charters: [{ week: { fee_minor: 9_000_000 } }], year: { fees_minor: 9_000_000 } };
  const advancesOnly = { charters: [{ apa: { received_minor: 1_000_000 }, week: null }], year: { fees_minor: 0 } };
  expect(await trips()).toMatchObject(earned);

  // Neither is shown what the other's reading left on the Mac that they share.
  await signIn(core, sandbox, 'chef');
  core.setOnline(false);
  expect((await trips()).charters).toEqual([]);
  core.setOnline(true);
  expect(await trips()).toMatchObject(advancesOnly);
  await signIn(core, sandbox, 'captain');
  core.setOnline(false);
  expect(await trips()).toMatchObject(earned);
});

test('a draft charges crew food by its terms, and holds back what is on order as far as it is due back', () => {
  const period = { qzid: TRIP, starts_on: '2026-07-10', ends_on: '2026-07-17', guests: 8, crew: 9 };
  const account: CharterAccount = {
    period: { ...period, charter: { crew_food: { charged: true } } },
    apa: { period: TRIP, state: 'open', received: [{ minor: 305_000 }] },
    lines: [{ group: 'food', amount_minor: 56_000, evidence: 'receipt' }],
    open_orders: [{ order: 'qz:prov:open', number: null, amount_minor: 100_000 }],
  };
  const held = { crew_food_minor: 189_000, holdback_minor: 60_000, refund_now_minor: 0 };
  expect(draftOf(account)).toMatchObject({ ...held, food_bar_per_guest_day_minor: 1000 });
  expect(checklistOf(account)).toMatchObject({ done: 1, items: { evidence: false, fx_lines: true } });
  for (const change of [{ ends_on: '2026-07-01' }, { status: 'cancelled' }]) {
    const draft = draftOf({ ...account, apa: null, period: { ...account.period, ...change } });
    expect(draft).toMatchObject({
      currency: 'EUR',
      guest_days: 0,
      crew_food_minor: 0,
      food_bar_per_guest_day_minor: null,
    });
  }
});

test.for(['2026-01-02', '2026-03-31', '2026-07-20', '2026-12-26'])(
  'the demo tells its whole story on %s',
  async (day) => {
    const { bridge, mcId, clock, sandbox } = await startSignedIn({
      as: 'captain',
      now: `${day}T10:00:00Z`,
      async prepare(world) {
        for (const seed of [seedBills, seedBudgets, seedProvisioning]) await seed(world);
      },
    });
    await clock.run(bridge.provState(mcId));
    await clock.run(bridge.syncLogNow(null));
    const states = (await bridge.provOrders(mcId)).map(({ state }) => state);
    expect(unique(states).sort()).toEqual([...ORDER_STATES, ...ORDER_ENDS].sort());
    expect(await clock.run(bridge.provHome(mcId))).toMatchObject({
      first_day: { catalogue: 80, places: 6, suppliers: 6 },
      today: {
        deliveries: [{ place: 'tender' }],
        to_approve: { over_plan: 1 },
        critical_below_min: [{ on_order: {} }],
      },
    });
    expect((await bridge.provCounts(mcId)).counts.filter((count) => count.needs_approval)).toHaveLength(1);

    async function charterOf(name: string) {
      const period = sandbox.network.budget.periodsOf(AURELIA).find(({ body }) => body.name === name);
      return succeeded(await clock.run(bridge.provCharter(mcId, period?.qzid ?? ''))).detail;
    }
    expect(await charterOf('Harcourt party')).toMatchObject({ apa: { state: 'open' }, checklist: { missing: [] } });
    expect((await charterOf('Moreau family')).apa?.true_up_due?.refund_minor).toBe(38_000);
    expect((await charterOf('Castellane party')).refund).toMatchObject({ kind: 'top_up', state: 'due' });
  },
);
