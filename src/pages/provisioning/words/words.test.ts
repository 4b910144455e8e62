/*
 * Holds the wording of prices, orders, people, allergies and document languages to exact strings.
 * Each test calls the functions directly with small literal records, so a changed separator or
 * plural fails here. Missing, empty and unknown input is covered beside the ordinary cases.
 */
import { expect, test } from 'vitest';
import { firstDocLang } from '#shared/provisioning/document-languages';
import type { OrderLine } from '#shared/provisioning/records';
import { orderBody } from '#testing/fixtures/order-rows';
import { qtyWords, typedPrice } from './amounts';
import { deliveryWindow, forWords, linesCount, paidByWords, tone0250, viaWords } from './order';
import { byWords } from './people';
import { allergiesCount, allergyWords, dietWords } from './preferences';

test('a price is none while its field is empty, and never guessed', () => {
  // A comma counts as the decimal sign and the result is in cents, so "12,5" gives 1250. Zero is a
  // real price, blank text is null, and the ambiguous "1.200" and a negative give NaN.
  expect(['12,5', '0', ' ', '1.200', '-3'].map((text) => typedPrice(text, 'EUR'))).toEqual([1250, 0, null, NaN, NaN]);
});

test('an order is counted in bottles only where it holds nothing else, and says for what and by whom it is paid', () => {
  // Quantities are in thousandths of a unit: 6000 and 12000 make 18 bottles.
  const bottles: Partial<OrderLine>[] = [6000, 12_000].map((qty_milli) => ({ unit: 'btl', qty_milli }));
  expect(linesCount(orderBody(bottles))).toBe('2 lines, 18 bottles');
  expect(linesCount(orderBody([...bottles, { unit: 'kg' }]))).toBe('3 lines');
  // "tin" has no entry in UNIT_WORDS, yet is still expected to get a plural.
  expect([qtyWords(1000, 'btl'), qtyWords(1500, 'kg'), qtyWords(2000, 'tin')]).toEqual([
    '1 bottle',
    '1.5 kilos',
    '2 tins',
  ]);
  const job = { label: 'Gen 1 service due 12 Nov', due_on: '2026-11-12' };
  // The "due 12 Nov" inside the label must not appear twice: the date shown is written anew, with
  // its weekday, from due_on.
  expect(forWords({ kind: 'parts', for: job })).toBe('The yacht › Maintenance · Gen 1 service · due Thu 12 Nov');
  // Without pay_by an order reads as being on account.
  expect(paidByWords({ funding: 'owner' })).toBe('on account · owner');
  expect(paidByWords({ funding: 'apa', pay_by: 'apa_cash' })).toBe('the APA · APA cash');
  // The PDF goes with the e-mail instead of being joined by "and", and an empty list reads as
  // e-mail.
  expect([['pdf', 'email'], ['phone', 'whatsapp'], []].map(viaWords)).toEqual([
    'e-mail with the PDF',
    'phone and WhatsApp',
    'e-mail',
  ]);
  const deliver = { from: '2026-10-19T06:00:00Z', to: '2026-10-19T08:00:00Z' };
  // The window is given in UTC and read in Monaco, two hours later.
  expect(deliveryWindow(deliver, 'Europe/Monaco')).toBe('Mon 19 Oct 08:00–10:00');
  expect([tone0250('submitted', 'rose'), tone0250('draft', 'line')]).toEqual(['warn', 'neutral']);
});

test('people are known whichever way their id is written', () => {
  const people = { ann: { name: 'Ann Lee', role: 'captain', dept: null, lead: false } };
  // The prefixed "ME" still matches the viewer's own id "me", whatever the case. An id that is not
  // among the people gets different words from no id at all.
  const said = [null, 'qz:person:ME', 'qz:person:ann', 'bob'].map((id) => byWords(people, id, 'me'));
  expect(said).toEqual(['someone', 'you', 'Ann Lee (captain)', 'someone on board']);
});

test('each allergy of a guest counts', () => {
  const nuts = { allergen: 'tree_nuts', severity: 'severe', note: 'also in sauces' };
  const wishes = { prefs: null, diet: [], likes: null, dislikes: null, beverages: null, flowers: null, brands: null };
  const sheet = { ...wishes, amenities: null, notes: null, delete_after: null };
  const sheets = [
    { ...sheet, guest: 'A', allergies: [nuts, nuts] },
    { ...sheet, guest: 'B', allergies: [] },
  ];
  // Guest A has the same allergy twice and both count; entries are not merged.
  expect(allergiesCount(sheets)).toBe('2 allergies');
  expect(allergyWords(nuts)).toBe('nuts · severe · also in sauces');
  expect(dietWords(['low_salt', 'vegan'])).toBe('Low salt, Vegan');
});

test('a document is in the language asked for only while that is switched on', () => {
  // French is asked for in the first two calls, but is used only where the second argument lists
  // it.
  expect([firstDocLang(['xx', 'fr']), firstDocLang(['xx', 'fr'], ['fr']), firstDocLang([])]).toEqual([
    'en',
    'fr',
    'en',
  ]);
});
