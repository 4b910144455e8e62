/** The documents of a snapshot: as the expenses they stand for, and as files with their links. */
import { networkDocRef } from '#core/documents/consolidate/keys';
import { ensureCapabilities } from '#core/documents/hosting';
import type { StoredDocument } from '#core/documents/ingest/stored';
import { listInvoices } from '#core/documents/lists';
import type { DocumentRow, LinkRow } from '#core/documents/rows';
import { docQzidOf } from '#core/sharing/program-ids';
import { sql } from '#core/store/db';
import { uniqueBy } from '#shared/collections';
import { orWithout } from './or-without';
import type { DocumentEntry, ExpenseEntry, ReconcileSnapshot, TxnDocumentEntry } from './records';

/**
 * Takes either case, since `documentEntry` lowers the hash that it picks.
 */
const SHA_256 = /^[0-9a-f]{64}$/i;

/**
 * One row for each active link, so a document with two links comes twice with the same document
 * columns.
 */
interface LinkedDocument
  extends DocumentRow,
    Pick<LinkRow, 'transfer_id' | 'role' | 'allocated_amount' | 'allocated_currency'> {
  /** The hash that the hosted copy was verified to have. */
  content_hash: string | null;
}

/**
 * Amounts leave without a sign, and an unknown one stays null instead of turning into 0.
 */
function unsigned(amount: number | null): number | null {
  return amount === null ? null : Math.abs(amount);
}

/**
 * A reference of blanks counts as none, so document 7 then goes out as `qd-inv-7`. The snapshot's
 * transactions point at their expense by this same value, so both sides must take it from here.
 */
function expenseExternalRef({ externalRef, id }: StoredDocument): string {
  return externalRef?.trim() || `qd-inv-${id}`;
}

/**
 * Texts fall back with `||`, so an empty one gives way to the next choice, while the confidence
 * uses `??` and keeps a real 0. Without an issue date the purchase date is the first ten
 * characters of the link or parse time: `2026-06-15T09:50:00` gives `2026-06-15`.
 */
function expenseEntry(transferId: string, document: StoredDocument): ExpenseEntry {
  const { vendor, invoiceNumber } = document;
  return {
    external_ref: expenseExternalRef(document),
    invoice_id: document.id,
    linked_transfer_id: transferId,
    item_name: vendor.name || invoiceNumber || 'Expense',
    price: unsigned(document.total),
    currency_code: document.currency || 'EUR',
    purchase_date: document.issueDate || (document.linkedAt || document.parsedAt)?.slice(0, 10) || null,
    purchase_from: vendor.name || null,
    description: invoiceNumber || document.paymentReference || null,
    document_type: document.documentType,
    invoice_number: invoiceNumber,
    vat_amount: document.vatAmount,
    vat_rate: document.vatRate,
    vat_scheme: document.vatScheme,
    subtotal: document.subtotal,
    claimable_vat: document.vatClaimable,
    claimable_eligible_vat: document.vatClaimableEligible,
    claimable_currency: document.vatClaimableCurrency,
    vat_claim_status: document.vatClaimStatus,
    vat_claim_flags: document.vatClaimFlags,
    fiscal_valid: document.fiscalValid,
    capability_url: document.capabilityUrl,
    ocr_confidence: document.aiConfidence ?? document.confidence,
    source: document.source || 'manual',
    linked_by: document.linkedBy,
  };
}

/** One for each transaction that documents name, from the latest of them. */
export function expenseEntries(mcId: number): ExpenseEntry[] {
  const latest = new Map<string, StoredDocument>();
  for (const document of listInvoices(mcId)) {
    const transferId = document.linkedTransferId;
    // The highest id wins whatever order the list has: if documents 4 and 9 both name T1, only 9
    // becomes its expense. Documents without a transaction are passed over.
    if (transferId && document.id > (latest.get(transferId)?.id ?? 0)) latest.set(transferId, document);
  }
  return [...latest].map(([transferId, document]) => expenseEntry(transferId, document));
}

function documentEntry(reference: string, row: LinkedDocument): DocumentEntry {
  // The first value shaped like a SHA-256 is taken, in this order, so a missing hash or one of
  // another length does not hide a good one behind it.
  const sha256 = [row.content_sha256, row.file_hash, row.content_hash].find((hash) => SHA_256.test(hash ?? ''));
  return {
    external_ref: reference,
    role: row.role,
    capability_url: row.capability_url,
    mime: row.mime_type,
    name: row.file_name,
    sha256: sha256?.toLowerCase() ?? null,
    qzid: docQzidOf(row),
    doc_number: row.invoice_number,
    doc_date: row.issue_date,
    total: unsigned(row.total),
    currency_code: row.currency,
    vendor_name: row.vendor_name,
    source: row.source || 'quendrill',
    ocr_confidence: row.ai_confidence ?? row.confidence,
  };
}

/**
 * The key joins transaction, document and role, as in `T1|ref|invoice`, so one document can be
 * linked to the same payment in two roles without the entries colliding.
 */
function linkEntry(reference: string, row: LinkedDocument): TxnDocumentEntry {
  return {
    external_ref: [row.transfer_id, reference, row.role].join('|'),
    transaction_external_ref: row.transfer_id,
    document_external_ref: reference,
    role: row.role,
    allocated_amount: unsigned(row.allocated_amount),
    currency_code: row.allocated_currency || row.currency || null,
  };
}

/**
 * The bank is matched on the link and not on the document. The left join keeps documents without a
 * hosted copy, and the ordering gives the same sequence on each run.
 */
function activeLinks(mcId: number): LinkedDocument[] {
  return sql<LinkedDocument>(`
    SELECT d.*, l.transfer_id, l.role, l.allocated_amount, l.allocated_currency, h.content_hash
    FROM document_links l JOIN parsed_invoices d ON d.id = l.invoice_id
    LEFT JOIN hosted_documents h ON h.invoice_id = d.id
    WHERE l.managed_client_id = ? AND l.status = 'active' ORDER BY d.id, l.id
  `).all(mcId);
}

/** A document with neither a capability nor a hash has no name on the network yet, and is left out. */
export function linkedDocuments(mcId: number): Pick<ReconcileSnapshot, 'documents' | 'txnDocuments'> {
  // Has to run before the rows are read, or a capability given out now would be absent from this
  // snapshot and its document might have no reference.
  orWithout('new capability links', 0, () => ensureCapabilities());
  const links = orWithout('the document links', [], () => activeLinks(mcId)).flatMap((row) => {
    const reference = networkDocRef(row);
    return reference ? [{ reference, row }] : [];
  });
  // A document that covers two payments gives one document entry and two link entries. Its own
  // `role` comes from just one of those rows, so the link entries are the full account of roles.
  return {
    documents: uniqueBy(links, ({ row }) => row.id).map(({ reference, row }) => documentEntry(reference, row)),
    txnDocuments: links.map(({ reference, row }) => linkEntry(reference, row)),
  };
}
