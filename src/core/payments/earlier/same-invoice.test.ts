import { expect, test } from 'vitest';
import { isLikelyPayee } from './same-invoice';

test.each([
  ['Bauer Ltd', 'BAUER LIMITED', true],
  ['Carter & Lowe', 'CARTER AND LOWE', true],
  ['Müller Segel GmbH', 'MUELLER SEGEL', true],
  ['Petar Đukanović', 'PETAR DJUKANOVIC', true],
  ['Ace Ltd', 'PALACE HOTEL', false],
])('whether "%s" and "%s" are one payee', (beneficiaryName, partnerName, areOne) => {
  const payment = { amount: 100, currency: 'EUR' };
  expect(isLikelyPayee({ ...payment, beneficiaryName }, payment, { partnerName })).toBe(areOne);
});
