/*
 * Pins which written IBANs come back compact and which give null.
 */
import { expect, test } from 'vitest';
import { normalizeIban } from './iban';

// A last digit raised by one breaks the checksum, and dashes fail because only blanks are removed.
test.each([
  ['de89 3704 0044 0532 0130 00', 'DE89370400440532013000'],
  ['MT84MALT011000012345MTLCAST001S', 'MT84MALT011000012345MTLCAST001S'],
  ['NO9386011117947', 'NO9386011117947'],
  ['DE89370400440532013001', null],
  ['DE89-3704-0044-0532-0130-00', null],
  [null, null],
])('%s reads as %s', (written, expected) => {
  expect(normalizeIban(written)).toBe(expected);
});
