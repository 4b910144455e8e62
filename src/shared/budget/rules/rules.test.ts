/*
 * Pins the budget rules at their edges: where a movement of money lands, who approves an order or
 * a move, which months a move may touch, and how an advance or a delivery is settled. Cases spread
 * their changes over a shared base object, call the rule directly and compare the decision it
 * returns, so nothing carries over between them. Many limits come as a pair, the last amount that
 * passes and the next one up, which catches a shifted comparison or rounding.
 */
import { expect, test } from 'vitest';
import { twelve } from '../engine/spreads';
import { apaLow, apaStatement, crewFood, receiveCredit, stockSuggest } from './advance-and-stock';
import { budgetCheck, type OrderToRoute, quotes, routeMove, routeOrder, supplierEdit, tolerance } from './approvals';
import { allocDefault, type DefaultPlacement, type Movement } from './default-placement';
import { moveMonths } from './move-months';

/**
 * Lower-casing turns the final Σ of this counterparty into ς, while the movement below writes σ;
 * matching has to treat the two as one letter and ignore outer spaces.
 */
const LINES = [
  { id: 'fuel', head: 'O01', match: { keywords: ['Gas Oil'] } },
  { id: 'food', head: 'O03', match: { counterparties: ['ΟΔΟΣ Market'] } },
  { id: 'refit', head: 'P11' },
];
const PERIODS = [{ id: 'july', kind: 'charter', starts_on: '2026-07-01', ends_on: '2026-07-08' }];

// The first row also has the fuel keyword, so the counterparty wins over the text. The period
// still holds its last day, 2026-07-08. Plain objects inherit a `constructor`, which a lookup by
// category must not take for a head. A link beats the category: FX alone is no spending, but FX
// linked to an unknown line is the owner's and unbudgeted.
test.each<[Partial<Movement>, Partial<DefaultPlacement>]>([
  [
    { text: 'GAS OIL', counterparty: ' οδοσ MARKET ' },
    { line: 'food', why: 'counterparty', funding: 'owner' },
  ],
  [
    { text: '500 l gas oil', date: '2026-07-08' },
    { line: 'fuel', why: 'keyword', funding: 'owner', period: 'july' },
  ],
  [{ category: 'Food & dining' }, { line: 'food', why: 'head' }],
  [{ category: 'constructor' }, { line: null, why: 'unbudgeted' }],
  [{ category: 'FX' }, { funding: 'none', why: 'not_spend' }],
  [{ category: 'Cash & ATM' }, { head: 'O11', why: 'cash_not_accounted' }],
  [
    { category: 'FX', link: { line: 'gone' } },
    { funding: 'owner', why: 'unbudgeted' },
  ],
  [{ link: { line: 'refit' } }, { funding: 'reserve', why: 'person' }],
])('%j lands as %j', (movement, placement) => {
  expect(allocDefault({ date: '2026-06-15', ...movement }, LINES, PERIODS)).toMatchObject(placement);
});

const chef = { role: 'crew', lead: 'galley' };
const onAdvance = { funding: 'apa', apa: { received_minor: 250_000 } };

// 450 000 is within the galley lead's own limit but not the deck lead's, so the limit depends on
// the department. The matrix figure of 1 beats the outer 900 000. On an advance of 250 000, the
// order of 250 001 goes to the manager even when an owner places it.
test.each<[number, Partial<OrderToRoute>, string, string]>([
  [450_000, {}, 'self', 'hod'],
  [450_000, { over_plan: true }, 'captain', 'captain'],
  [450_000, { dept: 'deck', by: { role: 'crew', lead: 'deck' } }, 'captain', 'captain'],
  [
    450_000,
    { rules: { hod_dept_minor: {}, captain_minor: 900_000, matrix: { captain_minor: 1 } } },
    'manager',
    'manager',
  ],
  [6_000_000, { by: { role: 'manager' } }, 'manager+second', 'manager+second'],
  [6_000_000, { by: { role: 'owner' } }, 'self', 'manager+second'],
  [150_000, onAdvance, 'self', 'apa.allowance'],
  [150_001, onAdvance, 'captain', 'apa.captain'],
  [250_001, { ...onAdvance, by: { role: 'owner' } }, 'manager', 'apa.over'],
])('an order of %i, %j, goes to %s', (amount_minor, order, approver, rule) => {
  expect(routeOrder({ amount_minor, dept: 'galley', by: chef, ...order })).toMatchObject({ approver, rule });
});

test('a captain moves small amounts alone, and nobody more than is left', () => {
  const move = { amount_minor: 80_000, from_budget_minor: 3_000_000, from_left_minor: 80_000, by_role: 'captain' };
  expect(routeMove(move)).toMatchObject({ result: 'applied', tell: ['manager', 'head_of_department'] });
  // The limit follows the budget that gives the money: 75 000 is 5% of 1 500 000, so the same 80
  // 000 now has to be asked for.
  expect(routeMove({ ...move, from_budget_minor: 1_500_000 })).toEqual({
    result: 'asks',
    approver: 'manager',
    captain_limit_minor: 75_000,
  });
  expect(routeMove({ ...move, by_role: 'crew' })).toMatchObject({ result: 'asks', approver: 'captain' });
  expect(routeMove({ ...move, amount_minor: 80_001, by_role: 'owner' })).toEqual({ result: 'refused', code: 2884 });
});

test('a move changes only the open months', () => {
  // The year starts in April, so 20 January falls in its tenth month and nine are closed. The 100
  // is split 34, 33, 33, with the spare cent first.
  const move = { fiscal_year: 2026, start_month: 4, as_of: '2027-01-20', monthly_minor: [7, ...twelve(0).slice(1)] };
  expect(moveMonths({ ...move, amount_minor: 100 })).toEqual({
    refused: false,
    monthly_minor: [7, 0, 0, 0, 0, 0, 0, 0, 0, 34, 33, 33],
    annual_minor: 107,
  });
  // The open months hold nothing, and the 7 in closed April cannot be used. Seen from before the
  // year, April is open and the 7 can go.
  expect(moveMonths({ ...move, amount_minor: -1 })).toEqual({ refused: true, code: 2884 });
  expect(moveMonths({ ...move, amount_minor: -7, as_of: '2025-01-01' })).toMatchObject({ annual_minor: 0 });
  expect(moveMonths({ ...move, amount_minor: 1, as_of: '2027-04-01' })).toEqual({ refused: true, code: 2871 });
});

test('every limit holds to the cent', () => {
  const level = (amount_minor: number) =>
    budgetCheck({ budget_minor: 1000, spent_minor: 0, committed_minor: 0, amount_minor }).level;
  // Amber starts at exactly 90% of the budget and still holds when the budget is used up to the
  // cent.
  expect([899, 900, 1000, 1001].map(level)).toEqual(['ok', 'amber', 'amber', 'over']);
  expect([408_000, 408_001].map((bill) => tolerance(400_000, bill).result)).toEqual(['ok', 'reapprove']);
  expect([1050, 1051].map((price) => supplierEdit(1000, price).reapprove)).toEqual([false, true]);
  expect(
    [500_000, 500_001].map((est_minor) => quotes({ dept: 'engineering', est_minor, received: 1 }).needs_reason),
  ).toEqual([false, true]);
  expect(
    [850, 851].map((spent_minor) => apaLow({ received_minor: 1000, spent_minor, committed_minor: 0 }).low),
  ).toEqual([false, true]);
});

test('an advance pays for the crew’s food but not for what is left over, and keeps back what may still come', () => {
  // Seven nights, not eight days, times 5 crew at 100 make 3500.
  const charter = { charged: true, crew: 5, starts_on: '2026-07-01', ends_on: '2026-07-08', rate_minor: 100 };
  expect(crewFood({ ...charter, terms: 'myba_wmt' }).crew_food_minor).toBe(0);
  // Spent is 200 000 + 100 000 − 20 000 + 3500, estimates included; the refund also leaves out the
  // 10 000 held back. The guest-day rate ignores the crew's food: 280 000 / 36 rounds to 7778.
  const statement = apaStatement({
    received_minor: [300_000],
    lines: [
      { group: 'food', amount_minor: 200_000 },
      { group: 'bar', amount_minor: 100_000, estimated: true },
    ],
    leftovers_minor: 20_000,
    crew_food_minor: crewFood(charter).crew_food_minor,
    holdback_minor: 10_000,
    guest_days: 36,
  });
  expect(Object.keys(statement.by_group_minor)).toEqual(['bar', 'food']);
  expect(statement).toMatchObject({ spent_minor: 283_500, refund_now_minor: 6500, food_bar_per_guest_day_minor: 7778 });
});

test('stock is reordered in whole packs, and a delivery asks credit for what did not come', () => {
  // Exactly the minimum asks for nothing. From 1000 the gap to 5000 is 4000, or 3500 with the 500
  // on order, and both round up to three packs of 1500.
  const item = { par_min_milli: 2000, par_max_milli: 5000, on_order_milli: 500, pack_milli: 1500 };
  expect([2000, 1000].map((on_hand_milli) => stockSuggest({ ...item, on_hand_milli }).suggest_milli)).toEqual([
    0, 4500,
  ]);

  const line = { ordered_milli: 10_000, price_minor: 100, received_milli: 6000 };
  // The credit is 400 for the short line and 100 for the refused goods, less 10 because the
  // substitute costs 1010 instead of 1000. To follow is 900 − 600 = 300, which stays committed:
  // 4000 − 490 = 3510.
  const lines = [
    { ...line, outcome: 'short' },
    { ...line, outcome: 'to_follow', left_minor: 900 },
    { ...line, outcome: 'damaged', refused_milli: 1000 },
    { ...line, outcome: 'substituted', sub_milli: 10_000, sub_price_minor: 101 },
  ];
  expect(receiveCredit({ lines, est_total_minor: 4000 })).toEqual({
    credit_request_minor: 490,
    to_follow_minor: 300,
    committed_after_minor: 3510,
  });
});
