/** What rejected bills have left in Records: their own papers, and the credit notes that take them back. */
import type { DocumentRow } from '#core/documents/rows';
import { primaryOf } from '#core/store/companies';
import { sql } from '#core/store/db';
import { untilWritten } from '#core/store/until-written';
import { DROPPED_BILLS } from '#shared/bills/vocabulary';
import { areOfOneSupplier, type InvoiceFacts, kinshipOf } from '#shared/papers/kinship';
import { isOneOf, text } from '#shared/values';
import { billState, keptBills } from '../told';
import { askedBy, billsOfDocuments, documentOfBill, factsOf } from './papers';

/**
 * Those of these documents with which people began to pay a bill that they then rejected, and which nothing has paid since. To a
 * colleague's device such a paper comes as any other, so only the log tells whose it is.
 */
export function papersOfRejected(invoiceIds: readonly number[]): ReadonlySet<number> {
  const unpaid = sql<{ id: number; mcId: number }>(`
    SELECT id, managed_client_id AS mcId FROM parsed_invoices
    WHERE id IN (SELECT value FROM json_each(?)) AND id IN (SELECT source_invoice_id FROM outgoing_payments)
      AND NOT EXISTS (SELECT 1 FROM document_links WHERE invoice_id = parsed_invoices.id AND status = 'active')
  `).all(JSON.stringify(invoiceIds));
  const rejected = unpaid.filter(({ id, mcId }) => {
    const primary = primaryOf(mcId);
    const bill = billsOfDocuments(primary).get(id);
    return bill !== undefined && isOneOf(billState(primary, bill), DROPPED_BILLS);
  });
  return new Set(rejected.map(({ id }) => id));
}

/** The invoices that people have turned down, and not merely a copy or a reminder of another bill. */
const rejectedBills = untilWritten((primary: number) => {
  const bills = keptBills(primary).map((kept) => {
    const isRejected = isOneOf(kept.state.state, DROPPED_BILLS);
    return { ...askedBy(kept), facts: factsOf(kept), isRejected };
  });
  const isCopy = (bill: InvoiceFacts) =>
    bills.some(
      (other) =>
        !other.isRejected &&
        other.total === bill.total &&
        isOneOf(kinshipOf(other, bill), ['one', 'alike', 'numbered']),
    );
  return bills.filter((bill) => bill.isRejected && bill.document_type !== 'credit_note' && !isCopy(bill));
});

/**
 * Whether a credit note is for just what a rejected bill had asked for. Without a document of its invoice, there is no deduction that it
 * could lower, nor anything to pay.
 */
export function takesBackRejected(primary: number, note: InvoiceFacts): boolean {
  return rejectedBills(primary).some(
    (bill) =>
      Math.abs(note.total ?? 0) === bill.total &&
      note.currency === bill.currency &&
      text(note.issue_date) >= text(bill.issue_date) &&
      areOfOneSupplier(note, bill) &&
      documentOfBill(primary, bill.facts) === null,
  );
}

/** Those of these documents that are such credit notes. */
export function creditsOfRejected(invoiceIds: readonly number[]): number[] {
  const notes = sql<InvoiceFacts & Pick<DocumentRow, 'id' | 'managed_client_id'>>(`
    SELECT id, managed_client_id, issue_date, total, currency, vendor_name, supplier_vat_id
    FROM parsed_invoices WHERE id IN (SELECT value FROM json_each(?)) AND document_type = 'credit_note'
  `).all(JSON.stringify(invoiceIds));
  return notes.filter((note) => takesBackRejected(primaryOf(note.managed_client_id), note)).map(({ id }) => id);
}
