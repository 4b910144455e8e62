/*
 * Pins down how failed steps turn into one problem, how long the retries wait, and the words that
 * a person reads.
 */
import { expect, test } from 'vitest';
import { MINUTE_MS } from '#shared/days';
import { backoffMs, classifyFailure, passOutcome, problemWords, type StepRecord } from './outcome';

/**
 * A hard failure that ranks as "other" unless the fields say more.
 */
function failed(name: string, fields: Partial<StepRecord> = {}): StepRecord {
  return { name, ok: false, soft: false, error: 'no', status: null, code: null, at: '', ...fields };
}

test('the gravest hard failure names the problem, and a soft one fails nothing', () => {
  const soft = failed('archive check', { soft: true, status: 507 });
  expect(passOutcome([soft]).ok).toBe(true);
  // The gravest step comes last in the list, so this proves ranking by kind and not by position.
  expect(
    passOutcome([soft, failed('records'), failed('vault pull', { status: 503 }), failed('vault push', { code: 2107 })]),
  ).toMatchObject({
    error: 'vault push: no',
    failure: { kind: 'vault_full' },
    failedSteps: ['records', 'vault pull', 'vault push'],
  });
});

test.each([
  ['server', [1, 2, 4, 8, 16, 30, 30]],
  ['other', [5, 10, 20, 40, 60, 60]],
] as const)('a %s failure waits %o minutes', (kind, minutes) => {
  // Failures are counted from 1. The sixth server failure would double 16 to 32 minutes, but the
  // cap holds it at 30.
  expect(minutes.map((_, index) => backoffMs(index + 1, kind) / MINUTE_MS)).toEqual(minutes);
});

test.each([
  [{ message: 'full', status: 507 }, 'Tolvik Online is not accepting changes — 3 kept on this Mac'],
  [{ message: 'down', status: 502 }, 'Sync problem — Tolvik Online answered 502'],
  [new Error('vault put: HTTP 400  bad\n digest'), 'Sync problem — bad digest'],
  ['vault put: HTTP 400', 'Sync problem — something went wrong'],
])('the words for %o', (error, words) => {
  // The count of 3 shows only in the words for a full vault; the last case has nothing left once
  // its prefix is stripped.
  expect(problemWords(classifyFailure(error), 3)).toBe(words);
});
