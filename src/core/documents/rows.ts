/** The rows of the document store, and the words that their columns hold. */
import { randomUUID } from 'node:crypto';
import { signals } from '#core/base/signals';
import { priorState } from '#core/sharing/objects';
import { sql } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { docQzid } from '#shared/doc-qzid';
import { isOneOf, type JsonRecord, parseJson, record, textOrNull } from '#shared/values';

/** Strongest first. */
export const ROLE_ORDER = [
  'invoice',
  'receipt',
  'credit_note',
  'payslip',
  'proforma',
  'other',
  'payment_proof',
] as const;
export type LinkRole = (typeof ROLE_ORDER)[number];

/** The roles that make a document a payment's primary one. */
export const PRIMARY_ROLES = ['invoice', 'receipt', 'payslip'] as const;

/** The document types that can be a valid VAT invoice. */
export const FISCAL_TYPES = ['invoice', 'receipt', 'credit_note'] as const;

/** What the check of an invoice's form makes of a document. */
export const FISCAL_VERDICTS = ['valid', 'invalid', 'review'] as const;

/** A person, the system, the network service's receipt filing, the old single-link columns, or a restore. */
export const LINK_CREATORS = ['manual', 'auto', 'tolvik', 'migration', 'network'] as const;
export type LinkCreator = (typeof LINK_CREATORS)[number];

/** The channels through which a person of the company supplies a document. The last four are other editions'. */
export const OPERATOR_SOURCES = [
  'manual',
  'lanternwick_upload',
  'varnholt',
  'external',
  'quendrill',
  'inbox',
  'pay',
] as const;

/** Exports of other platforms. */
export const IMPORTED_SOURCES = [
  'dext_csv',
  'hubdoc_csv',
  'autoentry_csv',
  'xero_csv',
  'quickbooks_csv',
  'csv',
] as const;

export type DocumentSource =
  | (typeof OPERATOR_SOURCES)[number]
  | (typeof IMPORTED_SOURCES)[number]
  | 'bank_attachment'
  | 'tolvik_pair'
  | 'network'
  | 'network_invoice'
  | 'bill'
  | 'payslip'
  | 'payment';

export type HostStatus = 'pending' | 'uploaded' | 'failed';

/** A row of `parsed_invoices`. Amounts are decimals in the document's currency. */
export interface DocumentRow {
  id: number;
  managed_client_id: number;
  /** Empty, or the path still to be written, while the file is not here. */
  file_path: string;
  /** The SHA-256 of the file as first stored, or a channel's placeholder ("dext:…", "bankatt:…", "bill:…"). */
  file_hash: string | null;
  file_name: string | null;
  mime_type: string | null;
  /** The SHA-256 of the bytes on disk; filled lazily. */
  content_sha256: string | null;
  /** Set by a trigger, from the two hashes. */
  qzid: string | null;
  vault_uid: string | null;

  parsed_json: string;
  vendor_name: string | null;
  invoice_number: string | null;
  issue_date: string | null;
  due_date: string | null;
  total: number | null;
  currency: string | null;
  document_type: string | null;
  confidence: number | null;
  parsed_at: string | null;
  notes: string | null;
  supplier_vat_id: string | null;
  supplier_country: string | null;
  buyer_vat_id: string | null;
  buyer_country: string | null;
  vat_amount: number | null;
  vat_rate: number | null;
  vat_scheme: string | null;
  subtotal: number | null;
  /** The payee's account by what was read before a colleague's reading named another, or none, or by another paper of the invoice. */
  payee_iban: string | null;
  /** Null while the file itself has never been read. */
  vision_parsed_at: string | null;
  reader_version: string | null;

  source: DocumentSource | null;
  /** The document's key in the channel it came from. */
  external_ref: string | null;
  source_image_url: string | null;
  download_status: 'pending' | 'ok' | 'failed' | 'missing' | null;
  download_error: string | null;
  download_attempts: number;

  ai_check_status: string | null;
  ai_confidence: number | null;
  ai_discrepancies: string | null;
  ai_checked_at: string | null;
  strict_checked_at: string | null;

  capability_id: string | null;
  capability_url: string | null;
  host_status: HostStatus | null;
  host_attempts: number;
  host_error: string | null;
  hosted_at: string | null;

  vat_claimable: number | null;
  vat_claimable_eligible: number | null;
  vat_claimable_currency: string | null;
  vat_claim_status: 'claimable' | 'pending' | 'none' | null;
  vat_claim_flags: string | null;
  vat_claim_reason: string | null;
  vat_claim_kb_version: string | null;
  vat_claim_computed_at: string | null;

  fiscal_valid: number | null;
  fiscal_confidence: number | null;
  fiscal_flags: string | null;
  /** Null when a judgement is due. A trigger clears it when the reading changes. */
  fiscal_checked_at: string | null;
  fiscal_verdict: string | null;
  fiscal_checks: string | null;
  fiscal_rules_version: string | null;

  /** These four repeat the top active link, and are derived on each device. */
  linked_transfer_id: string | null;
  linked_transfer_mc: number | null;
  linked_at: string | null;
  linked_by: 'manual' | 'auto' | 'dismissed' | null;
}

/** A row of `document_links`. */
export interface LinkRow {
  id: number;
  /** The bank of the transfer, which need not be that of the document. */
  managed_client_id: number;
  invoice_id: number;
  transfer_id: string;
  role: LinkRole;
  /** Null covers all of the payment, up to the document's total. */
  allocated_amount: number | null;
  allocated_currency: string | null;
  status: 'active' | 'superseded';
  superseded_by_invoice_id: number | null;
  created_by: LinkCreator;
  verify_status: 'ok' | 'failed' | null;
  verify_confidence: number | null;
  verify_notes: string | null;
  verified_at: string | null;
  created_at: string;
}

/** The columns that travel together as a document's reading. */
export const READING_COLUMNS = [
  'parsed_json',
  'vendor_name',
  'invoice_number',
  'issue_date',
  'due_date',
  'total',
  'currency',
  'document_type',
  'confidence',
  'supplier_vat_id',
  'supplier_country',
  'buyer_vat_id',
  'buyer_country',
  'vat_amount',
  'vat_rate',
  'vat_scheme',
  'subtotal',
  'vision_parsed_at',
  'reader_version',
] as const;

export type DocumentColumns = Partial<Omit<DocumentRow, 'id' | 'qzid'>>;

/** Lower is stronger. A role that only another edition knows ranks last. */
export function roleRank(role: string): number {
  return isOneOf(role, ROLE_ORDER) ? ROLE_ORDER.indexOf(role) : ROLE_ORDER.length;
}

/** What a reading says that its row says too. */
export const FIGURE_COLUMNS = [
  'parsed_json',
  'vendor_name',
  'document_type',
  'invoice_number',
  'issue_date',
  'total',
  'currency',
] as const;

/**
 * A document's reading, which may be old, imported or damaged. Where it says nothing, the columns do: they are all that a
 * colleague's entry brings of a document that nobody has read yet.
 */
export function readingOfRow(row: Pick<DocumentRow, (typeof FIGURE_COLUMNS)[number]>): JsonRecord {
  const reading = record(parseJson(row.parsed_json));
  const vendor = record(reading.vendor);
  return {
    ...reading,
    vendor: { ...vendor, name: vendor.name ?? row.vendor_name },
    documentType: reading.documentType ?? row.document_type ?? 'unknown',
    invoiceNumber: reading.invoiceNumber ?? row.invoice_number,
    issueDate: reading.issueDate ?? row.issue_date,
    total: reading.total ?? row.total,
    currency: reading.currency ?? row.currency,
  };
}

export function documentRow(id: number): DocumentRow | null {
  return sql<DocumentRow>('SELECT * FROM parsed_invoices WHERE id = ?').get(id) ?? null;
}

/**
 * Gives a document the uid by which colleagues know it, and so what they said of it, as when it was deleted here and is added
 * again. A paper that is folded into another keeps its uid for when somebody separates the two. `told` is what an entry says that
 * is only being applied.
 */
export function takeSharedUid(id: number, document: NewDocument, told?: JsonRecord): void {
  const companyUid = companyUidOf(document.managed_client_id);
  const object = docQzid(document.content_sha256 || document.file_hash || '');
  const uid = companyUid && textOrNull((told ?? priorState(companyUid, object))?.vault_uid);
  if (!uid) return;
  const take = sql(
    `UPDATE OR IGNORE parsed_invoices SET vault_uid = @uid
     WHERE id = @id AND vault_uid IS NOT @uid AND NOT EXISTS (SELECT 1 FROM document_aliases WHERE ref = @object)`,
  );
  if (take.run({ uid, id, object }).changes > 0) signals().documentReturned(companyUid);
}

type NewDocument = DocumentColumns & { managed_client_id: number };

/** Answers the new document's id. The keys become SQL: write them out, never spread a record from outside. */
export function insertDocument(columns: NewDocument): number {
  const names = Object.keys(columns);
  const values = names.map((name) => `@${name}`);
  const insert = sql(`INSERT INTO parsed_invoices (${names.join(', ')}) VALUES (${values.join(', ')})`);
  const id = Number(insert.run(columns).lastInsertRowid);
  takeSharedUid(id, columns);
  return id;
}

/** As with `insertDocument`, the keys become SQL. */
export function updateDocument(id: number, columns: DocumentColumns): void {
  const assignments = Object.keys(columns).map((name) => `${name} = @${name}`);
  sql(`UPDATE parsed_invoices SET ${assignments.join(', ')} WHERE id = @id`).run({ ...columns, id });
}

/** By which the other devices know the document. It else gets one when the company is next saved to the vault. */
export function ensureVaultUid(id: number): string | null {
  const update = sql<string>(
    'UPDATE parsed_invoices SET vault_uid = coalesce(vault_uid, ?) WHERE id = ? RETURNING vault_uid',
  );
  return update.pluck().get(randomUUID(), id) ?? null;
}
