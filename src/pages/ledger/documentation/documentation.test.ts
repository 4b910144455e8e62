/*
 * Moves the oldest row shown and the size of the ledger through the shared `bankState` and
 * `filters`, then checks from which day each bank is read and which banks need a further read. The
 * last test checks how the counts of several banks become one line.
 */
import { beforeEach, expect, test } from 'vitest';
import { bankState, scopeOf, setScope } from '#pages/bank/state';
import { filters, NO_FILTERS } from '#pages/ledger/list/filters';
import { storedTransaction } from '#testing/fixtures/bank-records';
import { beginRead, uncoveredBanks } from './read-span';
import { documentationWords } from './words';

/**
 * The default total is one above the 5000 up to which everything is read at once.
 */
function show(days: (string | null)[], totalAvailable = 5001): void {
  Object.assign(bankState, { loadedTxns: days.map((date) => storedTransaction({ date })), totalAvailable });
}

// What was read is remembered beyond a single test, so both banks are read anew, after the rows
// are set: from 2026-06-01 less 60 days, which is 2026-04-02.
beforeEach(() => {
  Object.assign(filters, NO_FILTERS);
  setScope(scopeOf([1, 2], null));
  show(['2026-06-15', '2026-06-01']);
  for (const bank of [1, 2]) beginRead(bank);
});

test('a long ledger is read further back only once a page passes what each bank’s read has covered', () => {
  expect(beginRead(1)).toBe('2026-04-02');
  show(['2026-06-15', '2026-04-02']);
  expect(uncoveredBanks()).toEqual([]);
  show(['2026-06-15', '2026-04-01']);
  expect(uncoveredBanks()).toEqual([1, 2]);
  expect(beginRead(1)).toBe('2026-01-31');
  expect(uncoveredBanks()).toEqual([2]);
});

test.each([
  ['the ledger is short', () => show(['2026-06-15'], 5000)],
  ['a row has no date', () => show(['2026-06-15', null])],
  ['the filter goes by the status', () => Object.assign(filters, { compliance: 'missing' })],
])('everything is read, and once only, when %s', (_name, change) => {
  // A need for everything compares as an empty string, which sorts before any day, so the earlier
  // reads from 2026-04-02 no longer suffice.
  change();
  expect(uncoveredBanks()).toEqual([1, 2]);
  expect([1, 2].map(beginRead)).toEqual([null, null]);
  expect(uncoveredBanks()).toEqual([]);
});

// The nine `not_required` appear nowhere, and the null bank adds nothing: 3 complete of 3 + 1 + 1.
test('exempt transactions stand outside the documented count', () => {
  const of = (count: number) => ({ count });
  const exempt = { byStatus: { exempt_fee: of(2), not_required: of(9) } };
  const judged = { byStatus: { complete: of(3), missing: of(1), partial: of(1) } };
  expect(documentationWords([exempt])).toBe('');
  expect(documentationWords([exempt, null, judged])).toBe('3 of 5 documented · 2 pending · 2 exempt');
});
