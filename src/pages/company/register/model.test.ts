/*
 * Pins the rules of the register look-up as small tables of input and answer: which country is
 * asked, when a lone candidate is taken without a choice, when a look-up settles a search, how
 * long polling lasts and how a failure is worded. The functions are called directly on literals,
 * so no page or network is involved.
 */
import { expect, test } from 'vitest';
import type { RegisterCandidate, RegisterQuery } from '#shared/company/verification';
import { isRegisterCountry, isSettled, obviousCandidate, pollWait, queryOf, unreadWords } from './model';

// 'el 0940 14201' is read without its spaces and in capitals, and its prefix EL becomes GR.
// '21234567' has no letters in front, so the tax country decides.
test('the register asked is that of the VAT number, else of the tax country, else of the last look-up', () => {
  const lookup = { summary: { company: { country: 'fr' } } };
  expect(queryOf({ vatNumber: 'el 0940 14201', taxCountry: 'MT' }, lookup).country).toBe('GR');
  expect(queryOf({ vatNumber: '21234567', taxCountry: 'mt' }, lookup).country).toBe('MT');
  expect(queryOf(null, lookup)).toEqual({ country: 'FR', name: '', registration_number: '' });
  expect(['', 'MT', 'US-DEL', 'M', 'MLT'].filter(isRegisterCountry)).toEqual(['', 'MT', 'US-DEL']);
});

// Numbers are compared by letters and digits alone, so '-' comes down to nothing and matches
// nothing. Two candidates are never obvious, even when both bear the name sought.
test.each<[RegisterQuery, RegisterCandidate[], boolean]>([
  [{ registration_number: 'C 88-213' }, [{ registration_number: 'c88213' }], true],
  [{ name: ' boreas ltd' }, [{ name: 'Boreas Ltd', registration_number: 'C1' }], true],
  [{ name: 'Boreas', registration_number: 'C2' }, [{ name: 'Boreas Ltd', registration_number: 'C1' }], false],
  [{ name: 'Boreas', registration_number: '' }, [{ name: 'Boreas Ltd', registration_number: '-' }], false],
  [{ registration_number: 'C2' }, [{ registration_number: 'C1' }], false],
  [{ name: 'Boreas' }, [{ name: 'Boreas' }, { name: 'Boreas' }], false],
])('a search for %j that finds %j is fetched unasked: %s', (query, candidates, isFetched) => {
  expect(obviousCandidate({ summary: { query, candidates } })).toBe(isFetched ? candidates[0] : null);
});

test('a search is settled by a look-up that is no older', () => {
  const search = { requested_at: '2026-06-15T10:00:00Z' };
  expect(isSettled(search, search)).toBe(true);
  expect(isSettled(search, { requested_at: '2026-06-14T10:00:00Z' })).toBe(false);
  expect(isSettled(search, null)).toBe(false);
});

// 4 waits of 3 s and 41 of 6 s make 12 + 246 = 258 s; polls 46 to 60 answer null and add 0.
test('polls end after 258 seconds', () => {
  const waits = Array.from({ length: 60 }, (_, index) => pollWait(index + 1) ?? 0);
  expect(waits.reduce((sum, wait) => sum + wait)).toBe(258_000);
});

test('a failure loses its own advice to try again', () => {
  expect(unreadWords('No answer in time — try again.')).toBe('The register was not read — No answer in time.');
});
