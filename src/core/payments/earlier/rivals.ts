/** Payments of the same thing that are under way. While there is one, nobody can pay it a second time. */
import { joinPresent } from '#shared/text';
import { isOneOf } from '#shared/values';
import { money2FromUnits } from '#shared/written-money';
import { mayBeAtBank, type PaymentRow } from '../records';
import { type Owed, wantedBy, wholeOf } from './owed';
import { type EarlierPayment, readySinceOf } from './payment';
import { restToPay } from './rest';
import { isSameSum } from './same-invoice';
import { loggedFor } from './sources/logged';
import { recordedFor } from './sources/own-payments';

/** The payments of the same sum that have not ended. Two halves of one invoice are none, as both are owed. */
export function rivalsAmong(
  payments: readonly EarlierPayment[],
  owed: Owed,
  told: readonly string[] = [],
): EarlierPayment[] {
  const certain = payments.filter(({ isMerelyAlike }) => !isMerelyAlike);
  const left = (parts: readonly EarlierPayment[]) => restToPay(wholeOf(owed), owed.currency, parts);
  // Somebody who was told of a deposit, and pays just what that leaves, has taken it for a part of this.
  const taken = payments.filter(({ id, isMerelyAlike }) => isMerelyAlike && told.includes(id));
  const paid = certain.filter(({ standing }) => standing === 'paid');
  const isRest = isSameSum(owed, { ...owed, amount: left([...paid, ...taken]) });
  if (left(isRest ? [...certain, ...taken] : certain) >= owed.amount) return [];
  return certain.filter((each) => isOneOf(each.standing, ['open', 'asked']) && isSameSum(each, owed));
}

/** Whether another payment of the same sum is ready to be sent. That is quick to see, and mostly spares the long search. */
export function isAnotherReady(owed: Owed): boolean {
  const wanted = wantedBy(owed);
  const begun = [...recordedFor(wanted, []).map(({ sent }) => sent), ...loggedFor(wanted)];
  return begun.some((sent) => sent.readySince !== undefined && isSameSum(sent, owed));
}

/**
 * Two payments for one thing can both be ready: approved twice, or begun by two people at once. Each then stops the other,
 * so whoever looks at either is told which one to keep, and everybody the same.
 */
export function stoppedWords(itself: PaymentRow, rival: EarlierPayment): string | null {
  const { amount, currency, how, readySince } = rival;
  if (!readySince || mayBeAtBank(itself)) return null;
  const other = joinPresent([money2FromUnits(amount, currency), how], ' ');
  const way =
    readySinceOf(itself) < readySince
      ? 'Keep this one, which was begun first, and cancel the other under “Payments…” in Banking'
      : 'Cancel this one under “Payments…” in Banking: the other was begun first';
  return `A second payment for this is ready as well (${other}), and each stops the other. ${way}`;
}
