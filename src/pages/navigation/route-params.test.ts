/*
 * Runs five bank texts through the reading of a route's starting bank.
 */
import { expect, test } from 'vitest';
import { bankOnScreen } from './route-params';

test('only another bank of the company is a starting bank', () => {
  // 7 is the company itself; 0, -3 and 2.5 are not positive whole numbers.
  const banks = ['8', '7', '0', '-3', '2.5'].map((bank) => bankOnScreen({ mcId: 7, params: { bank } }));
  expect(banks).toEqual([8, undefined, undefined, undefined, undefined]);
});
