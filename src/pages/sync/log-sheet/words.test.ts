/*
 * Checks the sentences the log sheet shows for refused changes, for changes that gave way to
 * somebody else's, and for each company's state. The word functions get small hand-made entries
 * and no sheet is drawn. Amounts are given in minor units, so 120_000 must come out as 1,200.00.
 */
import { expect, test } from 'vitest';
import { logCompany } from '#testing/fixtures/sync-records';
import { refusedReason, refusedTitle } from '../change-words';
import { lostLines, lostTitle, typedLines } from '../lost-words';
import { companyLine, problemsFirst } from './words';

test('a refusal is told by its code, else by the service’s own words', () => {
  expect(refusedReason({ code: 2177, error: 'Too big' })).toBe('Too large to share — it stays on this Mac');
  // An unknown code falls back on the service's text, trimmed; the blank text in the next case
  // falls through to the general sentence.
  expect(refusedReason({ code: 2999, error: ' Closed ' })).toBe('Closed');
  expect(refusedReason({ code: null, error: ' ' })).toBe('Tolvik Online did not accept it');
  // "constructor" is a name that every plain object inherits, so a careless lookup by type would
  // find a function instead of falling back to "A change".
  expect(refusedTitle({ type: 'constructor', name: null, company: 'Aurelia' })).toBe('A change · Aurelia');
});

test('a refused change of a budget says what the person had put, where a line can hold it', () => {
  // The second field holds lists of numbers, which don't fit a line, so typedLines leaves it out
  // altogether. In lostLines such a field is mentioned as left out.
  const typed = [
    { path: ['annual_minor'], yours: 120_000, stands: 5050 },
    { path: ['monthly_minor'], yours: [1], stands: [2] },
  ];
  expect(typedLines({ typed, wasDeletion: false })).toEqual(['Annual: you put 1,200.00, it says 50.50']);
  expect(typedLines({ typed: [], wasDeletion: true })).toEqual(['You removed it']);
});

test('a change that gave way says what it was, and what stands', () => {
  expect(lostTitle({ type: 'prov.supplier', name: 'Marché', company: 'Aurelia' })).toBe(
    'A supplier · Marché · Aurelia',
  );
  // Five fields against a limit of four lines: the last one is only counted, as "and 1 more".
  const fields = [
    { path: ['body', 'homePort'], yours: 'Malta', stands: null },
    { path: ['annual_minor'], yours: 120_000, stands: 5050 },
    { path: ['allergies', 'peanuts', 'severity'], yours: 'severe', stands: 'mild' },
    { path: ['monthly_minor'], yours: [1], stands: [2] },
    { path: ['critical'], yours: true, stands: false },
  ];
  expect(lostLines({ wasDeleted: false, fields })).toEqual([
    'Home port: you put “Malta”, it says nothing',
    'Annual: you put 1,200.00, it says 50.50',
    'Allergies, peanuts, severity: you put “severe”, it says “mild”',
    'Monthly: your change was left out',
    'and 1 more',
  ]);
  // A list of words is joined with commas and an empty one reads as "nothing". Of an object with a
  // text, only the text is quoted, not who wrote it.
  const worded = [
    { path: ['match', 'keywords'], yours: ['bunker', 'diesel'], stands: [] },
    { path: ['variance_note'], yours: { text: 'Dearer fuel', by: 'Ana' }, stands: { text: 'Two trips', by: 'Ivo' } },
  ];
  expect(lostLines({ wasDeleted: false, fields: worded })).toEqual([
    'Match, keywords: you put “bunker, diesel”, it says nothing',
    'Variance note: you put “Dearer fuel”, it says “Two trips”',
  ]);
  // The same five fields give a single sentence here, because a dashboard layout is explained as a
  // whole and not field by field.
  const layout = { type: 'rec.dashboard_layout', wasDeleted: false, fields };
  expect(lostLines(layout)).toEqual([expect.stringContaining('on another computer first')]);
  const begunTwice = { wasDeleted: false, fields: [{ path: ['begun'], yours: 'b', stands: 'a' }] };
  expect(lostLines(begunTwice)).toEqual([expect.stringContaining('had begun this budget before yours')]);
  const leftOut = { type: 'payroll_pay_items', wasDeleted: false, fields: [] };
  expect(lostLines(leftOut)).toEqual([expect.stringContaining('approved or issued before this arrived')]);
  // The reason comes first, then the fields: 500_000 cents read 5,000.00.
  const raise = { path: ['net_cents'], yours: 500_000, stands: 450_000 };
  expect(lostLines({ ...leftOut, type: 'payroll_payslips', fields: [raise] })).toEqual([
    ...lostLines(leftOut),
    'Net: you put 5,000.00, it says 4,500.00',
  ]);
});

test('a broken chain hides what cannot be brought, and troubled companies come first', () => {
  // The break at 10 lies before the head at 12. Its message replaces "bad hash", while the 2
  // pending changes are still reported.
  const broken = logCompany({ label: 'Zeta', brokenAt: 10, headSeq: 12, pending: 2, lastError: 'bad hash' });
  const quiet = logCompany({ label: 'Alpha', lastError: 'timed out' });
  // Passed in with the quiet company first, which is also the alphabetical order, so only the
  // sorting by trouble can put Zeta on top.
  expect(problemsFirst([quiet, broken]).map(companyLine)).toEqual([
    ['can’t verify its changes — contact Tolvik', 'sharing 2'],
    ['nothing waiting', 'timed out'],
  ]);
});
