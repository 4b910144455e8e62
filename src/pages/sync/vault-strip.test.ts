/*
 * Checks when a screen reads again between two reports: on leaving the ledger phase, at 25 or more
 * new files, and on first reaching done.
 */
import { expect, test } from 'vitest';
import { hasArrived } from './vault-strip';

test.each([
  ['ledger', 0, 'documents', 0, true],
  ['documents', 10, 'documents', 30, false],
  ['documents', 10, 'documents', 35, true],
  ['documents', 10, 'done', 10, true],
  ['done', 10, 'done', 10, false],
])('from %s (%i files) to %s (%i) a screen reads again: %s', (from, filesBefore, to, filesDone, reloads) => {
  const before = { managedClientId: 1, phase: from, filesDone: filesBefore };
  expect(hasArrived(before, { managedClientId: 1, phase: to, filesDone })).toBe(reloads);
});
