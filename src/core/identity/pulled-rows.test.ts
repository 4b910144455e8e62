/*
 * Checks which texts in pulled bank rows turn back into numbers and flags, and which rows count as
 * rebuilt.
 */
import { expect, test } from 'vitest';
import { isRebuilt, normalizePulledRow } from './pulled-rows';

test('only plain decimals and known flags are repaired, in a copy', () => {
  // The comma in '12,50' and the unknown flag 'yes' leave both untouched, while '-1e2' becomes
  // -100.
  const row = { amount: ' 12.50 ', rate: '12,50', fee: { amount: '-1e2' }, isExpress: '', isExchange: 'yes' };
  expect(normalizePulledRow(row)).toStrictEqual({ ...row, amount: 12.5, fee: { amount: -100 }, isExpress: false });
  expect(row.fee.amount).toBe('-1e2');
});

test('a row is rebuilt when it says so, or has a plain label and nothing of the bank’s own', () => {
  const rows = [
    { restoredFromColumns: true, type: 'card' },
    { typeLabel: 'Incoming' },
    { typeLabel: 'Incoming', type: 'sepa' },
    {},
  ];
  expect(rows.map(isRebuilt)).toEqual([true, true, false, false]);
});
