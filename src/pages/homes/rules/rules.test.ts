/*
 * Checks the rules behind the homes: budget lines, cash, due days, set-up steps, the last visit
 * and the notice of paused access. Small builders fill in a whole record, so that each case spells
 * out just the fields it turns on. Rules that depend on the time are given a fixed one instead of
 * reading the clock, and many cases sit right at a limit, one on either side of it.
 */
import { expect, test } from 'vitest';
import type { BudgetLineUse, HomeExtra, HomeSeries, SinceSummary } from '#core/homes/records';
import { addDays, dayRange } from '#shared/days';
import { budgetOver, isPlural } from './budget';
import { changeWords, keptApart, leftNote, mainCurrency, mergeSeries, weekly, zerosLeftOut } from './cash';
import { dueDate, dueWords, lateWords, ordinalDay } from './due';
import { settingUp, setupRows } from './set-up';
import { seenSince, seenWhen, sinceParts } from './since';
import { stepUpNotice } from './step-up';

/**
 * The last day of each built series. `NOW` is made from local parts, with 5 for June, so its local
 * day is this one in any time zone.
 */
const TODAY = '2026-06-15';
/** A Monday. */
const NOW = new Date(2026, 5, 15, 14, 30).getTime();

/**
 * The number of balances sets the number of days: three values run from 13 to 15 June. The flow
 * covers the last two days, whatever the balances are.
 */
function series(eur: (number | null)[], changes: Partial<HomeSeries> = {}): HomeSeries {
  const days = dayRange(addDays(TODAY, 1 - eur.length), TODAY);
  const flow = { EUR: { in: [10, 0.1], out: [0, 0.2] } };
  return { days, balance: { EUR: eur }, flowDays: days.slice(-2), flow, historyFrom: null, ...changes };
}

// Less than half a cent is no money, so EUR 0.004 gives way to USD and counts as a zero. When
// nothing is held, EUR still wins if present, else the first code by text, CHF before GBP.
test.each([
  [{}, null, 0],
  [{ EUR: 0.004, USD: 120 }, 'USD', 1],
  [{ EUR: 0, USD: 0 }, 'EUR', 1],
  [{ GBP: 0, CHF: 0 }, 'CHF', 1],
  [{ GBP: -900, USD: 120, EUR: 1 }, 'EUR', 0],
])('of %j the main currency is %s', (totals, main, zeros) => {
  expect(mainCurrency(totals)).toBe(main);
  expect(zerosLeftOut(totals, main)).toBe(zeros);
});

test('money in other currencies is named by size and never added', () => {
  // Size ignores the sign, so an overdraft of 900 comes before 120.
  expect(keptApart({ EUR: 5, USD: 120, GBP: -900, CHF: 0.001 }, 'EUR')).toEqual(['GBP', 'USD']);
});

test('a company whose history is shorter than the window is left out of the line', () => {
  // D lacks the first of the three days and is left out, so that day is 1 + 10 = 11. Its place is
  // 3 because the null company keeps place 1.
  const merged = mergeSeries([series([1, 2, 3]), null, series([10, 20, 30]), series([null, 200, 300])], 3);
  expect(merged).toMatchObject({ balance: { EUR: [11, 22, 33] }, left: { EUR: [3] } });
  // D's payments still count here, as only balances need a complete history. Three times 0.1 is
  // not exactly 0.3 in floating point, so this also holds the rounding to cents.
  expect(merged?.flow.EUR).toEqual({ in: [30, 0.3], out: [0, 0.6] });
  const companies = ['A', 'B', 'C', 'D'].map((label) => ({ label, historyFrom: label === 'D' ? '2026-06-14' : null }));
  expect(leftNote(merged?.left.EUR ?? [], companies)).toBe(
    'Not in the line yet: D (its ledger starts 14 Jun) — the total above counts it.',
  );
  expect(leftNote([], companies)).toBeNull();
});

test('without a complete company the line has its gaps', () => {
  // Nobody covers the window, so both are added and nobody is left out. A day that either lacks is
  // null rather than a partial sum; only 3 + 30 is known.
  expect(mergeSeries([series([null, 2, 3]), series([10, null, 30])], 3)).toMatchObject({
    balance: { EUR: [null, null, 33] },
    left: { EUR: [] },
  });
  expect(mergeSeries([null, undefined])).toBeNull();
});

test('twelve weekly values end today', () => {
  // 84 days are exactly twelve weeks: counting back from 83 in sevens ends at 6.
  const daily = Array.from({ length: 84 }, (_, day) => day);
  expect(weekly(daily)).toEqual([6, 13, 20, 27, 34, 41, 48, 55, 62, 69, 76, 83]);
});

test('the change counts from the first known day to the last', () => {
  // The days between known values count, not the values: from place 1 to place 3 is 2 days.
  expect(changeWords([null, 100, null, 40], 'EUR')).toEqual({ text: '↓ €60 in 2 days', trend: 'down' });
  expect(changeWords([100, 100.4], 'EUR')).toEqual({ text: 'unchanged in 1 day', trend: null });
  expect(changeWords([null, 100], 'EUR')).toBeNull();
});

const line = (fields: Partial<BudgetLineUse>): BudgetLineUse => {
  return { category: 'Fuel', currency: 'EUR', actualCents: 0, expectedCents: 10_000, annualCents: 20_000, ...fields };
};

// The percent is rounded before it is compared: 4.4 becomes 4 and passes, 4.5 becomes 5 and
// counts. A line with a state is measured against the year instead, and one that is over shows at
// least 1, even at 19,500 of 20,000.
test.each([
  [{ actualCents: 10_440 }, null],
  [{ actualCents: 10_450 }, 5],
  [{ actualCents: 10_600 }, 6],
  [{ actualCents: 100, expectedCents: 0 }, null],
  [{ state: 'over', actualCents: 19_000, projectedCents: 19_500 }, 1],
  [{ state: 'will_be_over', actualCents: 19_000, projectedCents: 25_000 }, 25],
  [{ state: 'over', actualCents: 30_000, annualCents: 0 }, null],
  [{ state: 'watch', actualCents: 30_000 }, null],
] as const)('a line with %j is over by %s percent', (fields, over) => {
  expect(budgetOver(line(fields))).toBe(over);
});

test('a category takes "is" or "are"', () => {
  expect(['Fuel & bunkering', 'Provisions', 'Insurance'].map(isPlural)).toEqual([true, true, false]);
});

test('a pay day past the end of the month is its last day', () => {
  const due = (period: string, payDay: number | null) => dueDate({ period, payDay });
  expect([due('2026-02', 31), due('2028-02', 30), due('2026-06', 5), due('2026-06', null)]).toEqual([
    '2026-02-28',
    '2028-02-29',
    '2026-06-05',
    null,
  ]);
});

test('days take their English endings', () => {
  // 11 to 13 take "th" in every hundred, hence 111th beside 21st.
  expect([1, 2, 3, 4, 11, 12, 13, 21, 22, 23, 30, 111].map(ordinalDay).join(' ')).toBe(
    '1st 2nd 3rd 4th 11th 12th 13th 21st 22nd 23rd 30th 111th',
  );
});

// Six days ahead is still a weekday name; from seven on it would be today's own weekday, so the
// date is written. A day that cannot be read is treated like a missing one.
test.each([
  ['2026-06-14', '1 day overdue'],
  ['2026-06-15', 'due today'],
  ['2026-06-16', 'due tomorrow'],
  ['2026-06-21', 'due Sunday'],
  ['2026-06-22', 'due 22 Jun'],
  [null, 'no due date on the invoice'],
  ['soon', 'no due date on the invoice'],
])('an invoice due %s is "%s"', (due, words) => {
  expect(dueWords('A-1', due, NOW)).toBe(`A-1 · ${words}`);
});

test('only what is past its day is late', () => {
  expect(lateWords('2026-06-13', NOW)).toBe('the first was due 13 Jun — 2 days late');
  expect([lateWords('2026-06-15', NOW), lateWords('soon', NOW), lateWords(null, NOW)]).toEqual([null, null, null]);
});

test('a set-up step is open while any company has it left', () => {
  // `bank` comes first although A lists `vat` first, because rows follow the order of `STEP`. B
  // has no `vat` step, so it does not hold that row open.
  const rows = setupRows([
    {
      mcId: 1,
      label: 'A',
      setup: [
        { key: 'vat', done: true },
        { key: 'bank', done: true },
      ],
    },
    { mcId: 2, label: 'B', setup: [{ key: 'bank', done: false }] },
  ]);
  expect(rows.map(({ key, done, open }) => [key, done, open])).toEqual([
    ['bank', false, [{ mcId: 2, label: 'B' }]],
    ['vat', true, []],
  ]);
});

test('a home is being set up for the first two weeks of bank history', () => {
  const extra = (historyFrom: string | null, done = false) =>
    ({ series: series([1], { historyFrom }), setup: [{ key: 'vat', done }] }) as Partial<HomeExtra> as HomeExtra;
  // 2 June is 13 days back and still new, 1 June is 14 and settled. One settled company is enough
  // for false.
  expect(settingUp([extra('2026-06-02'), null], NOW)).toBe(true);
  expect(settingUp([extra(null), extra('2026-06-01')], NOW)).toBe(false);
  expect(settingUp([extra(null, true)], NOW)).toBe(false);
  // `every` is true of an empty list, so the answer rests on the open step that `some` looks for.
  expect(settingUp([null], NOW)).toBe(false);
});

test('one run of the page counts from the visit before it', () => {
  const [before, now, later] = ['2026-06-14T08:00:00.000Z', '2026-06-15T08:00:00.000Z', '2026-06-15T09:00:00.000Z'];
  const first = seenSince(before, null, now);
  expect(first).toEqual({ since: before, store: now, thisRun: before });
  // The stored time is already this run's own, so `thisRun` has to win, or the news would vanish
  // on the second look.
  expect(seenSince(now, first.thisRun, later)).toEqual({ since: before, store: null, thisRun: before });
  const never = seenSince('last week', null, now);
  expect(never).toEqual({ since: null, store: now, thisRun: '' });
  // A run that began without a readable visit stays that way, and does not take its own stored
  // time for an earlier one.
  expect(seenSince(now, never.thisRun, later)).toMatchObject({ since: null, store: null });
});

test.each([
  [new Date(2026, 5, 15, 9, 5), 'today at 09:05'],
  [new Date(2026, 5, 14, 23, 59), 'Sunday at 23:59'],
  [new Date(2026, 5, 9, 14, 30), '9 Jun'],
])('the last visit on %s was "%s"', (at, words) => {
  expect(seenWhen(at.toISOString(), NOW)).toBe(words);
});

test('what is new names the company that has the most of it', () => {
  const since = (fields: Partial<SinceSummary>): SinceSummary => {
    return { since: '', in: {}, out: {}, inCount: 0, outCount: 0, docsRead: 0, receipts: 0, decisions: 0, ...fields };
  };
  // `top` is a place in this list, nulls included. For money it goes by the main currency: EUR 20
  // beats EUR 10 despite the USD 5,000 beside it. An outgoing sum of zero gives no part.
  const parts = sinceParts(
    [
      null,
      since({ in: { EUR: 10, USD: 5000 }, docsRead: 1 }),
      since({ in: { EUR: 20 }, out: { EUR: 0 }, decisions: 2 }),
    ],
    'EUR',
  );
  expect(parts).toEqual([
    { key: 'in', text: '€30 + US$5,000 in', top: 2 },
    { key: 'docs', text: '1 document read', top: 1 },
    { key: 'decisions', text: '2 owner decisions', top: 2 },
  ]);
});

test('the notice of a paused administrator names up to three companies', () => {
  const names = ['A', 'B'];
  const paused = { relevant: true, state: 'paused', companies: 2, names, until: null } as const;
  const notice = (changes: object, passkey = false) => stepUpNotice({ ...paused, ...changes }, { passkey });
  expect(notice({})?.title).toBe(
    'Sync is paused for 2 companies (A, B) — your Tolvik admin access needs your authenticator code',
  );
  // With four companies the names are dropped and just the count remains, even though `names` is
  // filled.
  expect(notice({ companies: 4 })?.title).toMatch(/^Sync is paused for 4 companies — /);
  expect(notice({ state: 'ending', until: new Date(NOW).toISOString() }, true)?.title).toBe(
    'Tolvik admin access ends at 14:30',
  );
  expect([notice({ relevant: false }), notice({ state: 'ok' })]).toEqual([null, null]);
});
