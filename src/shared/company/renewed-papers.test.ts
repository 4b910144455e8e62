/*
 * Builds an older and a newer paper from each row and asks of both whether the other has replaced
 * it. Name and type are the same throughout, so only dates and numbers decide.
 */
import { expect, test } from 'vitest';
import { type DatedPaper, isRenewed } from './renewed-papers';

type Facts = [issueDate: string | null, expiryDate: string, documentNumber?: string];

const paper = ([issueDate, expiryDate, documentNumber]: Facts): DatedPaper => {
  return { name: 'Paper', docType: 'other', issueDate, expiryDate, documentNumber: documentNumber ?? null };
};

// The second policy is issued 130 days before the first ends, beyond the 92 allowed; the
// passport's 194 days fall within a quarter of its ten years.
test.each<[what: string, renewed: boolean, old: Facts, next: Facts]>([
  [
    'a policy renewed early, under a new number',
    true,
    ['2025-07-01', '2026-06-30', 'P-1'],
    ['2026-05-02', '2027-06-30', 'P-2'],
  ],
  ['one renewed late', true, ['2025-07-01', '2026-06-30'], ['2026-09-10', '2027-09-09']],
  ['one renewed twice', true, ['2024-07-01', '2025-06-30'], ['2026-07-01', '2027-06-30']],
  ['one that keeps its number', true, ['2025-07-01', '2026-06-30', 'P-1'], ['2025-07-01', '2027-06-30', 'P-1']],
  ['one whose next has no day of issue', true, ['2025-07-01', '2026-06-30'], [null, '2027-06-30']],
  ['a passport renewed half a year before its end', true, ['2016-12-01', '2026-11-30'], ['2026-05-20', '2036-05-19']],
  ["a yacht's other policy", false, ['2025-07-01', '2026-06-30', 'P-1'], ['2026-02-20', '2027-02-20', 'H-1']],
  ["her tender's registration", false, ['2022-03-01', '2027-02-28', 'R-1'], ['2024-06-01', '2029-05-31', 'R-2']],
])('%s is renewed: %s', (_what, renewed, old, next) => {
  const papers = [old, next].map(paper);
  // The newer paper is never renewed, since nothing in the list ends later.
  expect(papers.map((each) => isRenewed(each, papers))).toEqual([renewed, false]);
});
