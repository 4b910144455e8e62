/*
 * Pins down how transactions turn into party keys and how register texts are rewritten. The tables
 * send card narratives, bank transfers and rows without a party through `identify`, and the last
 * test calls the name and address helpers directly. The expected keys are written out in full, so
 * a change to a key recipe shows up here.
 */
import { expect, test } from 'vitest';
import { niceAddress, niceName } from './enrich/registry-text';
import { identify } from './identify';

/**
 * The card digits make `identify` read the narrative as a card payment.
 */
const card = (narrative: string) => ({ cardLast4: '4417', narrative });

test.each([
  [
    card('Purchases & Services SQ*CAFE DEL PORTO  PORTOFINO  ITA'),
    { localKey: 'merchant:CAFE DEL PORTO|IT', city: 'PORTOFINO' },
  ],
  [card('POS BAR SPORT MLT'), { name: 'BAR SPORT', country: 'MT' }],
  [{ ...card('Refund BAR SPORT MLT'), direction: 'in' as const }, { name: 'BAR SPORT' }],
  [card('POS BAR SPORT XYZ'), { localKey: 'merchant:BAR SPORT XYZ|' }],
  [{ partnerAccount: 'mt84 malt 0110 0001 2345' }, { localKey: 'iban:MT84MALT011000012345', country: 'MT' }],
  [
    { partnerName: 'Marina di Portisco s.r.l.', partnerCountryCode: 'IT' },
    { localKey: 'name:MARINA DI PORTISCO S R L|IT' },
  ],
])('the party of %j', (txn, party) => {
  // Compares just the fields that a case names.
  expect(identify(txn)).toMatchObject(party);
});

test.each([
  { merchant: 'ATM Valletta' },
  { type: 'FEE', partnerName: 'Bank' },
  { sameProfile: true },
  { partnerName: 'Μαρίνα Ζέας' },
])('%j has no party', (txn) => {
  expect(identify(txn)).toBeNull();
});

test('only what a register wrote in capitals is rewritten', () => {
  // "McKay" contains small letters, so even its "LTD" is left alone.
  expect(['MARINA DI PORTISCO SRL', 'McKay LTD'].map(niceName)).toEqual(['Marina Di Portisco SRL', 'McKay LTD']);
  expect(niceAddress("VIA D'ANNUNZIO 3B PORTISCO SS")).toBe("Via d'Annunzio 3B Portisco SS");
});
