/*
 * Checks the rules that decide where a payment is listed, what the headline counts, and what is
 * said before and after a cancel. The cases build their payments with one helper and vary only
 * status and error, so each row shows which of the two changes the result. The last test covers
 * the buttons of the approval cards, which follow from the approval's state and the reader's
 * rights. No bridge or page is needed, as the tests pass plain values in.
 */
import { expect, test } from 'vitest';
import type { ListedPayment } from '#core/payments/records';
import { fmtMoney } from '#pages/kit/format';
import { approvalActions } from '../approval-cards/words';
import {
  cancelConfirm,
  cancelOutcome,
  type PaymentStanding,
  payBucket,
  paymentsHeadline,
  withoutDeclined,
} from './model';

/**
 * With no transfer id and no bank state, a pending payment counts as possibly at the bank only
 * when `error` is given.
 */
function payment(status: PaymentStanding['status'], error: string | null = null): PaymentStanding {
  const payee = { type: 'card_topup', beneficiaryName: null, toAccount: null } as const;
  const atBank = { bankTransferId: null, bankState: null, bankName: 'Wise' };
  return { id: 1, status, error, ...atBank, amount: 5, currency: 'EUR', ...payee };
}

// The two declined pending rows differ only in the error: “Timed out” means a send may have got
// through, so the payment returns to those who can finish it.
test.each([
  ['awaiting_owner', 'approved', null, 'toDo'],
  ['awaiting_owner', 'declined', null, 'withOwner'],
  ['awaiting_owner', null, null, 'withOwner'],
  ['pending', null, null, 'toDo'],
  // It was released, and the attempt to send it never left this Mac.
  ['pending', 'declined', null, 'withOwner'],
  ['pending', 'declined', 'Timed out', 'toDo'],
  ['scheduled', null, null, 'atBank'],
  ['cancelled', 'approved', null, 'history'],
] as const)('%s with the approval %s and the error %s lies in %s', (status, approval, error, bucket) => {
  expect(payBucket(payment(status, error), approval)).toBe(bucket);
});

test('an owner is told first what is asked of them, and not to send what only others can', () => {
  // Plain strings will do, because the headline reads only the lengths.
  const buckets = { toDo: ['a'], withOwner: ['b'], atBank: [] };
  expect(paymentsHeadline(buckets)).toBe('1 to approve or send');
  expect(paymentsHeadline(buckets, true)).toBe('1 asked of the owner · 1 to send');
  const asked = [1, 2].map((id) => ({ ...payment('awaiting_owner'), id }) as ListedPayment);
  // Of payments 1 and 2 the first is declined, so one is left and the headline matches the one
  // above.
  const withOwner = withoutDeclined(asked, [{ paymentId: 1, state: 'declined' }]);
  expect(paymentsHeadline({ ...buckets, withOwner }, true)).toBe('1 asked of the owner · 1 to send');
});

test('cancelling never says that nothing reached the bank when something may have', () => {
  expect(cancelConfirm(payment('pending'), fmtMoney).message).toBe('€5.00 to your card. Nothing has reached the bank.');
  expect(cancelConfirm(payment('pending', 'Timed out'), fmtMoney).message).toContain('It may already be at Wise');
});

// Every case starts from `awaiting_bank`. A list holds the payment after the call, an empty one
// means it is gone, and null means the call itself failed.
test.each([
  [[payment('cancelled')], null, 'Cancelled — Wise stopped it'],
  [[payment('cancelled', 'Cancelled here only')], null, 'Cancelled'],
  [[payment('posted')], null, 'Not cancelled — it is already sent'],
  [[payment('awaiting_bank')], null, 'Not cancelled — it is now awaiting bank'],
  [[], null, 'Not cancelled — the payment could not be found'],
  [null, 'too late', 'Not cancelled — too late'],
])('the outcome of a cancel %#', (after, error, note) => {
  expect(cancelOutcome(payment('awaiting_bank'), after, error).note).toBe(note);
});

test('only an approved payment is sent, and only an open one decided', () => {
  const rights = { canDecide: true, canAnswer: true };
  expect(approvalActions({ ...rights, state: 'changed' }, true)).toEqual(['decline', 'question', 'approve', 'record']);
  expect(approvalActions({ ...rights, canDecide: false, state: 'question' }, true)).toEqual(['answer']);
  // The same approved state gives “send” or nothing, depending only on the second argument.
  expect(approvalActions({ ...rights, state: 'approved' }, true)).toEqual(['send']);
  expect(approvalActions({ ...rights, state: 'approved' }, false)).toEqual([]);
  expect(approvalActions({ ...rights, state: 'declined' }, true)).toEqual([]);
});
