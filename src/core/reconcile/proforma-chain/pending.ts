/** The links that wait for a chain check. */
import { sql } from '#core/store/db';

/** A payment that holds both a pro forma and a final document. */
export interface PendingPair {
  transferId: string;
  proformaId: number;
  finalId: number;
  /**
   * The link that gets the verdict if the final document supersedes the pro forma.
   */
  finalLinkId: number;
}

/** A person's link that spreads a document over several payments. */
export interface PendingAllocation {
  transferId: string;
  linkId: number;
  documentId: number;
}

export function pendingPairs(mcId: number): PendingPair[] {
  // The join on status makes both links active, and each final document on the payment gives a row
  // of its own. Both documents need a file, since the model reads the files. The order by link ids
  // decides who comes first when a run is full.
  return sql<PendingPair>(`
    SELECT early.transfer_id AS transferId, proforma.id AS proformaId, final.id AS finalId, late.id AS finalLinkId
    FROM document_links AS early
    JOIN document_links AS late USING (managed_client_id, transfer_id, status)
    JOIN parsed_invoices AS proforma ON proforma.id = early.invoice_id AND proforma.file_path <> ''
    JOIN parsed_invoices AS final ON final.id = late.invoice_id AND final.file_path <> ''
    WHERE early.managed_client_id = ? AND early.status = 'active' AND early.role = 'proforma'
      AND early.verify_status IS NULL AND late.role IN ('invoice', 'receipt')
    ORDER BY early.id, late.id
  `).all(mcId);
}

export function pendingAllocs(mcId: number): PendingAllocation[] {
  // The inner join leaves out links whose payment is not among the bank's transactions. Once a
  // link has any verdict, even a failed one, it no longer waits.
  return sql<PendingAllocation>(`
    SELECT link.transfer_id AS transferId, link.id AS linkId, doc.id AS documentId
    FROM document_links AS link
    JOIN bank_transactions USING (managed_client_id, transfer_id)
    JOIN parsed_invoices AS doc ON doc.id = link.invoice_id AND doc.file_path <> ''
    WHERE link.managed_client_id = ? AND link.status = 'active' AND link.role IN ('invoice', 'receipt')
      AND link.allocated_amount IS NOT NULL AND link.verify_status IS NULL AND link.created_by = 'manual'
    ORDER BY link.id
  `).all(mcId);
}
