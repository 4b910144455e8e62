/*
 * Pins the order rules with worked amounts: pricing, validation, allowed steps, supplier edits,
 * budget grouping, billing, approval and routing. Orders come from the fixtures, with a test
 * naming just the fields it depends on, and the shared constants for the plan, the viewer and the
 * routing data are spread into copies rather than changed. Callbacks such as rates and advances
 * are small stubs, so an expected figure can be worked out by hand. Money is in minor units and
 * quantities are in thousandths, so 1500 is one and a half.
 */
import { expect, test } from 'vitest';
import type { ReportLine, ReportPlan } from '#shared/budget/report/records';
import { range } from '#shared/collections';
import { orderBody, orderedLine } from '#testing/fixtures/order-rows';
import { apaFigures } from '../apa-figures';
import { receivedFigures } from '../receiving';
import type { LineCheck, OrderBody, Viewer } from '../records';
import { isAuthor } from './access';
import { approveNeeds } from './approval';
import { billedInPart } from './billed';
import { orderGroups, orderLine, orderMoney, orderPlacement, planLookups } from './budget-money';
import { isInForce, linesFor } from './check';
import { withEdits } from './line-edits';
import { fits, needs, type RoutingData } from './routing';
import { priced, validateOrder } from './rules';
import { assertStep } from './states';

/**
 * Any item resolves to the heads P09|O08, of which this plan has a line for P09 alone. A line id
 * that the plan lacks goes through lineHead, which knows just 'last year' and leads it to the line
 * with head O03.
 */
const PLAN = planLookups(
  [
    { qzid: 'guests', head: 'O03' },
    { qzid: 'jobs', head: 'P09' },
  ],
  { itemHead: () => 'P09|O08', lineHead: (line) => (line === 'last year' ? 'O03' : null) },
);

test('lines are renumbered and valued exactly', () => {
  // 1.5 × 333 is 499.5, which rounds up to 500. The line without a price keeps its estimate of 70,
  // and with fees of 1000 the order comes to 1570. The gap between 4 and 9 closes to 1 and 2.
  const lines = [
    orderedLine({ n: 4, qty_milli: 1500, price_minor: 333 }),
    orderedLine({ n: 9, price_minor: null, est_minor: 70 }),
  ];
  expect(priced({ lines, fees_minor: 1000 })).toMatchObject({
    lines: [
      { n: 1, est_minor: 500 },
      { n: 2, est_minor: 70 },
    ],
    est_minor: 1570,
  });
  // The quantity by itself is still a safe integer, below 2^53 or about 9.0e15. Times 9900 and
  // divided by 1000 it gives about 3.7e16, which is past that limit, so checking the two inputs
  // alone would let it through.
  const scanned = orderedLine({ qty_milli: 3_760_093_540_123_000, price_minor: 9900 });
  const order = orderBody([], priced({ lines: [scanned] }));
  expect(() => validateOrder(order)).toThrow('Line 1: the quantity or the price is too large');
});

test.for<[Partial<OrderBody>, number, string]>([
  [{ lines: range(251).map(() => orderedLine()) }, 2893, 'An order holds at most 250 lines — split it in two'],
  [{ dept: 'spa' }, 2901, 'Unknown department spa'],
  [{ currency: 'eur' }, 2901, 'An order has a currency'],
  [{ fees_minor: 0.5 }, 2901, 'Money is an integer of minor units'],
  [{ lines: [orderedLine({ qty_milli: -1 })] }, 2901, 'Line 1: quantities and money are integers'],
  [{ lines: [orderedLine({ text: ' ' })] }, 2901, 'Line 1 has no text'],
])('a broken rule is named (%#)', ([changes, code, message]) => {
  // 250 lines must pass first: this fixes the limit as inclusive, and shows that the error below
  // comes from the one changed field.
  const sound = orderBody(range(250).map(() => ({})));
  validateOrder(sound);
  expect(() => validateOrder({ ...sound, ...changes })).toThrow(expect.objectContaining({ code, message }));
});

test('only an order that was sent back is changed and submitted again', () => {
  // The state stays 'submitted' when an order is sent back. The review beside it is what opens
  // these two steps, as the next assertions show by leaving it out.
  for (const step of ['edit', 'submit']) assertStep({ state: 'submitted', review: { state: 'returned' } }, step);
  expect(() => assertStep({ state: 'submitted' }, 'edit')).toThrow('An order to approve cannot be changed');
  expect(() => assertStep({ state: 'submitted' }, 'submit')).toThrow('This order is already waiting for approval');
  expect(() => assertStep({ state: 'submitted' }, 'send')).toThrow('An order to approve cannot be sent');
  // Every plain object inherits a 'constructor' property, so a bare lookup by step name would find
  // something here instead of refusing it.
  expect(() => assertStep({ state: 'draft' }, 'constructor')).toThrow('not a step');
});

test('a quote for the whole gives way to its lines’ own prices, once the supplier names them', () => {
  // A quantity of 1000 is one unit, so a line's value equals its price in the sums below.
  const unpriced = { price_minor: null, qty_milli: 1000 };
  const quoted = orderBody(
    [
      { ...unpriced, text: 'Flowers' },
      { ...unpriced, text: 'Vases' },
    ],
    { fees_minor: 134_000 },
  );
  const quotes = [{ body: { state: 'chosen' } }];
  // The 134,000 stood wholly in the fees. Pricing the flowers at 90,000 takes that much out of
  // them, leaving 44,000 and the same total.
  const flowers = withEdits(quoted, [{ n: 1, price_minor: 90_000 }], quotes);
  expect(flowers).toMatchObject({ est_minor: 134_000, fees_minor: 44_000 });
  // The lines now come to 90,000 + 62,000 = 152,000, more than the quote. The fees stop at 0
  // rather than going negative, and the total rises.
  expect(withEdits(flowers, [{ n: 2, price_minor: 62_000 }], quotes)).toMatchObject({
    est_minor: 152_000,
    fees_minor: 0,
  });
  // What was priced before is dearer by itself.
  expect(withEdits(flowers, [{ n: 1, price_minor: 95_000 }], quotes)).toMatchObject({
    est_minor: 139_000,
    fees_minor: 44_000,
  });
  // Without a quote they are fees, such as for the delivery.
  expect(withEdits(quoted, [{ n: 1, price_minor: 90_000 }], [])).toMatchObject({ fees_minor: 134_000 });
});

test('lines group by their own line, their item or their department, and the fees go with the first', () => {
  const lines = [
    {},
    { use: 'crew_mess' },
    { line: 'gone' },
    { item: 'filter', maint: 'job' },
    { line: 'last year' },
    { item: 'filter' },
  ];
  // A line is worth 2000 here, so the first group is 3 × 2000 plus the 100 of fees. Groups stand
  // in the order in which their first line appears, and a line that finds no place keeps a group
  // of its own instead of being dropped.
  expect(orderGroups(orderBody(lines, { fees_minor: 100 }), PLAN)).toEqual([
    { line: 'guests', head: 'O03', why: 'head', est_minor: 6100, ns: [1, 2, 5] },
    { line: null, head: null, why: 'unbudgeted', est_minor: 2000, ns: [3] },
    { line: 'jobs', head: 'P09', why: 'head', est_minor: 4000, ns: [4, 6] },
  ]);
});

// The columns are the running totals received before the last delivery, the amount billed, whether
// that is a bill in part, and changes to the order. The order is for 10 units at 1000, so its
// lines come to 10,000.
test.for<[string, number[], number, boolean, Partial<OrderBody>?]>([
  ['the bill of the first delivery', [6500], 6400, true],
  ['the bills of two deliveries of three', [4000, 7000], 7100, true],
  ['one bill for both deliveries, below the estimate', [6500], 8000, false],
  ['one bill for all, though a trifle came later', [9900], 8000, false],
  ['one bill for one delivery, below the estimate', [], 6500, false],
  ['the bills of two stages of three, each rounded up', [], 6002, true],
  ['a bill that the service takes for the whole', [6500], 6500, false, { state: 'closed' }],
  ['a deposit on a quote far above the lines', [], 12_000, true, { fees_minor: 20_000, received_minor: 10_000 }],
])('once all has come, %s', ([_which, came, billed, isPart, changes]) => {
  const order = orderBody([{ qty_milli: 10_000, price_minor: 1000 }], { state: 'received', ...changes });
  // Receipts hold what came each time, not totals, so [4000, 7000] becomes deliveries of 4000 and
  // 3000.
  const earlier = came.map((milli, index) => {
    const received_milli = milli - (came[index - 1] ?? 0);
    return { lines: [{ n: 1, outcome: 'to_follow', received_milli }], rest: 'as_ordered' };
  });
  const bills = [{ amount_minor: billed, currency: 'EUR' }];
  // The last receipt names no line: 'as_ordered' takes in whatever is still due. A bill in part
  // gives back its amount, anything else null.
  expect(billedInPart(order, bills, [...earlier, { lines: [], rest: 'as_ordered' }])).toBe(isPart ? billed : null);
});

test('a deposit and the invoice of the first delivery, which names it once more, leave the rest of an order open', () => {
  const order = orderBody(10_000, { state: 'part_received', received_minor: 8000 });
  const bills = [
    { amount_minor: 5000, currency: 'EUR', is_proforma: true },
    { amount_minor: 8000, currency: 'EUR' },
  ];
  // The result is 8000 and not 13,000, because adding the proforma would count the same money
  // twice.
  expect(billedInPart(order, bills, [])).toBe(8000);
});

test('an order is money from its approval until something else stands for it', () => {
  // A number in place of lines makes an order of that amount. An empty list means the order adds
  // nothing to the figures.
  const amounts = (changes: Partial<OrderBody>, context = {}) =>
    orderMoney('o', orderBody(900, changes), { ...PLAN, ...context }).map((item) => item.amount_minor);
  expect(amounts({})).toEqual([900]);
  expect(amounts({ state: 'draft' })).toEqual([]);
  expect(amounts({ links: { txns: ['t'] } })).toEqual([]);
  expect(amounts({ links: { bills: ['b'] } }, { billCounted: () => true })).toEqual([]);
  expect(amounts({ state: 'received', received_minor: 850 })).toEqual([850]);
  expect(amounts({ currency: 'USD' }, { planCurrency: 'EUR', toPlan: (minor: number) => minor * 2 })).toEqual([1800]);
  // Without a rate the item is kept and flagged, with its original amount, so the order does not
  // silently vanish from the money.
  expect(
    orderMoney('o', orderBody(900, { currency: 'USD' }), { planCurrency: 'EUR', toPlan: () => null }),
  ).toMatchObject([{ unconverted: true, original: { minor: 900, currency: 'USD' } }]);
});

test('a delivery keeps the fees on the largest group until the bill comes, and a short one lightens its line', () => {
  // At 200 a unit the first line is worth 2000 and the second 3000. The 300 of fees go with the
  // second, the larger group.
  const body = orderBody([{}, { line: 'jobs', qty_milli: 15_000 }], { state: 'part_received', fees_minor: 300 });
  const lines = [
    { n: 1, outcome: 'to_follow', received_milli: 4000 },
    { n: 2, outcome: 'short', received_milli: 5000 },
  ];
  const context = { ...PLAN, figures: receivedFigures(body, [{ lines }]) };
  // The first line got 4 units, worth 800, and still expects 1200. The second got 5, worth 1000,
  // and as it was short nothing more is expected but the fees of 300.
  expect(orderMoney('o', body, context)).toMatchObject([
    { target: 'o', received_value: 800, est_open: 1200, amount_minor: 2000 },
    { target: 'o#2', received_value: 1000, est_open: 300, amount_minor: 1300 },
  ]);
  // Before the delivery jobs leads with 3300 against 2000. Afterwards it has shrunk to 1300, so
  // the order's main line becomes guests, though the fees stay where they were.
  expect([orderLine(orderPlacement(body, PLAN)), orderLine(orderPlacement(body, context))]).toEqual(['jobs', 'guests']);

  const whole = { ...body, state: 'received' };
  const figures = receivedFigures(whole, [{ lines: [], rest: 'as_ordered' }]);
  expect(orderMoney('o', whole, { ...PLAN, figures }).map((item) => item.amount_minor)).toEqual([2000, 3300]);
});

test('over plan needs a reason or a covering move, and large technical work its quotes', () => {
  const over = orderBody(1, { check: { kind: 'line', level: 'over', over_by_minor: 123_450 } as LineCheck });
  const error = 'Over plan by €1,234.50: approve with a reason, or move money from another line';
  expect(approveNeeds(over, { reason: ' ' }, 0)).toEqual({ ok: false, code: 2873, error });
  // One cent less than the excess does not cover it, while the exact amount does.
  expect(approveNeeds(over, { move: { amount_minor: 123_449 } }, 0).ok).toBe(false);
  expect(approveNeeds(over, { move: { amount_minor: 123_450 } }, 0).ok).toBe(true);
  const engine = orderBody(600_000, { dept: 'engineering' });
  expect([approveNeeds(engine, {}, 1), approveNeeds(engine, {}, 2)]).toMatchObject([{ code: 2894 }, { ok: true }]);
});

const MATE: Viewer = {
  uid: 'mate',
  role: 'crew',
  abilities: [],
  elevated: false,
  dept: null,
  lead: false,
  heirOf: [],
};

test('what the former chef was still writing is for the next one, the captain and the manager', () => {
  const draft = orderBody(1, { state: 'draft', dept: 'galley', made: { by: 'former', at: '2026-06-01T10:00:00Z' } });
  const heir: Viewer = { ...MATE, abilities: ['prov.manage'], heirOf: ['former'] };
  // The three share the ability and the inheritance from the former author, so just the department
  // or the captain's role can tell them apart.
  const seats = { chef: { dept: 'galley' }, stewardess: { dept: 'interior' }, captain: { role: 'captain' } } as const;
  const goOn = Object.entries(seats).filter(([, seat]) => isAuthor(draft, { ...heir, ...seat }));
  expect(goOn.map(([name]) => name)).toEqual(['chef', 'captain']);
});

test('a cover decides for the captain on its days, and the maker never does', () => {
  const captain: Viewer = { ...MATE, uid: 'captain', role: 'captain', abilities: ['purchases.approve'] };
  // The person is in capitals while the viewer's uid is not, so the match has to go through
  // bareUid. Both end dates count: the 10th is covered, the 11th is not.
  const cover = [{ for: 'captain', person: 'MATE', from: '2026-06-01', to: '2026-06-10' }];
  const levels = (viewer: Viewer, today: string) =>
    (['self', 'captain', 'manager'] as const).filter((approver) => {
      // The viewer did not submit this order, so 'self' falls back to the rule, here the
      // captain's. That is why both levels fit together, and why a cover for the captain never
      // reaches the manager's.
      return fits({ cover, today }, viewer, { approver, rule: 'captain' }, orderBody(1));
    });
  expect(levels(MATE, '2026-06-10')).toEqual(['self', 'captain']);
  expect(levels(MATE, '2026-06-11')).toEqual([]);
  expect(levels(captain, '2026-06-11')).toEqual(['self', 'captain']);
  expect(levels({ ...captain, elevated: true }, '2026-06-11')).toEqual([]);
});

/**
 * No plan, advance or rate is known here, so check gives null and routing rests on the amount and
 * the submitter. memberOf gives the same head of the galley for whichever uid is asked.
 */
const CHEF: RoutingData = {
  today: '2026-06-15',
  now: '2026-06-15T10:00:00Z',
  tz: 'Europe/Paris',
  currency: 'EUR',
  reports: [],
  rules: null,
  cover: [],
  itemHead: () => null,
  lineHead: () => null,
  periodStart: () => null,
  apa: () => null,
  apaQzid: (period) => period,
  toPlan: () => null,
  toEuros: () => null,
  memberOf: () => ({ role: 'crew', lead: 'galley' }),
};

test('an order in pounds is held against a charterer’s advance in euros at its day’s rate', () => {
  const figures = { received_minor: 100_000, topups_minor: 0, spent_minor: 0, committed_minor: 0 };
  const advance = apaFigures({ ...figures, used_minor: 0 });
  // €900 leaves €100 of the €1,000 advance. £900 becomes €1,125 and falls €125 short, which moves
  // the decision to the manager.
  const charter: RoutingData = { ...CHEF, apa: () => advance, toPlan: (minor) => [minor * 1.25, '2026-06-15'] };
  const onAdvance = { state: 'submitted', funding: 'apa', for: { period: 'trip' } };
  const routes = ['EUR', 'GBP'].map((currency) => needs(charter, orderBody(90_000, { ...onAdvance, currency })));
  expect(routes.map(({ approver }) => approver)).toEqual(['captain', 'manager']);
  expect(routes.map(({ check }) => check?.note)).toEqual([
    expect.stringContaining('€100'),
    expect.stringContaining('€125'),
  ]);
  // Without a rate there is no check, and the raw 900 must not pass as euros within the allowance,
  // so the captain decides.
  const withoutRate = needs({ ...charter, toPlan: () => null }, orderBody(900, { ...onAdvance, currency: 'GBP' }));
  expect(withoutRate).toMatchObject({ approver: 'captain', check: null });
});

test('the limits on the owner’s money are in euros, whatever the plan is in', () => {
  const inPounds: RoutingData = {
    ...CHEF,
    currency: 'GBP',
    // With no department to head, the submitter has no limit of their own that could come before
    // the captain's.
    memberOf: () => ({ role: 'crew', lead: null }),
    toPlan: (minor) => [minor * 0.8, '2026-06-15'],
    toEuros: (minor) => minor * 1.25,
  };
  // In euro cents these are 1,500,000, 1,500,005 and 5,000,005. The first lies exactly on the
  // captain's limit and still fits. Read as pounds, the second would wrongly stay with the
  // captain.
  const approvers = [1_200_000, 1_200_004, 4_000_004].map(
    (minor) => needs(inPounds, orderBody(minor, { state: 'submitted', currency: 'GBP' })).approver,
  );
  expect(approvers).toEqual(['captain', 'manager', 'manager+second']);
});

test('an order is judged by the year in which its goods come, once the plan of that year is in force', () => {
  const report = (fiscal_year: number, approved_version: number | null) => {
    const plan = { fiscal_year, start_month: 1, currency: 'EUR', approved_version } as ReportPlan;
    return { plan, lines: [{ qzid: String(fiscal_year) }] as ReportLine[] };
  };
  const judgedBy = (next: number | null, deliver?: OrderBody['deliver']) => {
    // The one line of each report has its year as id, so the result names the report that was
    // chosen.
    const ahead = report(2027, next);
    const reports = [report(2026, 1), isInForce(ahead.plan) ? ahead : null];
    const time = { today: '2026-12-20', now: '2026-12-20T10:00:00Z', tz: 'UTC', currency: 'EUR' };
    const data = { ...time, reports, periodStart: () => null } as unknown as RoutingData;
    return linesFor(data, orderBody(1, { state: 'submitted', deliver }))?.[0]?.qzid;
  };
  const january = { from: '2027-01-08T10:00:00Z' };
  // January 2027 is month 12 counted from January 2026, past the 11 that ends this year's plan.
  // With next year's plan not in force there are no lines at all, rather than this year's.
  expect([judgedBy(1), judgedBy(1, january), judgedBy(null, january)]).toEqual(['2026', '2027', undefined]);
  // A date before the plan's year has a negative month index, which still counts as this year.
  expect(judgedBy(1, { from: '2025-12-30T10:00:00Z' })).toBe('2026');
});

test('a head of department decides alone only when the price is known', () => {
  const open = { price_minor: null };
  const approvers = [
    orderBody([{}]),
    orderBody([{}, open]),
    // A chosen quote.
    orderBody([open], { fees_minor: 40_000 }),
    orderBody([{ price_minor: 0 }]),
  ].map((body) => needs(CHEF, body).approver);
  // An open price takes away the submitter's standing as head, so the captain decides. Fees on the
  // order stand for a quote and lift this, and a price of 0 is a known price, unlike null.
  expect(approvers).toEqual(['self', 'captain', 'self', 'self']);
  expect(needs(CHEF, orderBody([{}, open])).rule_words).toBe('The captain approves an order without all its prices');
});
