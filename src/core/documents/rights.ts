/** Who may see and change a company's documents. Most answer the id that a page gave; one that names nothing passes. */
import { assertRole, mayStillRead } from '#core/identity/access';
import { NotAllowed } from '#core/identity/errors';
import { sql } from '#core/store/db';
import { getOrThrow } from '#core/store/managed-clients';
import { idOf } from '#shared/values';
import type { DocumentLinkDto } from './links/lists';

export const DOCUMENTS_CLOSED = 'Your role in this company doesn’t open its documents.';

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

const IS_PAYSLIP = "(source = 'payslip' OR document_type = 'payslip')";

/** The crew find their receipts among the company's documents, but not what their colleagues earn. */
export function withoutHiddenPay<Paper extends { id: number }>(mcId: number, papers: Paper[]): Paper[] {
  if (mayStillRead(mcId, 'docs.read')) return papers;
  const hidden = new Set(sql<number>(`SELECT id FROM parsed_invoices WHERE ${IS_PAYSLIP}`).pluck().all());
  return papers.filter(({ id }) => !hidden.has(id));
}

/** The address of a payslip opens it for anyone, also for those who see its payment but no documents. */
export function withoutPayslipAddresses(mcId: number, links: DocumentLinkDto[]): DocumentLinkDto[] {
  if (mayStillRead(mcId, 'docs.read')) return links;
  return links.map((link) => {
    const isPayslip = link.doc.source === 'payslip' || link.doc.documentType === 'payslip';
    return isPayslip ? { ...link, doc: { ...link.doc, capabilityUrl: null } } : link;
  });
}

/** 0, which names no document, for a payslip that the person may not see, and for what is only colleagues'. */
export function shownDocument(given: unknown): number {
  const id = idOf(given);
  const document = sql<{ owner: number; isPayslip: number | null }>(
    `SELECT managed_client_id AS owner, ${IS_PAYSLIP} AS isPayslip FROM parsed_invoices WHERE id = ?`,
  ).get(id);
  return !document || mayStillRead(document.owner, document.isPayslip ? 'docs.read' : 'member') ? id : 0;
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

/** A file or invoice that hangs on a transfer. */
export function changeableAttachment(given: unknown): number {
  const id = idOf(given);
  const owner = sql<number>('SELECT managed_client_id FROM transaction_links WHERE id = ?').pluck().get(id);
  if (owner !== undefined) assertRole(owner, 'docs.add');
  return id;
}

/** 0, which names no attachment, for one that the person may not see. */
export function shownAttachment(given: unknown): number {
  const id = idOf(given);
  const owner = sql<number>('SELECT managed_client_id FROM transaction_links WHERE id = ?').pluck().get(id);
  const isShown = owner === undefined || mayStillRead(owner, 'txn.read') || mayStillRead(owner, 'docs.read');
  return isShown ? id : 0;
}

/** The bank whose folder of documents is to be opened. */
export function openableBank(given: unknown): number {
  const id = idOf(given);
  if (!mayStillRead(id, 'docs.read')) throw new NotAllowed(DOCUMENTS_CLOSED);
  return id;
}

/** The bank whose payments are to be documented, or excused from it. */
export function attachableBank(given: unknown): number {
  const { id } = getOrThrow(idOf(given));
  assertRole(id, 'docs.add');
  return id;
}
