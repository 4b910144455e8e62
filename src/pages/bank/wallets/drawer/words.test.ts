/*
 * Pins the wording rules of the drawer's lines by passing plain counts and comparing the text.
 */
import { expect, test } from 'vitest';
import { archiveWords, fetchWords, transferWords } from './words';

test('a count that failed is not taken for none left', () => {
  expect(fetchWords(null, true).note).toContain('could not be counted');
  expect(fetchWords(0, true).note).toContain('Every transaction has been asked');
  expect(fetchWords(1, false)).toEqual({
    label: 'Fetch bank documents (1)',
    note: '1 transaction not yet asked at the bank. Connect to fetch what it holds.',
  });
});

test('the lines name what needs attention before what is well', () => {
  // With no verification date the expected text does not depend on the clock.
  const archive = { documents: 2, pendingUpload: 0, needsAttention: 0, lastVerifiedAt: null };
  expect(archiveWords(archive)).toBe('2 documents · all sealed on Tolvik Online · not verified yet');
  // The warning takes the place of the verification part, so the line keeps three parts.
  expect(archiveWords({ ...archive, pendingUpload: 1, needsAttention: 1 })).toBe(
    '2 documents · 1 uploading · ⚠ 1 needs attention',
  );
  expect(transferWords({ total: 1, paired: 0, pending: 0, documented: 0, withReference: 1 })).toBe(
    '1 Tolvik transfer logged · none paired here · 1 names an invoice not in the app yet',
  );
});
