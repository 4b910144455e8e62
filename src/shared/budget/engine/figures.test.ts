/*
 * Checks a line's money from its single records up to its state. `figures` sorts bills, orders and
 * payments into sums, the plan to date says how much should be gone by a day, `project` estimates
 * the year's end, and `lineState` judges the result. The reserve is tested apart, since it follows
 * its own monthly shares.
 */
import { expect, test } from 'vitest';
import { dayOf } from './calendar';
import { type Figures, figures, lineState, type MoneyObject, project, reserveFigures, toCome } from './figures';
import { elapsed, ptdOf, toDate } from './plan-to-date';
import { twelve } from './spreads';

const bill = { id: 'bill', kind: 'bill', amount: 1000, state: 'approved' };
const order = { id: 'order', kind: 'order', state: 'approved', est: 900, bill: 'bill' };
const payment = { id: 'payment', kind: 'txn', amount: 500 };

// The order names the bill, but drops out only when that bill is in the list and approved. In the
// part delivery the bill is absent, so 3 received and 6 still open make 9 committed.
test.each<[string, MoneyObject[], Partial<Figures>]>([
  ['an order whose bill counts', [order, bill], { ordered: 0, incurred: 1000 }],
  ['an order whose bill waits', [order, { ...bill, state: 'to_review' }], { ordered: 900, awaiting_approval: 1000 }],
  ['a part delivery', [{ ...order, state: 'part_received', received_value: 3, est_open: 6 }], { rni: 3, committed: 9 }],
  ['the charterer’s money', [{ ...bill, funding: 'apa' }], { apa: 1000, committed: 0 }],
  ['a bill for later', [{ ...bill, for_date: '2026-06-16' }], { committed_future: 1000, committed_past: 0 }],
  ['a refund', [{ ...payment, kind: 'cash_move', move: 'refund_in' }], { paid: -500 }],
])('%s', (_name, objects, expected) => {
  // The day is one before the later bill's date, which is what makes that bill a future
  // commitment.
  expect(figures(objects, 'paid', '2026-06-15')).toMatchObject(expected);
});

test('what is owed counts as spent on the incurred basis', () => {
  // On the paid basis the same bill would be 1000 committed and nothing spent.
  expect(figures([bill], 'incurred', '2026-06-15')).toMatchObject({ spent: 1000, committed: 0 });
});

test('the plan to date counts the day itself, and dated items on their day', () => {
  const gone = (day: string) => toDate(twelve(3100), 2026, 1, day).plan_to_date_minor;
  // By 15 March two full months and 15 days at 100 have gone: 6200 + 1500 = 7700. After the year
  // the figure stays at the full plan.
  expect(['2025-12-31', '2026-01-01', '2026-03-15', '2027-01-01'].map(gone)).toEqual([0, 100, 7700, 37_200]);
  expect(elapsed(2026, 1, '2026-07-01')).toEqual({ elapsed_days: 182, year_days: 365, elapsed_bp: 4986 });

  const planTo = (day: number, amount_minor: number) =>
    ptdOf(
      { monthly_minor: twelve(3000), dated: [{ month: '2026-04', day, amount_minor }] },
      { fiscal_year: 2026, start_month: 4 },
    );
  // The undated 2000 spreads over April's 30 days. Nine days give 600; the tenth brings that part
  // to 667 and adds the dated 1000.
  expect(['2026-04-09', '2026-04-10', '2026-04-30'].map(dayOf).map(planTo(10, 1000))).toEqual([600n, 1667n, 3000n]);
  // A bad day is refused while the plan is being prepared, before any date is asked for.
  expect(() => planTo(31, 1000)).toThrow('a dated day outside its month');
  expect(() => planTo(10, 3001)(dayOf('2026-04-02'))).toThrow('a month smaller than its dated items');
});

test('a blended rate moves to the price paid as the quantity is used', () => {
  const blend = { qty: 100, qty_done: 20, paid_minor: 30_000, rate_minor: 1200, rate_rule: 'blend' } as const;
  const left = (changes: object) => toCome({ method: 'driver', components: [{ ...blend, ...changes }] }, 0);
  // With 20 of 100 used, the paid rate of 1500 weighs 20/30 against the planned 1200, giving 1400
  // for the 80 left. At 60 used the weight stops at 1, so 40 are left at 500. Zero quantity or
  // factor would mean dividing by zero, so the planned rate is kept.
  expect([left({}), left({ qty_done: 60 }), left({ qty: 0 }), left({ factor_milli: 0 })]).toEqual([
    112_000, 20_000, 0, 0,
  ]);
  // The commitment of 300 lies within the 500 still to come, but exceeds 200 and then replaces it.
  expect([500, 200].map((rest) => project(1000, 10, 20, 300, rest).projected_minor)).toEqual([530, 330]);
});

// The figures are spent, committed, projected and plan to date. Rows sit on both sides of the
// limits: 575 of 500 is exactly 115% and still on track, 576 is not. With no plan to date, any
// spending means watch.
test.each([
  ['over', 1001, 0, 1001, 500],
  ['over_once_paid', 1000, 1, 1001, 500],
  ['will_be_over', 0, 0, 1051, 500],
  ['watch', 576, 0, 1050, 500],
  ['on_track', 575, 0, 1050, 500],
  ['on_track', 425, 0, 1000, 500],
  ['under', 424, 0, 1000, 500],
  ['watch', 1, 0, 1000, 0],
])('a line of 1000 is %s', (state, spent, committed, projected, planToDate) => {
  expect(lineState(1000, spent, committed, projected, planToDate).state).toBe(state);
});

test('the reserve expects each month’s share from that month’s first day', () => {
  const reserve = { target_annual_minor: 100, fiscal_year: 2026, start_month: 4, opening_minor: 5 };
  // July is the fourth month from April. The first four shares of 100 are 9 each, so 36 is
  // expected and 30 moved leaves 6 behind.
  expect(reserveFigures({ ...reserve, as_of: '2026-07-01', moved_minor: [30], spent_minor: [10] })).toMatchObject({
    monthly_minor: 9,
    expected_moved_minor: 36,
    behind_minor: 6,
    balance_minor: 25,
  });
});
