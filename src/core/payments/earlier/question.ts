/** What whoever pays reads of earlier payments, and is told of the rest. */
import { unique } from '#shared/collections';
import { joinPresent } from '#shared/text';
import { numberOr } from '#shared/values';
import { money2FromUnits } from '#shared/written-money';
import type { PaidBefore } from '../records';
import { type Owed, totalOnPaper, wholeOf } from './owed';
import type { EarlierPayment } from './payment';
import { comeTo, restOf, wholeOfBill } from './rest';
import { earlierWords } from './words';

const DOUBT = 'That may have been for something else';
const DEPOSIT_DOUBT = `${DOUBT}, or a deposit, and this is the rest`;
/** Says how to end the question, as people would get used to one that comes again and again. */
const UNTIL_MATCHED = 'it is asked about until it is matched to its invoice';

const isCertain = ({ isMerelyAlike }: EarlierPayment) => !isMerelyAlike;

function doubtOf({ amount, currency }: Owed, payments: readonly EarlierPayment[]): string | false {
  if (payments.some(isCertain)) return false;
  const deposits = payments.filter(({ isDeposit }) => isDeposit);
  const isSumOfAll = payments.length > 1 && comeTo(amount, currency, payments);
  if (deposits.length === 0)
    return isSumOfAll ? `Together that is exactly ${money2FromUnits(amount, currency)}. ${DOUBT}` : DOUBT;
  // A deposit that was only marked as paid has no day, and there is no payment that could be matched to its invoice.
  return deposits.some(({ day }) => day) ? `${DEPOSIT_DOUBT}: ${UNTIL_MATCHED}` : DEPOSIT_DOUBT;
}

/** A bill may ask only for what these payments have left of its paper. It then comes to more than it asks for. */
function wholeBeside(owed: Owed, payments: readonly EarlierPayment[]): number {
  return owed.asked ? wholeOfBill(owed.asked, payments) : wholeOf(owed);
}

/** What is still owed, where a paper says what the whole is. A sum that was typed may be the whole or the rest. */
function restWords(owed: Owed, payments: readonly EarlierPayment[]): string | false {
  if (totalOnPaper(owed) === null) return false;
  const taken = payments.filter((each) => isCertain(each) && each.standing === 'paid');
  const total = wholeBeside(owed, taken);
  const open = numberOr(restOf(total, owed.currency, taken), 0);
  // A payment that is merely alike, such as a deposit on a pro forma, may have paid some of the rest.
  const isOwed = payments.every(isCertain) ? 'is still owed' : 'may still be owed';
  return (
    open > 0 &&
    open < total &&
    `${money2FromUnits(open, owed.currency)} of ${money2FromUnits(total, owed.currency)} ${isOwed}`
  );
}

function leftBy(owed: Owed, payments: readonly EarlierPayment[]): Omit<PaidBefore, 'earlier' | 'told'> {
  const left = (paid: readonly EarlierPayment[]) => restOf(wholeBeside(owed, paid), owed.currency, paid);
  const least = left(payments);
  const mayBeWhole = least === 0;
  const certain = payments.filter(isCertain);
  const isMerelyAlike = certain.length === 0;
  if (!isMerelyAlike) {
    const rest = numberOr(left(certain), 0);
    return { isMerelyAlike, rest, mayBeWhole, mayBePart: !mayBeWhole, mayBeLeft: numberOr(least, 0) };
  }
  // If all are merely alike, such as the deposits for several orders, hardly more than one of them is for this.
  const parts = payments.filter((one) => left([one]) !== 0);
  const mayBePart = parts.length > 0 && payments.every((one) => one.sharesOnlyPayee || parts.includes(one));
  const mayBeLeft = parts.length === 1 ? numberOr(left(parts), 0) : 0;
  return { isMerelyAlike, rest: 0, mayBeWhole: mayBeWhole || parts.length < payments.length, mayBePart, mayBeLeft };
}

/** Null once the person was told of all these payments. `why` tells why their bank couldn't say what became of them. */
export function questionOf(
  owed: Owed,
  payments: readonly EarlierPayment[],
  told: readonly string[],
  why?: string,
): PaidBefore | null {
  const ids = payments.map(({ id }) => id);
  if (ids.every((id) => told.includes(id))) return null;
  const words = [earlierWords(payments, owed), doubtOf(owed, payments), why, restWords(owed, payments)];
  return { earlier: `${joinPresent(words, '. ')}.`, ...leftBy(owed, payments), told: unique([...told, ...ids]) };
}
