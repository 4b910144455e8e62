/*
 * Checks the rules that need neither the database nor the model: how a name becomes a merchant
 * key, which category a transaction's own fields give, and which names count as fuel stations.
 * Rows in the tables hold just the fields that matter to them, and many come in pairs that differ
 * in one detail, to show where a rule ends. A null or undefined result means that the rule leaves
 * the matter open.
 */
import { expect, test } from 'vitest';
import type { BankTransaction } from '#shared/bank-records';
import { merchantKeyOf, normString, stationCategory, structuralCategory } from './rules';

test('a merchant key keeps only Latin letters', () => {
  // Capitals come first, which turns "ß" into "SS". An accented letter then counts as a gap, so
  // "Café Ñandú" falls apart into "CAF AND", and a Greek name leaves nothing.
  expect(['Konzum d.d. 1234 Split', 'Café Ñandú', 'Straße', 'Ύδρα 12'].map(normString)).toEqual([
    'KONZUM D D SPLIT',
    'CAF AND',
    'STRASSE',
    '',
  ]);
  expect(merchantKeyOf({ merchant: 'Sumup', narrative: 'POS' }, 'Lav')).toBe('LAV');
});

// The order of the checks matters here: an exchange is "FX" only without a card, and a top-up from
// a stranger is no own move, though one to the own card is, whoever is named. "ATM0042" passes
// since only letters may not touch the word, which rules out "BOATMAN".
test.each<[Partial<BankTransaction>, string | null]>([
  [{ type: 'card_fee', cardLast4: '4417' }, 'Banking fees'],
  [{ isExchange: true }, 'FX'],
  [{ isExchange: true, cardLast4: '4417' }, null],
  [{ cardLast4: '4417', narrative: 'ATM0042 Hvar' }, 'Cash & ATM'],
  [{ cardLast4: '4417', narrative: 'BOATMAN SERVICES' }, null],
  [{ sameProfile: true }, 'Internal transfer'],
  [{ sameProfile: true, partnerName: 'Savings (own account)' }, 'Internal transfer'],
  [{ type: 'INTERNAL_OUTGOING', narrative: 'Between my accounts' }, 'Internal transfer'],
  [{ type: 'INTERNAL_OUTGOING', narrative: 'own funds', partnerName: 'Lav' }, null],
  [{ type: 'INTERNAL_OUTGOING', narrative: 'own funds', partnerName: ' ' }, 'Internal transfer'],
  [{ type: 'INTERNAL_OUTGOING', narrative: 'town funds' }, null],
  [{ typeLabel: 'Card top-up', direction: 'out', partnerName: 'Callum Reid' }, 'Internal transfer'],
  [{ type: 'TOPUP', direction: 'in' }, 'Internal transfer'],
  [{ type: 'TOPUP', direction: 'in', partnerName: 'SEA HOLLY LIMITED' }, 'Internal transfer'],
  [{ type: 'TOPUP', direction: 'in', partnerName: 'Sea Holly B Ltd' }, null],
  [{ type: 'TOPUP', direction: 'in', partnerName: 'Pelican Bay Charters LLC' }, null],
  [{ type: 'TOPUP', direction: 'in', partnerName: 'Θάλασσα' }, null],
  [{ type: 'TOPUP_RETURN', direction: 'out', partnerName: 'Pelican Bay Charters LLC' }, null],
  [{ direction: 'out', partnerName: 'SEA HOLLY LIMITED' }, 'Internal transfer'],
  [{ direction: 'out', partnerName: 'UAB ZUVEDRA' }, 'Internal transfer'],
  [{ type: 'TOPUP', direction: 'in', partnerName: 'UAB ZUVEDRA' }, 'Internal transfer'],
  [{ direction: 'out', partnerName: 'SEEROESLE GMBH' }, 'Internal transfer'],
  [{ direction: 'in', partnerName: 'Sea Holly Holdings Ltd' }, null],
  [{ typeLabel: 'Sepa Incoming (returned)', direction: 'in', partnerName: 'Lav' }, 'Refunds'],
  [{ cardLast4: '4417', direction: 'in', merchant: 'Lav' }, 'Refunds'],
])('%o is by its own fields %s', (txn, category) => {
  // All rows share these holders and the second bank. Without `hasSeveralBanks`, the plain payment
  // to "SEA HOLLY LIMITED" would give null, while the top-up from that name would still be an own
  // move.
  expect(
    structuralCategory(txn, { holder: ['Sea Holly Ltd', 'Seerösle GmbH', 'Žuvėdra, UAB'], hasSeveralBanks: true }),
  ).toBe(category);
});

// "Ina" fails by its case, and "OPĆINA" because "Ć" counts as a letter, which a plain \b would not
// see. "INA-Benzinska" fits two patterns, and the earlier one gives the reason.
test.each([
  ['Ina d.d.', undefined],
  ['MARINA KAŠTELA', undefined],
  ['OPĆINA HVAR', undefined],
  ['INA-Benzinska', 'INA'],
  [' BS Split', 'BS (benzinska stanica)'],
  ['Kasa 3', 'till number'],
  ['Jugopetrol AD', 'Jugopetrol'],
])('the name "%s" is a station by %s', (name, reason) => {
  expect(stationCategory(name)?.reason).toBe(reason);
});
