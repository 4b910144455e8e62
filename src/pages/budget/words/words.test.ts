/*
 * Pins the exact wording and rounding of the text helpers of the budget pages, from money and
 * names to projections, dates and seasons. Expected values are mostly whole phrases, so a changed
 * dash, space or plural fails a test. The inputs are amounts in minor units and cut-down plans,
 * often cast to the page's context types, so a helper that starts to read another field meets
 * undefined here. The season tests share one builder of a 2026 plan and hold the label, the month
 * count and the written ranges to the same idea of what a filter token selects.
 */
import { describe, expect, test } from 'vitest';
import type { Season } from '#shared/budget/plan/records';
import { seasonMask } from '#shared/budget/plan/seasons';
import type { ProjectionWorking, ReportPlan, WorkedComponent } from '#shared/budget/report/records';
import type { BudgetContext, YearContext } from '../frame/context';
import { asOfWords, yearSoFar } from './days';
import { lineStateWord, matchSentence, needsWords, pushersWords } from './lines';
import { screenMoney0, screenMoney2, screenSigned0, to100 } from './money';
import { noteTitle, proposerOf, readerRoles } from './people';
import { doneFromWords, projectionRows0250 } from './projection';
import { isFilterGone, monthsWords, offWindowWords, seasonChoices, seasonLabel, seasonMonths } from './seasons';
import { aheadWords, bannerParts, statusWords } from './sentences';

test('money keeps its minus, rounds halves up and survives an unknown currency', () => {
  // Amounts come in hundredths: −40 is −0.40, which rounds to zero and still shows its minus, 150
  // is 1.50 and goes up to 2, and 40 keeps its plus although it rounds to zero too.
  expect([screenMoney0(-40, 'EUR'), screenMoney0(150, 'EUR'), screenSigned0(40, 'GBP')]).toEqual(['−€0', '€2', '+£0']);
  // A code that is no real currency is written out before the number and still counted in
  // hundredths, so 123,456,700 reads 1,234,567.
  expect([screenMoney0(123_456_700, 'GOLD'), screenMoney2(-123_456, 'GOLD')]).toEqual([
    'GOLD 1,234,567',
    '−GOLD 1,234.56',
  ]);
  // The step is a hundred whole units, or 10,000 minor: 149.00 goes down to 100 and 150.00 up to
  // 200. A negative half moves away from zero, so −150.00 becomes −200.
  expect([14_900, 15_000, -15_000].map(to100)).toEqual([10_000, 20_000, -20_000]);
});

// A revision is named by the version it leads to. While version still equals the approved 3 that
// is 3 + 1 = 4, and once version itself is 4 nothing more is added. An approved plan shows the
// approved number, 2, and not the later 3.
test.each([
  ['proposed', 0, null, 'Proposed'],
  ['approved', 3, 2, 'Approved v2'],
  ['revising', 3, 3, 'Revising v4'],
  ['revising', 4, 3, 'Revising v4'],
] as const)('a %s plan of version %d, approved as %s, is "%s"', (status, version, approved_version, words) => {
  expect(statusWords({ status, version, approved_version })).toBe(words);
});

test('whoever proposed the plan is named, also while the people are not known', () => {
  const by = (by_label: string | null) => {
    // The people are empty, so the id leads to no name: by_label answers when it is there, and the
    // captain is the fallback.
    const report = { plan: { proposed: { by: 'qz:person:nina', at: '', by_label } } } as YearContext['report'];
    return { report, people: {} };
  };
  expect([by('Nina Falk'), by(null)].map(proposerOf)).toEqual(['Nina Falk', 'the captain']);
});

test('a yacht without a captain is not said to have one', () => {
  // There is no by_label here, and the one person known is a manager, so the role has to come from
  // the people and not from the fallback to a captain.
  const report = { plan: { proposed: { by: 'qz:person:ana', at: '' } } } as YearContext['report'];
  const ctx = { report, st: { me: null }, people: { ana: { name: 'Ana', role: 'manager' } } } as unknown as YearContext;
  expect([noteTitle(ctx), readerRoles(ctx)]).toEqual(['The manager’s note', 'the manager']);
  // With nobody known both roles are named, and the second argument is the word that joins them.
  expect([readerRoles(ctx, 'or'), readerRoles({ people: {} }, 'or')]).toEqual([
    'the manager',
    'the captain or the manager',
  ]);
});

test('the banner counts only what there is, and says ahead to the hundred', () => {
  const counts = { lines_over: 1, over_once_paid: 0, will_be_over: 3, needs_note: 2 };
  // A count of zero leaves its part out altogether, and the words agree with the number.
  expect(bannerParts(counts)).toEqual(['1 line over', '3 will be over', '2 need a note']);
  // Committed equals the plan to date, so the amount ahead is exactly what was paid: 49.00 rounds
  // to 0 and reads as on the plan, while 50.00 rounds to 100.
  const totals = (paid_minor: number) => ({
    paid_minor,
    spent_minor: 0,
    committed_minor: 100,
    plan_to_date_minor: 100,
  });
  expect(aheadWords(totals(4900), 'EUR')).toBe('Paid + committed is on the plan to date');
  expect(aheadWords(totals(5000), 'EUR')).toBe('Paid + committed is €100 ahead of the plan to date');
  // On the incurred basis the spent sum of 0 takes the place of the 5,000 paid, so the same totals
  // are on the plan.
  expect(aheadWords(totals(5000), 'EUR', 'incurred')).toBe('Spent + committed is on the plan to date');
});

test('lines are named shortly, the largest first and equal ones in order', () => {
  const names = ['Fuel & lubricants', 'Berths (summer)', 'Crew: wages', 'Toys', 'Travel'];
  // The deltas are all equal, which tests the order of ties, while the needs rise from 100 to 500,
  // which tests the sorting.
  const lines = names.map((name, index) => ({ name, delta_minor: 1000, needs_minor: 100 * (index + 1) }));
  expect(pushersWords(lines, 'EUR')).toBe('Fuel (+€10) and Berths (+€10)');
  // The three largest needs are named and the rest summed: 200 for the berths and 100 for the fuel
  // make the €3 of the other lines.
  expect(needsWords(lines, 'EUR')).toBe('travel €5, toys €4, crew €3, other lines €3');
});

// A blank keyword is dropped, or the sentence would quote an empty word. Rules of the line's own
// win over the head O01, which is named only when the rules are empty.
test.each([
  [{ keywords: ['rope', ' ', 'line'] }, null, 'Money that mentions “rope” or “line” lands here'],
  [
    { counterparties: ['A', 'B', 'C'], categories: ['Fuel'] },
    'O01',
    'Money to A, B or C or categorised Fuel lands here',
  ],
  [{}, 'O01', 'Money whose category belongs to O01 lands here, unless another line matches it first'],
  [null, null, 'Only money a person places here lands on this line'],
])('what lands on a line with the rules %j', (match, head, sentence) => {
  expect(matchSentence(match, head)).toBe(sentence);
});

// Both cases have the same on_plan rule, so the state alone has to decide: over must win, or an
// overspent line would look settled.
test('a line that is over is not called on plan', () => {
  const projection = { rule: 'on_plan' };
  expect(lineStateWord({ state: 'under', projection })).toBe('On plan');
  expect(lineStateWord({ state: 'over', projection })).toBe('Over');
});

test('a projection is worked out by component', () => {
  // A full component with 200 of 1,200 hours left at a rate of 2,500, or €25. Changes are spread
  // last, so they win over these defaults.
  const part = (changes: Partial<WorkedComponent>): WorkedComponent => ({
    ...{ key: 'engine_h_owner', sub: null, unit: null, qty: 1200, qty_done: 1000, done_from: 'logs', qty_left: 200 },
    ...{
      factor_milli: 1000,
      rate_rule: 'plan',
      plan_rate_minor: 0,
      rate_minor: 2500,
      rate_from: 'plan',
      amount_minor: 1,
    },
    ...changes,
  });
  const components = [
    part({ unit: 'L', factor_milli: 180_000, rate_minor: 152, rate_from: 'blend' }),
    part({ sub: 'Oil' }),
    part({ key: 'base', qty: 1, qty_left: 0 }),
  ];
  const sums = { plan_rest_minor: 0, still_to_come_minor: 2, committed_future_minor: 0, committed_covers: false };
  const projection: ProjectionWorking = { rule: 'use', ...sums, components };
  expect(projectionRows0250(projection, 'EUR', 'driver').map((row) => row.words)).toEqual([
    'Still to come · 200 owner-paid engine h × 180 L/h × €1.52 (last year’s rate blended with what was paid)',
    'Still to come · Oil: 200 owner-paid engine h × €25',
  ]);
  // Several components carry the same progress of 1,000 hours, yet it is told once.
  expect(doneFromWords(projection)).toBe('owner-paid engine h done: 1,000 of 1,200, from the logs.');
});

test('the as-of words give the plan’s own time and place, and the days to a year that has not begun', () => {
  // 07:30 UTC is 03:30 in St Thomas, four hours behind, and from 7 December to the start of the
  // year on 1 January it is 25 days.
  const moment = { as_of: '2026-12-07', as_of_at: '2026-12-07T07:30:00Z', time_zone: 'America/St_Thomas' };
  const plan = { ...moment, fiscal_year: 2027, start_month: 1, elapsed_bp: 0, basis: 'paid' };
  expect(asOfWords({ report: { plan: plan as ReportPlan } }, { bars: null })).toBe(
    'As of Mon 7 Dec 2026, 03:30 St Thomas · starts in 25 days · gross, VAT included · basis paid',
  );
});

// The end is the earlier of the as-of day and the year's last day: a look on 2 April 2027 stops at
// 31 March, so payments of the next year stay out.
test.each([
  ['2026-10-15', '2026-10-15'],
  ['2027-03-31', '2027-03-31'],
  ['2027-04-02', '2027-03-31'],
])('looked at on %s, the payments of a year from April on end on %s', (as_of, dateTo) => {
  expect(yearSoFar({ fiscal_year: 2026, start_month: 4, as_of })).toEqual({ dateFrom: '2026-04-01', dateTo });
});

describe('seasons', () => {
  const SUMMER = { key: 'med', label: 'Med', from: '06-01', to: '09-30' };
  // From lies after to because this season crosses the new year, a case that a plain from-to
  // comparison would get wrong.
  const WINTER = { key: 'carib', label: 'Caribbean', from: '12-01', to: '03-31' };
  const year = (season: string, seasons: Season[], start_month = 1) =>
    ({
      season,
      report: { plan: { fiscal_year: 2026, start_month } },
      detail: { plan: { body: { seasons } } },
    }) as BudgetContext;

  test('the off-season runs in the plan’s order and never over the new year', () => {
    expect(offWindowWords(year('off', [SUMMER]))).toBe('Jan – May, Oct – Dec');
    // October to March has no gap in a year that starts in April, yet it is split after December.
    expect(offWindowWords(year('off', [SUMMER], 4))).toBe('Apr – May, Oct – Dec, Jan – Mar');
    // The two seasons take June to September and December to March, which leaves four months in
    // two runs.
    expect(monthsWords(year('off', [SUMMER, WINTER]))).toBe('Apr – May and Oct – Nov');
  });

  test('a month belongs to a season when its first day does, as in the figures', () => {
    // The season starts on 15 May, so the first of May lies outside it and the whole month counts
    // as off-season.
    const plan = { fiscal_year: 2026, start_month: 1, seasons: [{ ...SUMMER, from: '05-15' }] };
    // Months are indexed from the start of the plan's year, so 5 is June, the first month that is
    // not off.
    expect(seasonMask(plan, 'off').indexOf(false)).toBe(5);
    expect(offWindowWords(year('off', plan.seasons))).toBe('Jan – May, Oct – Dec');
    expect(seasonMonths(year('season', plan.seasons))).toBe(4);
  });

  test('each of several seasons is a choice, and "season" names them all', () => {
    const winter = year('season:carib', [SUMMER, WINTER]);
    // The order is fixed: everything first, then each season as the plan lists them, and the
    // off-season last.
    expect(seasonChoices(winter).map(([token]) => token)).toEqual(['all', 'season:med', 'season:carib', 'off']);
    expect([seasonLabel(winter), seasonMonths(winter), monthsWords(winter)]).toEqual([
      'Caribbean',
      4,
      '1 Dec – 31 Mar',
    ]);
    // The second argument overrides the filter that the context carries.
    expect(seasonLabel(winter, 'season')).toBe('Med and Caribbean');
    // A plan without seasons offers no choice at all, not even "all".
    expect(seasonChoices(year('all', []))).toEqual([]);
  });

  test('a filter is gone once the plan has none of its seasons', () => {
    const isGone = (season: string, seasons: Season[]) => isFilterGone(year(season, seasons));
    // The off-season needs a season to be the opposite of, so it goes with the last one, while
    // "all" below survives a plan without any.
    expect([isGone('season:med', [WINTER]), isGone('season', []), isGone('off', [])]).toEqual([true, true, true]);
    expect([isGone('season:med', [SUMMER]), isGone('off', [SUMMER]), isGone('all', [])]).toEqual([false, false, false]);
  });
});
