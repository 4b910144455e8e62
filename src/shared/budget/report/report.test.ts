/*
 * Checks the budget report from end to end: small builders make a plan, its lines, periods and
 * money, and the tests read the figures that buildReport, placeMoney, lineMovements and apaSpend
 * derive from them. Money is first placed on lines, by a person's choice, a link, the bill it
 * settles or its category; the report then sums it as paid, committed or apart, and projects the
 * end of the year. The defaults stand at midyear, 30 June 2026, so half of an even plan is due.
 * Most expected figures can be worked out by hand from the builders.
 */
import { describe, expect, test } from 'vitest';
import { sumBy } from '#shared/collections';
import { lineRow } from '#testing/fixtures/budget-rows';
import { twelve } from '../engine/spreads';
import { newPlanBody } from '../plan/bodies';
import type { Funding, LineBody, PlanBody } from '../plan/records';
import { versionLines } from '../plan/versions';
import { buildReport } from './build';
import { costAsPaid } from './counting';
import { apaSpend, lineMovements, movementSums } from './movements';
import { placeMoney } from './placement';
import { spendBaseOf, useDoneOf } from './projection';
import type { MoneyItem, ReportInput } from './records';

/**
 * Rows of this category land on O01 without a link, which is why most tests use it to put money on
 * that line.
 */
const FUEL = 'Fuel & bunkering';
const period = (kind: string, starts_on: string, ends_on: string) => ({
  qzid: kind,
  rev: 1,
  body: { kind, starts_on, ends_on, guests: 4 },
});

function planOf(changes: Partial<PlanBody> = {}) {
  return { qzid: 'plan', rev: 1, body: { ...newPlanBody({ fiscal_year: 2026, kind: 'vessel' }), ...changes } };
}

/**
 * Changes replace whole fields and are not merged: a test that passes periods or lines loses the
 * default ones, unless it spreads them in again. The advance of the charter is 900 with a top-up
 * of 90, and the reserve's yearly target is 120,000.
 */
function inputOf(money: MoneyItem[], changes: Partial<ReportInput> = {}): ReportInput {
  return {
    plan: planOf(),
    lines: [lineRow('O01'), lineRow('P09'), lineRow('P11')],
    periods: [period('charter', '2026-06-01', '2026-06-20'), period('owner_trip', '2026-05-01', '2026-05-03')],
    apa: [{ qzid: 'apa', rev: 1, body: { period: 'charter', received: [{ minor: 900 }], topups: [{ minor: 90 }] } }],
    reserve: { qzid: 'reserve', rev: 1, body: { target_annual_minor: 120_000 } },
    money,
    allocs: {},
    as_of: '2026-06-30',
    ...changes,
  };
}

/**
 * The changes come last, so the same builder also makes cash moves and orders by another kind. The
 * day is 10 March unless given, which is before both default periods.
 */
function txn(target: string, amount_minor: number, changes: Partial<MoneyItem> = {}): MoneyItem {
  return { kind: 'txn', type: 'txn', target, what: target, date: '2026-03-10', amount_minor, ...changes };
}

/**
 * Approved but not paid, so it counts as committed until a row settles it or the state is changed.
 */
function bill(target: string, amount: number, changes: Partial<MoneyItem> = {}): MoneyItem {
  return txn(target, amount, { kind: 'bill', type: 'bill', state: 'approved', ...changes });
}

/**
 * A choice made by hand. The amounts act as weights and need not add up to the money they split.
 */
function placed(...parts: [line: string, amount_minor: number, funding?: Funding][]) {
  return { parts: parts.map(([line, amount_minor, funding = 'owner']) => ({ line, amount_minor, funding })) };
}

// The plan's year is 2026. One day of overlap brings in the whole 900, with no share by days; a
// charter that ended on 27 December 2025 brings nothing.
test('an advance for a charter over New Year counts in both years', () => {
  const receivedFor = (from: string, to: string) =>
    buildReport(inputOf([], { periods: [period('charter', from, to)] })).totals.apa.received_minor;
  expect(receivedFor('2025-12-28', '2026-01-03')).toBe(900);
  expect(receivedFor('2026-12-28', '2027-01-03')).toBe(900);
  expect(receivedFor('2025-12-20', '2025-12-27')).toBe(0);
});

describe('the report', () => {
  // Each row stands for one way to count or to be left out. The paid bill and its payment carry
  // the same 2000, which must be told once, and the open bill is dated in the year before though
  // it is for August.
  const money = [
    txn('fuel', 1000, { category: FUEL }),
    bill('paid bill', 2000, { category: FUEL, state: 'paid' }),
    txn('its payment', 2000, { settles: 'paid bill', date: '2026-04-02' }),
    bill('open bill', 4000, { category: FUEL, date: '2025-12-20', for_date: '2026-08-01' }),
    bill('waiting', 10, { category: FUEL, state: 'to_review' }),
    txn('refund', 100, { kind: 'cash_move', move: 'refund_in', category: FUEL }),
    txn('charter fuel', 20, { category: FUEL, date: '2026-06-05', period: 'charter' }),
    txn('atm', 35, { category: 'Cash & ATM' }),
    txn('cash that the machine kept', 5, { category: 'Cash & ATM', move: 'refund_in' }),
    txn('own', 40, { own_transfer: true }),
    txn('set aside', 50, { reserve_in: true }),
    txn('no rate', 60, { category: FUEL, unconverted: true, original: { minor: 60, currency: 'USD' } }),
    txn('last year', 70, { category: FUEL, date: '2025-12-31' }),
  ];

  test('counts everything once, and apart what is not the owner’s spending', () => {
    const input = inputOf(money);
    // A copy from before the build, to prove that buildReport leaves its input as it was.
    const before = structuredClone(input);
    const report = buildReport(input);
    expect(input).toEqual(before);
    // The report has an order of its own, with P09 before O01 though the input lists O01 first.
    // Tests that read lines[1] with the default lines therefore mean O01.
    expect(report.lines.map((line) => line.qzid)).toEqual(['P09', 'O01', 'P11']);
    // Paid is 1000 for the fuel, plus 2000 for the payment, less the refund of 100. The 60 without
    // a rate and the 70 of last year are out, and the charter's 20 stands apart.
    expect(report.lines[1]).toMatchObject({ paid_minor: 2900, committed_minor: 4000, apa_minor: 20, movements: 6 });
    // Left is 2,400,000 less 2900 paid and 4000 committed. Unaccounted is the 35 drawn less the 5
    // that came back. The bill to review is in neither paid nor committed, but has its own 10.
    expect(report.totals).toMatchObject({
      budget_minor: 2_400_000,
      plan_to_date_minor: 1_200_000,
      left_minor: 2_393_100,
      unbudgeted_minor: 0,
      unaccounted_minor: 30,
      awaiting_approval_minor: 10,
      apa: { received_minor: 900, topups_minor: 90 },
    });
    expect(report.buckets.map((bucket) => bucket.paid_minor)).toEqual([0, 2900]);
    // The open bill, dated before the year, falls into January. March has 1000 less the refund of
    // 100, and the 2000 goes to April, when the payment was made, not to March, the month of its
    // bill.
    expect(report.months.slice(0, 4).map((month) => [month.paid_minor, month.committed_minor])).toEqual([
      [0, 4000],
      [0, 0],
      [900, 0],
      [2000, 0],
    ]);
    // Half of the yearly 120,000 is due by midyear, so 50 set aside leaves 59,950 behind.
    expect(report.reserve).toMatchObject({ moved_minor: 50, behind_minor: 59_950, next_call: null });
    expect(report.unconverted).toEqual([{ currency: 'USD', minor: 60 }]);
    // The trip of 1 to 3 May counts both its ends: 3 days with 4 guests make 12 guest days. The
    // charter of 1 to 20 June gives 2 weeks, as the part of a third is dropped.
    expect(report.plan.use_done).toEqual({ owner_guest_days: 12, owner_days: 3, charter_weeks: 2 });
    // The latest comes first, but what the charterers pay for stands after the owner's rows,
    // whatever its day. The paid bill has no row of its own beside its payment.
    expect(lineMovements(input, 'O01').map((row) => `${row.target}: ${row.state}, ${row.source}`)).toEqual([
      'its payment: paid, bill',
      'waiting: awaiting, bill',
      'refund: paid, cash',
      'fuel: paid, bank',
      'open bill: committed, bill',
      'charter fuel: paid, bank',
    ]);
  });

  test('a season keeps its months and their money, but the reserve its year; an unknown season keeps all', () => {
    // The plan gives 200,000 a month, so 1,400,000 is seven months of it. Of the money, the
    // payment of April is in the season, while the fuel, the refund and the cash drawn in March
    // are not. The open bill dated in the year before is committed in neither view.
    const report = buildReport(inputOf(money, { season: 'season' }));
    expect(report.totals).toMatchObject({
      budget_minor: 1_400_000,
      paid_minor: 2000,
      committed_minor: 0,
      unaccounted_minor: 0,
    });
    expect(report.reserve?.moved_minor).toBe(50);
    // The bill of March that was paid in April.
    expect(buildReport(inputOf(money, { season: 'off' })).totals).toMatchObject({
      paid_minor: 900,
      committed_minor: 0,
    });
    expect(buildReport(inputOf([], { season: 'season:polar' })).totals.budget_minor).toBe(2_400_000);
  });

  // Compares the totals and each bucket, since a sum moved from committed to spent must leave both
  // the whole and its parts unchanged.
  test('as much is left whether what is owed counts as spent or as committed', () => {
    const reports = (['paid', 'incurred'] as const).map((basis) => buildReport(inputOf(money, { basis })));
    const [paid, incurred] = reports.map(({ totals, buckets }) => [totals, ...buckets].map((each) => each.left_minor));
    expect(incurred).toEqual(paid);
  });

  // The second build gets no money at all, so the figures can come only from the report handed in
  // as told. The view has to be repeated, as it is part of the input.
  test.each([{}, { season: 'off' }, { basis: 'incurred' as const }])('is the same by its own sums, %o', (view) => {
    const told = buildReport(inputOf(money, view));
    expect(buildReport(inputOf([], { ...view, told }))).toEqual(told);
  });

  test('a company ashore has one bucket', () => {
    const report = buildReport(inputOf(money, { plan: planOf({ kind: 'shore' }), basis: 'incurred' }));
    // The 6900 is the 2900 paid and the 4000 owed, which this basis counts as spent; hence nothing
    // is left as committed.
    expect(report.buckets).toMatchObject([{ bucket: 'single', spent_minor: 6900, committed_minor: 0 }]);
  });

  test('a bill and its payments count once as unbudgeted and once against the reserve', () => {
    const report = buildReport(
      inputOf([
        bill('stray', 100_000),
        txn('stray paid', 100_000, { settles: 'stray' }),
        bill('half', 1000),
        txn('half paid', 400, { settles: 'half' }),
        txn('refund', 50, { kind: 'cash_move', move: 'refund_in' }),
        bill('survey', 7000, { link: { line: 'P11' } }),
        txn('survey paid', 7000, { settles: 'survey' }),
      ]),
    );
    // The half-paid bill gives its open 600 and its payment 400, together its 1000. The stray one
    // is settled in full and shows just through its payment. The survey is missing here because it
    // lies on P11, which counts against the reserve.
    expect(report.unbudgeted.map(({ minor }) => minor)).toEqual([600, -50, 100_000, 400]);
    expect(report.reserve?.spent_minor).toBe(7000);
  });

  test('the movements of a line add up to its figures: a part-paid bill counts once, and a refund back', () => {
    const input = inputOf([
      bill('half', 1000, { category: FUEL }),
      txn('half paid', 400, { settles: 'half' }),
      txn('refund', 50, { kind: 'cash_move', move: 'refund_in', category: FUEL }),
    ]);
    const rows = lineMovements(input, 'O01');
    // The payment and the rest of its bill make 1000, and the refund takes 50 off. So the rows add
    // up to 950, the same as 350 paid and 600 committed on the line.
    expect(rows.map(({ target, amount_minor }) => [target, amount_minor])).toEqual([
      ['refund', -50],
      ['half paid', 400],
      ['half', 600],
    ]);
    expect(buildReport(input).lines[1]).toMatchObject({ paid_minor: 350, committed_minor: 600 });
  });

  test('without a rate, a paid bill is told once and a transfer never', () => {
    // The original has 0 while the rows have 1000, and 1000 is what is expected: the sum without a
    // rate is told from amount_minor.
    const foreign = { unconverted: true, original: { minor: 0, currency: 'XCD' } };
    const { unconverted } = buildReport(
      inputOf([
        bill('paid abroad', 1000, foreign),
        txn('its payment', 1000, { ...foreign, settles: 'paid abroad' }),
        txn('between own accounts', 9000, { ...foreign, own_transfer: true }),
      ]),
    );
    expect(unconverted).toEqual([{ currency: 'XCD', minor: 1000 }]);
    // Nor did the bill cost the figure that its payment has in another currency.
    const paid = [bill('paid', 1000, { state: 'paid' }), txn('abroad', 9000, { ...foreign, settles: 'paid' })];
    // Works on the rows in place, so the check reads the same array again. A payment in money
    // without a rate must not set the cost of its bill, or 1000 would become 9000.
    costAsPaid(paid);
    expect(paid[0]?.amount_minor).toBe(1000);
  });

  test('a pro forma that no bank lists counts beside what its invoice asked more', () => {
    const paid = { state: 'paid', counterparty: 'Bunkers SL' };
    const ahead = bill('ahead', 20_000, { ...paid, is_proforma: true });
    const money = [ahead, bill('invoice', 21_000, paid), txn('rest', 1000, { settles: 'invoice' })];
    // Has to run before the report is built. The pro forma has no payment among the rows, yet
    // keeps its 20,000; the invoice then adds the 1000 paid for it, so that the two come to
    // 21,000, and not to 41,000.
    costAsPaid(money);
    expect(buildReport(inputOf(money)).unbudgeted.map(({ minor }) => minor)).toEqual([20_000, 1000]);
  });

  test('a payment that was put on another line has paid its bill all the same', () => {
    const money = [bill('half', 1000, { link: { line: 'P09' } }), txn('moved', 600, { settles: 'half' })];
    // P09 keeps the 400 that is still owed and O01 gets the 600. If the payment counted for its
    // bill just on the bill's line, P09 would still show 1000.
    const { lines } = buildReport(inputOf(money, { allocs: { moved: placed(['O01', 600]) } }));
    expect(lines.map((line) => [line.paid_minor, line.committed_minor])).toEqual([
      [0, 400],
      [600, 0],
      [0, 0],
    ]);
  });

  test('cash that a person put on a line is spent there', () => {
    // By its category alone this cash would be unaccounted, as in the first test of the report.
    // The choice by hand goes before the category.
    const { totals } = buildReport(
      inputOf([txn('atm', 30, { category: 'Cash & ATM' })], { allocs: { atm: placed(['P09', 30]) } }),
    );
    expect(totals).toMatchObject({ paid_minor: 30, unaccounted_minor: 0 });
  });

  test('the months show an order or its bill, never both', () => {
    // The order names its bill, which replaces it: 1000 is committed, not 1900, and the sum of the
    // months has to agree with the total.
    const order = txn('order', 900, { kind: 'order', state: 'sent', est: 900, bill: 'bill', category: FUEL });
    const report = buildReport(inputOf([order, bill('bill', 1000, { category: FUEL })]));
    expect([report.totals.committed_minor, sumBy(report.months, (month) => month.committed_minor)]).toEqual([
      1000, 1000,
    ]);
  });
});

describe('placement', () => {
  // Shows each placement as text, with null for money on no line. Rows that settle nothing come
  // first and those that settle something after them, so the results may stand in another order
  // than the input.
  const partsOf = (input: ReportInput) =>
    placeMoney(input).map(
      ({ global, parts }) => global ?? parts.map((part) => `${part.line} ${part.funding} ${part.amount}`).join(),
    );

  test('a payment follows its bill, unless it is an own transfer', () => {
    const money = [
      txn('paid', 101, { settles: 'bill' }),
      txn('own', 1, { settles: 'bill', own_transfer: true }),
      bill('bill', 1000),
    ];
    // The weights 6 and 4 split the bill of 1000 into 600 and 400, and the line that the plan does
    // not have becomes null. The payment of 101 takes the same shares, 60.6 and 40.4, rounded to
    // 61 and 40 so that nothing is lost.
    expect(partsOf(inputOf(money, { allocs: { bill: placed(['P09', 6], ['gone', 4]) } }))).toEqual([
      'P09 owner 600,null owner 400',
      'P09 owner 61,null owner 40',
      'excluded',
    ]);
  });

  test('what paid a bill on no line goes by its own category, if that is spending', () => {
    const money = [
      txn('known', 60, { settles: 'bill', category: FUEL }),
      txn('transfer', 30, { settles: 'bill', category: 'Internal transfer' }),
      bill('bill', 100),
    ];
    const input = inputOf(money);
    expect(partsOf(input)).toEqual(['null owner 100', 'O01 owner 60', 'null owner 30']);
    const { lines, totals } = buildReport(input);
    // Unbudgeted is the 30 of the transfer and the 10 of the bill that neither payment covers. The
    // 60 has left it for O01.
    expect([lines[1]?.paid_minor, totals.unbudgeted_minor]).toEqual([60, 40]);
  });

  // The wages find P01 by their category. The bill has the same counterparty but no category, and
  // must not inherit the line from that name.
  test('what somebody of the crew has bought lies on no line because of their wages', () => {
    const wages = txn('wages', 3000, { counterparty: 'Anna Holm', category: 'Payroll & crew' });
    const expenses = bill('expenses', 60, { counterparty: 'Anna Holm' });
    const input = inputOf([wages, expenses], { lines: [lineRow('P01'), lineRow('P09')] });
    expect(partsOf(input)).toEqual(['P01 owner 3000', 'null owner 60']);
  });

  // The trip's bill is dated within the charter, and the charter's own is dated before it, yet
  // each goes by the period it names. Weights of zero cannot divide 3, so the first line takes
  // all. A choice of -5 counts as none, and the category decides.
  test('a named period decides who pays, an order without weights takes its first line, and a weightless choice is ignored', () => {
    const order_parts = ['P09', 'O01'].map((line) => ({ line, funding: 'owner' as const, weight: 0 }));
    const money = [
      bill('trip', 1, { category: FUEL, date: '2026-06-05', period: 'owner_trip' }),
      bill('ahead', 2, { category: FUEL, period: 'charter' }),
      bill('ordered', 3, { order_parts }),
      txn('odd', 4, { category: FUEL }),
    ];
    expect(partsOf(inputOf(money, { allocs: { odd: placed(['P09', -5]) } }))).toEqual([
      'O01 owner 1',
      'O01 apa 2',
      'P09 owner 3,O01 owner 0',
      'O01 owner 4',
    ]);
  });

  test('a split gives a row for each funding', () => {
    // Parts are numbered from 1 in the order of the choice. The owner's parts 2 and 3 become one
    // row of 70 that bears the number of its first, and the charterers' part 1 is a row apart.
    const allocs = { bill: placed(['O01', 30, 'apa'], ['O01', 50], ['O01', 20]) };
    const rows = lineMovements(inputOf([bill('bill', 100)], { allocs }), 'O01');
    expect(rows).toMatchObject([
      { part: 2, parts: [{ part: 2 }, { part: 3 }] },
      { apart: true, parts: null },
    ]);
    expect(movementSums(rows)).toMatchObject({ owner: { count: 1, amount_minor: 70 }, apa: { amount_minor: 30 } });
  });

  // The bill is dated in the second charter. Cash of 5 June takes it to the first one, during
  // which it was spent; cash from before both charters decides nothing, so the bill's own day
  // does. A period and funding that the bill names go before the day of the cash. Bill and payment
  // must agree, or one charter would bear the cost and the other the payment.
  test.each([
    ['2026-06-05', {}, 'apa charter'],
    ['2026-05-30', {}, 'owner next'],
    ['2026-06-25', { period: 'charter', link: { line: 'O01', funding: 'apa' } } as const, 'apa charter'],
  ])('a bill that the charterers’ cash paid on %s is on the right charter', (date, named, expected) => {
    const next = { ...period('charter', '2026-06-21', '2026-06-28'), qzid: 'next' };
    const money = [
      bill('fuel', 100, { category: FUEL, state: 'paid', date: '2026-06-22', ...named }),
      txn('cash', 100, { kind: 'cash_move', apa_box: true, settles: 'fuel', category: FUEL, date }),
    ];
    const placements = placeMoney(inputOf(money, { periods: [...inputOf([]).periods, next] }));
    expect(placements.map(({ parts: [part] }) => `${part?.funding} ${part?.period}`)).toEqual([expected, expected]);
  });

  // The order being checked may lie in several rows, here o1 and o1#2, and both are left out. The
  // order o12 merely begins with the same characters and must still count its 500. The 7 from the
  // box falls on the charter's last day, which is part of it.
  test('an advance counts its cash box, and not the order being checked', () => {
    const link = { line: 'O01', funding: 'apa' } as const;
    const order = { kind: 'order', state: 'sent', est: 500, link, date: '2026-06-05' } as const;
    const fromBox = { kind: 'cash_move', apa_box: true, date: '2026-06-20' } as const;
    const input = inputOf([
      txn('o1', 500, order),
      txn('o1#2', 500, order),
      txn('o12', 500, order),
      txn('box', 7, fromBox),
    ]);
    expect(apaSpend(input, 'charter', 'o1')).toEqual({ spent_minor: 7, committed_minor: 500 });
  });

  // On 20 June one charter ends and the next begins, and the cash belongs to those who leave. Two
  // days later it is still theirs, though the next guests are aboard. Thirteen days after the last
  // charter it is on neither, and a transfer between own accounts is no spending of any guests.
  test.each([
    ['2026-06-20', 'Charter & revenue', [100, 0]],
    ['2026-06-22', 'Refunds', [100, 0]],
    ['2026-06-27', 'Charter & revenue', [0, 100]],
    ['2026-07-10', 'Charter & revenue', [0, 0]],
    ['2026-06-10', 'Internal transfer', [0, 0]],
  ])(
    'cash that left the charterers’ box on %s as “%s” is off the advance of the guests who got it',
    (date, category, spent) => {
      const next = { ...period('charter', '2026-06-20', '2026-06-27'), qzid: 'next' };
      const cash = txn('cash', 100, { kind: 'cash_move', apa_box: true, move: 'expense', date, category });
      const input = inputOf([cash], { periods: [...inputOf([]).periods, next] });
      expect(['charter', 'next'].map((charter) => apaSpend(input, charter, null).spent_minor)).toEqual(spent);
    },
  );
});

describe('projections', () => {
  // One line with one payment of 10 March, seen at midyear. The changes come last, so they may
  // replace the lines as well.
  const project = (paid: number, line: Partial<LineBody> = {}, changes: Partial<ReportInput> = {}) =>
    buildReport(inputOf([txn('fuel', paid, { category: FUEL })], { lines: [lineRow('O01', line)], ...changes }))
      .lines[0];

  // The plan to date is 600,000. Being 100,000 over it still ends on plan; one cent more, and the
  // end is what was paid plus six months of 100,000. Far too little paid is projected the same
  // way, 100,000 and 600,000, but asks for a note.
  test.each([
    [700_000, 'on_plan', 1_200_000, false],
    [700_001, 'months', 1_300_001, false],
    [100_000, 'months', 700_000, true],
  ])('%i paid by midyear: %s', (paid, rule, projected_minor, needs_note) => {
    expect(project(paid)).toMatchObject({ projection: { rule }, projected_minor, needs_note });
  });

  // One large payment for insurance or management is taken to cover the year, so 700,001 ends on
  // plan, while travel goes on and gets 600,000 more. Above the year's plan, the sum paid is the
  // end. A line without a head is known by its category.
  test.each([
    ['P03', 'Insurance', 700_001, 1_200_000, 'on_plan'],
    ['P03', 'Insurance', 1_300_000, 1_300_000, 'months'],
    ['P03', 'Insurance', 100_000, 700_000, 'months'],
    ['P04', 'Agency & management', 700_001, 1_200_000, 'on_plan'],
    ['O10', 'Travel & transport', 700_001, 1_300_001, 'months'],
    [null, 'Insurance', 1_200_000, 1_200_000, 'on_plan'],
  ])('%s, spread over the year, with %s of %i by midyear costs %i: %s', (head, category, paid, minor, rule) => {
    const lines = [lineRow(head ?? 'office', { method: 'annual_spread', head, match: { categories: [category] } })];
    const [line] = buildReport(inputOf([txn('paid', paid, { category })], { lines })).lines;
    expect(line).toMatchObject({ projected_minor: minor, projection: { rule } });
  });

  // Adding the six months to come would give 1,780,000.
  test.each(['monthly_fixed', 'monthly'] as const)('a premium is expected once, also if its line is %s', (method) => {
    const money = [txn('premium', 1_180_000, { category: 'Insurance' })];
    const lines = [lineRow('P03', { method })];
    expect(buildReport(inputOf(money, { lines })).lines[0]?.projected_minor).toBe(1_200_000);
  });

  // At the end of April eight months of 100,000 are to come. Two quarters at 330,000 would make
  // 1,460,000 with them, but are seen to cover more than their month. With the lawyer's bill,
  // 650,000 was paid, and 800,000 follows. Four equal payments are monthly however dear, so
  // 1,000,000 gets the 800,000 too.
  test.each([
    ['paid by the quarter are no dearer', [330_000, 0, 0, 330_000], 1_200_000],
    ['paid for the whole year are expected once', [1_180_000], 1_200_000],
    ['of each month leave a lawyer’s bill one more', [100_000, 100_000, 100_000, 350_000], 1_450_000],
    ['of each month go on, also at over twice the plan', [250_000, 250_000, 250_000, 250_000], 1_800_000],
  ])('fees %s', (_, paid, projected_minor) => {
    const money = paid.map((amount, month) =>
      txn(`${month}`, amount, { category: 'x', date: `2026-0${month + 1}-02` }),
    );
    const lines = [lineRow('P04', { method: 'monthly_fixed', match: { categories: ['x'] } })];
    const [line] = buildReport(inputOf(money, { lines, as_of: '2026-04-30' })).lines;
    expect(line?.projected_minor).toBe(projected_minor);
  });

  // The amounts are planned for February and November, as twelve counts from 0. A deposit of
  // 400,000 is part of November's sum, so the year stays at 1,200,000. The whole sum paid long
  // before its month is taken for the last year's, and November is still to come.
  test.each([
    ['a deposit comes off what is planned for later', [0, 1_200_000], 400_000, 1_200_000],
    ['a dearer first half leaves the second to come', [600_000, 600_000], 720_000, 1_320_000],
    ['last year’s, paid late, leaves this year’s to come', [0, 1_200_000], 1_200_000, 2_400_000],
  ])('of dated amounts, %s', (_, [first = 0, second = 0], paid, projected_minor) => {
    const lines = [lineRow('P10', { method: 'dated', monthly_minor: twelve(0).with(1, first).with(10, second) })];
    const money = [txn('paid', paid, { link: { line: 'P10', funding: 'owner' } })];
    expect(buildReport(inputOf(money, { lines })).lines[0]?.projected_minor).toBe(projected_minor);
  });

  // For the year, six payments of 130,000 make 780,000, and six months of 100,000 follow. Off
  // season, from November to April, four of the payments count, 520,000, and two months follow. A
  // single payment of this size would have ended on plan; the equal monthly ones tell that more
  // will come.
  test.each([
    ['all', 1_380_000],
    ['off', 720_000],
  ])('dearer monthly instalments of a yearly cost leave the later months to come: %s', (season, projected_minor) => {
    const money = ['01', '02', '03', '04', '05', '06'].map((month) =>
      txn(month, 130_000, { category: 'Insurance', date: `2026-${month}-10` }),
    );
    const lines = [lineRow('P03', { method: 'annual_spread' })];
    const plan = planOf({ season: { from: '05-01', to: '10-31' } });
    const [line] = buildReport(inputOf(money, { lines, plan, season })).lines;
    expect(line).toMatchObject({ projected_minor, state: 'will_be_over' });
  });

  // The open bill is part of September's 700,000 and is not added to it. With 45,000 paid the line
  // would end at 745,000, and so small a gap to 750,000 is closed. At 10,000 short it stays as
  // reckoned.
  test('a line that would end a trifle short ends on its plan', () => {
    const monthly_minor = [50_000, ...twelve(0).slice(1)];
    const money = (amount: number) => [
      txn('fuel', amount, { category: FUEL }),
      bill('later', 600_000, { category: FUEL, for_date: '2026-09-01' }),
    ];
    const lines = [lineRow('O01', { monthly_minor: monthly_minor.with(8, 700_000) })];
    const ends = (paid: number) => buildReport(inputOf(money(paid), { lines })).lines[0]?.projected_minor;
    expect([45_000, 40_000].map(ends)).toEqual([750_000, 740_000]);
  });

  // The move takes December's 100,000 out of the budget, but the months to come are read from the
  // approved version: 600,000 paid and six times 100,000. A plan under revision gives no such
  // base.
  test('a move changes the budget but not the projection', () => {
    const lines = versionLines([lineRow('O01')]);
    const base = spendBaseOf({ status: 'approved', approved_version: 1 }, [{ version: 1, lines }]);
    const moved = project(600_000, { monthly_minor: twelve(100_000).with(11, 0), source: 'move' }, { base });
    expect(moved).toMatchObject({ budget_minor: 1_100_000, projected_minor: 1_200_000, state: 'will_be_over' });
    expect(spendBaseOf({ status: 'revising', approved_version: 1 }, [{ version: 1, lines }])).toBeNull();
  });

  test('a driver is projected from its use, also after a move, but not within a season', () => {
    const components = [
      { key: 'owner_days', qty: 10, rate_minor: 100 },
      { key: 'lubricants_engine_h', qty: 50, rate_minor: 1, rate_rule: 'latest' as const },
      { key: 'uncounted', qty: 8, rate_minor: 1000 },
    ];
    const line = { source: 'move', driver: { components } };
    const plan = planOf({ use: { done: { engine_h_owner: 20, owner_days: 9 }, fuel_minor_per_l: 2 } });
    // On top of the 5 paid come 7 days at 100, 30 hours at 2 and 4 units at 1000, together 4765.
    // The calendar's 3 days go before the 9 noted in the plan, the latest rate of 2 replaces the
    // line's 1, and what nobody has counted is half done at midyear.
    expect(project(5, line, { plan })).toMatchObject({
      projected_minor: 4765,
      projection: {
        rule: 'use',
        components: [
          { qty_done: 3, done_from: 'periods' },
          { qty_done: 20, done_from: 'logs', rate_from: 'latest', amount_minor: 60 },
          { qty_done: 4, done_from: 'phasing' },
        ],
      },
    });
    expect(project(5, line, { plan, season: 'off' })?.projection.rule).toBe('months');
  });

  // Fifty counted nights for 500,000 cost 10,000 each, and so will the fifty to come. Uncounted
  // nights say nothing of the price, so the planned 12,000 stays: 600,000 on top of what was paid,
  // even if that is 0. Crew days pass evenly, so 700,000 for half the year gives a price of 14,000
  // without a count.
  test.each([
    ['nights to come, once somebody has counted them', 'marina_nights', { marina_nights: 50 }, 500_000, 1_000_000],
    ['nights to come, but not before', 'marina_nights', {}, 500_000, 1_100_000],
    ['nights to come, and nothing paid in winter makes none free', 'marina_nights', {}, 0, 600_000],
    ['crew’s food, since every day is one', 'crew_days', {}, 700_000, 1_400_000],
  ])('what was paid tells the price of the %s', (_, key, done, paid, projected_minor) => {
    const components = [{ key, qty: 100, rate_minor: 12_000, rate_rule: 'blend' as const }];
    const line = { method: 'driver', driver: { components } } as const;
    expect(project(paid, line, { plan: planOf({ use: { done } }) })?.projected_minor).toBe(projected_minor);
  });
});

test('what changed compares years by head, the largest change first', () => {
  const year = (head: string, annual_minor: number, qzid = head) => ({ ...lineRow(head, { annual_minor }), qzid });
  const water = (annual_minor: number, qzid: string) => ({
    ...lineRow('O10', { annual_minor, head: null, name: 'Shore water' }),
    qzid,
  });
  const bodies = [
    year('O10', 10_000, 'a'),
    year('P01', 1000, 'b'),
    year('P02', 5000, 'c'),
    year('P03', 0, 'd'),
    water(70, 'e'),
  ];
  const against = {
    kind: 'previous_year',
    fiscal_year: 2025,
    version: 1,
    lines: versionLines(bodies),
    bodies,
  } as const;
  const lines = [
    year('O10', 6000),
    year('O10', 4000, 'more'),
    year('P01', 1100),
    year('P04', 0),
    year('P11', 9),
    water(70, 'f'),
  ];
  // Both rows of O10 add up to the old 10,000, so that head is not listed. The water has no head
  // and is matched by name, apart from O10. P11 with its 9 is missing from to_minor. A removed
  // line is told by its old id, and a new one has no rate of change, since there is nothing to
  // divide by.
  expect(buildReport(inputOf([], { lines, against })).changes).toMatchObject({
    from_minor: 16_070,
    to_minor: 11_170,
    delta_bp: -3049,
    lines: [
      { line: 'c', delta_bp: -10_000, reason: { from: 'removed' } },
      { line: 'P01', delta_bp: 1000, reason: { from: 'hand' } },
      { line: 'P04', delta_bp: null, reason: { from: 'new' } },
    ],
  });
  expect(buildReport(inputOf([], { lines, against, plan: planOf({ status: 'approved' }) })).changes).toBeNull();
});

// One day of the year is left, so the room equals the guests of a day: 12 if nothing tells, else
// the plan's number, and before both the number that the trips really had.
test.each([
  ['a calendar without trips', [], {}, 12],
  ['a plan that names her guests', [], { owner_guests: 8 }, 8],
  ['trips of four', [period('owner_trip', '2026-07-01', '2026-07-02')], { owner_guests: 8 }, 4],
])('on 30 December, %s leaves room for one day’s guests', (_, trips, use, room) => {
  const plan = { ...newPlanBody({ fiscal_year: 2026, kind: 'vessel' }), use };
  expect(useDoneOf(trips as ReportInput['periods'], '2026-12-30', plan).owner_guest_days?.[2]).toBe(room);
});
