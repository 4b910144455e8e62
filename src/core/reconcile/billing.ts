/** Monthly invoices over one sum look alike, and so do their payments. What else is known of them tells which belongs to which. */
import type { DocumentRow, LinkRow } from '#core/documents/rows';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { partyName } from '#shared/bank-records';
import { getOrCreate, uniqueBy } from '#shared/collections';
import { daysBetween, monthOf } from '#shared/days';
import { toCents } from '#shared/money';
import { supplierKey } from '#shared/supplier-names';
import type { MatchTransaction } from './candidates';

/** A supplier's invoices over one sum. */
interface Bills {
  /** The first day of each month on which one was issued, in order. */
  issued: string[];
  /** How many days after its issue each was paid, where a person has matched the payment. */
  delays: number[];
}

interface BillRow extends Pick<DocumentRow, 'vendor_name'> {
  total: number;
  issued: string;
  linkedBy: LinkRow['created_by'] | null;
  paid: string | null;
}

export type Billing = (txn: MatchTransaction) => {
  /**
   * By how many days the payment is off the supplier's usual delay. Null if it is far off, and so for another invoice, or if no
   * delay is known.
   */
  offUsual(issued: string): number | null;
  isDisputed(issued: string): boolean;
};

/** In days, how much later or earlier than usual a regular payment may be made. */
const SAME_DELAY = 7;

function billKey(party: string | null, amount: number): string {
  return `${supplierKey(party)}|${toCents(Math.abs(amount))}`;
}

/**
 * Loads each supplier's invoices, by their sum. Those from before the ledger begins are left out, since it can't show their
 * payments.
 */
function loadBills(mcId: number): Map<string, Bills> {
  const [scope, ledger] = [scopeSql(mcId, 'doc.managed_client_id'), scopeSql(mcId)];
  const rows = sql<BillRow>(`
    SELECT doc.vendor_name, doc.total, doc.issue_date AS issued, link.created_by AS linkedBy, txn.date AS paid
    FROM parsed_invoices AS doc
    LEFT JOIN document_links AS link ON link.invoice_id = doc.id AND link.status = 'active' AND link.created_by = 'manual'
    LEFT JOIN bank_transactions AS txn USING (managed_client_id, transfer_id)
    WHERE ${scope.sql} AND doc.document_type = 'invoice' AND doc.total <> 0 AND (
      txn.date IS NOT NULL OR doc.issue_date >= (SELECT min(date) FROM bank_transactions WHERE ${ledger.sql})
    )
    ORDER BY doc.issue_date
  `).all(...scope.args, ...ledger.args);
  const bills = new Map<string, Bills>();
  for (const { vendor_name, total, issued, linkedBy, paid } of rows) {
    const own = getOrCreate(bills, billKey(vendor_name, total), () => ({ issued: [], delays: [] }));
    own.issued.push(issued);
    if (linkedBy && paid) own.delays.push(daysBetween(issued, paid));
  }
  for (const own of bills.values()) own.issued = uniqueBy(own.issued, monthOf);
  return bills;
}

/**
 * Whether the payment may be for an earlier invoice, since more invoices than payments came before this one. It isn't if an earlier
 * one was paid after the same delay while nothing else was owed: then that is how this supplier is paid.
 */
function isDisputed(issued: string, delay: number, bills: readonly string[], payments: readonly string[]): boolean {
  const earlier = bills.filter((day) => monthOf(day) < monthOf(issued));
  const paidBefore = (day: string) => payments.filter((paid) => paid >= (earlier[0] ?? '') && paid < day).length;
  if (paidBefore(issued) >= earlier.length) return false;
  return !earlier.some(
    (day, index) =>
      paidBefore(day) >= index && payments.some((paid) => Math.abs(daysBetween(day, paid) - delay) <= SAME_DELAY),
  );
}

export function billingOf(mcId: number, transactions: readonly MatchTransaction[]): Billing {
  const bills = loadBills(mcId);
  const keyOf = (txn: MatchTransaction) => billKey(partyName(txn), txn.amount);
  const payments = new Map<string, string[]>();
  for (const txn of bills.size > 0 ? transactions : []) {
    const key = keyOf(txn);
    if (bills.has(key) && txn.date) getOrCreate(payments, key, () => []).push(txn.date);
  }
  return (txn) => {
    const key = keyOf(txn);
    const own = bills.get(key);
    const delayOf = (issued: string) => daysBetween(issued, txn.date ?? '');
    return {
      offUsual: (issued) => {
        const off = Math.min(...(own?.delays ?? []).map((delay) => Math.abs(delay - delayOf(issued))));
        return off <= SAME_DELAY ? off : null;
      },
      isDisputed: (issued) =>
        own !== undefined && isDisputed(issued, delayOf(issued), own.issued, payments.get(key) ?? []),
    };
  };
}
