/*
 * Pins down how a first draft of a yearly budget gets its amounts, sources, flags and refusals.
 * Most tests build an input with draft, which runs seedDraft on fixed defaults, and compare the
 * lines that come out. Where last year matters, lastYearOf first turns a plan, an outturn report
 * or a bare spending history into seeds by head, and these go into the draft or are checked alone.
 * The last test covers how instalments and seasonal shapes lay out the months. Amounts are in
 * minor units, so 10,000 is one hundred of the currency.
 */
import { expect, test } from 'vitest';
import { lineBody, type NewLine } from '#shared/budget/plan/bodies';
import type { LineMatch } from '#shared/budget/plan/records';
import { range, sum } from '#shared/collections';
import { pad2 } from '#shared/days';
import { marketPreview, useDefaults } from '../market/preview';
import { MARKET } from '../market/table';
import { seedInstalments } from './calendar-rules';
import { seedDraft } from './draft';
import { type LastYear, lastYearOf } from './last-year';
import type { SeedInput } from './records';

/**
 * Holds no band and no programme, so the draft has to work them out from the length of 45.50 m and
 * the use.
 */
const PROFILE = { loa_cm: 4550, use: 'charter_and_owner' };

/**
 * The fields given come last and win over these defaults, the fiscal year included.
 */
const line = (fields: Partial<NewLine>) => lineBody({ plan: 'p', fiscal_year: 2025, kind: 'vessel', ...fields });
/**
 * A history that is told by its number of months, with no month broken down.
 */
const spent = (months: number) => ({ months, known: months, by_head: { P04: 1_234_567 }, by_month: {} });

/**
 * Fields replace whole defaults and are not merged into them: a test that passes a profile must
 * spread PROFILE itself to keep the length.
 */
function draft(fields: Partial<SeedInput>) {
  const result = seedDraft({
    uid: 'company',
    fiscal_year: 2026,
    kind: 'vessel',
    profile: PROFILE,
    use: {},
    from: 'market',
    market: MARKET,
    history: null,
    last_year: {},
    roster_year_minor: null,
    // One to one, so market figures can be compared without a rate.
    fromEuros: (minor) => minor,
    // The key itself serves as the id, which keeps drafts the same from run to run.
    lineId: (key) => key,
    today: '2026-06-15',
    previous: null,
    ...fields,
  });
  // Finds the first line of a head, which is enough while a head has one line in the draft.
  return { ...result, of: (head: string) => result.lines.find(({ body }) => body.head === head)?.body };
}

/**
 * Budget and projection are equal and the outturn covers twelve months, so nothing is scaled up
 * and the seeds follow from the outturns given. Without lines of its own, a test gets one plain
 * line for each head.
 */
function afterApprovedYear(
  outturns: Record<string, number>,
  lines = Object.keys(outturns).map((head) => line({ head })),
) {
  const previous = { fiscal_year: 2025, approved_version: 1, lines, budget_minor: 1, outturn_minor: 2, is_part: false };
  const outturn = Object.entries(outturns).map(([head, projected_minor]) => ({
    head,
    budget_minor: projected_minor,
    projected_minor,
    method: 'monthly',
  }));
  return {
    previous,
    last_year: lastYearOf({ fiscal_year: 2026, previous, outturn, outturn_months: 12, history: null }),
  };
}

// The last two rows sit on either side of a limit: eight months of history are too few, while nine
// pass that check and fail later because last_year is empty.
test.for<[Partial<SeedInput>, string]>([
  [{ today: '2027-10-01', profile: {} }, 'The market figures are being reviewed'],
  [{ today: '2027-10-01', from: 'blend' }, 'Nothing to start from: 0 months of spending'],
  [{ profile: {} }, 'Give the yacht’s length'],
  [{ profile: { band: '90+' } }, 'No market figure for a 90+ m yacht on this programme'],
  [{ currency: 'AED', fromEuros: null }, 'No rate is known for the market’s euros'],
  [{ kind: 'shore' }, 'The market figures are for yachts'],
  [{ from: 'last12', history: spent(8) }, 'Only 8 months of spending found'],
  [{ from: 'last12', history: spent(9) }, 'Nothing to start from for this profile'],
])('seeding is refused: %j', ([fields, sentence]) => {
  // Code and sentence are both checked, since the refusals share one code and a row could
  // otherwise pass for the wrong reason.
  expect(() => draft(fields)).toThrow(
    expect.objectContaining({ code: 2881, message: expect.stringContaining(sentence) }),
  );
});

test('the market alone gives a line for each head, a sailing yacht one more, and a reserve', () => {
  // The spread keeps the length, from which the band 40-50 below is derived.
  const { lines, rows, totals, reserve, plan, of } = draft({
    profile: { ...PROFILE, hull: 'sail', insured_value_minor: 500_000_000 },
  });
  expect(plan.body).toMatchObject({ phasing_from: 'med_single', profile: { band: '40-50', pattern: 'med_charter' } });
  // Orders run from 1 without a gap, the added line included.
  expect(lines.map(({ body }) => body.order)).toEqual(lines.map((_, index) => index + 1));
  // The sailing line has no row of its own, hence one row fewer than lines.
  expect([rows[0]?.head, rows.length + 1, of('O08')?.method]).toEqual(['O01', lines.length, 'annual_spread']);
  // The added line comes last and at 0, so it shows up without moving the total.
  expect(lines.at(-1)?.body).toMatchObject({ head: 'P09', dept: 'deck', annual_minor: 0, match: null });
  // The total must equal the sum of all the months, so spreading a year may not lose or gain a
  // single unit.
  expect(totals.total_minor).toBe(sum(lines.flatMap(({ body }) => body.monthly_minor)));
  // 500,000,000 insured gives 3,750,000 a year, which is 0.75%, and a twelfth of that is 312,500 a
  // month.
  expect(reserve).toMatchObject({
    target_annual_minor: 3_750_000,
    monthly_minor: 312_500,
    basis: { insured_value_minor: 500_000_000 },
  });
});

test('the use drives the lines, at last year’s rates where there are any', () => {
  // The 3,650 crew days give 9,125,000 for P12, or 2,500 a day, and ten marina nights give
  // 2,300,000 for O02, or 230,000 a night. The negative guest days must not drive a line, so O03
  // stays with the market.
  const use = { crew_days: 3650, engine_h_owner: 300, marina_nights: 10, owner_guest_days: -1 };
  const { of } = draft({ use });
  expect(['P12', 'O01', 'O02'].map((head) => of(head)?.annual_minor)).toEqual([9_125_000, 21_480_000, 2_300_000]);
  expect(of('O03')?.source).toBe('market');

  // Last year's rate of 3,000 a day takes the place of the market's 2,500: 3,650 days make
  // 10,950,000. The old quantity of 1 plays no part.
  const driver = { components: [{ key: 'crew_days', qty: 1, rate_minor: 3000 }] };
  const lines = [
    line({ head: 'P12', name: 'Galley', extra: { driver } }),
    line({ head: 'P09' }),
    line({ head: 'O08' }),
  ];
  // P11 has an outturn of 5 and gets no line. Unplanned repairs come to 1,764,706, which is
  // 10,000,000 × 15 / 85: they are 15% of themselves and routine maintenance together.
  const next = draft({ use, from: 'blend', ...afterApprovedYear({ P09: 10_000_000, P11: 5 }, lines) });
  expect(next.lines.map(({ body }) => [body.name, body.source, body.annual_minor])).toEqual([
    ['Unplanned repairs', 'driver', 1_764_706],
    ['Routine maintenance', 'last_year', 10_000_000],
    ['Galley', 'driver', 10_950_000],
  ]);
});

test('next year’s use drives her lines also while the market’s figures are being reviewed', () => {
  // Last year was 150 days at 40,000, which makes the 6,000,000 of the outturn. Twice the days at
  // the same rate make 12,000,000.
  const driver = { components: [{ key: 'owner_guest_days', qty: 150, rate_minor: 40_000 }] };
  const lastYear = afterApprovedYear({ O03: 6_000_000 }, [line({ head: 'O03', method: 'driver', extra: { driver } })]);
  // The two dates are the last day on which the market's figures count and the first on which they
  // are under review; the result must not differ.
  const drafted = ['2027-09-30', '2027-10-01'].map((today) =>
    draft({ today, from: 'blend', use: { owner_guest_days: 300 }, ...lastYear }).lines.map(
      ({ body }) => body.annual_minor,
    ),
  );
  expect(drafted).toEqual([[12_000_000], [12_000_000]]);
});

test('the line that takes the place of several finds the money of each', () => {
  // Two lines share the head O07, and the draft keeps one. The name comes from the first, and the
  // match from the second, as the first has none.
  const toys = (name: string, match: LineMatch | null) => line({ head: 'O07', name, extra: { match } });
  const lines = [toys('Deck stores', null), toys('Jet skis', { counterparties: ['WaterToys'] })];
  const { of } = draft({ from: 'last12', ...afterApprovedYear({ O07: 5_000_000 }, lines) });
  expect(of('O07')).toMatchObject({ name: 'Deck stores', match: { counterparties: ['WaterToys'] } });
});

test('a small yacht starts from the market’s figures for her length, whatever larger yachts burn', () => {
  const profile = { ...PROFILE, loa_cm: 2200, use: 'private', programme: 'med_single', band: '20-24' };
  // The use here is the market's own default for this profile. It must not turn O01 into a driven
  // line, or the total would leave the market's.
  const { totals, of } = draft({ profile, use: useDefaults(MARKET, profile, 2026) });
  const market = marketPreview(MARKET, profile);
  // Compared in whole hundreds of the currency, so small rounding differences between the two sums
  // do not count.
  expect(Math.round(totals.total_minor / 10_000)).toBe(
    Math.round(((market?.planned_minor ?? 0) + (market?.operational_minor ?? 0)) / 10_000),
  );
  expect(of('O01')?.source).toBe('market');
  // Once engine hours and consumption are given, the same small yacht does get a driven fuel line.
  expect(draft({ profile, use: { engine_h_owner: 100, engine_lph: 90 } }).of('O01')?.method).toBe('driver');
});

test('a roster more than a tenth under last year is flagged, and last year is kept', () => {
  const withRoster = (roster_year_minor: number) =>
    draft({ from: 'last12', roster_year_minor, ...afterApprovedYear({ P01: 15_000_000 }) });
  // 10,000,000 × 1.30 is 13,000,000, below the 13,500,000 that is 90% of last year, so last year's
  // 15,000,000 stays.
  const kept = withRoster(10_000_000);
  expect(kept.of('P01')).toMatchObject({
    annual_minor: 15_000_000,
    source: 'last_year',
    note: expect.stringContaining('€130,000'),
  });
  expect(kept.rows[0]?.flag).toBe(
    'The payroll roster × 1.30 gives €130,000, more than 10% under the 2025 outturn of €150,000 — that is kept. Check every crew member is on Payroll before proposing.',
  );
  // 10,384,616 × 1.30 comes to just over 13,500,000. That is no longer more than a tenth under, so
  // the roster is used and no flag is raised.
  expect(withRoster(10_384_616)).toMatchObject({ flags: [], rows: [{ draft_minor: 13_500_000, from: 'payroll' }] });
  // The tax on wages goes to an authority that a person has named.
  const match = { counterparties: ['Porezna uprava'] };
  // The match must survive although the amount now comes from payroll: 12,000,000 × 1.30 is above
  // last year's figure.
  const taxed = afterApprovedYear({ P01: 15_000_000 }, [line({ head: 'P01', extra: { match } })]);
  expect(draft({ from: 'last12', roster_year_minor: 12_000_000, ...taxed }).of('P01')).toMatchObject({
    source: 'payroll',
    match,
  });
  // Of twelve months that cost €150,000, the last ones tell of a mate who left, or of one who came.
  const ofSpending = (seed_minor: number) => {
    // The outturn stays at 15,000,000 while the seed varies, which shows that the roster's
    // 13,000,000 is held against the seed. Against the outturn it would be more than a tenth under
    // in both cases.
    const P01 = { outturn_minor: 15_000_000, seed_minor, from: 'last12', fiscal_year: null, method: '' } as const;
    return draft({ from: 'last12', roster_year_minor: 10_000_000, history: spent(12), last_year: { P01 } }).of('P01');
  };
  // The seed equals the roster's 13,000,000, so payroll is taken.
  expect(ofSpending(13_000_000)).toMatchObject({ source: 'payroll', annual_minor: 13_000_000 });
  // A tenth off 17,000,000 leaves 15,300,000, which the roster does not reach, so the spending is
  // kept.
  expect(ofSpending(17_000_000)).toMatchObject({ source: 'last12', annual_minor: 17_000_000 });
});

test('a new yacht is told when her roster is under all that the market pays', () => {
  // 30,000,000 × 1.30 is 39,000,000, short of the market's lowest 40,000,000.
  expect(draft({ roster_year_minor: 30_000_000 }).flag_words).toEqual([
    'The payroll roster × 1.30 gives €390,000, and the market’s lowest figure is €400,000. Check every crew member is on Payroll before proposing.',
  ]);
  // 31,000,000 × 1.30 is 40,300,000 and clears it.
  expect(draft({ roster_year_minor: 31_000_000 }).flags).toEqual([]);
});

// Exactly 10% above raises no flag, and 100 units more does, though the sentence still rounds to
// 10%. On the other side, 8,455,000 is 15.45% under and is written as 15.5%.
test.for([
  [11_000_000, undefined],
  [11_000_100, '10% above the last 12 months of €100,000 — check it before proposing.'],
  [8_455_000, '15.5% under the last 12 months of €100,000 — check it before proposing.'],
] as const)('a draft of %d against 10,000,000', ([seed_minor, words]) => {
  const last_year: LastYear = {
    P03: { outturn_minor: 10_000_000, seed_minor, from: 'last12', fiscal_year: null, method: '' },
  };
  expect(draft({ from: 'last12', history: spent(9), last_year }).flag_words[0]).toBe(words);
});

test('last year is read from the history by each head’s method', () => {
  // O10 is scaled from nine months: 1,234,567 × 12 / 9 is about 1,646,089, rounded up to
  // 1,650,000. P03 is not scaled, just rounded up to 1,240,000. O11, at 5, leaves no entry.
  const by_head = { P03: 1_234_567, P01: 680_000, P04: 295_000, O10: 1_234_567, O11: 5 };
  // The months of P01 are out of order and end on a zero. The seed is still twelve times April's
  // 250,000, the latest month with a payment.
  const by_month = {
    P01: { '2026-04': 250_000, '2026-02': 200_000, '2026-03': 230_000, '2026-05': 0 },
    // The accountant, who is paid each quarter.
    P04: { '2026-01': 147_500, '2026-04': 147_500 },
  };
  // The quarterly 295,000 over nine months makes 393,333 for a year, rounded up to 400,000.
  const history = { months: 9, known: 9, by_head, by_month };
  const entries = Object.entries(
    lastYearOf({ fiscal_year: 2026, previous: null, outturn: null, outturn_months: 0, history }),
  );
  expect(entries.map(([head, entry]) => [head, entry.seed_minor])).toEqual([
    ['O10', 1_650_000],
    ['P01', 3_000_000],
    ['P03', 1_240_000],
    ['P04', 400_000],
  ]);

  // A crew that left after the season.
  const season = { P01: Object.fromEntries(range(5).map((month) => [`2026-0${month + 5}`, 5_000_000])) };
  // The payment for P06 in November shows that spending is known beyond September, so the crew's
  // silence after the season is real and not a gap in the history.
  const spent = { P01: 25_000_000, P06: 100_000 };
  const year = { months: 12, known: 12, by_head: spent, by_month: { ...season, P06: { '2026-11': 100_000 } } };
  const none = { previous: null, outturn: null, outturn_months: 0 };
  // Five months of 5,000,000 are the whole year. Twelve times the last wage would give 60,000,000.
  expect(lastYearOf({ fiscal_year: 2027, ...none, history: year }).P01?.seed_minor).toBe(25_000_000);
});

// Wages are in units of 100,000. A summer peak that passes is counted once, so the first two rows
// equal their sum of 260. A level that lasts is carried over twelve months: 22 × 12 is 264 and 20
// × 12 is 240. In the nine-month row the sum of 200 gains three missing months at 20.
test.for([
  ['a chef for the summer', [20, 20, 20, 20, 20, 25, 25, 25, 25, 20, 20, 20], 260],
  ['a thirteenth salary in summer', [20, 20, 20, 20, 20, 40, 20, 20, 20, 20, 20, 20], 260],
  ['a raise', [20, 20, 20, 20, 20, 20, 20, 20, 20, 22, 22, 22], 264],
  ['one crew member less for good', [25, 25, 25, 25, 25, 25, 25, 25, 20, 20, 20, 20], 240],
  ['a chef, since the bank was opened in April', [20, 20, 25, 25, 25, 25, 20, 20, 20], 260],
] as const)('a first budget knows the crew’s year: %s', ([, wages, year]) => {
  // The offset makes each list end in December: nine wages start at 0 + 13 − 9, which is April.
  const months = wages.map((paid, index) => [`2026-${pad2(index + 13 - wages.length)}`, paid * 100_000] as const);
  const by_head = { P01: sum(wages) * 100_000 };
  const history = { months: wages.length, known: wages.length, by_head, by_month: { P01: Object.fromEntries(months) } };
  const last = lastYearOf({ fiscal_year: 2027, previous: null, outturn: null, outturn_months: 0, history });
  expect(last.P01?.seed_minor).toBe(year * 100_000);
});

test('a first budget asks about crew who came in the last months', () => {
  // The wages add up to 260, but the last level of 25 makes 300 for a year, and 300 / 260 is the
  // 15.4% of the flag. Crew who came late look like a summer peak that has not ended, so the draft
  // asks.
  const wages = [20, 20, 20, 20, 20, 20, 20, 20, 25, 25, 25, 25];
  const P01 = Object.fromEntries(wages.map((paid, index) => [`2026-${pad2(index + 1)}`, paid * 100_000]));
  const history = { months: 12, known: 12, by_head: { P01: sum(wages) * 100_000 }, by_month: { P01 } };
  const last_year = lastYearOf({ fiscal_year: 2027, previous: null, outturn: null, outturn_months: 0, history });
  expect(draft({ from: 'last12', history, last_year }).flag_words).toEqual([
    '15.4% above the last 12 months of €260,000 — check it before proposing.',
  ]);
});

test('a first year that was no whole one counts as a whole year’s costs', () => {
  // The premiums run on into September, so they count as part of a longer year: 1,860,000 × 12 / 9
  // is 2,480,000.
  const premiums = { '2026-03': 620_000, '2026-07': 620_000, '2026-09': 620_000 };
  const wages = Object.fromEntries(range(9).map((month) => [`2026-${pad2(month + 3)}`, 1_840_000]));
  const history = {
    months: 9,
    known: 9,
    by_head: { P01: 16_560_000, P03: 1_860_000, P05: 900_000 },
    // The flag's fee was paid in three parts, and that was all.
    by_month: { P01: wages, P03: premiums, P05: { '2026-03': 300_000, '2026-04': 300_000, '2026-05': 300_000 } },
  };
  // Gives head, seed and outturn side by side, because scaling must change the seed and may leave
  // the outturn as it was reported.
  const seeds = (year: Partial<Parameters<typeof lastYearOf>[0]>) =>
    Object.entries(
      lastYearOf({ fiscal_year: 2027, previous: null, outturn: null, outturn_months: 10, history, ...year }),
    ).map(([head, { seed_minor, outturn_minor }]) => [head, seed_minor, outturn_minor]);
  expect(seeds({})).toEqual([
    ['P01', 22_080_000, 22_080_000],
    ['P03', 2_480_000, 2_480_000],
    ['P05', 900_000, 900_000],
  ]);
  // With a plan, the projection of 18,400,000 covers ten months: × 12 / 10 gives 22,080,000, the
  // same seed as from the history alone.
  const previous = { fiscal_year: 2026, approved_version: 1, lines: [] };
  const outturn = [{ head: 'P01', budget_minor: 0, projected_minor: 18_400_000, method: 'monthly_fixed' }];
  expect(seeds({ previous, outturn })).toEqual([['P01', 22_080_000, 18_400_000]]);
  // When twelve months are known the projection already is a year and is not scaled.
  expect(seeds({ previous, outturn, history: { ...history, known: 12 } })).toEqual([['P01', 18_400_000, 18_400_000]]);
  // A yard period was paid once, and deck stores only in the season. That was all.
  const method = 'annual_spread';
  // The method annual_spread marks costs that do not run by the month. Scaling nine months to
  // twelve would invent a third of a yard period.
  const lines = ['O07', 'P10'].map((head) => lineBody({ plan: '', fiscal_year: 2026, head, method, kind: 'vessel' }));
  const once = { O07: { '2026-06': 200_000, '2026-07': 200_000, '2026-08': 200_000 }, P10: { '2026-04': 9_000_000 } };
  const spent = { O07: 600_000, P10: 9_000_000 };
  const report = Object.entries(spent).map(([head, projected_minor]) => {
    return { head, budget_minor: 0, projected_minor, method };
  });
  const known = { months: 9, known: 9, by_head: spent, by_month: once };
  expect(seeds({ previous: { ...previous, lines }, outturn: report, history: known })).toEqual([
    ['O07', 600_000, 600_000],
    ['P10', 9_000_000, 9_000_000],
  ]);
});

test('a yacht that came in June is planned for a whole year, as she was then', () => {
  const previous = { fiscal_year: 2026, approved_version: 1, lines: [] };
  // Covers the outer helper of the same name: here it gives an entry of the outturn report, not a
  // line body.
  const line = (head: string, budget_minor: number, projected_minor: number) => {
    return { head, budget_minor, projected_minor, method: 'monthly_fixed' };
  };
  // With seven months of outturn, each of the four heads is seeded with the larger of budget and
  // projection. P01 takes its budget of 80,000,000, while P07, which overran, takes its projection
  // of 3,500,000.
  const outturn = [
    line('P01', 80_000_000, 40_000_000),
    line('P04', 8_000_000, 5_600_000),
    line('P07', 3_000_000, 3_500_000),
    line('P10', 9_000_000, 0),
  ];
  const history = { months: 5, known: 5, by_head: { P04: 4_000_000 }, by_month: {} };
  const last_year = lastYearOf({ fiscal_year: 2027, previous, outturn, outturn_months: 7, history });
  // Begun late, when ten months are known, but only seven of that year.
  const late = { ...history, months: 10, known: 10 };
  expect(lastYearOf({ fiscal_year: 2027, previous, outturn, outturn_months: 7, history: late })).toEqual(last_year);
  // Of a year that she was there from January on, the outturn tells all, though it is only September.
  const whole = { outturn_months: 12, history: { ...history, months: 8, known: 8 } };
  expect(lastYearOf({ fiscal_year: 2027, previous, outturn, ...whole }).P01).toMatchObject({
    seed_minor: 40_000_000,
    from: 'plan',
  });
  expect(Object.entries(last_year).map(([head, { seed_minor, from }]) => [head, seed_minor, from])).toEqual([
    ['P01', 80_000_000, 'budget'],
    ['P04', 8_000_000, 'budget'],
    ['P07', 3_500_000, 'plan'],
    ['P10', 9_000_000, 'budget'],
  ]);
  // Half of the crew is on Payroll, which is as much as all have had since June.
  const { of, flag_words } = draft({ fiscal_year: 2027, from: 'last12', last_year, roster_year_minor: 30_000_000 });
  expect([of('P01')?.annual_minor, of('P01')?.source, flag_words]).toEqual([
    80_000_000,
    'budget',
    [expect.stringContaining('more than 10% under the 2026 budget of €800,000 — that is kept')],
  ]);
});

test('a first budget for the months that were left is no year of what runs on', () => {
  const previous = { fiscal_year: 2026, approved_version: 1, lines: [] };
  // Budget and projection are equal at 25,000,000, so neither can tell that the plan covered part
  // of a year; that has to come from the months paid.
  const outturn = ['P01', 'P04', 'O01'].map((head) => {
    return { head, budget_minor: 25_000_000, projected_minor: 25_000_000, method: 'monthly_fixed' };
  });
  // She came in July, and the crew are paid at the beginning of the next month.
  const months = { '2026-08': 5_000_000, '2026-09': 5_000_000, '2026-10': 5_000_000, '2026-11': 5_000_000 };
  // P01 and O01 have the same payments, so a difference in their seeds comes from the head and not
  // from the figures.
  const by_head = { P01: 20_000_000, O01: 20_000_000 };
  const history = { months: 5, known: 5, by_head, by_month: { P01: months, O01: months } };
  const seeds = (input: Partial<Parameters<typeof lastYearOf>[0]>) => {
    const lastYear = lastYearOf({ fiscal_year: 2027, previous, outturn, outturn_months: 6, history, ...input });
    return Object.values(lastYear).map(({ seed_minor }) => seed_minor);
  };
  // Nothing is known of the manager's fee, and the season's fuel is no year's.
  expect(seeds({})).toEqual([25_000_000, 60_000_000, 25_000_000]);
  // The values come in the order O01, P01, P04. The middle one is the crew at 12 × 5,000,000, and
  // the other two keep their projection.
  const sinceMarch = { outturn_months: 10, history: { ...history, months: 9, known: 9 } };
  expect(seeds(sinceMarch)).toEqual([25_000_000, 60_000_000, 25_000_000]);
  // After twelve months of outturn nothing is projected further, not even the wages.
  expect(seeds({ outturn_months: 12, history: { ...history, months: 12, known: 12 } })).toEqual(
    Array(3).fill(25_000_000),
  );

  // Lays the wages out from July on. The payments for P06 run to November, so a zero at the end of
  // the wages reads as no crew and not as missing history.
  const crew = (paid: number[], projected_minor: number) => {
    const by_month = {
      P01: Object.fromEntries(paid.map((minor, index) => [`2026-${pad2(index + 7)}`, minor])),
      P06: months,
    };
    const outturn = [{ head: 'P01', budget_minor: projected_minor, projected_minor, method: 'monthly_fixed' }];
    return seeds({ outturn, history: { ...history, by_head: { P01: sum(paid) }, by_month } })[0];
  };
  // In September they were paid on the first and the last day.
  expect(crew([5_000_000, 0, 10_000_000, 5_000_000, 5_000_000], 30_000_000)).toBe(60_000_000);
  // Only for the season, and by a budget for a whole year, in whose winter fewer are there.
  expect(crew([5_000_000, 5_000_000, 5_000_000, 0, 0], 15_000_000)).toBe(15_000_000);
  // The projection of 46,000,000 is far above the 25,000,000 paid so far, so it already covers a
  // year and is kept; twelve times the wage would be 60,000,000.
  expect(crew([5_000_000, 5_000_000, 5_000_000, 5_000_000, 5_000_000], 46_000_000)).toBe(46_000_000);
});

test('what is paid on its days and still due this year counts as it was last paid, as far as it was planned', () => {
  const previous = { fiscal_year: 2026, approved_version: 1, lines: [] };
  const line = (head: string, budget_minor: number, projected_minor: number) => {
    return { head, budget_minor, projected_minor, method: 'annual_spread' };
  };
  // In November: a premium due in December, a survey that comes every five years, a berth and stores that were paid, a yard period
  // that may have been, as maintenance, and toys that nobody has planned since last winter.
  const outturn = [
    line('P03', 1_500_000, 125_000),
    line('P05', 600_000, 590_000),
    line('P06', 3_000_000, 3_100_000),
    line('P10', 9_000_000, 750_000),
    line('O10', 900_000, 100_000),
    line('O07', 0, 0),
  ];
  // P05 was last paid at 4,000,000 but planned at 600,000, and the seed stops at the plan. O07 was
  // paid as well, but its plan is 0, so it drops out.
  const inFirstYear = { P05: 4_000_000, P06: 3_000_000, O10: 900_000, O07: 400_000 };
  const seeds = (outturn_months: number, known = 12) => {
    // With fewer than twelve months known, the premium is missing from the history, which leaves
    // the budget to speak for it.
    const by_head = known < 12 ? inFirstYear : { ...inFirstYear, P03: 1_200_000 };
    const history = { months: known, known, by_head, by_month: {} };
    const lastYear = Object.entries(lastYearOf({ fiscal_year: 2027, previous, outturn, outturn_months, history }));
    return Object.fromEntries(lastYear.map(([head, { seed_minor }]) => [head, seed_minor]));
  };
  // P03 takes the 1,200,000 last paid and not the 125,000 still projected. P10 was never paid in
  // this history, so its projection of 750,000 stands.
  const whole = { O10: 100_000, P03: 1_200_000, P05: 600_000, P06: 3_100_000, P10: 750_000 };
  expect(seeds(12)).toEqual(whole);
  // Without a payment on record P03 falls back on its budget of 1,500,000.
  expect(seeds(12, 10)).toEqual({ ...whole, P03: 1_500_000 });
  // Begun in April, of a year that began in March.
  expect(seeds(10)).toEqual({ ...whole, O10: 900_000 });
});

test('a berth that was paid in January and billed anew in December is planned once, as is a premium in four parts', () => {
  const previous = { fiscal_year: 2026, approved_version: 1, lines: [] };
  // Wages from January to November show that the whole year is known, so a payment missing from
  // another head is truly missing.
  const wages = Object.fromEntries(range(11).map((month) => [`2026-${pad2(month + 1)}`, 1_000_000]));
  // Seeds one head from its payments and projection. Where a bill of January comes round again at
  // the year's end, the January payment is taken off: 9,200,000 less 4,500,000 leaves 4,700,000.
  const planned = (head: string, paid: Record<string, number>, projected_minor: number, budget_minor = 4_600_000) => {
    const history = {
      months: 12,
      known: 12,
      by_head: { [head]: sum(Object.values(paid)) },
      by_month: { P01: wages, [head]: paid },
    };
    const crew = { head: 'P01', budget_minor: 12_000_000, projected_minor: 12_000_000, method: 'monthly_fixed' };
    const outturn = [crew, { head, budget_minor, projected_minor, method: 'annual_spread' }];
    return lastYearOf({ fiscal_year: 2027, previous, outturn, outturn_months: 12, history })[head]?.seed_minor;
  };
  const parts = { '2026-01': 1_150_000, '2026-04': 1_150_000, '2026-07': 1_150_000, '2026-10': 1_150_000 };
  // In December, before the new bill is paid, and in January.
  expect(planned('P06', { '2026-01': 4_500_000 }, 9_200_000)).toBe(4_700_000);
  // Paying the new bill in December must not change the seed, or the draft would depend on the day
  // it is made.
  expect(planned('P06', { '2026-01': 4_500_000, '2026-12': 4_700_000 }, 9_200_000)).toBe(4_700_000);
  // Here one part of four is the doubled one: 5,800,000 less 1,150,000 is 4,650,000.
  expect(planned('P03', parts, 5_800_000)).toBe(4_650_000);
  // A premium of January that was billed in December lies in the year before.
  expect(planned('P03', { '2026-01': 4_500_000 }, 0)).toBe(4_500_000);
  // Nothing paid and nothing projected gives no entry at all, not an entry of 0.
  expect(planned('P03', {}, 0)).toBeUndefined();
  // Two half-yearly ones, and a second berth in summer, are a year's.
  expect(planned('P03', { '2026-01': 2_300_000, '2026-07': 2_300_000 }, 4_600_000, 3_000_000)).toBe(4_600_000);
  // The payments are five months apart and of similar size, yet both are kept: 4,500,000 and
  // 4,700,000 make 9,200,000.
  expect(planned('P06', { '2026-01': 4_500_000, '2026-06': 4_700_000 }, 9_200_000)).toBe(9_200_000);
  // What is left of the plan may still come.
  expect(planned('P05', { '2026-01': 2_300_000 }, 4_600_000)).toBe(4_600_000);
  // Small dues come first, a winter's berth is paid by the month, and a premium of last October is of the year before.
  expect(planned('P06', { '2026-01': 50_000, '2026-02': 4_500_000, '2026-12': 4_700_000 }, 9_250_000)).toBe(4_750_000);
  // Five months at 500,000 lie at both ends of the year, but they are monthly payments, so January
  // is not taken off as a doubled bill.
  const winter = Object.fromEntries(['01', '02', '03', '11', '12'].map((month) => [`2026-${month}`, 500_000]));
  expect(planned('P06', winter, 2_500_000, 2_000_000)).toBe(2_500_000);
  // The payment of October 2025 lies before the year and is ignored, so 5,500,000 remains although
  // the plan was 4,000,000.
  expect(planned('P03', { '2025-10': 4_500_000, '2026-09': 5_500_000 }, 5_500_000, 4_000_000)).toBe(5_500_000);
});

test('the calendar rules copy last year’s instalments and shape the seasons, and change no year', () => {
  // The 31st is deliberate: September has 30 days, so the copied day has to move.
  const history: Parameters<typeof seedInstalments>[1] = { '2025-03': [600_000, 15], '2025-09': [400_000, 31] };
  // The empty list of periods still switches the shaping on; leaving periods out would switch it
  // off.
  const rules0250 = { history: { P03: history }, last_year_by_head: { P03: 1_000_000 }, periods: [], at: 'now' };
  const { of } = draft({
    from: 'last12',
    rules0250,
    ...afterApprovedYear({ P03: 1_200_000, P09: 500_000, O08: 100_000 }),
  });
  // 600,000 and 400,000 are 60% and 40%, which makes 720,000 and 480,000 of the new 1,200,000.
  expect(of('P03')?.dated).toEqual([
    { month: '2026-03', day: 15, amount_minor: 720_000, what: 'As in 2025: 15 Mar · 30 Sep' },
    { month: '2026-09', day: 30, amount_minor: 480_000, what: 'As in 2025: 15 Mar · 30 Sep' },
  ]);
  // P09 takes its curve from the pattern and O08 takes its from other lines. February gets 15,000
  // of O08's 100,000, so the year's amount stays whole.
  expect([of('P09')?.shape?.from, of('O08')?.shape?.from, of('O08')?.monthly_minor[1]]).toEqual([
    'pattern',
    'lines',
    15_000,
  ]);

  const insurance = line({ head: 'P03', method: 'annual_spread', annual_minor: 1_200_000 });
  // With a start in April, September falls in 2026 and comes first, and March belongs to 2027.
  const fromApril = { fiscal_year: 2026, start_month: 4, phasing_bp: [] };
  expect(seedInstalments(insurance, history, null, fromApril).dated?.map((item) => item.month)).toEqual([
    '2026-09',
    '2027-03',
  ]);
  // Payments of 1,000,000 are less than half of 2,500,000, so the very same object must come back.
  expect(seedInstalments(insurance, history, 2_500_000, fromApril)).toBe(insurance);
});
