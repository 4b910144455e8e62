/** Payments of the same thing that are under way. Nobody pays beside one. */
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

/** What is of the same sum and has not ended, unless both are parts of one invoice, such as its halves. */
export function rivalsAmong(
  payments: readonly EarlierPayment[],
  owed: Owed,
  told: readonly string[] = [],
): EarlierPayment[] {
  const certain = payments.filter(({ isMerelyAlike }) => !isMerelyAlike);
  const left = (parts: readonly EarlierPayment[]) => restToPay(wholeOf(owed), owed.currency, parts);
  // Who pays just what a deposit has left of it has taken that for a part.
  const taken = payments.filter(({ id, isMerelyAlike }) => isMerelyAlike && told.includes(id));
  const paid = certain.filter(({ standing }) => standing === 'paid');
  const isRest = isSameSum(owed, { ...owed, amount: left([...paid, ...taken]) });
  if (left(isRest ? [...certain, ...taken] : certain) >= owed.amount) return [];
  return certain.filter((each) => isOneOf(each.standing, ['open', 'asked']) && isSameSum(each, owed));
}

/** Whether another payment of the same sum is ready. Mostly none is, which spares reading all that the payee was ever paid. */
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
