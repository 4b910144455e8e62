/**
 * Documents and payments in one currency that come to the very same sum, also where the payment is lower by what the supplier has
 * credited.
 */
import { range, sumBy, unique, uniqueBy } from '#shared/collections';
import { centsOf, daysAfter, isNamed, isTelling } from '../near-sums';
import { quotesAnother } from '../timing';
import type { Party, Payment, Reading } from './party';

/** With more items than this, some of them make up any sum by chance. */
const MOST_OPEN = 10;

/** Every choice of items that makes exactly the sum. */
export function choicesOf<Item>(items: readonly Item[], cents: (item: Item) => number, whole: number): Item[][] {
  if (items.length > MOST_OPEN) return [];
  return range(2 ** items.length)
    .map((choice) => items.filter((_item, place) => choice & (1 << place)))
    .filter((chosen) => chosen.length > 0 && sumBy(chosen, cents) === whole);
}

/** Readings in which one payment has paid one invoice or several. */
function atOnce({ documents, payments, mayPay }: Party): Reading[] {
  return payments.flatMap((txn) => {
    const possible = documents.filter((document) => mayPay(document, txn));
    const choices = choicesOf(possible, ({ total }) => centsOf(total), centsOf(txn.amount));
    return choices.map((chosen) => {
      const parts = chosen.map(({ total }) => centsOf(total));
      const isCertain =
        isTelling(parts, 2 ** possible.length, txn.currency) || chosen.every((document) => isNamed(document, txn));
      return { documents: chosen, payments: [txn], isCertain };
    });
  });
}

/** Readings in which several payments have paid one invoice. */
function inParts({ documents, payments, paid, mayPay, mayBeDeposit, wasPaid }: Party): Reading[] {
  return documents.flatMap((document) => {
    const isDeposit = (txn: Payment) => mayBeDeposit(document, txn);
    const isSince = (txn: Payment) => Number.isFinite(daysAfter(document, txn));
    const possible = payments.filter((txn) => mayPay(document, txn) || isDeposit(txn));
    const choices = choicesOf(possible, ({ amount }) => centsOf(amount), centsOf(document.total));
    return choices.flatMap((chosen) => {
      const parts = chosen.map(({ amount }) => centsOf(amount));
      const isOdd = (some: readonly number[]) => isTelling(some, 2 ** possible.length, document.currency);
      const isCertain =
        isOdd(parts) ||
        chosen.every((txn) => isNamed(document, txn)) ||
        // Instalments are mostly equal, which proves little. If somebody has said that the invoice was paid, it is enough that they
        // are of an odd sum, include its deposit, or are all that the supplier got since.
        (wasPaid(document) &&
          (isOdd(unique(parts)) || chosen.length === paid.filter(isSince).length || chosen.some(isDeposit)));
      return parts.length > 1 ? { documents: [document], payments: chosen, isCertain } : [];
    });
  });
}

export function exactReadings(party: Party): Reading[] {
  return [...atOnce(party), ...inParts(party)];
}

/** Readings of what somebody has marked as paid, where the payment is lower by one of these credits. */
function readingsLess(credits: readonly number[], txn: Payment, { documents, mayPay, wasPaid }: Party): Reading[] {
  const possible = documents.filter((document) => wasPaid(document) && mayPay(document, txn));
  const named = documents.filter((document) => isNamed(document, txn));
  if (named.length === 0 && possible.some(({ invoiceNumber }) => quotesAnother(txn, invoiceNumber))) return [];
  const readings = credits.flatMap((credit) => {
    const choices = choicesOf(possible, ({ total }) => centsOf(total), centsOf(txn.amount) + credit);
    return choices.map((chosen) => {
      const parts = [credit, ...chosen.map(({ total }) => centsOf(total))];
      const isAlone = isTelling(parts, credits.length * 2 ** possible.length, txn.currency);
      const isCertain = chosen.length === 1 || named.length > 0 || isAlone;
      return { documents: chosen, payments: [txn], isCertain, credited: credit };
    });
  });
  return readings.filter((reading) => named.every((document) => reading.documents.includes(document)));
}

export function creditedReadings(party: Party): Reading[] {
  const { documents, payments, wasPaid, creditsFor } = party;
  const inEachCurrency = uniqueBy(documents.filter(wasPaid), ({ currency }) => currency);
  return inEachCurrency.flatMap((document) => {
    const own = payments.filter(({ currency }) => currency === document.currency);
    const credits = own.length > 0 ? creditsFor(document) : [];
    if (credits.length === 0) return [];
    return own.flatMap((txn) => readingsLess(credits, txn, party));
  });
}
