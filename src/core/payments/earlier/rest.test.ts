/*
 * Checks when a bill that asks for less than its paper comes to the paper's sum and when to what
 * it asks, and that a small rest counts as nothing. The cases vary when and how a payment was made
 * around an approval at noon on 15 June.
 */
import { expect, test } from 'vitest';
import { restToPay, wholeOfBill } from './rest';

const [BEFORE, SINCE] = ['2026-06-15T10:00:00Z', '2026-06-15T14:00:00Z'];
const byApp = (begunAt: string) => ({ amount: 500, currency: 'EUR', day: '2026-06-15', begunAt });
const byHand = (day: string) => ({ amount: 500, currency: 'EUR', day });

// The paper's 1000 less the 500 asked is again 500, so one payment fits both readings and its time
// has to decide. Two such payments exceed what is asked, so the first was a deposit.
test.each([
  ['paid from here before the bill was approved so, is a deposit', [byApp(BEFORE)], 1000],
  ['paid from here since, is what it asks', [byApp(SINCE)], 500],
  ['paid by hand before its day, is a deposit', [byHand('2026-05-20')], 1000],
  ['paid by hand since its day, is what it asks', [byHand('2026-06-05')], 500],
  ['followed by the other, was a deposit', [byApp(BEFORE), byApp(SINCE)], 1000],
])('of a bill for one half of its paper, the half that was %s', (_, payments, whole) => {
  const asked = { amount: 500, currency: 'EUR', printed: 1000, approvedAt: '2026-06-15T12:00:00Z' };
  expect(wholeOfBill({ ...asked, askedSince: '2026-06-01' }, payments)).toBe(whole);
});

test.each([
  ['from here since', byApp(SINCE), 700],
  ['by hand a week later', byHand('2026-06-22'), 700],
  ['by hand on that day, and listed later', byHand('2026-06-17'), 1000],
])(
  'of a bill that asks for less than its paper, a first part of just the difference that was paid %s',
  (_, payment, whole) => {
    // Payments by hand count as made since approval from 19 June on, so one of 17 June can still
    // be the 300 taken off.
    const asked = { amount: 700, currency: 'EUR', printed: 1000, approvedAt: '2026-06-15T12:00:00Z' };
    expect(wholeOfBill(asked, [{ ...payment, amount: 300 }])).toBe(whole);
  },
);

test.each([
  ['by hand', { ...byHand('2026-06-15'), amount: 400 }, { ...byApp(SINCE), amount: 200 }],
  ['from here', { ...byApp(BEFORE), amount: 400 }, { ...byHand('2026-06-15'), amount: 200 }],
])('a deposit that was paid %s comes before a part of the rest that was paid on the same day', (_, deposit, part) => {
  // In the second case the payment by hand has no time and sorts by the approval's, 12:00, after
  // the deposit of 10:00. Placed first, 200 and then 600 would never make the difference of 400.
  const asked = { amount: 600, currency: 'EUR', printed: 1000, approvedAt: '2026-06-15T12:00:00Z' };
  expect([wholeOfBill(asked, [deposit, part]), wholeOfBill(asked, [part, deposit])]).toEqual([1000, 1000]);
});

test('a bill that was corrected by a credit note comes to its paper, whatever was paid or credited since', () => {
  const asked = { amount: 800, currency: 'EUR', printed: 1000, approvedAt: '2026-06-15T12:00:00Z' };
  const credit = { amount: 200, currency: 'EUR', day: '2026-06-12', isCredit: true };
  // The earlier credit alone makes the difference of 200, so nothing added here may undo that.
  const since = [
    { ...byApp(SINCE), amount: 400 },
    { ...byApp(SINCE), amount: 800 },
    { ...credit, day: '2026-06-20' },
  ];
  expect(since.map((each) => wholeOfBill(asked, [each, credit]))).toEqual([1000, 1000, 1000]);
});

test('a discount of three per cent for early payment leaves nothing to pay, however it was rounded', () => {
  // 3% of 135.5 is 4.065, rounded up to 4.07, which the limit has to admit.
  const rests = [135.5, 201.37, 9401.5].map((total) => {
    const discount = Math.round(total * 3) / 100;
    return restToPay(total, 'EUR', [{ ...byHand('2026-06-15'), amount: total - discount }]);
  });
  expect(rests).toEqual([0, 0, 0]);
});
