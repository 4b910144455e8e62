/*
 * Checks the ledger's pure parts, without a document: the filters, the pills' words and counts,
 * the grouping by day and the foot. Three rows serve most tests, and their one-letter ids make the
 * expected results short. The filter is state shared by the whole module, so it is reset before
 * each test and then set directly or through `takeFilter`.
 */
import { beforeEach, expect, test } from 'vitest';
import type { StoredTransaction } from '#shared/bank-records';
import { storedTransaction } from '#testing/fixtures/bank-records';
import { dayLabel, daySummary, footOf, groupByDay } from './days';
import { dateWords, facetsOf } from './facets';
import { applyFilters, type Filters, filters, isFiltering, NO_FILTERS, storeFilter, takeFilter } from './filters';

/**
 * Two dated rows on one day, listed earliest first, and an undated one between them that is
 * neither in nor out. The third has a split that differs from its own category.
 */
const ROWS = [
  storedTransaction({
    id: 'a',
    date: '2026-06-02',
    time: '09:00',
    type: 'CARD_PAYMENT',
    direction: 'out',
    amount: -12.5,
  }),
  storedTransaction({ id: 'b', date: null, type: null, direction: 'neutral', amount: 0, narrative: 'Teak deck' }),
  storedTransaction({
    id: 'c',
    date: '2026-06-02',
    time: '17:30',
    type: 'CARD_PAYMENT',
    direction: 'in',
    amount: 40,
    category: 'Refunds',
    categorySplit: [{ category: 'Fuel & bunkering', cents: 4000, share: 1 }],
  }),
];
/**
 * Row b has no status on purpose, to stand for one whose documentation is not known.
 */
const STATUSES: Record<string, string> = { a: 'missing', c: 'complete' };
const statusOf = ({ id }: StoredTransaction) => STATUSES[String(id)];

beforeEach(() => takeFilter({}));

// Row b passes "undocumented" for want of a status but not "without_document", which needs a known
// one. Search words match in any order and case, and "12.5" is found in the amount. Without a
// selection "deck" leaves all three, since the search is then the store's.
test.each<[Partial<Filters>, boolean, string]>([
  [{ direction: 'out' }, false, 'a'],
  [{ compliance: 'undocumented' }, false, 'ab'],
  [{ compliance: 'without_document' }, false, 'a'],
  [{ compliance: 'complete' }, false, 'c'],
  [{ dateFrom: '2026-06-02', dateTo: '2026-06-02' }, false, 'ac'],
  [{ search: ' DECK  teak' }, true, 'b'],
  [{ search: '12.5' }, true, 'a'],
  [{ search: 'deck' }, false, 'abc'],
  [{ category: 'Fuel & bunkering' }, false, 'c'],
  [{ category: 'Not categorised yet' }, false, 'ab'],
])('%o, with a tile selected: %s, leaves %s', (patch, searchesHere, left) => {
  Object.assign(filters, patch);
  // Spreading the string gives the ids: 'ab' becomes 'a' and 'b'.
  expect(applyFilters(ROWS, { statusOf, searchesHere }).map(({ id }) => id)).toEqual([...left]);
});

test('the store hears only what it can filter by, and a link replaces the whole filter', () => {
  filters.search = '  ';
  expect([storeFilter(), isFiltering()]).toEqual([undefined, false]);
  // Type is no part of what the store is asked, yet it counts as filtering.
  filters.type = 'CARD';
  expect([storeFilter(), isFiltering()]).toEqual([undefined, true]);
  takeFilter({ direction: 'out', search: ' fuel ' });
  expect([storeFilter(), filters.type]).toEqual([{ direction: 'out', search: 'fuel' }, null]);
});

test('pills count the loaded rows and show only when there is a choice', () => {
  // No row is in "Insurance", so it must appear with a count of 0. The state pill is absent
  // because these rows offer no choice of state.
  const facets = facetsOf(ROWS, { ...NO_FILTERS, category: 'Insurance' }, statusOf);
  expect(facets.map(({ options }) => options.map(({ label, count }) => `${label} ${count}`))).toEqual([
    ['All 3', 'Card Payment 2', 'Other 1'],
    ['All 3', 'Undocumented 1', 'Documented 1'],
    ['All 3', 'Refunds 1', 'Insurance 0'],
  ]);
  const presets = [{ label: 'This month', from: '2026-06-01', to: '2026-06-15' }];
  expect(dateWords({ ...NO_FILTERS, dateFrom: '2026-06-01' }, presets)).toBe('2026-06-01 → …');
  expect(dateWords({ ...NO_FILTERS, dateFrom: '2026-06-01', dateTo: '2026-06-15' }, presets)).toBe('This month');
});

test('days run newest first, with undated rows last', () => {
  // Row c precedes a within the day because 17:30 is later than 09:00.
  const days = groupByDay(ROWS).map(([day, rows]) => [dayLabel(day), rows.map(({ id }) => id), daySummary(rows)]);
  expect(days).toEqual([
    [expect.stringMatching(/^Tuesday,? 2 June/), ['c', 'a'], '2 lines · +€40.00 · -€12.50'],
    ['Unknown date', ['b'], '1 line'],
  ]);
});

test('the foot pages on until everything is loaded or the cap is reached', () => {
  expect(footOf(3, 3, 1)).toEqual({ text: '3 transactions loaded · 1 match filter', loadsMore: false });
  expect(footOf(100, 250, 100)).toEqual({ text: 'Loading more… (100 of 250)', loadsMore: true });
  // One row is still to come at 2000 of 2001, yet the foot stops there: this is the cap.
  expect(footOf(2000, 2001, 5)).toEqual({ text: expect.stringContaining('the most recent'), loadsMore: false });
});
