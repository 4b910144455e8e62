/*
 * Runs one mixed list of bank words through both state checks and compares the result in full and
 * in order, so one word wrongly taken or missed fails.
 */
import { expect, test } from 'vitest';
import { isSettledState, isVoidState } from './bank-records';

const SETTLED = ['COMPLETED', 'done', 'PAYMENT_EXECUTED', 'Settled', 'Booked'];
const VOID = ['REJECTED', 'Returned', 'RETURN_COMPLETED'];
const NEITHER = ['PENDING', 'TO_BE_EXECUTED', 'CANNOT_BE_EXECUTED', 'AUTHORISATION_COMPLETED', 'PARTLY_PAID', 'UNPAID'];

test('banks say in their own words whether a payment was made', () => {
  const words = [...SETTLED, ...VOID, ...NEITHER];
  expect(words.filter(isSettledState)).toEqual(SETTLED);
  expect(words.filter(isVoidState)).toEqual(VOID);
});
