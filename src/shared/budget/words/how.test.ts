/*
 * Checks the sentences on how a line is budgeted and why it changed, running plain line bodies
 * through `howFacts` and `how`, or through `reason`. The expected texts come from the real wording
 * tables, so a change of wording there fails here too. The payment cases look at the facts alone,
 * before any words are made.
 */
import { expect, test } from 'vitest';
import { how, howFacts } from './how';
import { type ReasonContext, reason } from './reasons';

/**
 * 300 h × 180 L/h is 54,000 L; with the 25,000 L of GENERATORS that makes the 79,000 L expected
 * below.
 */
const ENGINES = {
  key: 'engine_h_owner',
  unit: 'L',
  qty: 300,
  factor_milli: 180_000,
  rate_minor: 152,
  rate_rule: 'latest',
};
const GENERATORS = { key: 'generator_h_owner', unit: 'L', qty: 1000, factor_milli: 25_000, rate_minor: 152 };
const FOOD = { key: 'owner_guest_days', sub: 'food', qty: 150, rate_minor: 25_000 };
/**
 * Wraps components in the body that a driver line has; with none it stands for a line without
 * drivers.
 */
const driver = (...components: object[]) => ({ method: 'driver', driver: { components } });

// The first case gives an annual figure of 1 to show that the twelve months win: 15,000,000 over
// 12 is €12,500 a month.
test.each([
  [
    { method: 'monthly_fixed', source: 'payroll', annual_minor: 1, monthly_minor: Array(12).fill(1_250_000) },
    'The payroll roster × 1.30 on-costs · Monthly fixed · €12,500 a month',
  ],
  [
    { method: 'reserve', source: 'last_year', annual_minor: 120_000, monthly_minor: [] },
    'The 2026 outturn · €100 a month into the reserve',
  ],
  [{ source: 'move' }, 'Month by month, after a move'],
  [
    { method: 'dated', dated: [{ month: '2027-03', amount_minor: 500 }, { amount_minor: 1 }, { month: '2027-09' }] },
    'Dated · Mar €5, Sep €0',
  ],
  [
    { method: 'pct_of_lines', pct: { bp: 1500, heads: ['P09', 'P10'], inclusive: true } },
    '15% of Upkeep and Yard period, this line included',
  ],
  [driver(), 'Follows use'],
  [
    driver(FOOD, ENGINES, GENERATORS),
    'Bunkers 79,000 L × €1.52/L (300 owner-paid engine h × 180 L/h + 1,000 generator h × 25 L/h) + food: 150 guest-days × €250',
  ],
  [
    driver({ ...ENGINES, qty: 333, factor_milli: 1500, rate_minor: 140 }),
    'Bunkers 500 L × €1.40/L (333 owner-paid engine h × 1.5 L/h), latest bunker €1.52/L',
  ],
  [
    driver(
      { key: 'base', qty: 1, rate_minor: 600_000 },
      { key: 'marina_nights', qty: 40, factor_milli: 45_200, rate_minor: 5000 },
    ),
    '€6,000 base + 40 nights × 45.2 m × €50 a metre-night',
  ],
  [driver({ key: 'marina_nights', qty: 40, rate_minor: 45_000 }), '40 nights × €450'],
])('how a line is budgeted, case %#', (line, sentence) => {
  // Fuel at 152 is the latest price, so only the case budgeted at 140 names it. P10 has no name of
  // its own here and falls back to the head's.
  expect(how(howFacts(line, { use: { fuel_minor_per_l: 152 } }, 2027, {}, { P09: 'Upkeep' }))).toBe(sentence);
});

// The tolerance around a first payment of 10,000 is 100, so 10,100 still counts as alike and
// 10,101 does not. Five equal payments are one too few.
test.each([
  [[0, 60_000], { kind: 'renewal', month: 2 }],
  [[59_999], { kind: 'spread' }],
  [[10_000, 10_100, 9900, 10_100, 9900, 10_100], { kind: 'paid_monthly' }],
  [[10_000, 10_100, 9900, 10_101, 9900, 10_100], { kind: 'spread' }],
  [[10_000, 10_000, 10_000, 10_000, 10_000], { kind: 'spread' }],
])('a spread line that was paid %j', (payments, facts) => {
  // Entries go in latest first, so the result depends on the code sorting the months itself.
  const paid = Object.fromEntries(payments.map((minor, index) => [`2027-0${index + 1}`, minor] as const).reverse());
  expect(howFacts({ method: 'annual_spread', annual_minor: 120_000 }, {}, 2027, paid)).toMatchObject(facts);
});

// Several cases carry two possible reasons to pin which one wins: a note beats a missing earlier
// line, and that beats the payroll source.
test.each<[object | null, Partial<ReasonContext>, string, string]>([
  [null, {}, 'removed', 'Taken out of the plan'],
  [{ note: ' New tender ' }, { was_missing: true }, 'note', 'New tender'],
  [{ source: 'payroll' }, { was_missing: true }, 'new', 'A new line'],
  [
    { method: 'pct_of_lines', pct: { heads: ['P10'] } },
    { base_minor: 100 },
    'pct_of_lines',
    'Follows Yard period, now €1',
  ],
  [{ source: 'payroll' }, { roster_minor: 1_200_000 }, 'payroll', 'The payroll roster: €1,000 a month'],
  [{ source: 'payroll' }, {}, 'payroll_bare', 'From the payroll roster'],
  [driver(FOOD), { how: 'so' }, 'driver', 'From the use planned for 2027: so'],
  [{ source: 'last_year' }, {}, 'last_year', 'From the 2026 outturn'],
  [{ source: 'contract' }, {}, 'contract', 'From the contract'],
  [{ source: 'note' }, {}, 'hand', 'Set by hand'],
])('why a line changed, case %#', (line, context, from, text) => {
  expect(reason(line, { note: 'Old' }, { fiscal_year: 2027, ...context })).toMatchObject({ from, text });
});

// Both fuel components change price but only the first reports it. The "bar" component has no
// counterpart in the earlier plan, so nothing is said of it.
test('a driver line tells each change, and the price of fuel once', () => {
  const now = driver(
    { ...ENGINES, rate_minor: 160 },
    { ...GENERATORS, rate_minor: 160, qty: 1200, factor_milli: 30_000 },
    { ...FOOD, rate_minor: 30_000 },
    { ...FOOD, sub: 'bar', qty: 1 },
  );
  expect(reason(now, driver(ENGINES, GENERATORS, FOOD), { fiscal_year: 2027 }).text).toBe(
    'Fuel €1.52 → €1.60/L · 1,000 → 1,200 generator h · Generator h × 25 → 30 · Food at €250 → €300',
  );
});
