/*
 * Checks how the builder turns choices and lines into a draft, how a saved order comes back into
 * the builder, and how an estimate is judged against the budget. Most tests run pure functions:
 * `drafted` lays a few changed choices over `CHOICES` and passes them to `draftOf`, while `saved`
 * makes the order that is being edited. The last test loads the facts module over a stubbed
 * `quendrill` global, which it removes again before it asserts. Amounts are in minor units and
 * quantities in thousandths.
 */
import { expect, test, vi } from 'vitest';
import type { OrderDetail } from '#core/provisioning/orders/reads';
import type { ItemView } from '#core/provisioning/stock/items';
import type { QuoteBody } from '#shared/provisioning/records';
import { orderBody, orderedLine } from '#testing/fixtures/order-rows';
import { checkOrder } from './check';
import {
  advanceOption,
  type Choices,
  CREW_MESS,
  draftOf,
  isPaidByAnother,
  JOB,
  savedPurpose,
  tripOption,
} from './draft';
import { type BuilderLine, estimateOf, freeLine, headOfLine, linesAgain, savedLines } from './lines';

/**
 * The label has the two parts around " · " that `tripOption` and `advanceOption` split, so its
 * form matters as much as the dates do.
 */
const CHARTER = {
  qzid: 'charter',
  kind: 'charter',
  label: 'Charter 3–9 Jun · Lindqvist',
  starts_on: '2026-06-03',
  ends_on: '2026-06-09',
};
const MARKET = {
  supplier: 'market',
  name: 'Market',
  currency: 'EUR',
  language: 'fr',
  lead_days: 1,
  terms: 'on_account',
};
/**
 * Differs from the market in currency and in terms, so that a change of supplier shows in the
 * prices, the fees and the way of paying.
 */
const LONDON = { ...MARKET, supplier: 'london', currency: 'GBP', terms: 'proforma' };

const CHOICES: Choices = {
  purpose: '',
  job: '',
  dept: 'galley',
  supplier: MARKET,
  language: '',
  day: null,
  from: '',
  to: '',
  berth: '',
  contact: 'chef',
  advance: null,
};

/**
 * Every line drafted here has a null budget line, because `lineOfHead` finds none. The choice of a
 * head is tested apart from this, through `headOfLine`.
 */
function drafted(choices: Partial<Choices>, { lines = [], cur = null, zone = 'UTC' }: Drafted = {}) {
  return draftOf({ ...CHOICES, ...choices }, lines, { trips: [CHARTER], zone, cur, lineOfHead: () => null });
}
interface Drafted {
  lines?: BuilderLine[];
  cur?: OrderDetail | null;
  zone?: string;
}

/**
 * The changes are spread last, so a test can replace the state or the lines. Without any, the
 * order has one line at 199.
 */
function saved(changes: Parameters<typeof orderBody>[1], quotes: QuoteBody[] = []): OrderDetail {
  const order = { ...orderBody([{ price_minor: 199 }], { state: 'draft', ...changes }), qzid: 'order', rev: 1 };
  // The builder reads nothing else of a saved order.
  return { answer: { order, quotes } } as unknown as OrderDetail;
}

const priced = (minor: number, currency = 'EUR') => ({ ...freeLine('Rice'), price: { minor, currency } });

// An item can carry two heads, as in "O03|P12", and the use then picks between them: the crew mess
// takes P12 and a guest O03. The rows with null have no head from the item, so the department and
// the use decide alone.
test.each([
  ['O03|P12', 'galley', 'crew_mess', 'P12'],
  ['O03|P12', 'galley', 'guest', 'O03'],
  ['P09|O08', 'engineering', 'technical', 'P09'],
  ['P09|O08', 'engineering', 'yacht', 'O08'],
  ['O06', 'galley', 'yacht', 'O06'],
  [null, 'galley', 'crew_mess', 'P12'],
  [null, 'galley', 'guest', 'O03'],
  [null, 'galley', 'owner', 'O03'],
  [null, 'galley', 'yacht', 'O03'],
  [null, 'engineering', 'technical', 'P09'],
  [null, 'engineering', 'yacht', 'O08'],
] as const)('an item of %s that the %s orders for %s counts on %s', (head, dept, use, expected) => {
  expect(headOfLine(freeLine('Rice'), head, { dept, use }, undefined)).toBe(expected);
});

test('a line is worth its quantity at its price, in the currency of the order alone', () => {
  expect(estimateOf({ ...priced(199), qty_milli: 3000 }, 'EUR')).toBe(597);
  expect(estimateOf({ ...priced(100), qty_milli: 333 }, 'EUR')).toBe(33);
  // A price in another currency adds nothing to the estimate; it is not converted.
  expect(estimateOf(priced(100), 'GBP')).toBe(0);
  const { currency, lines, pay_by } = drafted({ supplier: LONDON }, { lines: [priced(100), priced(90, 'GBP')] });
  expect([currency, pay_by]).toEqual(['GBP', 'proforma']);
  const inCash = { supplier: { ...MARKET, terms: 'cash' } };
  // Cash terms give `cash` while the yacht pays, and `apa_cash` as soon as an advance is chosen.
  expect([inCash, { ...inCash, advance: 'charter' }].map((choices) => drafted(choices).pay_by)).toEqual([
    'cash',
    'apa_cash',
  ]);
  // The order is in GBP, so the price in EUR is dropped and has to be confirmed, while the one in
  // GBP stays. The flag of the second line is left open: `expect.anything()` takes either value.
  expect(lines.map(({ price_minor, price_to_confirm }) => [price_minor, price_to_confirm])).toMatchObject([
    [null, true],
    [90, expect.anything()],
  ]);
});

// On 8 March 2026 New York goes over to summer time at two in the morning. By six the offset is
// four hours, so 06:00 becomes 10:00Z; the offset of midnight would give 11:00Z. The end is left
// empty and takes the usual 10:00, which is 14:00Z.
test('the delivery is at the time on board, also on the night when the clocks change', () => {
  const window = { day: '2026-03-08', from: '06:00', berth: 'Pier 9' };
  expect(drafted(window, { zone: 'America/New_York' }).deliver).toEqual({
    from: '2026-03-08T10:00:00Z',
    to: '2026-03-08T14:00:00Z',
    place: 'quay',
    berth: 'Pier 9',
    contact: 'chef',
  });
  // Neither hour is given, so the window starts at the usual 08:00, which is 07:00Z in a Paris
  // winter. Without a berth there is no place either.
  expect(drafted({ day: '2026-11-14' }, { zone: 'Europe/Paris' }).deliver).toMatchObject({
    from: '2026-11-14T07:00:00Z',
    place: null,
  });
});

test('editing a draft keeps what the builder has no field for', () => {
  // The builder shows the label alone. `maint` and `due_on` have to come through from the saved
  // order, which happens because it names no period.
  const job = { period: null, label: 'Gen 1 service', maint: 'job', due_on: '2026-11-12' };
  const deliver = { from: '2026-11-01T08:00:00Z', place: 'tender' };
  const kept = { currency: 'GBP', fees_minor: 2500, pay_by: 'card', kind: 'service', supplier: 'london' };
  const cur = saved({ ...kept, dept: 'engineering', for: job, deliver });
  const choices = {
    purpose: JOB,
    job: 'Gen 1 service',
    dept: 'engineering',
    supplier: LONDON,
    day: '2026-11-02',
  } as const;
  const lines = savedLines(cur, [], () => null);
  const draft = drafted(choices, { cur, lines });
  expect(draft).toMatchObject({ ...kept, for: job, deliver: { place: 'tender' } });
  expect(draft.lines[0]).toMatchObject({ price_minor: 199, price_to_confirm: false });
  // With another supplier, the currency, the fees and the way of paying are theirs.
  const elsewhere = drafted({ ...choices, supplier: MARKET }, { cur, lines });
  // The saved prices are in GBP and the market sells in EUR, so the line loses its price as well.
  expect(elsewhere).toMatchObject({ currency: 'EUR', fees_minor: 0, pay_by: 'on_account' });
  expect(elsewhere.lines[0]?.price_minor).toBeNull();
  // The same currency is not enough to keep the fees: they belong to the supplier who asked for
  // them.
  const rival = { ...LONDON, supplier: 'rival' };
  expect(drafted({ ...choices, supplier: rival }, { cur, lines })).toMatchObject({ currency: 'GBP', fees_minor: 0 });
});

test('a quote for the whole gives way to the prices that are typed after it', () => {
  // The supplier has to be the one in `CHOICES`, or `feesOf` would return 0 before it looks at the
  // quote.
  const order = { supplier: 'market', fees_minor: 5000, lines: [orderedLine({ price_minor: null })] };
  const cur = saved(order, [{ state: 'chosen' }]);
  const lines = savedLines(cur, [], () => null).map((line) => ({ ...line, price: { minor: 400, currency: 'EUR' } }));
  // The 5000 stood for the whole order while its line had no price. Once the line has its own, the
  // fees fall to 1000, so the goods are not counted twice.
  expect(drafted({}, { cur, lines })).toMatchObject({ lines: [{ price_minor: 400 }], fees_minor: 1000 });
});

test('what is ordered again warns of the allergens that are known by now', () => {
  const earlier = saved({ lines: [orderedLine({ item: 'pesto', qty_milli: 5000, allergens: [] })] });
  const pesto = { item: 'pesto', name: 'Pesto', allergens: ['tree_nuts'], last_price: null } as unknown as ItemView;
  // The quantity comes from the earlier order and the allergens from the stock item, since the old
  // line was written with none.
  expect(linesAgain(earlier, [pesto])).toMatchObject([{ qty_milli: 5000, allergens: ['tree_nuts'] }]);
});

test('a saved line leaves its budget head when the order becomes one for something else', () => {
  const { order } = saved({ dept: 'galley' }).answer;
  const line = { ...freeLine('Rice'), head: 'P12' };
  const mess = { ...order, lines: order.lines.map((each) => ({ ...each, use: 'crew_mess' })) };
  const headAs = (dept: 'galley' | 'deck', use: 'crew_mess' | 'owner') =>
    headOfLine(line, 'O03|P12', { dept, use }, mess);
  // The saved lines are for the crew mess, so P12 holds while the use is the same. For the owner,
  // the head is picked anew from "O03|P12".
  expect([headAs('galley', 'crew_mess'), headAs('galley', 'owner')]).toEqual(['P12', 'O03']);
  // Another department also drops the saved head, though the use has not changed.
  expect(headOfLine({ ...line, head: 'O03' }, null, { dept: 'deck', use: 'crew_mess' }, mess)).toBe('O07');
});

test('an order paid from an advance is for that charter', () => {
  expect(drafted({ advance: 'charter' })).toMatchObject({
    funding: 'apa',
    for: { period: 'charter', label: CHARTER.label },
  });
  const isRefused = (purpose: string) => isPaidByAnother({ ...CHOICES, purpose, advance: 'earlier' }, [CHARTER]);
  // A charter cannot be paid for by another one's advance. A job or an empty purpose is no trip,
  // so an advance from elsewhere is accepted.
  expect([isRefused('charter'), isRefused(JOB), isRefused('')]).toEqual([true, false, false]);
  // The year is written just where it differs from today's, as in the next line.
  expect(tripOption(CHARTER, '2026-05-01')).toBe('Charter 3 Jun–9 Jun · Lindqvist');
  expect(tripOption(CHARTER, '2025-12-30')).toBe('Charter 3 Jun–9 Jun 2026 · Lindqvist');
  expect(advanceOption(CHARTER)).toBe('The APA · charter 3–9 Jun 2026');
});

// Each pair goes through `draftOf` and back. An empty purpose with an advance is not among them,
// because it is saved as an order for that charter and comes back as such. The line is needed for
// a job on an advance: its technical use tells it from the charter itself.
test.each([
  ['charter', 'charter'],
  [CREW_MESS, 'charter'],
  [JOB, 'charter'],
  [CREW_MESS, null],
  [JOB, null],
  ['', null],
])('an order for "%s" that is paid from %s is still for that when it is edited', (purpose, advance) => {
  expect(savedPurpose(drafted({ purpose, advance }, { lines: [freeLine('Rice')] }))).toBe(purpose);
});

test('the order is checked against its budget line', () => {
  const line = {
    id: 'line',
    head: 'O03',
    name: 'Provisions',
    budget_minor: 100_000,
    spent_minor: 60_000,
    committed_minor: 0,
  };
  const order = {
    currency: 'EUR',
    planCurrency: 'EUR',
    headsDepartment: true,
    next: null,
    advance: null,
    seesBudget: true,
    laterYear: null,
  };
  const labelOf = (estimate: number, changes = {}) => checkOrder({ ...order, estimate, line, ...changes }, true).label;
  // With 60,000 spent of 100,000, these estimates bring the line to 70, 90 and 110 percent.
  expect([10_000, 30_000, 50_000].map((estimate) => labelOf(estimate))).toEqual([
    'Within plan',
    'Near the plan',
    'Over plan',
  ]);
  expect(labelOf(1, { line: { ...line, budget_minor: 0 } })).toBe('No budget line');
  expect(labelOf(1, { currency: 'GBP' })).toBe('In GBP');
  expect(labelOf(1, { line: null, seesBudget: false })).toBe('Checked on approval');
  // The same 50,000 would be over plan this year; the later year is looked at before the line.
  expect(labelOf(50_000, { laterYear: 2028 })).toBe('In the 2028 budget');
});

test('in a budget year that began last spring, an order counts on the lines of that year', async () => {
  const linesOf = async (_company: number, year: number) => ({
    lines: [{ qzid: `line of ${year}`, bucket: 'planned' }],
  });
  // A rejected read becomes an empty list in `readFacts`, so the budget can be tested without the
  // others.
  const refuse = () => Promise.reject(new Error('Not read'));
  const reads = { budget2Report: linesOf, provItems: refuse, provSuppliers: refuse, provPeople: refuse };
  vi.stubGlobal('quendrill', reads);
  // Imported after the global is stubbed, so that whatever the module looks up while it loads
  // finds the stub.
  const { readFacts } = await import('./facts');
  // February 2027 still belongs to the year 2026 here, so asking for the calendar year would
  // return "line of 2027".
  const st = { today: '2027-02-10', can: { budget: true } };
  const ctx = { mcId: 1, st, home: { fiscal_year: 2026, trips: [], departments: [] }, tz: () => 'UTC' };
  const { budget } = await readFacts(ctx as unknown as Parameters<typeof readFacts>[0], null);
  vi.unstubAllGlobals();
  expect(budget.map(({ id }) => id)).toEqual(['line of 2026']);
});
