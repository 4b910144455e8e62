/** What the payee's bills that were paid outside the app, and marked as paid, account for. */
import { primaryOf } from '#core/store/companies';
import { addDays } from '#shared/days';
import { compareText } from '#shared/text';
import { text } from '#shared/values';
import { billsPaidOutside } from '../bills/filing/papers';
import type { Copy } from './owed';
import { isLikelyPayee, isSameSum, type Paying } from './same-invoice';

/** Days. Banks list some payments later than people mark their bills. */
const LISTED_WITHIN = 3;

/**
 * Of these payments to the payee, one for each such bill: the first that was of its sum. One that has a paper, such as a pro forma,
 * comes after all others.
 */
export function markedAsPaid<Payment extends Paying & { day: string | null; copy?: Copy }>(
  payee: Paying & { mcId: number },
  payments: readonly Payment[],
): ReadonlySet<Payment> {
  if (payments.length === 0) return new Set();
  const placeOf = ({ copy, day }: Payment) => `${copy ? 1 : 0} ${text(day)}`;
  const open = payments.toSorted((one, other) => compareText(placeOf(one), placeOf(other)));
  const bills = billsPaidOutside(primaryOf(payee.mcId)).filter((bill) => isLikelyPayee(payee, bill));
  const inOrder = bills.sort((one, other) => compareText(one.markedOn, other.markedOn));
  const marked = inOrder.flatMap((bill) => {
    const latest = addDays(bill.markedOn, LISTED_WITHIN);
    const index = open.findIndex((payment) => isSameSum(payment, bill) && text(payment.day) <= latest);
    return index < 0 ? [] : open.splice(index, 1);
  });
  return new Set(marked);
}
