/*
 * Checks the words on how long a sheet is kept and on what the allergies did to an order. The
 * first depend on the end of the charter, on whether it is known and on whose file it is. The
 * second depend on where the order came from and on whether one guest is asked about.
 */
import { expect, test } from 'vitest';
import { orderBody } from '#testing/fixtures/order-rows';
import { deletedOnWords, prefsOrderNote } from './words';

test('a sheet is kept for ninety days after its charter, and the owner’s until somebody removes it', () => {
  expect(deletedOnWords('2026-08-31', null, false)).toMatch(/^Deleted on Sun 29 Nov 2026, 90 days after the charter,/);
  expect(deletedOnWords(null, null, false)).toMatch(/^Deleted 90 days after the charter,/);
  expect(deletedOnWords('2026-08-31', null, true)).toMatch(/^The owner’s file is kept/);
});

test('the order that was built from the sheets says what the allergies did to it', () => {
  // Shared by two lines, to show that lines with the same allergen are counted in one group.
  const nuts = { allergen: 'tree_nuts', guests: ['Ann'] };
  const order = orderBody([{ text: 'Oysters, Gillardeau', not_for: ['Ann', 'Bo'] }, {}], {
    made: { from: 'prefs' },
    number: 'AUR-GAL-0004',
    left_out: [
      { ...nuts, text: 'Almonds' },
      { ...nuts, text: 'Pesto' },
      { allergen: 'milk', text: 'Burrata', guests: ['Bo'] },
    ],
  });
  const built = 'The charter order built from the preferences, AUR-GAL-0004: ';
  expect(prefsOrderNote(order)).toBe(
    `${built}no nuts: 2 lines left out; no milk: 1 line left out; the oysters are not for Ann and Bo.`,
  );
  // For one guest the lines left out are also named. The oysters are not mentioned, though Bo is
  // among those they are not for.
  expect(prefsOrderNote(order, 'Bo')).toBe(`${built}no milk: 1 line left out (“Burrata”).`);
  expect(prefsOrderNote({ ...order, made: {} })).toBeNull();
});
