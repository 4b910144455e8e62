import { expect, test } from 'vitest';
import { logCompany } from '#testing/sync-records';
import { refusedReason, refusedTitle } from '../change-words';
import { companyLine, problemsFirst } from './words';

test('a refusal is told by its code, else by the service’s own words', () => {
  expect(refusedReason({ code: 2177, error: 'Too big' })).toBe('Too large to share — it stays on this Mac');
  expect(refusedReason({ code: 2999, error: ' Closed ' })).toBe('Closed');
  expect(refusedReason({ code: null, error: ' ' })).toBe('Tolvik Online did not accept it');
  expect(refusedTitle({ type: 'constructor', company: 'Aurelia' })).toBe('A change · Aurelia');
});

test('a broken chain hides what cannot be brought, and troubled companies come first', () => {
  const broken = logCompany({ label: 'Zeta', brokenAt: 10, headSeq: 12, pending: 2, lastError: 'bad hash' });
  const quiet = logCompany({ label: 'Alpha', lastError: 'timed out' });
  expect(problemsFirst([quiet, broken]).map(companyLine)).toEqual([
    ['can’t verify its changes — contact Tolvik', 'sharing 2'],
    ['nothing waiting', 'timed out'],
  ]);
});
