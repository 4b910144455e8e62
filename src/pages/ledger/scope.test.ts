/*
 * Checks the helpers behind the ledger's count line, read request and per-bank row store by
 * comparing plain values in and out.
 */
import { expect, test } from 'vitest';
import { buildRowMaps, countWords, ledgerRead } from './scope';

test('the count of lines names the bank, and of how many they are once they are filtered', () => {
  const counts = { shown: 1, total: 1200, loaded: 50, filtering: false };
  expect(countWords({ ...counts, multi: true })).toBe('1,200 lines · all banks');
  // 1200 plays no part once a filter is on: the comparison is with the 50 loaded.
  expect(countWords({ ...counts, filtering: true, multi: true, bankName: 'Wise' })).toBe('1 of 50 lines · Wise');
  expect(countWords({ ...counts, filtering: true, loaded: 1 })).toBe('1 line');
});

test('a picked card narrows a company’s ledger to its bank', () => {
  const company = { ids: [1, 2], company: 1, bank: null };
  const pick = { cardLast4: '4242' };
  expect(ledgerRead(company, null, 2, pick)).toEqual({ id: 1, company: true, filter: { ...pick, bankMc: 2 } });
  expect(ledgerRead(company, {}, 2, null)).toEqual({ id: 1, company: true });
  // With one bank in scope its id already names it, so no bankMc is added.
  expect(ledgerRead({ ids: [3], company: 3, bank: 3 }, null, 3, pick)).toEqual({ id: 3, company: false, filter: pick });
});

test('setting one bank’s rows leaves the others', () => {
  const rows = buildRowMaps<string>();
  rows.set(1, { a: 'old' });
  // Id 11 also begins with 1, so this row survives only because the dropped prefix includes the
  // colon.
  rows.set(11, { a: 'other' });
  rows.set(1, { b: 'new' });
  expect([rows.has('1:a'), rows.get('1:b'), rows.get('11:a'), rows.size]).toEqual([false, 'new', 'other', 2]);
});
