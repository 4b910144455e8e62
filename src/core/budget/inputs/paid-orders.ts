/** Which orders were paid on a paper that never was a bill in To Pay: an invoice in Records, or the slip of a card. */
import { eachInSteps, type Steps } from '#core/base/steps';
import type { DocumentRow } from '#core/documents/rows';
import { billsOfDocuments } from '#core/payments/bills/filing/papers';
import { billState } from '#core/payments/bills/told';
import { type LedgerPayment, matchedTo } from '#core/payments/earlier/ledger';
import { restToPay } from '#core/payments/earlier/rest';
import { orderSupplierReader, type RowOf } from '#core/provisioning/store/records';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { DROPPED_BILLS } from '#shared/bills/vocabulary';
import { minBy, sumBy } from '#shared/collections';
import { toCents } from '#shared/money';
import { BILL_DAYS_AFTER } from '#shared/provisioning/order/billed';
import { fundingOf, isPaidDirectly, isPaidInCash } from '#shared/provisioning/order/budget-money';
import { UNBILLED } from '#shared/provisioning/order/states';
import type { OrderRow } from '#shared/provisioning/records';
import { namesMatch, supplierKeyReader } from '#shared/supplier-names';
import { isOneOf, numberOr, text } from '#shared/values';
import { type DaysAround, type Purchase, purchasesOf } from './cash-orders';

const PAPERS_PER_STEP = 50;
/** Some are paid for as they are ordered. */
const INVOICED_WITHIN: DaysAround = { before: 60, after: BILL_DAYS_AFTER };
/** A slip is of the day on which the goods were paid for. The shop's later ones are for something else. */
const PICKED_UP_WITHIN: DaysAround = { ...INVOICED_WITHIN, after: 7 };
/** By how much a paper may differ from what came, with its VAT or without: no person confirms it. */
const LIKELY_GAP = 0.1;

type Paper = Pick<DocumentRow, 'id' | 'vendor_name' | 'subtotal'> & {
  document_type: 'invoice' | 'receipt';
  currency: string;
  total: number;
  issue_date: string;
};

function mayBePaid({ body }: OrderRow): boolean {
  const isSettled = isPaidDirectly(body) || isPaidInCash(body) || body.links?.bills?.length;
  return isOneOf(body.state, UNBILLED) && !isSettled && fundingOf(body) === 'owner';
}

/** In the order of the index, which is the same on every Mac. There may be many. */
function papersSince(primary: number, day: string): Iterable<Paper> {
  const scope = scopeSql(primary);
  return sql<Paper>(`
    SELECT id, document_type, vendor_name, currency, subtotal, total, issue_date
    FROM parsed_invoices AS document INDEXED BY idx_parsed_invoices_facts
    WHERE ${scope.sql} AND issue_date >= ? AND document_type IN ('invoice', 'receipt') AND total > 0
      AND EXISTS (SELECT 1 FROM document_links WHERE invoice_id = document.id AND status = 'active')
    ORDER BY issue_date, document_type, invoice_number, currency, total
  `).iterate(...scope.args, day);
}

/** Before all has come, only a paper for the whole leaves nothing to wait for. */
function gapOf({ order: { body }, cost }: Purchase, { total, subtotal }: Paper): number {
  const costs = [body.est_minor, body.state === 'part_received' ? body.est_minor : cost];
  const sums = [total, subtotal ?? total].map(toCents);
  return Math.min(...costs.flatMap((each) => sums.map((sum) => Math.abs(sum - each) / each)));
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

/** Takes the payments that have paid all of a paper. A slip may lie beside its invoice, so each is taken for no more than its sum. */
function payer(isKnown: (payment: LedgerPayment) => boolean): (paper: Paper) => string[] {
  const taken = new Map<string, number>();
  return ({ id, total, currency }) => {
    const payments = matchedTo([id]).filter(({ isHere }) => isHere);
    const sums = payments.map((payment) => ({ ...payment, amount: -numberOr(payment.txn.amount, 0) }));
    const asked = total + sumBy(payments, ({ key }) => taken.get(key) ?? 0);
    if (payments.some(isKnown) || restToPay(asked, currency, sums) > 0) return [];
    for (const { key } of payments) taken.set(key, asked);
    return payments.map(({ key }) => key);
  };
}

/**
 * The orders, each with the payments that its paper is matched to. The service ties only some of them, and no bill would ever end the
 * wait. An order whose own bill comes all the same goes by that.
 */
export function* ordersWithPayments(
  primary: number,
  orders: readonly OrderRow[],
  receipts: readonly RowOf<'prov.receipt'>[],
): Steps<OrderRow[]> {
  const waiting = orders.filter(mayBePaid);
  // The last delivery stands last.
  const cameOn = new Map(receipts.map(({ body }) => [body.order, text(body.at).slice(0, 10)]));
  const open = {
    invoice: purchasesOf(waiting, INVOICED_WITHIN, cameOn),
    receipt: purchasesOf(waiting, PICKED_UP_WITHIN, cameOn),
  };
  const [first] = open.invoice;
  if (!first) return [...orders];
  const keyOf = supplierKeyReader();
  const supplierOf = orderSupplierReader(primary);
  const suppliers = new Map(waiting.map((order) => [order, keyOf(supplierOf(order.body))]));
  const paymentsOf = payer(knownPayments(primary, orders));
  const paidBy = new Map<OrderRow, string[]>();
  yield* eachInSteps(papersSince(primary, first.from), PAPERS_PER_STEP, (paper) => {
    const { currency, document_type: type, issue_date: day } = paper;
    const vendor = keyOf(paper.vendor_name);
    if (!vendor) return;
    const near = open[type].filter(
      (each) =>
        !paidBy.has(each.order) &&
        each.from <= day &&
        day <= each.to &&
        each.currency === currency &&
        namesMatch(vendor, suppliers.get(each.order) ?? '') &&
        gapOf(each, paper) <= LIKELY_GAP,
    );
    const likeliest = minBy(near, (each) => gapOf(each, paper));
    const payments = likeliest ? paymentsOf(paper) : [];
    if (likeliest && payments.length > 0) paidBy.set(likeliest.order, payments);
  });
  return orders.map((order) => {
    const txns = paidBy.get(order);
    return txns ? { ...order, body: { ...order.body, links: { ...order.body.links, txns } } } : order;
  });
}
