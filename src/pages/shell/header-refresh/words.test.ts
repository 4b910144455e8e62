/*
 * Pins the words for the age of the last refresh and for its outcome, all against one fixed
 * moment, so that no result hangs on when the tests run. The first table asks updatedWords alone.
 * The second lays small changes over a failed refresh of five minutes ago and passes the result
 * through refreshWords.
 */
import { expect, test } from 'vitest';
import { updatedWords } from '#pages/sync/time-words';
import { type RefreshStatus, refreshWords } from './words';

/**
 * Built from local parts, month 5 being June, because the expected clock times are local too.
 */
const NOW = new Date(2026, 5, 15, 14, 30).getTime();
const ago = (seconds: number) => new Date(NOW - seconds * 1000).toISOString();

test.each([
  [null, 'not refreshed since the app opened'],
  ['soon', 'not refreshed since the app opened'],
  [ago(59), 'updated just now'],
  [ago(3599), 'updated 59 min ago'],
  [ago(3600), 'updated at 13:30'],
  [ago(15 * 3600), 'updated 14 Jun'],
])('%s reads "%s"', (at, words) => {
  expect(updatedWords(at, NOW)).toBe(words);
});

// The rows at 119 and 120 seconds straddle the limit: 119,000 ms is under 2 minutes and still
// tells the outcome, while 120,000 ms is not and falls back to the age of 300 seconds.
test.each<[Partial<RefreshStatus>, number, string, string]>([
  [{ running: true }, 0, 'Refreshing…', 'Refresh'],
  [{ ok: true }, 119, 'Up to date · 14:25', 'Refresh'],
  [{ ok: true, bank: 'failed' }, 5, 'A bank could not be read', 'Retry'],
  [{ failedFiles: 1234 }, 5, '1,234 files could not be fetched', 'Retry'],
  [{}, 5, 'The network service did not answer in full', 'Retry'],
  [{ needsSignIn: true }, 5, 'Sign in again to sync', 'Retry'],
  [{ failedFiles: 1234 }, 120, 'updated 5 min ago', 'Refresh'],
])('%o, pressed %i s ago', (change, seconds, line, button) => {
  const status = {
    running: false,
    at: ago(300),
    ok: false,
    failedFiles: 0,
    error: null,
    needsSignIn: false,
    bank: null,
    ...change,
  };
  expect(refreshWords(status, NOW - seconds * 1000, NOW)).toMatchObject({ line, button });
});
