/**
 * Links that a pass has made though the amounts differ, as after a tip, a fee or an exchange. Each is the best guess only until
 * something agrees exactly: the payment can still go to a document of its very sum, and the document can still get a payment of its
 * own.
 */
import { unlinkDocument } from '#core/documents/links';
import type { LinkRow } from '#core/documents/rows';
import { sql } from '#core/store/db';
import { AMOUNT_EPS } from './candidates';

/**
 * A link that no pass may undo, since its maker knows more than the model: a person, the network service, the bank that holds the
 * file for that payment, a crew member who named it, or this app, which sent the payment. The same holds for a link for a part, for
 * one beside the payment's own document, and for one that has replaced a pro forma, without which the payment would have nothing.
 */
const IS_KNOWN = `(
  link.created_by IN ('manual', 'tolvik') OR link.allocated_amount IS NOT NULL OR link.role IN ('payment_proof', 'other')
  OR EXISTS (SELECT 1 FROM parsed_invoices WHERE id = link.invoice_id AND source = 'bank_attachment')
  OR EXISTS (
    SELECT 1 FROM external_receipts
    WHERE invoice_id = link.invoice_id AND match_status = 'linked' AND transfer_hint <> ''
  )
  OR EXISTS (
    SELECT 1 FROM outgoing_payments WHERE source_invoice_id = link.invoice_id AND status IN ('executed', 'posted')
  )
  OR EXISTS (
    SELECT 1 FROM document_links AS retired
    WHERE retired.superseded_by_invoice_id = link.invoice_id AND retired.status = 'superseded'
      AND retired.managed_client_id = link.managed_client_id AND retired.transfer_id = link.transfer_id
  )
)`;

export const NEAR_LINKS = `
  SELECT link.id, link.invoice_id FROM document_links AS link
  JOIN parsed_invoices AS doc ON doc.id = link.invoice_id
  JOIN bank_transactions AS txn ON txn.managed_client_id = link.managed_client_id AND txn.transfer_id = link.transfer_id
  WHERE link.status = 'active' AND (
    doc.currency <> txn.currency OR abs(abs(doc.total) - abs(txn.amount)) > ${AMOUNT_EPS}
  ) AND NOT ${IS_KNOWN}`;

/**
 * Whether the document has a link that the model can't judge. Beside those above, these are sales: the model looks for the business
 * that issued the invoice, but the money was sent by the customer.
 */
export function hasKnownLink(documentId: number): boolean {
  const query = `
    SELECT 1 FROM document_links AS link JOIN parsed_invoices AS doc ON doc.id = link.invoice_id
    LEFT JOIN bank_transactions AS txn ON txn.managed_client_id = link.managed_client_id AND txn.transfer_id = link.transfer_id
    WHERE link.invoice_id = ? AND link.status = 'active' AND (
      ${IS_KNOWN} OR (link.role = 'invoice' AND txn.direction = 'in' AND abs(doc.total - txn.amount) <= ${AMOUNT_EPS})
    )`;
  return sql(query).get(documentId) !== undefined;
}

/**
 * The document's links that a pass has only guessed, even where the amounts agree. There are none once the document was paid from
 * here.
 */
export function guessedLinks(documentId: number): LinkRow[] {
  return sql<LinkRow>(`
    SELECT link.* FROM document_links AS link
    WHERE invoice_id = ? AND status = 'active' AND created_by = 'auto' AND NOT ${IS_KNOWN}
      AND NOT EXISTS (SELECT 1 FROM outgoing_payments WHERE source_invoice_id = link.invoice_id)
  `).all(documentId);
}

/** Removes the guesses from a payment, so that a document that agrees with it exactly can have it. */
export function makeWay(mcId: number, transferId: string): void {
  const near = sql<LinkRow['id']>(`${NEAR_LINKS} AND link.managed_client_id = ? AND link.transfer_id = ?`).pluck();
  for (const linkId of near.all(mcId, transferId)) unlinkDocument(linkId, 'auto');
}
