/*
 * Checks the words and figures that the budget's line pages show, by calling the functions that
 * make them and comparing strings and plain objects. Report lines come from the real `buildReport`
 * through `reportOf`, so a change in the engine can fail a case here too. Movements come from
 * `movement`, which gives one ordinary payment, and each case changes just the fields it is about.
 * Amounts are in minor units unless a case says euros, so 60_000 is €600.
 */
import { describe, expect, test, vi } from 'vitest';
import { newPlanBody } from '#shared/budget/plan/bodies';
import { FLAT_BP } from '#shared/budget/plan/patterns';
import type { LineRow, PlanUse } from '#shared/budget/plan/records';
import { buildReport } from '#shared/budget/report/build';
import { type LatestMovement, movementSums } from '#shared/budget/report/movements';
import { range } from '#shared/collections';
import { lineRow } from '#testing/fixtures/budget-rows';
import { linesCsv } from './csv';
import { rateWords } from './drawer/boxes/market';
import { ownMonthsNote } from './drawer/money-editor';
import { type Movement, movementDetail, movementsDigest, partsWords, placeInBanking } from './drawer/movement-words';
import { projectionFacts, workedOut } from './drawer/projection';
import { committedWords, departmentFoot, groupLines } from './group';
import { stillNeedingWords } from './note-sheet';
import { curveSumWords } from './phasing-card';
import { payrollFlag, pctOn } from './planning';
import { curveWords, operationalNote } from './running-year/words';
import { usePatch } from './use-strip';

// Static imports run before the body of a module. `vi.hoisted` puts the global in place ahead of
// them, for any imported module that reads it while loading.
vi.hoisted(() => vi.stubGlobal('quendrill', { capabilities: { app: 'thistlecomb' } }));

/**
 * Builds a report from lines alone, with no money, periods or funds. The fixed `as_of` keeps the
 * months behind and ahead the same on whatever day the tests run.
 */
function reportOf(...lines: LineRow[]) {
  const plan = { qzid: 'plan', rev: 1, body: newPlanBody({ fiscal_year: 2026, kind: 'vessel' }) };
  return buildReport({ plan, lines, periods: [], apa: [], reserve: null, money: [], allocs: {}, as_of: '2026-06-30' });
}

/**
 * A bank payment of €600 from the owner's money, already paid. `apart` follows from whether the
 * case names a funding at all, so `{ funding: 'apa' }` is enough to set a movement apart from the
 * owner's.
 */
function movement(changes: Partial<LatestMovement> = {}): LatestMovement {
  return {
    target: 'txn',
    type: 'txn',
    line: 'O01',
    head: 'O01',
    on: '2026-05-07',
    what: 'Chandlery · INV-204',
    amount_minor: 60_000,
    original: null,
    part: 1,
    funding: 'owner',
    apart: changes.funding !== undefined,
    period: null,
    parts: null,
    by: 'rule',
    rule: '',
    counts: 'paid',
    open: null,
    state: 'paid',
    source: 'bank',
    paid_by: 'bank',
    ...changes,
  };
}

// The name both starts with "=" and holds quotes, so one row shows the apostrophe put before a
// formula and the doubled quotes.
test('the CSV doubles quotes, writes no formula, and keeps its figures plain', () => {
  const report = reportOf(lineRow('P02', { name: '=HYPERLINK("x")' }));
  // A negative figure also starts with a sign that a formula may start with. It must still come
  // out as the bare number -12.30, without quotes or apostrophe.
  const lines = report.lines.map((line) => ({ ...line, delta_minor: -1230 }));
  const [titles, row] = linesCsv(report, lines).split('\n');
  expect(titles).toMatch(/^Head,Line,.*,Budget 2026 \(EUR\),Paid,.*,State,2026-01 budget,.*,2026-12 budget$/);
  // The yearly 12000.00 is followed at the end by twelve months of 1000.00.
  expect(row).toMatch(/^"P02","'=HYPERLINK\(""x""\)","planned",".*",12000\.00,0\.00,.*,-12\.30,"\w+"(,1000\.00){12}$/);
});

test('a line with dated items keeps them, and one just added takes a yearly figure', () => {
  const dated = [{ month: '2026-05', amount_minor: 500 }];
  expect(ownMonthsNote({ method: 'dated', dated })).toMatch(/^Dated items/);
  // Null and an empty list must act alike: both leave the line free to take a yearly figure and a
  // spread.
  expect([null, []].map((none) => ownMonthsNote({ method: 'dated', dated: none }))).toEqual([null, null]);
});

// 450 is exactly a tenth under 500 and passes, while 449 is the first whole figure beyond it. The
// market line shows that a figure far lower raises no flag on another kind of line.
test('planning flags a payroll only beyond a tenth under its outturn', () => {
  expect([payrollFlag('payroll', 450, 500, 2025), payrollFlag('market', 1, 500, 2025)]).toEqual([null, null]);
  expect(payrollFlag('payroll', 449, 500, 2025)).toContain('10% under the 2025 outturn of €5.');
  // A fall is written with the true minus sign, not a hyphen, and no change still carries a plus.
  expect([pctOn(110, 100), pctOn(95, 100), pctOn(100, 100)]).toEqual(['+10.0%', '−5.0%', '+0.0%']);
});

describe('movements', () => {
  const YEAR = { fiscal_year: 2026, start_month: 1 };
  // Each week's name is also its period, which lets the cases below give one word for both. A
  // period that is not here, such as `yard`, is no charter week.
  const weeks = new Map(['Adler', 'Birch', 'Cole', 'Azure charter'].map((name) => [name, name]));
  // The sums are taken from the same movements that are passed in, so the two counts agree here.
  const digestOf = (movements: Movement[]) => movementsDigest({ movements, sums: movementSums(movements) });

  // Indexes 0 to 8 make nine of the owner's, and the last five are the APA's: 5 × 60_000 =
  // 300_000, and with two listed 3 are left.
  test('four of the owner’s are listed, and two of the charterers’ apart', () => {
    const digest = digestOf(range(14).map((index) => movement(index < 9 ? {} : { funding: 'apa' })));
    expect(digest).toMatchObject({ title: 'Movements · 4 of 9', funds: [{ count: 5, total: 300_000, more: 3 }] });
    // One transfer that is open in Banking is enough to turn `inBanking` on.
    expect([digest, digestOf([movement({ open: { transferId: '1' } })])].map((each) => each.inBanking)).toEqual([
      false,
      true,
    ]);
  });

  // In turn: the head gives the category, a payee in the matching rule goes before the head, a
  // head without a category leaves it undefined, and the line's own category works without a head.
  test.each([
    ['P09', {}, { category: 'Maintenance & repairs' }],
    ['P09', { match: { counterparties: ['Astilleros'] } }, { search: 'Astilleros' }],
    ['P10', {}, { category: undefined }],
    [null, { category: 'Insurance' }, { category: 'Insurance' }],
  ])('those of %s with %j are in Banking under %j', (head, body, place) => {
    expect(placeInBanking(head, { category: null, match: null, ...body })).toEqual(place);
  });

  // The third case takes away state and source, as a report of an older service would, and must
  // read the same as a card payment known in full.
  test.each<[Partial<Movement>, string]>([
    [{ source: 'bill', paid_by: 'card' }, 'paid · card'],
    [{ state: 'awaiting', source: 'bill' }, 'waiting for approval'],
    [{ state: undefined, source: undefined, via: 'card' }, 'paid · card'],
    [
      { funding: 'apa', by: 'person', period: 'Cole' },
      'paid · bank · placed by hand · from the APA · the Cole charter week',
    ],
    [{ period: 'Azure charter' }, 'paid · bank · the Azure charter week'],
    [{ original: { minor: 70_000, currency: 'GBP', rate: 1.17 } }, 'paid · bank · £700.00 at 1.17'],
  ])('%j reads "%s"', (changes, words) => {
    // The changes are spread over the finished movement and not passed to `movement`, whose type
    // does not take a missing state or source. An undefined value in them overwrites the default.
    expect(movementDetail({ ...movement(), ...changes }, weeks, YEAR)).toBe(`Thu 7 May · ${words}`);
  });

  test('a day outside the year is told with its own', () => {
    expect(movementDetail({ ...movement(), on: '2027-01-05' }, weeks, YEAR)).toBe('Tue 5 Jan 2027 · paid · bank');
  });

  // Shares are in euros by period. The cases are equal shares, one week with a rest outside the
  // charters, and unequal shares, of which only two are named.
  test.each([
    [{ Adler: 600, Birch: 600 }, 'Split in 2: €600 in each of 2 charter weeks'],
    [{ Adler: 600, yard: 50.5 }, 'Split in 2: €600 in the Adler charter week · the rest €50.50'],
    [{ Adler: 1, Birch: 2, Cole: 3 }, 'Split in 3: Adler €1, Birch €2 and 1 more'],
  ])('a split of %j', (shares, words) => {
    // Turned into minor units here, so 50.5 becomes 5050 and reads €50.50.
    const parts = Object.entries(shares).map(([period, euros], part) => ({ part, period, amount_minor: euros * 100 }));
    expect(partsWords(parts, 'EUR', weeks)).toBe(words);
  });

  test('a group names what is committed, and takes no payment of the charterers’ for it', () => {
    const bill = movement({ counts: 'incurred', state: 'committed' });
    const words = (...rows: LatestMovement[]) => committedWords({ rows });
    // The APA's fuel stands beside the bill but is not committed money of the group, so the bill
    // is still named alone.
    expect(words(bill, movement({ counts: 'apa', what: 'Fuel' }))).toBe('Chandlery, 7 May');
    // Two different texts cannot be told by one name, so only their number is left.
    expect(words(bill, { ...bill, what: 'Yard' })).toBe('2 bills and orders');
    const asked = movement({ counts: 'awaiting', state: 'awaiting' });
    // Neither a paid movement nor one that waits for approval counts as committed, so the general
    // words are used.
    expect(words(movement(), asked)).toBe('approved bills and orders');
  });
});

test('a projection without its working is worked out from the components', () => {
  // 300 hours less 200 done leave 100. At 180 L an hour that is 18,000 L, and at €1.50 a litre
  // €27,000, or 2_700_000 minor units.
  const fuel = { key: 'engine_h_owner', unit: 'L', qty: 300, qty_done: 200, factor_milli: 180_000, rate_minor: 150 };
  const oil = { key: 'lubricants_engine_h', sub: 'lubricants', qty: 10, rate_minor: 400 };
  // The oil is given first, yet the litres must lead. It has no `qty_done`, so all 10 are still to
  // come, and the base that is done leaves no row.
  expect(workedOut([oil, fuel, { key: 'base', qty: 1, qty_done: 1, rate_minor: 9 }], 'EUR')).toEqual([
    { words: 'Still to run · 100 owner-paid engine h × 180 L = 18,000 L × €1.50', minor: 2_700_000 },
    { words: 'Lubricants · 10 owner-paid engine h × €4', minor: 4000 },
  ]);
  const facts = reportOf(lineRow('P02')).lines.map((line) =>
    projectionFacts({ ...line, projection: undefined }, 'paid', 'EUR'),
  );
  // Row 0 is what is paid. That the second row is already the one still to come shows that a
  // commitment of zero has no row. "≈" marks an amount given without the report's working.
  expect(facts[0]?.rows[1]).toEqual(['Still to come · the months ahead, as planned', expect.stringMatching(/^≈ €/)]);
});

// A range with a typical value, a typical value alone in percent, and a long unit that is
// shortened and loses what follows the comma.
test.each([
  [{ min: 20, typ: 25, max: 40.5, unit: 'EUR per crew-day' }, '€20–€40.50 a crew-day, typical €25'],
  [{ min: null, typ: 30, max: null, unit: '% of base salary' }, '30% of base salary'],
  [{ min: null, typ: 1200, max: null, unit: 'litres per hour, both' }, '1,200 L/h'],
])('the rate %j', (rate, words) => {
  expect(rateWords(rate)).toBe(words);
});

test('a curve says its sum, and its heavy and light months from the year’s first', () => {
  // The values are basis points: 10_000 is the whole, and twelve times 833 is 9996, which must
  // show as 99.96% and not be rounded to 100%. Null stands for a month that could not be read.
  expect([[10_000], [9900], Array(12).fill(833), [null]].map(curveSumWords)).toEqual([
    'adds up to 100%',
    'adds up to 99.0% — it must be 100%',
    'adds up to 99.96% — it must be 100%',
    'each month takes a number of zero or more',
  ]);
  // The year starts in October, so the first entry is October's. The two of 900 fall in October
  // and January, and the last, of 700, in September.
  const plan = { start_month: 10, profile: null };
  const phasing_bp = [900, 800, 800, 900, 800, 800, 800, 800, 800, 800, 800, 700];
  expect(curveWords(plan, { phasing_bp, phasing_from: 'laid_up' })).toBe(
    'by the year’s month curve (laid up: heavier in October and January, lighter in September)',
  );
  // A curve of eleven months is not used, so the words are those of an even spread, just as for
  // the flat curve.
  expect(curveWords(plan, { phasing_bp: phasing_bp.slice(1) })).toBe('spread evenly');
  expect(curveWords(plan, { phasing_bp: [...FLAT_BP] })).toBe('spread evenly');
});

// With four guests a day, 12 days make 48 guest-days. A total of 60 alone does not tell the guests
// of a day, so the patch leaves it out and changes only the days.
test('the guest-days follow the owner’s days only where the guests of a day are known', () => {
  const { plan } = reportOf();
  const patchWith = (use: PlanUse) => usePatch({ ...plan, use }, 'owner_days', 12);
  expect(patchWith({ owner_guests: 4 })).toEqual({ owner_days: 12, owner_guest_days: 48 });
  expect(patchWith({ owner_guest_days: 60 })).toEqual({ owner_days: 12 });
});

test('the notes under a running year name the cash that waits, the market, and the lines to explain', () => {
  const market = { set: 'bm-1', cell: '', min_minor: 1, typ_minor: 2, max_minor: 3, tag: 'E', share_based: false };
  const report = reportOf(lineRow('O01', { market }));
  // Both are set on the finished report, so the case tests only the words and not how the report
  // comes to these values. 50_000 is the €500.00 in the note.
  report.totals.unaccounted_minor = 50_000;
  report.plan.profile = { band: '40-50', use: 'charter_only', programme: 'med_single' };
  expect(operationalNote(report, report.lines)).toBe(
    'Left = budget − paid − committed. O11 ATM cash (€500.00) waits to be recorded and is kept apart. Market: the range for a 40–50 m charter yacht, Med one season (bm-1).',
  );
  // The number is written as a word, and "and" joins all the names.
  const needing = ['A', 'B', 'C'].map((name) => ({ name, needs_note: true, noted: false }));
  expect(stillNeedingWords(needing)).toBe('Three lines still need a note before the report is sent: A and B and C.');
});

// The line without a head must land in Other whatever its fixture was made from. An unknown group
// is empty and does not fall back to Other.
test('a group takes its heads, Other takes the rest, and each knows its departments', () => {
  const headless = lineRow('P04', { head: null, name: 'Odd' });
  const report = reportOf(...['P03', 'P09', 'P11', 'O01', 'O11'].map((head) => lineRow(head)), headless);
  expect(groupLines(report, 'other').map(({ head }) => head)).toEqual(['P03', null, 'O11']);
  expect(groupLines(report, 'unknown')).toEqual([]);
  // P11 is left out of the lines to compare with, so only P09 can be named as the neighbour. The
  // odd line has no head and is therefore missing from those without a department.
  const all = report.lines.filter(({ head }) => head !== 'P11');
  expect(departmentFoot('Fuel', groupLines(report, 'g3'), all)).toEqual([
    'Fuel sits in Engineering, with Routine maintenance (P09). A head of department sees their own department’s money.',
    'Not in a department: P03, O11 — the captain and the manager hold them.',
  ]);
});
