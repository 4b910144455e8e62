/*
 * Checks in which year's budget a sum counts, and that it counts once, for bills, orders, cash,
 * refunds, the reserve and wages around New Year. Most tests write records to the sandbox's log,
 * sync, and compare the app's report with the one that the sandbox's service works out from the
 * same log. Payments must be stored here and logged as well, since each side reads its own. Tests
 * of what only this computer knows, such as payment intents and payroll, check the app's report
 * alone.
 */
import { expect, test } from 'vitest';
import { linkDocument, unlinkAllForInvoice } from '#core/documents/links';
import { txnQzidOf } from '#core/ledger/bank-ids';
import { setCategory, upsertTransactions } from '#core/ledger/transactions';
import { markExecuted, recordIntent } from '#core/payments/intents';
import { addBankConnection, networkTransferId } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import { exchange } from '#core/store/exchange-rates';
import type { Sandbox } from '#sandbox/sandbox';
import type { BankTransaction } from '#shared/bank-records';
import type { Category } from '#shared/categories';
import { range, sumBy } from '#shared/collections';
import { addDays, dayParts } from '#shared/days';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { logForAurelia, logPlan, startWithBudget } from '#testing/fixtures/budget';
import { addDocument } from '#testing/fixtures/documents';
import { orderBody } from '#testing/fixtures/order-rows';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { insertRow } from '#testing/fixtures/store';
import { Random } from '#testing/simulation/random';
import { AURELIA } from '#testing/sync-log';

const REPAIRS = 'Maintenance & repairs';
const LINES = { P09: { annual_minor: 10_000_000 } };
const YEARS = [2024, 2025, 2026];
/**
 * Matched as a part of the totals, so other figures in them do not matter.
 */
const NOTHING = { paid_minor: 0, committed_minor: 0, unbudgeted_minor: 0 };

type Movement = readonly [id: string, category: Category, amount: number, date: string];

/** Here and in the log. */
function withYard(sandbox: Sandbox, wise: number, [id, category, amount, date]: Movement): void {
  // Bank amounts are in whole units and the reports in cents, so -20 here shows up as 2,000 paid.
  const data = bankTransaction({ id, date, amount, direction: amount > 0 ? 'in' : 'out', partnerName: 'Yard' });
  upsertTransactions(wise, [data]);
  setCategory(wise, id, category, 'manual');
  const named = { transfer_id: networkTransferId(wise, id), category, category_source: 'manual' };
  logForAurelia(sandbox, 'txn', txnQzidOf(wise, id) ?? '', { ...named, data });
}

test('an order and its bill count in the year of the delivery, and once, whenever they were approved or paid', async () => {
  const { bridge, mcId, sandbox, sync } = await startWithBudget(LINES);
  logPlan(sandbox, LINES, { fiscal_year: 2025 });
  const charter = { kind: 'charter', starts_on: '2026-01-03', ends_on: '2026-01-09' };
  logForAurelia(sandbox, 'rec.period', 'qz:rec:charter', charter);
  // Approved and delivered in December 2025, while the bill for it is issued in January 2026.
  const delivered = {
    state: 'received',
    received_minor: 40_000,
    approvals: [{ at: '2025-12-20T10:00:00Z' }],
    deliver: { from: '2025-12-28T10:00:00Z' },
  };
  const billed = (id: string, state: string, budget: object) => {
    logForAurelia(sandbox, 'prov.order', `qz:prov:${id}`, orderBody(40_000, delivered));
    logForAurelia(sandbox, 'bill', `qz:bill:${id}`, {
      state,
      money: { amount: '41000', currency: 'EUR', issue_date: '2026-01-05' },
      budget: { order: `qz:prov:${id}`, ...budget },
    });
  };
  // Gives what is committed and unbudgeted in 2025, then the same for 2026, after checking each
  // year against the service.
  const totals = async () => {
    await sync();
    const years = [];
    for (const year of [2025, 2026]) {
      const here = (await bridge.budget2Report(mcId, year))?.totals;
      expect(here).toEqual(sandbox.network.budget.reportOf(AURELIA, year)?.totals);
      years.push(here?.committed_minor, here?.unbudgeted_minor);
    }
    return years;
  };
  const before = await totals();
  billed('order', 'approved', {});
  // The bill of 41,000 takes the place of its order of 40,000, so 2025 shows 41,000 and not
  // 81,000. It follows the delivery, not its own issue date.
  expect([before, await totals()]).toEqual([
    [0, 0, 0, 0],
    [0, 41_000, 0, 0],
  ]);
  // A bill that names a period goes to the year of that period, 2026 here, though its goods came
  // in December.
  billed('charter', 'approved', { period: 'qz:rec:charter' });
  expect(await totals()).toEqual([0, 41_000, 0, 41_000]);

  // An order without a bill counts by its planned delivery of 8 January: 41,000 and 30,000 make
  // 71,000 in 2026.
  const ahead = { ...delivered, state: 'sent', deliver: { from: '2026-01-08T10:00:00Z' } } as const;
  logForAurelia(sandbox, 'prov.order', 'qz:prov:ahead', orderBody(30_000, ahead));
  expect(await totals()).toEqual([0, 41_000, 0, 71_000]);
  // Once the order is paid in cash, the cash stands for it and counts on its own day. The 30,000
  // leave 2026 and join the 41,000 of 2025.
  const cash = { kind: 'expense', amount_minor: -30_000, currency: 'EUR', state: 'posted', date: '2025-12-30' };
  logForAurelia(sandbox, 'cash.move', 'qz:cash:ahead', { ...cash, order: 'qz:prov:ahead' });
  expect(await totals()).toEqual([0, 71_000, 0, 41_000]);
});

test('what a charter over New Year may be charged is offered once, in the currency of its year', async () => {
  const { bridge, mcId, sandbox, sync } = await startWithBudget(LINES);
  // The plan of 2025 is in dollars and that of 2026 in euros, so the two bills of one charter come
  // out in different currencies.
  logPlan(sandbox, LINES, { fiscal_year: 2025, currency: 'USD' });
  const charter = { kind: 'charter', starts_on: '2025-12-27', ends_on: '2026-01-03' };
  logForAurelia(sandbox, 'rec.period', 'qz:rec:charter', charter);
  for (const issue_date of ['2025-12-29', '2026-01-05']) {
    const money = { amount: '41000', currency: 'EUR', issue_date };
    logForAurelia(sandbox, 'bill', `qz:bill:${issue_date}`, { state: 'approved', money });
  }
  await sync();
  // Asked for 2025 alone, yet the bill of January is offered too, because the charter reaches into
  // 2026. The latest comes first, and the December bill is converted at the rate of its own issue
  // date.
  const offered = await bridge.budget2AdvanceCosts(mcId, 2025, 'qz:rec:charter');
  const dollars = exchange(41_000, 'EUR', 'USD', '2025-12-29');
  expect(offered.map(({ on, amount_minor, currency }) => [on, amount_minor, currency])).toEqual([
    ['2026-01-05', 41_000, 'EUR'],
    ['2025-12-29', dollars, 'USD'],
  ]);
});

test('of an order that is billed in part the rest stays committed, also once its goods have come', async () => {
  const { bridge, mcId, sandbox, sync } = await startWithBudget(LINES);
  const order = (state: string) =>
    logForAurelia(
      sandbox,
      'prov.order',
      'qz:prov:hull',
      orderBody(100_000, { state, received_minor: 100_000, approvals: [{ at: '2026-05-20T10:00:00Z' }] }),
    );
  // A second call with the same id replaces the bill, so `final` is one bill whose amount changes
  // from step to step.
  const bill = (id: string, amount: string) =>
    logForAurelia(sandbox, 'bill', `qz:bill:${id}`, {
      state: 'approved',
      money: { amount, currency: 'EUR', issue_date: '2026-06-01' },
      budget: { order: 'qz:prov:hull' },
    });
  // Both figures are added because it does not matter here whether the order lies on a line.
  const counted = async () => {
    await sync();
    const here = (await bridge.budget2Report(mcId, 2026))?.totals;
    expect(here).toEqual(sandbox.network.budget.reportOf(AURELIA, 2026)?.totals);
    return (here?.committed_minor ?? 0) + (here?.unbudgeted_minor ?? 0);
  };
  const sums = [];
  for (const step of [
    () => order('sent'),
    () => bill('deposit', '30000'),
    () => order('received'),
    () => order('sent'),
    () => bill('final', '65000'),
    () => bill('final', '35000'),
    () => order('received'),
    // The yard's second instalment, of three.
    () => bill('final', '30000'),
  ]) {
    step();
    sums.push(await counted());
  }
  // With the deposit of 30,000, a final bill of 65,000 makes 95,000 of 100,000 and ends the order,
  // so the missing 5,000 is dropped. With 35,000 the bills come to 65,000: while the order is only
  // sent the other 35,000 stays committed, and once it is received they are taken as its price.
  // With 30,000 they come to 60,000, and the remaining 40,000 counts even after the goods have
  // come.
  expect(sums).toEqual([100_000, 100_000, 100_000, 100_000, 95_000, 100_000, 65_000, 100_000]);
});

test('cash paid ahead leaves the rest of its order committed, and most of its price ends it', async () => {
  const { bridge, mcId, sandbox, sync } = await startWithBudget(LINES);
  const approvals = [{ at: '2026-05-20T10:00:00Z' }];
  logForAurelia(sandbox, 'prov.order', 'qz:prov:hull', orderBody(500_000, { state: 'sent', approvals }));
  // Cash that lies on no line counts as unbudgeted, so it stays in the sum that is checked below.
  const pay = (id: string, minor: number, currency = 'EUR') =>
    logForAurelia(sandbox, 'cash.move', `qz:cash:${id}`, {
      ...{ kind: 'expense', amount_minor: -minor, currency, state: 'posted', date: '2026-06-01' },
      order: 'qz:prov:hull',
    });
  // One id again: the bill of 0 takes back the 290,000 before the last payment is made.
  const bill = (amount: string) =>
    logForAurelia(sandbox, 'bill', 'qz:bill:deposit', {
      state: 'approved',
      money: { amount, currency: 'EUR', issue_date: '2026-06-01' },
      budget: { order: 'qz:prov:hull' },
    });
  const sums = [];
  for (const step of [
    () => pay('deposit', 20_000),
    () => pay('in dollars', 20_000, 'USD'),
    () => bill('290000'),
    () => bill('0'),
    () => pay('rest', 400_000),
  ]) {
    step();
    await sync();
    const here = (await bridge.budget2Report(mcId, 2026))?.totals;
    expect(here).toEqual(sandbox.network.budget.reportOf(AURELIA, 2026)?.totals);
    sums.push((here?.committed_minor ?? 0) + (here?.unbudgeted_minor ?? 0));
  }
  const dollars = exchange(20_000, 'USD', 'EUR', '2026-06-01') ?? 0;
  // The first four steps only move money between what is paid or billed and what is left of the
  // order, so the sum stays at 500,000. The last payment brings the cash to 420,000 and the
  // dollars, most of the price, and the rest is no longer expected.
  expect(sums).toEqual([500_000, 500_000, 500_000, 500_000, 420_000 + dollars]);
});

test('the reserve counts from the year in which it began, and only that one tells its balance', async () => {
  const { bridge, mcId, sandbox, sync } = await startWithBudget(LINES);
  const balances = async () => {
    await sync();
    const years = [2025, 2026].map(async (year) => {
      const here = (await bridge.budget2Report(mcId, year))?.reserve;
      // Undefined means that the year has no report or no reserve, and null that it has a reserve
      // whose balance is told in another year.
      expect(here?.balance_minor).toBe(sandbox.network.budget.reportOf(AURELIA, year)?.reserve?.balance_minor);
      return here?.balance_minor;
    });
    return Promise.all(years);
  };
  const reserve = { v: 1, target_annual_minor: 1_200_000, opening_minor: 500_000 };
  logForAurelia(sandbox, 'rec.reserve', 'qz:rec:reserve', reserve);
  // No plan exists for 2025 yet, so 2026 tells the opening balance. Once 2025 has a plan, a
  // reserve without an opening day begins there and 2026 falls silent.
  expect(await balances()).toEqual([undefined, 500_000]);
  logPlan(sandbox, LINES, { fiscal_year: 2025 });
  expect(await balances()).toEqual([500_000, null]);
  // An opening day moves the balance to the year of that day, whatever plans came before it.
  logForAurelia(sandbox, 'rec.reserve', 'qz:rec:reserve', { ...reserve, opening_on: '2026-01-01' });
  expect(await balances()).toEqual([null, 500_000]);
  // Begun with nothing, the reserve leaves no trace in 2025, while 2026 still tells a balance of 0
  // and not null.
  const begun = { ...reserve, opening_minor: 0, opening_on: '2026-01-01' };
  logForAurelia(sandbox, 'rec.reserve', 'qz:rec:reserve', begun);
  expect(await balances()).toEqual([undefined, 0]);
});

test('each sum counts in one year: a payment in that of its bill, on whichever side of New Year it was made', async () => {
  const { bridge, mcId, sandbox, ids, sync } = await startWithBudget(LINES);
  // Each year's plan has its own id for the same head, and a bill has to name the one of its year.
  const lines = new Map([[2026, ids.P09]]);
  for (const year of [2024, 2025]) lines.set(year, logPlan(sandbox, LINES, { fiscal_year: year }).P09);
  logForAurelia(sandbox, 'rec.period', 'qz:rec:trip', {
    kind: 'owner_trip',
    starts_on: '2025-12-28',
    ends_on: '2026-01-09',
  });

  const wise = addBankConnection(mcId, 'wise');
  // The seed makes each run draw the same cases. A draw that is added or moved changes all that
  // follow it.
  const random = new Random(1);
  const expected = new Map(YEARS.map((year) => [year, { ...NOTHING }]));
  for (const index of range(150)) {
    const issued = addDays('2024-01-01', random.below(3 * 365));
    // Paid from 30 days before the issue to 59 days after it, so a bill of 20 December 2025 may be
    // paid between 20 November and 17 February.
    const date = addDays(issued, random.below(90) - 30);
    // Even, so that half of it is a whole number of cents.
    const amount = 2 * (100 + random.below(900));
    const ofTrip = random.oneIn(10);
    const paidBy = random.of(['bank', 'half', 'cash', 'nobody', 'no bill'] as const);

    const bill = `qz:bill:${index}`;
    const txn = txnQzidOf(wise.id, `t-${index}`) ?? '';
    const transfer = networkTransferId(wise.id, `t-${index}`);
    // Without a bill the payment's own day decides. A bill of the trip counts where the trip
    // began, in 2025, and any other bill where it was issued.
    const { year } = dayParts(paidBy === 'no bill' ? date : ofTrip ? '2025-12-28' : issued);
    const paid = { bank: amount, half: amount / 2, cash: amount, nobody: 0, 'no bill': amount }[paidBy];
    // A payment without a bill may fall just outside the three years, and then no report is
    // expected to have it.
    const sums = expected.get(year);
    if (sums) {
      sums.paid_minor += paid;
      sums.committed_minor += amount - paid;
    }
    // A cash entry names its bill by the bare id, without the prefix that the log uses.
    if (paidBy === 'cash') {
      const move = {
        kind: 'expense',
        amount_minor: -amount,
        state: 'posted',
        date,
        bill: String(index),
        currency: 'EUR',
      };
      logForAurelia(sandbox, 'cash.move', `qz:cash:${index}`, move);
    } else if (paid > 0) {
      const data = bankTransaction({ id: `t-${index}`, date, amount: -paid / 100 });
      upsertTransactions(wise.id, [data]);
      setCategory(wise.id, `t-${index}`, REPAIRS, 'manual');
      logForAurelia(sandbox, 'txn', txn, { transfer_id: transfer, data, category: REPAIRS, category_source: 'manual' });
    }
    if (paidBy === 'no bill') continue;
    // Half of the bills name no line and have to find theirs by category. The year's totals must
    // be the same either way.
    const budget = {
      category: REPAIRS,
      line: random.oneIn(2) ? lines.get(year) : null,
      period: ofTrip ? 'qz:rec:trip' : null,
    };
    // A payment is named by its program id or by its transfer id, and both must lead to the same
    // payment. A bill that is half paid stays approved, so its other half remains committed.
    logForAurelia(sandbox, 'bill', bill, {
      state: paid === amount ? 'paid' : 'approved',
      money: { amount: String(amount), currency: 'EUR', issue_date: issued },
      payee: { name: 'Yard' },
      budget,
      payment: paidBy === 'bank' || paidBy === 'half' ? { txn: random.of([txn, transfer]) } : null,
    });
  }
  await sync();

  for (const year of YEARS) {
    const sums = expected.get(year) ?? NOTHING;
    const totalsOf = async (season: string) => (await bridge.budget2Report(mcId, year, { season }))?.totals;
    expect(await totalsOf('all'), `${year}`).toMatchObject(sums);
    expect(sandbox.network.budget.reportOf(AURELIA, year)?.totals, `${year}`).toMatchObject(sums);
    // What was paid in the season and out of it must add up to the whole year, so no payment is in
    // both or in neither.
    const seasons = await Promise.all(['season', 'off'].map(totalsOf));
    expect(sumBy(seasons, (totals) => totals?.paid_minor ?? 0)).toBe(sums.paid_minor);
  }
});

test('money back lies on the line of the purchase that it can be for, here as at the service', async () => {
  const lines = { P09: { annual_minor: 10_000_000 }, O03: { annual_minor: 10_000_000 } };
  const { bridge, mcId, sandbox, sync } = await startWithBudget(lines);
  logPlan(sandbox, lines, { fiscal_year: 2025 });
  const random = new Random(3);
  const wise = addBankConnection(mcId, 'wise');
  // The days run from October 2025 to the middle of April 2026, so refunds early in the year may
  // belong to purchases of the year before. With three suppliers and six round sums, many
  // purchases could fit a refund, and both sides must choose the same one.
  for (const index of range(120)) {
    const id = `t-${index}`;
    const isBack = random.oneIn(4);
    const category = isBack ? 'Refunds' : random.of([REPAIRS, 'Provisions & supplies']);
    const data = bankTransaction({
      id,
      date: addDays('2025-10-01', random.below(200)),
      amount: (isBack ? 1 : -1) * 100 * (1 + random.below(6)),
      direction: isBack ? 'in' : 'out',
      partnerName: random.of(['Yard', 'Chandler', 'Market']),
    });
    upsertTransactions(wise.id, [data]);
    setCategory(wise.id, id, category, 'manual');
    const transfer_id = networkTransferId(wise.id, id);
    logForAurelia(sandbox, 'txn', txnQzidOf(wise.id, id) ?? '', {
      transfer_id,
      data,
      category,
      category_source: 'manual',
    });
  }
  await sync();
  for (const year of [2025, 2026]) {
    const here = await bridge.budget2Report(mcId, year);
    const there = sandbox.network.budget.reportOf(AURELIA, year);
    const paid = (report: typeof here | typeof there) =>
      report?.lines.map(({ head, paid_minor }) => [head, paid_minor]);
    // No sums are fixed here: the service's report is what the app's is measured by.
    expect(paid(here), `${year}`).toEqual(paid(there));
  }
});

test('a deposit that comes back in January lies where it was paid in December, here as at the service', async () => {
  const lines = { P09: { annual_minor: 10_000_000 }, O03: { annual_minor: 10_000_000 } };
  const { bridge, mcId, sandbox, sync } = await startWithBudget(lines);
  const wise = addBankConnection(mcId, 'wise');
  // The later purchase of 300 in December is too small to have been refunded with 8,000, so the
  // refund must look past it to the deposit.
  const movements = [
    ['deposit', REPAIRS, -8000, '2025-12-10'],
    ['small', 'Provisions & supplies', -300, '2025-12-20'],
    ['power', 'Provisions & supplies', -300, '2026-01-05'],
    ['back', 'Refunds', 8000, '2026-01-20'],
  ] as const;
  for (const movement of movements) withYard(sandbox, wise.id, movement);
  await sync();
  const reports = [await bridge.budget2Report(mcId, 2026), sandbox.network.budget.reportOf(AURELIA, 2026)];
  for (const report of reports) {
    const paid = new Map(report?.lines.map(({ head, paid_minor }) => [head, paid_minor]));
    // The deposit itself counts in 2025, so in 2026 its refund stands alone and takes the repairs
    // line to -800,000. The other line has the 300 of January and nothing of December.
    expect([paid.get('P09'), paid.get('O03')]).toEqual([-800_000, 30_000]);
  }
});

test('a bill on no line lies where its supplier was last paid from, here as at the service', async () => {
  const lines = { P09: { annual_minor: 10_000_000 }, P03: { annual_minor: 10_000_000 } };
  const { bridge, mcId, sandbox, sync, ids } = await startWithBudget(lines);
  const wise = addBankConnection(mcId, 'wise');
  // The bills write the payee in capitals and the bank does not, so the two must be matched as one
  // supplier.
  const bill = (id: string, state: string, payment = {}) => {
    const money = { amount: '100000', currency: 'EUR', issue_date: '2026-06-01', invoice_number: id };
    logForAurelia(sandbox, 'bill', `qz:bill:${id}`, { state, money, payment, payee: { name: 'YARD' } });
  };
  const figures = async () => {
    await sync();
    const here = await bridge.budget2Report(mcId, 2026);
    expect(here?.totals).toEqual(sandbox.network.budget.reportOf(AURELIA, 2026)?.totals);
    const of = new Map(
      here?.lines.map(({ head, paid_minor, committed_minor }) => [head, [paid_minor, committed_minor]]),
    );
    return [of.get('P09'), of.get('P03'), here?.totals.unbudgeted_minor];
  };
  bill('open', 'approved');
  bill('new', 'to_review');
  const asked = { id: 'new', amountMinor: 100_000, currency: 'EUR', payee: 'YARD', state: 'to_review' };
  // Nothing was paid to the supplier yet, so both bills of 100,000 are on no line.
  expect(await figures()).toEqual([[0, 0], [0, 0], 200_000]);
  expect(await bridge.budget2BillBudget(mcId, asked)).toMatchObject({ line: null });

  withYard(sandbox, wise.id, ['policy', 'Insurance', -10, '2026-03-01']);
  withYard(sandbox, wise.id, ['hull', REPAIRS, -20, '2026-04-01']);
  // The latest payment was for repairs, so P09 gets the approved bill beside its 2,000. The bill
  // still to be reviewed would go there too, as the next check shows, but is not committed.
  expect(await figures()).toEqual([[2000, 100_000], [1000, 0], 0]);
  expect(await bridge.budget2BillBudget(mcId, asked)).toMatchObject({ line: { qzid: ids.P09 } });
  // It may have been for guests, though what was paid before was not.
  const charter = { kind: 'charter', status: 'confirmed', starts_on: '2026-06-01', ends_on: '2026-06-08' };
  logForAurelia(sandbox, 'rec.period', 'qz:rec:june', charter);
  await sync();
  // The approved bill is issued within the charter and is offered, while the one under review is
  // not.
  expect(await bridge.budget2AdvanceCosts(mcId, 2026, 'qz:rec:june')).toMatchObject([{ target: 'qz:bill:open' }]);

  // Its own payment knows better.
  withYard(sandbox, wise.id, ['own', 'Insurance', -1000, '2026-06-09']);
  // The bill's own payment was for insurance, so its 100,000 goes to P03 beside the 1,000 there
  // and leaves P09. The denied bill drops out.
  bill('open', 'paid', { txn: txnQzidOf(wise.id, 'own') });
  bill('new', 'denied');
  expect(await figures()).toEqual([[2000, 0], [101_000, 0], 0]);
  // One that tells nothing stays with its bill.
  withYard(sandbox, wise.id, ['plain', 'Other', -1000, '2026-06-10']);
  // The category Other leads to no line, so the bill falls back on the supplier's latest telling
  // payment, the insurance of 9 June. P03 rises by another 100,000.
  bill('plain', 'paid', { txn: txnQzidOf(wise.id, 'plain') });
  expect(await figures()).toEqual([[2000, 0], [201_000, 0], 0]);

  // What the supplier is paid for later says nothing of a bill whose own payment told its line.
  withYard(sandbox, wise.id, ['later', REPAIRS, -10, '2026-06-12']);
  await sync();
  const paid = { ...asked, id: 'open', state: 'paid' };
  expect(await bridge.budget2BillBudget(mcId, paid)).toMatchObject({ line: { qzid: ids.P03 } });
});

test('a bill that was paid here counts once, though only this app knows which line of Wise’s ledger paid it', async () => {
  const { bridge, mcId, sandbox, sync } = await startWithBudget(LINES);
  logPlan(sandbox, LINES, { fiscal_year: 2025 });
  const money = { amount: '118000', currency: 'EUR', issue_date: '2025-12-20' };
  logForAurelia(sandbox, 'bill', 'qz:bill:yard', { state: 'paid', money, budget: { category: REPAIRS } });
  await sync();
  // The intent ties bill and transfer together, and the ledger line carries the transfer's number
  // only at its end. Nothing of this payment goes to the log.
  const payment = recordIntent(mcId, { ...FUEL_PAYMENT, amount: 1180, billId: 'yard' }, 'key');
  markExecuted(payment.id, '1000003');
  const line = '1000001:TRANSFER-1000003';
  upsertTransactions(mcId, [bankTransaction({ id: line, date: '2026-01-05', amount: -1180 })]);
  setCategory(mcId, line, REPAIRS, 'manual');
  const totals = [2025, 2026].map(async (year) => (await bridge.budget2Report(mcId, year))?.totals);
  // The money left in January, but the bill was issued in December, so all of it counts in 2025.
  // Were the link missed, the payment would show up in 2026 as well.
  expect(await Promise.all(totals)).toMatchObject([{ ...NOTHING, paid_minor: 118_000 }, NOTHING]);
});

test('a bill that Banking paid in two parts counts once, though they lie on either side of New Year', async () => {
  const { bridge, mcId, sandbox, sync } = await startWithBudget(LINES);
  logPlan(sandbox, LINES, { fiscal_year: 2025 });
  const money = { amount: '118000', currency: 'EUR', issue_date: '2025-12-20' };
  const bill = { money, budget: { category: REPAIRS } };
  // The first part names no bill, only this invoice, which leads to the bill through its
  // reference. The second part names both.
  const sourceInvoiceId = insertRow('parsed_invoices', {
    managed_client_id: mcId,
    source: 'bill',
    external_ref: 'yard',
  });
  const totals = async () => {
    await sync();
    return Promise.all([2025, 2026].map(async (year) => (await bridge.budget2Report(mcId, year))?.totals));
  };
  function payPart(id: string, date: string, amount: number, billId?: string): void {
    markExecuted(recordIntent(mcId, { ...FUEL_PAYMENT, amount, sourceInvoiceId, billId }, id).id, id);
    upsertTransactions(mcId, [bankTransaction({ id, date, amount: -amount })]);
    setCategory(mcId, id, REPAIRS, 'manual');
  }
  logForAurelia(sandbox, 'bill', 'qz:bill:yard', { ...bill, state: 'approved' });
  payPart('first', '2025-12-28', 480);
  // 48,000 paid and 70,000 still committed make up the bill of 118,000.
  expect(await totals()).toMatchObject([{ ...NOTHING, paid_minor: 48_000, committed_minor: 70_000 }, NOTHING]);
  payPart('rest', '2026-01-05', 700, 'yard');
  logForAurelia(sandbox, 'bill', 'qz:bill:yard', { ...bill, state: 'paid' });
  // The second part was paid in January and still joins the first in 2025, leaving nothing in
  // 2026.
  expect(await totals()).toMatchObject([{ ...NOTHING, paid_minor: 118_000 }, NOTHING]);
});

test('wages stay in the year of their run when they are paid after it, and count what leaves the bank', async () => {
  const lines = { P01: { annual_minor: 10_000_000 } };
  const { bridge, mcId, sandbox, sync } = await startWithBudget(lines);
  logPlan(sandbox, lines, { fiscal_year: 2025 });
  await sync();
  const own = { managed_client_id: mcId, run_id: 1, period: '2025-12', currency: 'EUR' };
  insertRow('payroll_runs', { managed_client_id: mcId, id: 1, period: '2025-12', status: 'approved' });
  insertRow('payroll_settlements', { ...own, id: 1, provider_id: 1, total_cents: 420_000, status: 'issued' });
  // The first person is paid directly, the second through the settlement. What counts is 300,000
  // for the one and the settlement's 420,000 for the other, 720,000 in all, rather than the
  // 300,000 on the second payslip.
  for (const [id, settlement_id] of [null, 1].entries()) {
    insertRow('payroll_payslips', { ...own, contract_id: id + 1, net_cents: 300_000, settlement_id, status: 'issued' });
  }
  const totals = async () =>
    Promise.all(
      [2025, 2026].map(async (year) => {
        const report = await bridge.budget2Report(mcId, year, { basis: 'incurred' });
        return [report?.totals.paid_minor, report?.totals.spent_minor];
      }),
    );
  expect(await totals()).toEqual([
    [0, 720_000],
    [0, 0],
  ]);

  // A payslip without a settlement gets the direct transfer, and the other shares the transfer of
  // its settlement.
  const paid = "UPDATE payroll_payslips SET status = 'paid', transfer_id = iif(settlement_id, 'agency', 'mate')";
  sql(paid).run();
  sql("UPDATE payroll_settlements SET status = 'paid', transfer_id = 'agency'").run();
  const wages = { date: '2026-01-03', currency: 'EUR' };
  // Both are paid in January, but their references name the run of December 2025.
  upsertTransactions(mcId, [
    bankTransaction({ id: 'mate', ...wages, amount: -3000, reference: 'Salary December 2025 QZY-1-202512-2' }),
    bankTransaction({ id: '1000001:TRANSFER-agency', ...wages, amount: -4200, reference: 'Payroll QZS-1-202512-1' }),
  ]);
  for (const id of ['mate', '1000001:TRANSFER-agency']) setCategory(mcId, id, 'Payroll & crew', 'manual');
  const inTheYearOfTheRun = [
    [720_000, 720_000],
    [0, 0],
  ];
  expect(await totals()).toEqual(inTheYearOfTheRun);

  // A captain's computer has no payroll.
  for (const table of ['payslips', 'settlements', 'runs']) sql(`DELETE FROM payroll_${table}`).run();
  expect(await totals()).toEqual(inTheYearOfTheRun);
});

test('pay that was sent outside the app counts once, and in its own year, before anybody has said so', async () => {
  const lines = { P01: { annual_minor: 10_000_000 } };
  const { bridge, mcId, sandbox, sync } = await startWithBudget(lines);
  logPlan(sandbox, lines, { fiscal_year: 2025 });
  await sync();
  const own = { managed_client_id: mcId };
  const paper = (total: number) => addDocument(mcId, { document_type: 'payslip', total });
  // Papers for payslips of December, to which payments are linked below. The payslips of January
  // have none.
  const [matched, inPart] = [paper(3000), paper(2000)];
  for (const [run_id, period] of ['2025-12', '2026-01'].entries()) {
    insertRow('payroll_runs', { ...own, id: run_id + 1, period, status: 'approved' });
  }
  const [notYet, withGil, advanced] = [paper(700), paper(800), paper(1000)];
  // Name, net pay and the paper of the December payslip. The place in this list, counted from one,
  // is the contract's id.
  const people: [string, number, number | null][] = [
    ['Ana', 3000, matched],
    ['Bo', 2000, inPart],
    ['Cy', 1000, null],
    ['Di', 4000, null],
    ['Ed', 700, notYet],
    ['Fay', 300, null],
    ['Gil', 900, null],
    ['Hal', 800, withGil],
    ['Ina', 1000, advanced],
  ];
  for (const [index, [employee_name, net, document_id]] of people.entries()) {
    insertRow('payroll_contracts', { ...own, id: index + 1, employee_name, monthly_amount: net });
    const slip = { ...own, contract_id: index + 1, net_cents: net * 100, currency: 'EUR', status: 'issued' };
    insertRow('payroll_payslips', { ...slip, run_id: 1, period: '2025-12', document_id });
    insertRow('payroll_payslips', { ...slip, run_id: 2, period: '2026-01' });
  }
  // A negative amount is money that comes back, so it is booked as a refund.
  const pay = (id: string, partnerName: string, amount: number, date: string, more?: Partial<BankTransaction>) => {
    upsertTransactions(mcId, [bankTransaction({ id, partnerName, amount: -amount, date, ...more })]);
    setCategory(mcId, id, amount > 0 ? 'Payroll & crew' : 'Refunds', 'manual');
  };
  // 2,990 for a payslip of 3,000 settles it: what left the bank counts, and the missing 10 is not
  // left committed.
  pay('to Ana', 'ANA HORVAT', 2990, '2026-01-02');
  pay('part', 'Bo', 500, '2026-01-02');
  // 1,002 less the fee of 2 is the pay of 1,000, so each of the two payments settles one month,
  // the earlier one December. The fee still counts as spent.
  const withFee = { fee: { amount: 2, currency: 'EUR' } };
  for (const day of ['02', '30']) pay(`to Cy ${day}`, 'Cy', 1002, `2026-01-${day}`, withFee);
  // Fits no payslip, so it counts by itself in January.
  pay('boots', 'Cy', 80, '2026-01-05');
  linkDocument(matched, 'to Ana', { by: 'auto' });
  // The link to the payslip outweighs the category: the payment still counts as pay for December.
  setCategory(mcId, 'to Ana', 'Other', 'manual');
  linkDocument(inPart, 'part', { by: 'auto' });
  pay('to Di', 'Di', 4000, '2026-01-02');
  // The pay came back in full, so nothing counts as paid and the payslips of both months stay
  // committed.
  pay('back', 'Di', -4000, '2026-01-05');
  // January's, as a person says.
  pay('early', 'Ed', 700, '2026-01-02');
  linkDocument(notYet, 'early', { by: 'auto' });
  // Taking the link away tells that this payment was not for December. It settles January, and the
  // 70,000 of December stays committed.
  unlinkAllForInvoice(notYet);
  pay('in dollars', 'Fay', 330, '2026-01-02', { currency: 'USD' });
  // The dollars come to 30,454 in euros, enough for the payslip of 300, so nothing of December is
  // left open.
  linkDocument(paper(300), 'in dollars', { role: 'payment_proof' });
  // Worth only 10,151 of the 100,000 due, so the other 89,849 stays committed for December.
  pay('advance', 'Ina', 110, '2026-01-02', { currency: 'USD' });
  linkDocument(advanced, 'advance');
  // One payment for two people: 900 and 800 make 1,700. One payslip is reached through its paper
  // and the other, of contract 7, through its transfer id, and the payment must still count once.
  pay('both', 'Crew', 1700, '2026-01-02');
  linkDocument(withGil, 'both', { by: 'auto' });
  sql("UPDATE payroll_payslips SET status = 'paid', transfer_id = 'both' WHERE contract_id = 7 AND run_id = 1").run();

  const totals = [2025, 2026].map(async (year) => {
    const report = await bridge.budget2Report(mcId, year, { basis: 'paid' });
    return [report?.totals.paid_minor, report?.totals.committed_minor];
  });
  // Each row has what was paid and then what is committed, 2025 first. The terms follow the order
  // of the contracts, save that the two people who were paid together share one term.
  expect(await Promise.all(totals)).toEqual([
    [299_000 + 50_000 + 100_200 + 30_454 + 10_151 + 170_000, 150_000 + 400_000 + 70_000 + 89_849],
    [100_200 + 8000 + 70_000, 300_000 + 200_000 + 400_000 + 30_000 + 170_000 + 100_000],
  ]);
});
