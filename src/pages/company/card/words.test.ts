/*
 * Pins down the rules behind the card's words: when an expiry is worth a warning, which paths a
 * refusal, a pending change or a conflict belongs to, and how a conflicting value is shown.
 */
import { expect, test } from 'vitest';
import { conflictOf, expiryWords, isPending, refusalOf, valueWords } from './words';

test.each([
  ['2026-06-14', 'Expired'],
  ['2026-06-15', 'Expires today'],
  ['2026-06-16', 'Expires in 1 day'],
  ['2026-08-14', 'Expires in 60 days'],
  ['2026-08-15', undefined],
  ['soon', undefined],
])('a document that expires on %s', (day, words) => {
  // The times carry no zone and so are local: both ends of the same day must give the same words.
  for (const time of ['00:30', '23:30']) {
    expect(expiryWords(day, new Date(`2026-06-15T${time}:00`).getTime())?.text).toBe(words);
  }
});

test('a refusal or a queued change counts only for its own path', () => {
  const refusal = { words: 'No.', code: null, at: '', paths: ['addresses.list[a1].country'] };
  expect(refusalOf({ refusal }, [{ kind: 'item', list: 'addresses.list', ref: 'a1', fields: {} }])).toBe('No.');
  expect(refusalOf({ refusal }, [{ kind: 'set', path: 'contact.phone', value: null }])).toBeNull();
  // The third path is a plain string prefix of the pending one but ends inside a key, so it must
  // not match.
  const paths = ['addresses.list', 'addresses.list[a1]', 'addresses.list[a', 'addresses.registered'];
  expect(paths.filter((path) => isPending({ pendingPaths: refusal.paths }, path))).toEqual(paths.slice(0, 2));
});

test('a change that has met a conflict was not saved', () => {
  const phone = { path: 'contact.phone', label: 'Phone', mine: '1', theirs: '2', at: '10:00' };
  const change = { kind: 'set', path: 'contact.phone', value: '1' } as const;
  const view = { conflicts: [{ ...phone, path: 'contact.website' }, phone] };
  expect(conflictOf(view, [change], [])).toBe(phone);
  // The same path at another time is another conflict, so the older one does not hide it.
  expect(conflictOf(view, [change], [{ ...phone, at: '09:00' }])).toBe(phone);
  expect(conflictOf(view, [change], [phone])).toBeUndefined();
});

test('each side of a conflict shows its texts, and an empty one says so', () => {
  // The null takes up none of the three places, so 'FR' is still shown and 'VAT' is cut.
  const sides = [null, '', {}, { a: 'Quay 1', b: null, c: 'Antibes', d: 'FR', e: 'VAT' }, 7];
  expect(sides.map(valueWords)).toEqual(['empty', 'empty', 'empty', 'Quay 1, Antibes, FR', '7']);
});
