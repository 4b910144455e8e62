/*
 * Runs portal rows through normalizeTransaction, then checks the helpers that write dates and
 * texts for the portal. A row of the table pairs an input with the fields its case is about, and
 * the match is partial, so a new output field breaks nothing here. Several rows set two hints
 * against each other to pin down which one wins.
 */
import { expect, test } from 'vitest';
import type { JsonRecord } from '#shared/values';
import { toBankDate } from './dates';
import { normalizeTransaction } from './normalize';
import { bankSafeText } from './safe-text';

/**
 * The amount is unknown so that a case can pass it as text: '-4' with isDebit false must come out
 * as 4.
 */
const euros = (amount: unknown) => ({ amount, currency_code: 'EUR' });
/**
 * The payment type matters as much as the narrative: without a DEBIT_CARD_ type the narrative is
 * not parsed, as the SEPA_OUTGOING row shows with its null merchant.
 */
const byCard = (narrative: string) => ({ payment_type: 'DEBIT_CARD_OUTGOING', narrative });

test.each<[JsonRecord, JsonRecord]>([
  [
    { payment_role: 'RECIPIENT', type: 'DEBIT_CARD_OUTGOING', amount: euros(12.5) },
    { direction: 'in', amount: 12.5, typeLabel: 'Debit Card Outgoing' },
  ],
  [
    { isDebit: false, payment_amount: euros('-4') },
    { direction: 'in', amount: 4, currency: 'EUR' },
  ],
  [
    { providerData: { type: 'FEE' }, amount: euros(3) },
    { direction: 'out', amount: -3 },
  ],
  [
    { partner_account_role: 'RECIPIENT', amount: euros(3) },
    { direction: 'out', amount: -3 },
  ],
  [{ amount: euros(-40) }, { direction: 'out', amount: -40 }],
  [{ amount: 40 }, { direction: 'neutral', amount: 0, currency: '', typeLabel: 'Other', id: null }],
  [{ create_time: '05.03.24 14:07' }, { date: '2024-03-05', time: '14:07' }],
  [
    { create_time: 'soon', date: '2024-03-05T09:15:00+02:00' },
    { date: '2024-03-05', time: null },
  ],
  [{ create_time: 0 }, { date: '1970-01-01', time: '00:00' }],
  [{ create_time: ['5.3.2024', '9:05'] }, { date: '2024-03-05', time: '09:05' }],
  [
    byCard('purchases & services AB*Konzum Store 12 SPLIT HR'),
    {
      cardNarrativePrefix: 'Purchases & Services',
      merchant: 'Konzum Store 12',
      merchantCity: 'SPLIT',
      merchantCountry: 'HR',
    },
  ],
  [
    byCard('POS ACME DIGITAL LONDON GB'),
    { merchant: null, merchantCity: 'ACME DIGITAL LONDON', merchantCountry: 'GB' },
  ],
  [byCard('Cafe Bar ZADAR XX'), { merchant: 'Cafe Bar', merchantCity: 'ZADAR XX', merchantCountry: null }],
  [byCard('POS TOMMY HR'), { merchant: 'TOMMY', merchantCity: null }],
  [byCard('Poseidon Marine PIRAEUS GR'), { cardNarrativePrefix: null, merchant: 'Poseidon Marine' }],
  [{ type: 'SEPA_OUTGOING', narrative: 'Cafe Bar ZADAR' }, { merchant: null }],
  [{ partner_account: 'hr12 1001 0051 8630 0016 0' }, { partnerCountryCode: 'HR', walletKind: null }],
  [
    { card_l4d: 1234, authorizationCode: 'A7' },
    { walletKind: 'card', walletLabel: '•• 1234', id: 'A7' },
  ],
  [{ documents: [{}] }, { documents: [{ id: '', name: '(untitled)', type: null }] }],
])('the row %j', (row, expected) => {
  expect(normalizeTransaction(row)).toMatchObject(expected);
});

test('dates and texts for the portal', () => {
  // A text that is no date comes back unchanged instead of failing.
  expect(['2024-03-05', '5-3-24', 'March 5'].map(toBankDate)).toEqual(['05.03.2024', '05.03.2024', 'March 5']);
  // With a limit of 14 the cut falls right after the space behind "Lodz", and the result has 13
  // characters because no space may stay at the end.
  expect([40, 14].map((max) => bankSafeText('Đurđevac – Łódź Straße №5', max))).toEqual([
    'Durdevac Lodz Strasse No5',
    'Durdevac Lodz',
  ]);
  expect(bankSafeText('Ναυτικά Λαυρίου Α.Ε., ΤΠΥ-101', 40)).toBe('Naytika Layrioy A.E., TPY-101');
  expect(bankSafeText('Марина Балчик ЕООД, №101', 40)).toBe('Marina Balchik EOOD, No101');
});
