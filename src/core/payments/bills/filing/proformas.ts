/** Whether a pro forma's invoice has come: until then its VAT can't be deducted, and what was paid on it may be a deposit. */
import { askForTheSame } from '#core/documents/likely-copies';
import { type DocumentRow, documentRow } from '#core/documents/rows';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { untilWritten } from '#core/store/until-written';
import { PREPAYMENT } from '#core/vat/law/markers';
import { DROPPED_BILLS } from '#shared/bills/vocabulary';
import { sumBy } from '#shared/collections';
import { isAboutEstimate } from '#shared/document-kinds';
import { areOfOneSupplier, type InvoiceFacts } from '#shared/papers/kinship';
import { bareBill } from '#shared/provisioning/ids';
import { compareText } from '#shared/text';
import { isOneOf, numberOr, parseJson, record, records, text } from '#shared/values';
import { billsPaidOutside, keptBills } from '../told';
import { askedBy, documentsOfBills } from './papers';

/** Of what a pro forma has estimated, its invoice may ask for less. A far smaller one is for something else. */
const LEAST_OF_ESTIMATE = 0.6;

/** An invoice that takes off all that was paid ahead asks for nothing. */
const WHOLE = 'max(coalesce(total, 0), coalesce(subtotal + vat_amount, 0))';

/**
 * Those with VAT that were paid in these days, as To Pay says, and for which Records has no invoices since. Where a bank lists the
 * payment, that is known to lack an invoice.
 */
export function proformasWithoutInvoice(primary: number, from: string, to: string): DocumentRow[] {
  const scope = scopeSql(primary);
  const invoicesSince = sql<InvoiceFacts & { whole: number }>(
    `SELECT vendor_name, supplier_vat_id, ${WHOLE} AS whole
     FROM parsed_invoices WHERE ${scope.sql} AND document_type = 'invoice' AND issue_date >= ? AND currency = ?`,
  );
  const paid = billsPaidOutside(primary).flatMap(({ bill, isProforma, tiedTo, markedOn }) => {
    const isOfDays = from <= markedOn && markedOn <= to;
    const [paper] = (isProforma && !tiedTo && isOfDays && documentsOfBills(primary).get(bill)) || [];
    return (paper && documentRow(paper.id)) ?? [];
  });
  return paid.filter((proforma) => {
    const { issue_date: date, currency, total, vat_amount: vat, linked_transfer_id: payment } = proforma;
    if (payment || vat === 0) return false;
    const since = invoicesSince.all(...scope.args, date, currency).filter((paper) => areOfOneSupplier(paper, proforma));
    return sumBy(since, ({ whole }) => whole) < numberOr(total, 0) * LEAST_OF_ESTIMATE;
  });
}

/** Where VAT is charged, what was paid ahead has an invoice of its own before that of the goods. */
function isForDeposit({ parsed_json }: InvoiceFacts): boolean {
  const items = records(record(parseJson(parsed_json)).lineItems);
  return items.length > 0 && items.every(({ description }) => PREPAYMENT.test(text(description)));
}

/** Whether an invoice of at least that sum came before that day. */
function hadInvoice(proforma: DocumentRow, least: number, day: string | null): boolean {
  const scope = scopeSql(proforma.managed_client_id);
  const between = sql<InvoiceFacts>(`
    SELECT document_type, invoice_number, issue_date, currency, total, supplier_vat_id, vendor_name, parsed_json
    FROM parsed_invoices
    WHERE ${scope.sql} AND document_type = 'invoice' AND issue_date >= ? AND issue_date < ? AND currency = ? AND ${WHOLE} >= ?
  `).all(...scope.args, proforma.issue_date, day, proforma.currency, least);
  return between.some((invoice) => areOfOneSupplier(invoice, proforma) && !isForDeposit(invoice));
}

/** Whether it may be the pro forma for all or a part of an invoice of that day, which is then its first. */
export function isOpenProforma(proforma: DocumentRow, invoice: { issued: string | null; whole: number }): boolean {
  const total = numberOr(proforma.total, 0);
  const isLarge = invoice.whole >= total * LEAST_OF_ESTIMATE;
  return isLarge && !hadInvoice(proforma, Math.min(invoice.whole, total), invoice.issued);
}

/** Those whose own invoice was rejected, as people do once they have paid. Of like invoices, the first is a pro forma's own. */
export const proformasInvoiced = untilWritten((primary: number): ReadonlySet<string> => {
  const bills = keptBills(primary);
  const isDropped = ({ state }: (typeof bills)[number]) => isOneOf(state.state, DROPPED_BILLS);
  const proformas = bills.filter((kept) => kept.state.kind === 'proforma' && !isDropped(kept));
  if (proformas.length === 0 || !bills.some(isDropped)) return new Set();
  // A rejected scan comes after its invoice.
  const placeOf = ({ paper, dropped }: { paper: InvoiceFacts; dropped: boolean }) => `${paper.issue_date} ${dropped}`;
  const invoices = bills
    .map((kept) => ({ paper: askedBy(kept), dropped: isDropped(kept) }))
    .filter(({ paper }) => paper.document_type === 'invoice')
    .toSorted((one, other) => compareText(placeOf(one), placeOf(other)));
  const invoiced = proformas.filter((kept) => {
    const ahead = askedBy(kept);
    // Most are told apart by their sums, which is quick.
    const isAbout = ({ total }: InvoiceFacts) => isAboutEstimate(numberOr(total, 0), numberOr(ahead.total, 0));
    return invoices.find(({ paper }) => isAbout(paper) && askForTheSame(ahead, paper))?.dropped;
  });
  return new Set(invoiced.map(({ object }) => bareBill(object)));
});
