/** Links as the pages see them. A link whose document no longer exists is never listed. */
import { sql } from '#core/store/db';
import { joinPresent } from '#shared/text';
import { parseJson, records, text } from '#shared/values';
import type { DocumentRow, DocumentSource, HostStatus, LinkCreator, LinkRole, LinkRow } from '../rows';
import { fiscalNotRead, type VatInvoiceVerdict, verdictOfRow } from './verdict';

export interface LinkedDocument {
  vendorName: string | null;
  invoiceNumber: string | null;
  issueDate: string | null;
  total: number | null;
  currency: string | null;
  documentType: string;
  capabilityUrl: string | null;
  hostStatus: HostStatus | null;
  hostError: string | null;
  /** Not set for the line of an export, or while its file is still to come. */
  hasFile: boolean;
  fileName: string | null;
  source: DocumentSource | null;
  externalRef: string | null;
  vatValid: VatInvoiceVerdict;
  vatUnread: boolean;
  /** What the failed fiscal checks say. */
  vatReason: string | null;
  /** Only its payment is open to the person who looks. */
  isClosed?: true;
}

export interface DocumentLinkDto {
  id: number;
  invoiceId: number;
  transferId: string;
  role: LinkRole;
  allocatedAmount: number | null;
  allocatedCurrency: string | null;
  status: LinkRow['status'];
  supersededByInvoiceId: number | null;
  createdBy: LinkCreator;
  verifyStatus: LinkRow['verify_status'];
  verifyConfidence: number | null;
  createdAt: string;
  doc: LinkedDocument;
}

const DOCUMENT_COLUMNS = [
  'vendor_name',
  'invoice_number',
  'issue_date',
  'total',
  'currency',
  'document_type',
  'capability_url',
  'host_status',
  'host_error',
  'download_status',
  'file_name',
  'source',
  'external_ref',
  'supplier_vat_id',
  'fiscal_valid',
  'fiscal_verdict',
  'fiscal_checks',
  'vat_claim_status',
] as const;

type JoinedRow = LinkRow & Pick<DocumentRow, (typeof DOCUMENT_COLUMNS)[number]>;

const JOINED = `SELECT link.*, ${DOCUMENT_COLUMNS.map((name) => `doc.${name}`).join(', ')}
  FROM document_links AS link JOIN parsed_invoices AS doc ON doc.id = link.invoice_id`;

/** The order in which the papers of one purchase come about. */
const CHAIN_ORDER = `CASE link.role
  WHEN 'proforma' THEN 0 WHEN 'invoice' THEN 1 WHEN 'payslip' THEN 1 WHEN 'receipt' THEN 2
  WHEN 'credit_note' THEN 3 WHEN 'payment_proof' THEN 4 ELSE 5 END`;

function vatReasonOf(row: JoinedRow): string | null {
  const severity = row.fiscal_verdict === 'invalid' ? 'invalid' : 'review';
  const failed = records(parseJson(row.fiscal_checks)).filter((check) => !check.ok && check.severity === severity);
  const details = failed.map((check) => text(check.detail));
  return joinPresent(details, '; ') || null;
}

function toDto(row: JoinedRow): DocumentLinkDto {
  return {
    id: row.id,
    invoiceId: row.invoice_id,
    transferId: row.transfer_id,
    role: row.role,
    allocatedAmount: row.allocated_amount,
    allocatedCurrency: row.allocated_currency,
    status: row.status,
    supersededByInvoiceId: row.superseded_by_invoice_id,
    createdBy: row.created_by,
    verifyStatus: row.verify_status,
    verifyConfidence: row.verify_confidence,
    createdAt: row.created_at,
    doc: {
      vendorName: row.vendor_name,
      invoiceNumber: row.invoice_number,
      issueDate: row.issue_date,
      total: row.total,
      currency: row.currency,
      documentType: row.document_type || 'unknown',
      capabilityUrl: row.capability_url,
      hostStatus: row.host_status,
      hostError: row.host_error,
      hasFile: row.download_status === 'ok',
      fileName: row.file_name,
      source: row.source,
      externalRef: row.external_ref,
      vatValid: verdictOfRow(row, row.fiscal_checks),
      vatUnread: fiscalNotRead(row.fiscal_checks),
      vatReason: vatReasonOf(row),
    },
  };
}

function linksWhere(clauses: string, ...values: unknown[]): DocumentLinkDto[] {
  return sql<JoinedRow>(`${JOINED} WHERE ${clauses}`)
    .all(...values)
    .map(toDto);
}

export function listLinksForTransfer(mcId: number, transferId: string): DocumentLinkDto[] {
  const order = `link.status <> 'active', ${CHAIN_ORDER}, link.created_at, link.id`;
  return linksWhere(`link.managed_client_id = ? AND link.transfer_id = ? ORDER BY ${order}`, mcId, transferId);
}

export function listLinksForInvoice(invoiceId: number): DocumentLinkDto[] {
  return linksWhere('link.invoice_id = ? ORDER BY link.created_at, link.id', invoiceId);
}

/** Each is read only as it is taken: the plus keeps SQLite off the index, after which it would have to sort them all. */
export function* listAllLinks(mcId: number): Generator<DocumentLinkDto> {
  const query = `${JOINED} WHERE +link.managed_client_id = ? ORDER BY link.id`;
  for (const row of sql<JoinedRow>(query).iterate(mcId)) yield toDto(row);
}

/** With `from`, only those of the payments of that day and later. */
export function listActiveLinksByTransfer(mcId: number, from: string | null = null): Map<string, DocumentLinkDto[]> {
  const recent = 'SELECT transfer_id FROM bank_transactions WHERE managed_client_id = @mcId AND date >= @from';
  const links = linksWhere(
    `link.managed_client_id = @mcId AND link.status = 'active' ${from ? `AND link.transfer_id IN (${recent})` : ''}
     ORDER BY link.transfer_id, link.created_at, link.id`,
    { mcId, from },
  );
  return Map.groupBy(links, (link) => link.transferId);
}

/** Selects the pro formas that a final document has replaced on all their payments. They look for no payment again. */
export const RETIRED_DOCUMENTS = `
  SELECT invoice_id FROM document_links GROUP BY invoice_id HAVING min(status = 'superseded')
`;

/** Another document that is the transfer's invoice or receipt; null when there is none. */
export function otherPrimaryOn(mcId: number, transferId: string, invoiceId: number): number | null {
  const other = sql<number>(`
    SELECT invoice_id FROM document_links
    WHERE managed_client_id = ? AND transfer_id = ? AND invoice_id <> ?
      AND status = 'active' AND role IN ('invoice', 'receipt')
    ORDER BY id
  `);
  return other.pluck().get(mcId, transferId, invoiceId) ?? null;
}
