/*
 * Pins which stored names change for a person and which stay.
 */
import { expect, test } from 'vitest';
import { readableFileName } from './file-names';

// Sixteen digits alone stay, since a digest needs a letter from a to f.
test.each([
  ['1798296944332-chandler.pdf', 'chandler.pdf'],
  ['66a81c48e0129844.pdf', 'invoice.pdf'],
  ['2026-0412.pdf', '2026-0412.pdf'],
  ['2026122614550700.jpg', '2026122614550700.jpg'],
])('%s is shown as %s', (stored, shown) => {
  expect(readableFileName(stored)).toBe(shown);
});
