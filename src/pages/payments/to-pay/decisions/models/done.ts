/** What is said once a bill is approved. */
import type { ConfirmationWay } from '#core/identity/payment-key';
import { timeIn } from '#shared/zones';
import type { Bill, Seat } from './records';
import {
  accountWords,
  amountOf,
  factsOf,
  isApproved,
  isOpen,
  isToReview,
  PAY_AT_BANK,
  payerOf,
  paysWords,
  sumWords,
  theBill,
} from './words';

export type DoneBanner = ReturnType<typeof doneBanner>;

/**
 * The leading space lets the phrase be glued straight onto the payee's name; with a null `via`
 * nothing is added.
 */
const KEY_WORDS = { touch_id: ' with Touch ID', passkey: ' with your passkey' };

/**
 * `bill` gives the sentence and the currency, while `open` gives the counts. `at` is told in the
 * zone of the seat: 12:05Z in October reads 14:05 in Monaco.
 */
export function doneBanner(bill: Bill, seat: Seat, open: readonly Bill[], via: ConfirmationWay | null, at: string) {
  const { kind, payee, from, currency } = bill;
  const { canPay, tz } = seat;
  const time = timeIn(at, tz);
  const what =
    kind === 'apa_refund'
      ? `the APA refund of ${amountOf(bill)} to ${payee || 'the charterer'}`
      : `${theBill(bill)} of ${amountOf(bill)} from ${payee || 'the payee'}`;
  const paid = `It stays in To Pay until ${payerOf(seat)} pays it${from === 'apa' ? ' from the APA account' : ''}.`;
  // Where nobody may pay, `paid` would name a payer who does not exist, so the words about the
  // bank take its place.
  const waits = seat.hasNoPayer ? PAY_AT_BANK : paid;
  // The list may still carry withdrawn bills, which would otherwise swell both the count and the
  // sum.
  const waiting = open.filter(isOpen);
  const count = String(waiting.length);
  return {
    chip: canPay ? `Approved ${time}` : `Approved · ${payerOf(seat)} pays`,
    title: `You approved ${what}${via ? KEY_WORDS[via] : ''} at ${time}.`,
    text: canPay ? 'You pay it on its due date; approving never pays by itself.' : waits,
    summary: factsOf(
      ['Bills', waiting.length > 0 ? `${count} · ${sumWords(waiting, currency)}` : count],
      ['To review', String(open.filter(isToReview).length)],
      ['Approved, not paid yet', `${open.filter(isApproved).length} · ${paysWords(seat)} each on its due date`],
    ),
    note: `Approval never pays by itself: ${paysWords(seat)} from ${accountWords(seat, from, currency)}.`,
  };
}
