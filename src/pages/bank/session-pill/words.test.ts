/*
 * Pins the wording and the limits of the session and freshness texts with tables of cases. The
 * rows sit on both sides of each limit, so moving one by a single second or changing a comparison
 * fails a test.
 */
import { expect, test } from 'vitest';
import { bankFreshness, type FreshFacts, freshWords, sessionWords } from './words';

test.each([
  [null, '● Active', 'ok'],
  [300, '● 5m', 'ok'],
  [299, '● 5m', 'warn'],
  [90, '● 2m', 'warn'],
  [89, '● 89s', 'warn'],
  [0, '● Expired', 'bad'],
])('a session with %s seconds left reads "%s"', (secondsLeft, pill, mark) => {
  expect(sessionWords({ hasToken: true, secondsLeft })).toMatchObject({ pill, mark });
});

// NaN stands for an unknown time. The second row has the bank and the network level at 3, and the
// bank wins the tie. The fourth has a time but no source.
test.each([
  [1, 2, 3, 'network', 3],
  [9, 3, 3, 'bank', 9],
  [Number.NaN, Number.NaN, 3, 'network', 3],
  [4, Number.NaN, Number.NaN, 'none', 4],
  [Number.NaN, Number.NaN, Number.NaN, 'none', null],
])('answered %d, synced %d and shared %d come from "%s"', (answered, bankAt, networkAt, source, at) => {
  expect(bankFreshness({ answered, bankAt, networkAt })).toEqual({ source, at });
});

test.each<[Partial<FreshFacts>, string, boolean]>([
  [{}, 'From the bank · 09:05', false],
  [{ mayHold: false }, 'Bank data from 09:05', false],
  [{ today: '2026-09-04' }, 'Bank data from 3 Sept', true],
  [{ notLive: true }, 'Not live · showing 09:05', true],
  [{ notLive: true, freshAt: null }, 'Not live · showing this Mac’s copy', true],
  [{ lacksUntil: '2026-03-03' }, 'Older payments missing', true],
  [{ notLive: true, busyWords: 'Asking 2 banks…' }, 'Asking 2 banks… · showing 09:05', true],
])('with %o the freshness pill reads "%s"', (change, text, isOld) => {
  // Months count from 0 here, so 8 is September. The time is local, which keeps 09:05 true in
  // every time zone.
  const freshAt = new Date(2026, 8, 3, 9, 5).getTime();
  const facts = { freshAt, lacksUntil: null, today: '2026-09-03', busyWords: '' };
  const rights = { notLive: false, signedIn: true, mayHold: true };
  expect(freshWords({ ...facts, ...rights, ...change })).toMatchObject({ text, isOld });
});
