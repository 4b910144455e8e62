/** Payments that come to another sum than their documents, for a reason: a tip, a fee, an exchange, or a part that was paid before. */
import { totalAsPaid } from '#core/documents/as-paid';
import { comeTo } from '#core/payments/earlier/rest';
import { sumBy, unique } from '#shared/collections';
import { isAbroad } from '../candidates';
import type { DocumentToMatch } from '../documents';
import {
  centsOf,
  daysAfter,
  isNamed,
  isNear,
  isOwn,
  isPlainlyExchanged,
  mayBeExchangedFor,
  SHOWN_WITHIN,
} from '../near-sums';
import { areAllSince, MARKED_WITHIN, type Party, type Payment, type Reading, undisputed } from './party';

/**
 * Once somebody has said that an invoice was paid, a late payment is its own, too, if nothing else is possible for either. It may be
 * of any month, so it doesn't speak against the near ones.
 */
function lateReadings({ documents, payments, mayBelong, wasPaid }: Party, near: readonly Reading[]): Reading[] {
  if (!documents.some(wasPaid)) return [];
  const possible = documents.flatMap((document) =>
    payments
      .filter((txn) => mayBelong(document, txn) && mayBeExchangedFor(document, txn))
      .map((txn) => {
        const isLate = daysAfter(document, txn) > SHOWN_WITHIN;
        const isCertain = isLate && wasPaid(document) && isPlainlyExchanged(document, txn);
        return { documents: [document], payments: [txn], isCertain };
      }),
  );
  return undisputed([...near, ...possible]).filter((reading) => reading.isCertain && !near.includes(reading));
}

/** One payment for one document, though it is of another sum. */
export function nearReadings(party: Party): Reading[] {
  const { documents, payments, mayBelong, shownTo } = party;
  const near = documents.flatMap((document) =>
    payments
      .filter((txn) => mayBelong(document, txn) && isNear(document, txn, shownTo))
      .map((txn) => ({ documents: [document], payments: [txn], isCertain: isOwn(document, txn, party) })),
  );
  return [...near, ...lateReadings(party, near)];
}

/**
 * Once somebody has said that an invoice was paid, what names it is its own, however late it came. It may be only a part: the rest was
 * paid ahead, as on a pro forma.
 */
export function partReadings({ documents, payments, mayBelong, wasPaid }: Party): Reading[] {
  return documents.filter(wasPaid).flatMap((document) => {
    const named = payments.filter((txn) => mayBelong(document, txn) && isNamed(document, txn));
    const [first] = named;
    if (!first) return [];
    const own = named.filter(({ currency }) => currency === first.currency);
    // Wise adds its fee to each.
    const paid = sumBy(own, ({ amount, fee }) => centsOf(amount) - centsOf(fee?.amount ?? 0)) / 100;
    const asked = totalAsPaid({ ...document, paid, paid_in: first.currency, paid_on: first.date });
    const isPossible = paid > 0 && asked !== null && paid <= Math.abs(asked);
    return isPossible ? { documents: [document], payments: own, isCertain: true, isPart: true } : [];
  });
}

/** Whether payments come to a sum in another currency, but for what the bank takes. */
function comeToAbroad(total: number, currency: string | null, payments: readonly Payment[]): boolean {
  const paid = payments.map(({ amount, currency, date }) => ({ amount: Math.abs(amount), currency, day: date }));
  return currency !== null && comeTo(total, currency, paid);
}

/**
 * Of payments from another currency: those that make up a marked invoice, as a deposit with the rest or all that its supplier got since,
 * and one for several invoices, which it names or which are all that somebody has marked.
 */
export function exchangedReadings(party: Party): Reading[] {
  const { documents, payments, mayBelong, mayBeDeposit, wasPaid } = party;
  const isTimely = (document: DocumentToMatch, txn: Payment) =>
    daysAfter(document, txn) <= MARKED_WITHIN && mayBelong(document, txn);
  const inParts = documents.filter(wasPaid).flatMap((document) => {
    const parts = payments.filter((txn) => isTimely(document, txn));
    const deposits = payments.filter((txn) => mayBeDeposit(document, txn));
    const choices = deposits.flatMap((deposit) => [[deposit], ...parts.map((rest) => [deposit, rest])]);
    if (parts.length > 1 && areAllSince(document, parts, party)) choices.push(parts);
    return choices
      .filter((chosen) => chosen.some((txn) => isAbroad(document, txn)))
      .filter((chosen) => comeToAbroad(centsOf(document.total) / 100, document.currency, chosen))
      .map((chosen) => ({ documents: [document], payments: chosen, isCertain: true }));
  });
  const atOnce = payments.flatMap((txn) => {
    const possible = documents.filter((document) => isAbroad(document, txn) && isTimely(document, txn));
    const named = possible.filter((document) => isNamed(document, txn));
    const chosen = named.length > 1 ? named : possible.filter(wasPaid);
    const [currency = null, ...others] = unique(chosen.map((document) => document.currency));
    const total = sumBy(chosen, (document) => centsOf(document.total)) / 100;
    const isSum = chosen.length > 1 && others.length === 0 && comeToAbroad(total, currency, [txn]);
    return isSum ? { documents: chosen, payments: [txn], isCertain: true } : [];
  });
  return [...inParts, ...atOnce];
}
