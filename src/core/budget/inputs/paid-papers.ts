/** What the banks have paid on papers that never were bills in To Pay: invoices in Records, and the slips of cards. */
import { eachInSteps, type Steps } from '#core/base/steps';
import type { DocumentRow } from '#core/documents/rows';
import { billsOfDocuments } from '#core/payments/bills/filing/papers';
import { billState } from '#core/payments/bills/told';
import { type LedgerPayment, matchedTo } from '#core/payments/earlier/ledger';
import { restToPay } from '#core/payments/earlier/rest';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { DROPPED_BILLS } from '#shared/bills/vocabulary';
import { sumBy } from '#shared/collections';
import { toCents } from '#shared/money';
import type { OrderRow } from '#shared/provisioning/records';
import { isOneOf, numberOr } from '#shared/values';

const PAPERS_PER_STEP = 50;

export type Paper = Pick<DocumentRow, 'id' | 'vendor_name' | 'subtotal'> & {
  document_type: 'invoice' | 'proforma' | 'receipt';
  currency: string;
  total: number;
  issue_date: string;
};

export interface PaidPaper {
  paper: Paper;
  paid_minor: number;
  /** The payments, by their banks' ids. */
  txns: readonly string[];
}

/** In the order of the index, which is the same on every Mac. There may be many. */
function papersSince(primary: number, day: string): Iterable<Paper> {
  const scope = scopeSql(primary);
  return sql<Paper>(`
    SELECT id, document_type, vendor_name, currency, subtotal, total, issue_date
    FROM parsed_invoices AS document INDEXED BY idx_parsed_invoices_facts
    WHERE ${scope.sql} AND issue_date >= ? AND document_type IN ('invoice', 'proforma', 'receipt') AND total > 0 AND currency NOTNULL
      AND EXISTS (SELECT 1 FROM document_links WHERE invoice_id = document.id AND status = 'active')
    ORDER BY issue_date, document_type, invoice_number, currency, total
  `).iterate(...scope.args, day);
}

/** Whether a payment is for a bill, or for an order that names it by its program id or its bank's. */
function knownPayments(primary: number, orders: readonly OrderRow[]) {
  const named = new Set(orders.flatMap(({ body }) => body.links?.txns ?? []));
  const billOf = billsOfDocuments(primary);
  const documents = sql<number>(
    "SELECT invoice_id FROM document_links WHERE managed_client_id = ? AND transfer_id = ? AND status = 'active'",
  ).pluck();
  const programId = sql<string | null>(
    'SELECT qzid FROM bank_transactions WHERE managed_client_id = ? AND transfer_id = ?',
  ).pluck();
  // What was rejected and kept in Records is paid from there.
  const isOfBill = (document: number) => {
    const bill = billOf.get(document);
    return bill !== undefined && !isOneOf(billState(primary, bill), DROPPED_BILLS);
  };
  return ({ mcId, key }: LedgerPayment): boolean =>
    named.has(key) || named.has(programId.get(mcId, key) ?? '') || documents.all(mcId, key).some(isOfBill);
}

/** The wanted ones since a day, the earliest first. */
export function* paidPapers(
  primary: number,
  since: string,
  orders: readonly OrderRow[],
  isWanted: (paper: Paper) => boolean,
): Steps<PaidPaper[]> {
  const isKnown = knownPayments(primary, orders);
  const papers: PaidPaper[] = [];
  // A slip may lie beside its invoice, so each payment counts for no more than its sum.
  const counted = new Map<string, number>();
  yield* eachInSteps(papersSince(primary, since), PAPERS_PER_STEP, (paper) => {
    const payments = isWanted(paper) ? matchedTo([paper.id]).filter(({ isHere }) => isHere) : [];
    if (payments.length === 0 || payments.some(isKnown)) return;
    const sums = payments.map((payment) => ({ ...payment, amount: -numberOr(payment.txn.amount, 0) }));
    const before = sumBy(payments, ({ key }) => counted.get(key) ?? 0);
    const paid = paper.total - restToPay(paper.total + before, paper.currency, sums);
    if (paid <= 0) return;
    for (const { key } of payments) counted.set(key, before + paid);
    papers.push({ paper, paid_minor: toCents(paid), txns: payments.map(({ key }) => key) });
  });
  return papers;
}
