/** Who may change a company's documents. Each answers the id that a page gave; one that names nothing passes. */
import { assertRole } from '#core/identity/access';
import { sql } from '#core/store/db';
import { idOf } from '#shared/values';

interface Owned {
  managed_client_id: number;
  isLinked: number;
}

function ownedDocument(invoiceId: number): Owned | undefined {
  return sql<Owned>(`
    SELECT managed_client_id, EXISTS (SELECT 1 FROM document_links WHERE invoice_id = parsed_invoices.id) AS isLinked
    FROM parsed_invoices WHERE id = ?
  `).get(invoiceId);
}

/** A document whose payments the person may choose. */
export function linkableDocument(given: unknown): number {
  const id = idOf(given);
  const document = ownedDocument(id);
  if (document) assertRole(document.managed_client_id, 'docs.add');
  return id;
}

/** The crew may take back a receipt that they sent, until it documents a payment. */
export function deletableDocument(given: unknown): number {
  const id = idOf(given);
  const document = ownedDocument(id);
  if (document) assertRole(document.managed_client_id, document.isLinked ? 'docs.add' : 'member');
  return id;
}

export function changeableLink(given: unknown): number {
  const id = idOf(given);
  const owner = sql<number>('SELECT managed_client_id FROM document_links WHERE id = ?').pluck().get(id);
  if (owner !== undefined) assertRole(owner, 'docs.add');
  return id;
}
