/** The bills that were paid outside the app, and marked as paid, but have no payment yet. */
import { isWagesPaper } from '#core/documents/rights';
import { isStillOpen } from '#core/reconcile/documents';
import { LEAST_PAID_SHARE } from '#core/reconcile/near-sums';
import { sql } from '#core/store/db';
import { indexBy } from '#shared/collections';
import { addDays, utcDay } from '#shared/days';
import { txnKey } from '#shared/txn-key';
import { LISTED_WITHIN } from '../../../earlier/rest';
import { isLikelyPayee, type Paying } from '../../../earlier/same-invoice';
import { askedByBills, billsPaidOutside } from '../../told';
import { billsOfDocuments } from '../papers';

/** Days. Later, whoever wants it matched asks for that. */
const LOOKED_FOR = 90;

/** The last day on which the banks list what was paid by then. */
export const lastDayOf = (day: string) => addDays(day, LISTED_WITHIN);

export type MarkedBill = ReturnType<typeof billsPaidOutside>[number] & {
  /** The payee's bills that nobody has marked yet. They have no document that could keep their payment from this one. */
  waiting: ReturnType<typeof askedByBills>;
};

export function isOfPayee(one: Paying, other: Paying): boolean {
  return one.currency === other.currency && isLikelyPayee(one, other);
}

export function isOfLikeSum(one: Paying, other: Paying): boolean {
  const [less = 0, more = 0] = [one.amount, other.amount].sort((a, b) => a - b);
  return less >= more * LEAST_PAID_SHARE;
}

/** By document, while that has no payment. */
export function openMarkedBills(primary: number): Map<number, MarkedBill> {
  const since = addDays(utcDay(), -LOOKED_FOR);
  // A payslip that was scanned as a bill is matched with the pay.
  const marked = billsPaidOutside(primary).filter(
    ({ markedOn, invoiceNumber }) => markedOn >= since && !isWagesPaper({ invoice_number: invoiceNumber }),
  );
  const open = marked.length > 0 ? askedByBills(primary).filter(({ isOpen }) => isOpen) : [];
  const byId = indexBy(marked, ({ bill }) => bill);
  return new Map(
    [...billsOfDocuments(primary)].flatMap(([documentId, id]) => {
      const bill = byId.get(id);
      if (!bill || !isStillOpen(documentId)) return [];
      return [[documentId, { ...bill, waiting: open.filter((other) => isOfPayee(bill, other)) }]];
    }),
  );
}

/** The payments that the service has tied to such bills, by `txnKey`, each with its bill. */
export function tiedPayments(primary: number) {
  const tied = indexBy(billsPaidOutside(primary), ({ tiedTo }) => tiedTo);
  const rows = sql<{ bank: number; id: string; qzid: string }>(
    'SELECT managed_client_id AS bank, transfer_id AS id, qzid FROM bank_transactions WHERE qzid IN (SELECT value FROM json_each(?))',
  ).all(JSON.stringify([...tied.keys()]));
  return new Map(rows.map(({ bank, id, qzid }) => [txnKey(bank, id), tied.get(qzid)]));
}
