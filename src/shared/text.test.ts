/*
 * Covers two helpers that fit names and reasons into a sentence, one for a doubled full stop and
 * one for a capital.
 */
import { expect, test } from 'vitest';
import { oneFullStop, uncapitalize } from './text';

// Only a pair of stops that ends a word shrinks, so an ellipsis, a path and a range stay.
test.each([
  ['Paid to Rossi S.r.l.. It waits.', 'Paid to Rossi S.r.l. It waits.'],
  ['Not sent (to Rossi S.r.l..)', 'Not sent (to Rossi S.r.l.)'],
  ['The bank did not answer..', 'The bank did not answer.'],
  ['Reading... ../statements 1..5', 'Reading... ../statements 1..5'],
])('%s', (written, shown) => {
  expect(oneFullStop(written)).toBe(shown);
});

test('within a sentence a word begins small, and an abbreviation stays', () => {
  expect(['The same as its order', 'NZD 70.00 below its order'].map(uncapitalize)).toEqual([
    'the same as its order',
    'NZD 70.00 below its order',
  ]);
});
