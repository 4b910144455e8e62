/** Gathers what there is of each supplier, and what tells which of the payments its documents may have. */
import { unlinkedPayments } from '#core/documents/links/decisions';
import { creditsLeft, takenTogether } from '#core/payments/earlier/sources/credits';
import { partyName } from '#shared/bank-records';
import { sumBy, unique } from '#shared/collections';
import { daysBetween } from '#shared/days';
import { toCents } from '#shared/money';
import { supplierKey } from '#shared/supplier-names';
import { txnKey } from '#shared/txn-key';
import { isAbroad, scoreCurrency, scoreDirection } from '../candidates';
import type { DocumentToMatch } from '../documents';
import { type Dealings, daysAfter, exchangedFor, wentToItsAccount } from '../near-sums';
import { loadDeposits } from '../strict/payments';
import type { Bounds, Payment, PaymentTests } from './party';

/** In days, how long after an invoice its parts may be paid. A later one may be for the next invoice. */
const PAID_WITHIN = 30;
/**
 * The same for what somebody has marked as paid. Invoices that are paid together at the end of a month wait until the last one is
 * due.
 */
const MARKED_WITHIN = 60;
/** In days, how long before an invoice its deposit may be paid. A yard asks for that long before the work. */
const AHEAD_WITHIN = 300;

export function paymentTests(mcId: number, { mayBePaidBy, wasPaid }: Bounds): PaymentTests {
  const unlinked = unlinkedPayments(mcId);
  const deposits = loadDeposits(mcId);
  const mayBelong = (document: DocumentToMatch, txn: Payment) =>
    scoreDirection(document, txn) === 1 &&
    mayBePaidBy(document, txn) &&
    !unlinked.get(document.id)?.has(txnKey(txn.bankMc, txn.id));
  return {
    wasPaid,
    mayBelong,
    mayPay: (document, txn) =>
      scoreCurrency(document, txn) === 1 &&
      daysAfter(document, txn) <= (wasPaid(document) ? MARKED_WITHIN : PAID_WITHIN) &&
      mayBelong(document, txn),
    mayBeDeposit: (document, txn) => {
      const isAhead = deposits.has(txnKey(txn.bankMc, txn.id));
      const ahead = isAhead ? daysBetween(txn.date ?? '', document.issueDate ?? '') : 0;
      return ahead > 0 && ahead <= AHEAD_WITHIN && !isAbroad(document, txn) && mayBelong(document, txn);
    },
    creditsFor: ({ vendor, currency }) => {
      const payee = { beneficiaryName: vendor.name, beneficiaryIban: vendor.iban, currency: currency ?? '', amount: 0 };
      const taken = takenTogether(creditsLeft({ ...payee, mcId, copies: [] }));
      return unique(taken.map((credits) => toCents(sumBy(credits, ({ amount }) => amount))));
    },
  };
}

/**
 * The dealings with each supplier. They include payments that the bank knows by another name, if they may be for an invoice that
 * somebody has marked as paid.
 */
export function* dealingsIn(
  documents: readonly DocumentToMatch[],
  transactions: readonly Payment[],
  { isFree, wasPaid }: Pick<Bounds, 'wasPaid'> & { isFree(txn: Payment): boolean },
): Generator<Dealings> {
  const byParty = Map.groupBy(documents, ({ vendor }) => supplierKey(vendor.name));
  byParty.delete('');
  const partyOf = (txn: Payment) => supplierKey(partyName(txn));
  const payments = Map.groupBy(transactions, partyOf);
  const isOfOthers = (txn: Payment) => isFree(txn) && !byParty.has(partyOf(txn));
  const others = documents.some(wasPaid) ? transactions.filter(isOfOthers) : [];
  for (const [name, own] of byParty) {
    const elsewhere = own
      .filter(wasPaid)
      .flatMap((document) => [
        ...exchangedFor(document, others),
        ...others.filter((txn) => wentToItsAccount(document, txn)),
      ]);
    const paid = unique([...(payments.get(name) ?? []), ...elsewhere]);
    yield { documents: own, payments: paid.filter(isFree), paid };
  }
}
