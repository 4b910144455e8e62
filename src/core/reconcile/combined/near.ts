/** Payments that differ from their documents' sum for a reason: a tip, a fee, an exchange, or a part that was paid before. */
import { totalAsPaid } from '#core/documents/as-paid';
import { sumBy } from '#shared/collections';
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
import { type Party, type Reading, undisputed } from './party';

/**
 * If somebody has marked an invoice as paid, a late payment is taken for its own as long as nothing else is possible for either of
 * them. It may be any month's, so it doesn't speak against the readings of payments that came in time.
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

/** Readings of one payment for one document, though their sums differ. */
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
 * If somebody has marked an invoice as paid, the payments that name it are its own, however late they came. They may be only a part
 * of it, since the rest may have been paid ahead, as on a pro forma.
 */
export function partReadings({ documents, payments, mayBelong, wasPaid }: Party): Reading[] {
  return documents.filter(wasPaid).flatMap((document) => {
    const named = payments.filter((txn) => mayBelong(document, txn) && isNamed(document, txn));
    const [first] = named;
    if (!first) return [];
    const own = named.filter(({ currency }) => currency === first.currency);
    // Wise adds its fee to each payment.
    const paid = sumBy(own, ({ amount, fee }) => centsOf(amount) - centsOf(fee?.amount ?? 0)) / 100;
    const asked = totalAsPaid({ ...document, paid, paid_in: first.currency, paid_on: first.date });
    const isPossible = paid > 0 && asked !== null && paid <= Math.abs(asked);
    return isPossible ? { documents: [document], payments: own, isCertain: true, isPart: true } : [];
  });
}
