/*
 * Checks that typed countries become upper-case codes, and that unknown words stay whole.
 */
import { expect, test } from 'vitest';
import { countryTyped } from './words';

test('a country is typed by its code or its name, and never cut to another’s code', () => {
  expect(['mt', ' Malta ', 'Greece', 'CR', 'Atlantis'].map(countryTyped)).toEqual(['MT', 'MT', 'GR', 'CR', 'ATLANTIS']);
});
