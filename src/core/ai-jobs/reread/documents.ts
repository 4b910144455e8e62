/** Which of a company's documents the current reader still has to read, and the marks that say so. */
import { existsSync } from 'node:fs';
import { READER_VERSION, TYPED_VERSION } from '#core/ai/reading/version';
import { type DocumentRow, updateDocument } from '#core/documents/rows';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';

export const FAILED_ONCE = `${READER_VERSION}:failed:1`;
export const FAILED_TWICE = `${READER_VERSION}:failed:2`;
export const NO_FILE = `${READER_VERSION}:no-file`;

/**
 * What a reader may read. Payslips, phone receipts and network invoices come with their facts, whose place a reading would take
 * on every device. So only a receipt is read whose sum the phone could not tell. A pair copy follows its original, and a job's
 * photo has nothing to read. What only a few need is looked up apart, so that an index can tell of all the others.
 */
const OWN = `
  p.file_path != '' AND coalesce(p.source, '') NOT IN ('payslip', 'network_invoice')
  AND (p.source IS NOT 'varnholt' OR EXISTS (
    SELECT 1 FROM parsed_invoices phone
    WHERE phone.id = p.id AND phone.vision_parsed_at NOTNULL AND (phone.total IS NULL OR phone.currency IS NULL)
  ))
  AND NOT (p.source IS 'network' AND coalesce(p.document_type, '') IN ('payslip', 'photo'))
  AND NOT (p.source IS 'tolvik_pair' AND EXISTS (
    SELECT 1 FROM parsed_invoices original
    WHERE original.id = substr(p.external_ref, length('tolvik-pair:') + 1) AND p.external_ref = 'tolvik-pair:' || original.id
  ))`;
const DUE = "(p.reader_version IS NULL OR p.reader_version LIKE '%:failed:1')";
const OLDER = "(p.reader_version != @version AND p.reader_version NOT LIKE '%:%')";
const IS_LINKED = "EXISTS (SELECT 1 FROM document_links WHERE invoice_id = p.id AND status = 'active')";
const NEWEST_FIRST = "nullif(p.issue_date, '') DESC NULLS LAST, p.id DESC";

/** Here or on another device. Its figures are the payroll's own, and a reading would replace them. */
export function isIssuedPayslip({ source, document_type }: Pick<DocumentRow, 'source' | 'document_type'>): boolean {
  return source === 'payslip' || (source === 'network' && document_type === 'payslip');
}

export type ReadableDocument = Pick<DocumentRow, 'id' | 'file_path' | 'reader_version'>;

type DocumentCounts = Record<'total' | 'remaining' | 'unreadable' | 'older', number>;

export function documentCounts(mcId: number): DocumentCounts {
  const scope = scopeSql(mcId);
  const counts = sql<DocumentCounts>(`
    SELECT count(*) AS total, count(*) FILTER (WHERE ${DUE}) AS remaining,
      count(*) FILTER (WHERE p.reader_version LIKE '%:failed:2') AS unreadable, count(*) FILTER (WHERE ${OLDER}) AS older
    FROM parsed_invoices p WHERE ${scope.sql} AND ${OWN}
  `).get(...scope.args, { version: READER_VERSION });
  return counts ?? { total: 0, remaining: 0, unreadable: 0, older: 0 };
}

/** The documents of a period that have a reading, and would have a more precise one if they were read again. */
export function countImprovable(mcId: number, from: string, to: string): number {
  const scope = scopeSql(mcId);
  const count = sql<number>(`
    SELECT count(*) FROM parsed_invoices p WHERE ${scope.sql} AND ${OWN} AND (${DUE} OR ${OLDER})
      AND p.vision_parsed_at NOTNULL AND p.issue_date BETWEEN ? AND ?
  `);
  return count.pluck().get(...scope.args, from, to, { version: READER_VERSION }) ?? 0;
}

/** First those that have not failed yet, and among them those that document a payment. */
export function dueDocuments(mcId: number, limit: number): ReadableDocument[] {
  const scope = scopeSql(mcId);
  return sql<ReadableDocument>(`
    SELECT id, file_path, reader_version FROM parsed_invoices p WHERE ${scope.sql} AND ${OWN} AND ${DUE}
    ORDER BY p.reader_version IS ?, ${IS_LINKED} DESC, ${NEWEST_FIRST} LIMIT ?
  `).all(...scope.args, FAILED_ONCE, limit);
}

/** But for those whose figures a person typed. */
export function everyDocument(mcId: number): ReadableDocument[] {
  const scope = scopeSql(mcId);
  return sql<ReadableDocument>(`
    SELECT id, file_path, reader_version FROM parsed_invoices p
    WHERE ${scope.sql} AND ${OWN} AND p.reader_version IS NOT ? ORDER BY ${NEWEST_FIRST}
  `).all(...scope.args, TYPED_VERSION);
}

/** A document whose file is back is due again. */
export function revisitMissingFiles(mcId: number): void {
  const scope = scopeSql(mcId);
  const missing = sql<ReadableDocument>(
    `SELECT id, file_path, reader_version FROM parsed_invoices WHERE ${scope.sql} AND reader_version = ?`,
  ).all(...scope.args, NO_FILE);
  for (const { id, file_path } of missing) if (existsSync(file_path)) updateDocument(id, { reader_version: null });
}

/** Keeps what a document says before it is read again, the first time only. */
export function keepBaseline(invoiceId: number): void {
  sql(`
    INSERT OR IGNORE INTO reread_baseline (invoice_id, managed_client_id, verdict, flags, claim_status, claimable,
      document_type, vendor_name, invoice_number, total, vat_amount, currency, categories)
    SELECT p.id, p.managed_client_id, p.fiscal_verdict, p.fiscal_flags, p.vat_claim_status, p.vat_claimable,
      p.document_type, p.vendor_name, p.invoice_number, p.total, p.vat_amount, p.currency,
      (SELECT json_group_array(json_object('mc', t.managed_client_id, 't', t.transfer_id, 'category', t.category))
       FROM document_links l JOIN bank_transactions t USING (managed_client_id, transfer_id)
       WHERE l.invoice_id = p.id AND l.status = 'active')
    FROM parsed_invoices p WHERE p.id = ?
  `).run(invoiceId);
}
