/*
 * Pins down how printed tax numbers and company names are recognised: a number is compacted,
 * assigned to a country and judged, a supplier's VAT number is picked from several candidates, and
 * a party is matched to the company by number or name. The cases are tables of near misses, so a
 * loosened pattern tends to show up as one failing row.
 */
import { expect, test } from 'vitest';
import { isOneTaxNumber } from '#shared/papers/tax-numbers';
import { isCompany, nameTokens, oneTypo } from './company-names';
import { checkTaxId, supplierTaxNumber } from './tax-numbers';

// Null means that nothing could be judged: too short, no digit, or no rule for the country. False
// means a failed format or check digit. AT12345678 and ATU12345678 must meet in one form, so the U
// is added only where missing. For the British rows the weights 8 to 2 give 112: 112 + 82 = 194 =
// 2 × 97 holds, 112 + 27 holds after adding 55, and 112 + 89 fails both ways.
test.each([
  ['de 123-456-789', 'FR', true, 'DE123456789 (Germany)'],
  ['de 123-456', null, false, 'DE123456: not a Germany VAT-number format'],
  ['12ab', 'DE', null, 'no supplier tax number'],
  ['not registered', 'MT', null, 'no supplier tax number'],
  ['12-3456789', 'US', null, 'no VAT-number rule for US'],
  ['123456789', null, null, 'no VAT-number rule for an unknown country'],
  ['12345678903', 'it', true, 'IT12345678903 (Italy, check digit ok)'],
  ['12345678904', 'IT', false, 'IT12345678904: the check digit does not match'],
  ['HR69435151530', null, true, 'HR69435151530 (Croatia, check digit ok)'],
  ['HR69435151531', null, false, 'HR69435151531: the check digit does not match'],
  ['CHE-123.456.788 MWST', null, true, 'CHE123456788 (Switzerland, check digit ok)'],
  ['123456789', 'CH', false, 'CHE123456789: the check digit does not match'],
  ['CHE000000030', null, false, 'CHE000000030: the check digit does not match'],
  ['AT12345678', null, true, 'ATU12345678 (Austria)'],
  ['ATU12345678', null, true, 'ATU12345678 (Austria)'],
  ['GR123456789', null, true, 'EL123456789 (Greece)'],
  ['12345678-2-41', 'HU', true, 'HU12345678 (Hungary)'],
  ['123456789', 'NO', true, 'NO123456789MVA (Norway)'],
  ['550102-3210', 'IS', true, 'IS5501023210 (Iceland)'],
  ['XI123456782', null, true, 'GB123456782 (United Kingdom, check digit ok)'],
  ['GB123456727001', null, true, 'GB123456727001 (United Kingdom, check digit ok)'],
  ['UK123456789', null, false, 'GB123456789: the check digit does not match'],
])('%s with the hint %s', (raw, hint, valid, detail) => {
  expect(checkTaxId(raw, hint)).toMatchObject({ valid, detail });
});

test('the prefix names the country, over the hint', () => {
  expect(checkTaxId('el 123456789', 'CY')).toMatchObject({ present: true, country: 'GR', normalized: 'EL123456789' });
});

// A blank vatId counts as absent, and a scheme that names VAT wins over an EORI listed before it,
// its value taken unchecked. Other schemes must pass checkTaxId, and 'Reg. No' is refused before
// its digits are looked at.
test.each([
  [{ vatId: 'MT12345678', taxIds: [{ scheme: 'VAT', value: 'MT87654321' }] }, 'MT12345678', 'vat'],
  [
    {
      vatId: ' ',
      taxIds: [
        { scheme: 'EORI', value: 'GB123456782000' },
        { scheme: 'P.IVA', value: '123 45' },
      ],
    },
    '123 45',
    'vat',
  ],
  [{ taxIds: [{ scheme: 'EORI', value: 'GB 123456782 000' }] }, 'GB123456782', 'eori'],
  [{ countryCode: 'HR', taxIds: [{ scheme: 'TIN', value: '694 351 515 30' }] }, '69435151530', 'other'],
  [
    {
      countryCode: 'MT',
      taxIds: [
        { scheme: 'Reg. No', value: '12345678' },
        { scheme: 'TIN', value: '12345' },
      ],
    },
    null,
    null,
  ],
])('the VAT number of the supplier %j', (vendor, raw, from) => {
  expect(supplierTaxNumber(vendor)).toMatchObject({ raw, from });
});

// Prefixes, suffixes and the Hungarian domestic tail may differ; the Italian pair shares its first
// eight digits and is still two numbers.
test.each([
  ['12345678-2-41', 'HU12345678', true],
  ['B-57314684', 'ESB57314684', true],
  ['999 888 777', 'NO999888777MVA', true],
  ['CHE-123.456.788 MWST', 'CHE-123.456.788', true],
  ['IT01234560121', 'IT01234560246', false],
])('%s and %s are one number: %s', (a, b, isOne) => {
  expect([isOneTaxNumber(a, b), isOneTaxNumber(b, a)]).toEqual([isOne, isOne]);
});

// Đ has no Unicode decomposition, so stripping combining accents alone would not turn it into d.
test('names are compared without legal forms, accents and vessel prefixes', () => {
  expect(nameTokens('M/Y Séa Breeze Ltd.')).toEqual(['sea', 'breeze']);
  expect(nameTokens('Đuro d.o.o.')).toEqual(['duro']);
});

// One letter missing, added or replaced is a typo; two swapped letters are not, and boat and boar
// are refused although they differ by one letter.
test.each([
  ['horizon', 'horizn', true],
  ['marine', 'marines', true],
  ['marine', 'marina', true],
  ['marine', 'mraine', false],
  ['boat', 'boar', false],
])('%s and %s are one typo apart: %s', (a, b, close) => {
  expect([oneTypo(a, b), oneTypo(b, a)]).toEqual([close, close]);
});

// A matching number decides even under a foreign name, and a fitting name with another number
// gives 'vat-differs'. 'Yacht Ltd' is among the names to show that sharing so common a word does
// not make 'Blue Water Yacht Ltd' the company.
test.each([
  [{ name: 'Somebody', vatId: '123 456 789' }, 'vat'],
  [{ name: 'Blue Horizon Marine', vatId: '123 456 789 MVA' }, 'vat'],
  [{ name: 'Blue Horizon Marine', vatId: '87654321-2-41' }, 'vat'],
  [{ name: 'Blue Horizn Marine Limited' }, 'name'],
  [{ name: 'BlueHorizon Marine' }, 'name'],
  [{ name: 'The Captain', address: 'c/o Aurora, Quay 4' }, 'name'],
  [{ name: 'Blue Horizon Marine', vatId: 'MT12345678' }, 'vat-differs'],
  [{ name: 'Blue Water Yacht Ltd' }, false],
  [{ name: 'Coral Passage' }, 'name'],
  [{ name: 'VAGUE BLEUE' }, 'name'],
])('%j is the company: %s', (party, match) => {
  expect(
    isCompany(party, {
      names: ['Yacht Ltd', 'Blue Horizon Marine Ltd', 'M/Y Aurora', 'Coral Passage Pty Ltd', 'Vague Bleue SASU'],
      vatIds: ['EL123456789', 'HU87654321'],
    }),
  ).toBe(match);
});
