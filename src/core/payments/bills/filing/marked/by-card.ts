/** Marked bills for what was bought by card before: they have no payment of their sum, so each purchase is matched to them. */
import type { Steps } from '#core/base/steps';
import { linkDocument } from '#core/documents/links';
import type { LinkRow } from '#core/documents/rows';
import { isStillOpen } from '#core/reconcile/documents';
import { loadClaims, loadHalves } from '#core/reconcile/strict/payments';
import { sql } from '#core/store/db';
import { addDays, utcDay } from '#shared/days';
import { txnKey } from '#shared/txn-key';
import { text } from '#shared/values';
import { billedTogether, MONTH_BILLED_WITHIN } from '../../../earlier/bought-by-card';
import type { LedgerPayment } from '../../../earlier/ledger';
import { comeTo } from '../../../earlier/rest';
import type { Paying } from '../../../earlier/same-invoice';
import { sentTo, wentTo } from '../../../earlier/sources/to-payee';
import { lastDayOf, type MarkedBill, tiedPayments } from './bills';

/** Days. */
const BOUGHT_WITHIN = 90;

/** The one purchase that an invoice is for. For some days, that may be for a like one that isn't listed yet. */
function boughtAlone<Bought extends ReturnType<typeof sentTo>[number]>(
  owed: Paying & { issued: string },
  bought: readonly (Bought & { isAtTill: boolean })[],
): Bought[] {
  const latest = lastDayOf(owed.issued);
  if (utcDay() <= latest) return [];
  const alike = bought.filter(
    (payment) =>
      payment.isAtTill &&
      addDays(owed.issued, -MONTH_BILLED_WITHIN) <= text(payment.day) &&
      text(payment.day) <= latest &&
      comeTo(owed.amount, owed.currency, [{ ...payment, amount: payment.left }]) &&
      wentTo(owed, payment),
  );
  return alike.length === 1 ? alike : [];
}

export function* matchBoughtByCard(primary: number, marked: ReadonlyMap<number, MarkedBill>): Steps {
  const [halves, claims, tied] = [loadHalves(primary), loadClaims(primary), tiedPayments(primary)];
  // The slip mostly comes before the shop's invoice, and keeps the payment from that. So does a name that a till abroad cuts off.
  const isOpenFor = (bill: MarkedBill, { mcId, key, currency }: LedgerPayment) => {
    const payment = txnKey(mcId, key);
    return halves.get(payment) === 'receipt' || (currency !== bill.currency && !claims.has(payment));
  };
  for (const [documentId, bill] of marked) {
    if (!bill.issueDate || bill.isProforma || bill.tiedTo || !isStillOpen(documentId)) continue;
    const owed = { ...bill, paperType: 'invoice', issued: bill.issueDate };
    const bought = sentTo(primary, owed, addDays(bill.issueDate, -BOUGHT_WITHIN))
      .filter(({ mcId, key, day }) => text(day) <= lastDayOf(bill.markedOn) && !tied.has(txnKey(mcId, key)))
      .map((payment) => ({ ...payment, isAtTill: Boolean(payment.txn.cardLast4) }));
    const together = billedTogether(owed, bill.issueDate, bought);
    const open = bought.filter((payment) => isOpenFor(bill, payment));
    const purchases = together.length > 0 ? together : boughtAlone(owed, open);
    for (const { mcId, key, left, currency } of purchases) {
      const part = { allocatedAmount: left, allocatedCurrency: currency };
      linkDocument(documentId, key, { by: 'auto', force: true, txnMc: mcId, ...part });
      halves.delete(txnKey(mcId, key));
      claims.set(txnKey(mcId, key), documentId);
    }
    yield;
  }
}

/** The links that this has made. Beside other payments they are parts, which stay. */
export function linksByCard(documentId: number): LinkRow[] {
  const links = sql<LinkRow & { isGuess: number }>(`
    SELECT link.*, created_by = 'auto' AND allocated_amount NOTNULL
      AND iif(json_valid(data), data ->> 'cardLast4', NULL) NOTNULL AS isGuess
    FROM document_links AS link LEFT JOIN bank_transactions AS txn USING (managed_client_id, transfer_id)
    WHERE invoice_id = ? AND status = 'active'
  `).all(documentId);
  return links.every(({ isGuess }) => isGuess) ? links : [];
}
