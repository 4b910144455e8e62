/*
 * Checks how texts and activities of the Wise feed become ledger rows, or a named reason for
 * having none. One card payment serves as the base, and each case changes a few of its fields
 * before mapping it against a shared context. The small readers of amounts and card numbers are
 * tested apart from the mapping.
 */
import { expect, test } from 'vitest';
import type { JsonRecord } from '#shared/values';
import { parseBalance } from '../balances/balance';
import { type ActivityContext, mapActivities, mapActivity } from '.';
import { cardLast4FromText, parseWiseAmount } from './texts';

/**
 * Neither balance has bank details. The GBP statement counts as read and transfer 70 as listed, so
 * activities that fall on these are skipped.
 */
const CONTEXT: ActivityContext = {
  balances: [parseBalance({ id: 1, currency: 'EUR' }, []), parseBalance({ id: 2, currency: 'GBP' }, [])],
  listedTransferIds: new Set(['70']),
  statementBalanceIds: new Set(['2']),
};
const PAYMENT = {
  id: 'a',
  type: 'CARD_PAYMENT',
  resource: { id: 9 },
  title: '<strong>Bakery</strong>',
  primaryAmount: '12.50 EUR',
  status: 'COMPLETED',
  createdOn: '2026-06-01T08:30:00Z',
};

// Three decimals pass for KWD but not for EUR, and a comma is accepted only before a group of
// three digits.
test.each([
  ['<positive>+&nbsp;1,234.50 EUR</positive>', { value: 1234.5, sign: 1 }],
  ['&minus;1.125KWD', { value: 1.125, sign: -1 }],
  ['1.125 EUR', null],
  ['1.234,50 EUR', null],
  ['12,34 EUR', null],
])('the amount %s', (written, amount) => {
  // A null expectation is passed on as it is; otherwise only value and sign are compared.
  expect(parseWiseAmount(written)).toEqual(amount && expect.objectContaining(amount));
});

test.each([
  ['Card ending in: xx1234', '1234'],
  ['ends with 1234, •••• 1234', '1234'],
  ['ending 1234 or ** 5678', null],
  ['Spending 2026', null],
])('the card in "%s"', (written, last4) => {
  expect(cardLast4FromText(written)).toBe(last4);
});

test.each<[JsonRecord, object]>([
  [{}, { row: { id: '1:CARD-9', amount: -12.5, time: '08:30', narrative: 'Bakery' } }],
  [{ primaryAmount: '+ 3 EUR' }, { row: { amount: 3, role: 'RECIPIENT' } }],
  [
    { primaryAmount: '-14 USD', secondaryAmount: '12.90 EUR', status: 'IN_PROGRESS' },
    { row: { amount: -12.9, narrative: 'Bakery · 14 USD — pending in Wise', raw: { provisional: true } } },
  ],
  [{ type: 'BALANCE_ADJUSTMENT', status: 'CANCELLED' }, { row: { id: '1:ACTIVITY-a', amount: 0, role: null } }],
  [{ type: 'BALANCE_ADJUSTMENT' }, { unreadable: 'direction' }],
  [{ title: '<positive>Back</positive>', primaryAmount: '-3 EUR' }, { unreadable: 'direction' }],
  [{ status: 'ODD' }, { unreadable: 'status' }],
  [{ createdOn: 'today' }, { unreadable: 'date' }],
  [{ primaryAmount: '14 USD' }, { unreadable: 'currency' }],
  [{ id: 'a b', resource: null }, { unreadable: 'id' }],
  [{ primaryAmount: '3 GBP' }, { skip: 'covered-by-statement' }],
  [{ type: 'TRANSFER', resource: { id: 70 } }, { skip: 'covered-by-transfers' }],
  [{ type: 'TRANSFER' }, { skip: 'outgoing-transfer-not-listed' }],
  [{ type: 'INTERBALANCE' }, { skip: 'own-conversion' }],
])('an activity with %j', (changes, outcome) => {
  expect(mapActivity({ ...PAYMENT, ...changes }, CONTEXT)).toMatchObject(outcome);
});

test('a repeated activity gives one row, and an unknown type is named once', () => {
  // The last two have no id, so both are kept as separate activities, and upper-casing makes them
  // one type. An unknown type is skipped before its missing status is looked at, so nothing counts
  // as unreadable.
  const mapping = mapActivities([PAYMENT, PAYMENT, { type: 'NEW' }, { type: 'new' }], CONTEXT);
  expect(mapping).toMatchObject({ rows: [{ id: '1:CARD-9' }], unreadableCount: 0, unknownTypes: ['NEW'] });
});
