import { rowAsRead, type StoredDocument } from '#core/documents/ingest/stored';
import { recordFacts } from '#core/documents/record-facts';
import { type DocumentRow, documentRow } from '#core/documents/rows';
import { minBy } from '#shared/collections';
import { daysBetween } from '#shared/days';
import type { RecordTraits } from '#shared/document-kinds';
import { areOfOneSupplier } from '#shared/papers/kinship';
import { isLikelyDay } from './timing';

export type DocumentToMatch = StoredDocument & Pick<RecordTraits, 'vatDirection'>;

/**
 * The documents as they were read, each with its VAT side, without which a sales invoice would look for money going out. What a
 * colleague's entry says of a document doesn't include that side, and so isn't used here.
 */
export function documentsToMatch(rows: DocumentRow[]): DocumentToMatch[] {
  const facts = recordFacts(rows.map((row) => row.id));
  return rows.map((row) => ({ ...rowAsRead(row), vatDirection: facts.get(row.id)?.vatDirection }));
}

/** Whether nobody has linked or dismissed the document since it was looked at. */
export function isStillOpen(documentId: number): boolean {
  const row = documentRow(documentId);
  return row?.linked_transfer_id === null && row.linked_by !== 'dismissed';
}

function supplierOf({ vendor }: DocumentToMatch) {
  return { vendor_name: vendor.name, supplier_vat_id: vendor.vatId };
}

/** Whether this may be the till's slip for the purchase that the invoice is for. Both then have the same payment. */
function isSlipOf(slip: DocumentToMatch, invoice: DocumentToMatch): boolean {
  return (
    slip.documentType === 'receipt' &&
    invoice.documentType === 'invoice' &&
    slip.total === invoice.total &&
    slip.currency === invoice.currency &&
    isLikelyDay(invoice, { date: slip.issueDate }) &&
    areOfOneSupplier(supplierOf(slip), supplierOf(invoice))
  );
}

/** The till's slips that belong to these invoices. If several would fit an invoice, it is the one of the nearest day. */
export function slipsOf(documents: readonly DocumentToMatch[], invoices: ReadonlyMap<number, unknown>): Set<number> {
  const slips = documents
    .filter(({ id }) => invoices.has(id))
    .map((invoice) => {
      const possible = documents.filter((document) => isSlipOf(document, invoice));
      return minBy(possible, ({ issueDate }) => Math.abs(daysBetween(issueDate ?? '', invoice.issueDate ?? '')));
    });
  return new Set(slips.flatMap((slip) => slip?.id ?? []));
}
