/*
 * Writes a key and reads it back, then tries keys without a whole number above zero before a
 * colon.
 */
import { expect, test } from 'vitest';
import { parseTxnKey, txnKey } from './txn-key';

test('a key splits at its first colon', () => {
  expect(parseTxnKey(txnKey(12, 'a:b:c'))).toEqual({ mcId: 12, transferId: 'a:b:c' });
});

test.each([':t', '0:t', 'x:t', '1.5:t', '12'])('"%s" is no key', (key) => {
  expect(parseTxnKey(key)).toBeNull();
});
