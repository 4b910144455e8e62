/** Finds a document by its bytes, or by a reference under which some channel knows it. */

import { docKeySql } from '#core/sharing/outbox/hooks/documents';
import { scopeSql } from '#core/store/companies';
import { sql, transaction } from '#core/store/db';
import { hashFile } from '#core/store/file-hash';
import { DOC_PREFIX } from '#shared/doc-qzid';
import { areOneInvoice, type InvoiceFacts } from '#shared/papers/kinship';
import { SEPARATE_DOCUMENTS } from '../links/decisions';
import { type DocumentRow, documentRow, updateDocument } from '../rows';

const UNHASHED = "SELECT id, file_path FROM parsed_invoices WHERE content_sha256 IS NULL AND file_path <> ''";
const LONGEST_REASON = 120;

type UnhashedRow = Pick<DocumentRow, 'id' | 'file_path'>;

export function contentShaOfFile(path: string | null | undefined): string | null {
  return path ? (hashFile(path)?.sha256 ?? null) : null;
}

function fillHashes(rows: UnhashedRow[]): number {
  return transaction(() => {
    let filled = 0;
    for (const row of rows) {
      const sha = contentShaOfFile(row.file_path);
      if (!sha) continue;
      updateDocument(row.id, { content_sha256: sha });
      filled++;
    }
    return filled;
  });
}

/** Answers how many rows got their hash. A file that cannot be read is left for later. */
export function fillContentHashes(limit = 400): number {
  return fillHashes(sql<UnhashedRow>(`${UNHASHED} LIMIT ?`).all(limit));
}

/** The company's oldest document with these bytes. */
export function twinOf(mcId: number, sha: string | null | undefined, excludeId?: number | null): number | null {
  if (!sha) return null;
  const scope = scopeSql(mcId);
  fillHashes(sql<UnhashedRow>(`${UNHASHED} AND ${scope.sql}`).all(...scope.args));
  const twin = sql<number | null>(`
    SELECT min(id) FROM (
      SELECT id FROM parsed_invoices WHERE ${scope.sql} AND content_sha256 = @sha
      UNION ALL SELECT id FROM parsed_invoices WHERE ${scope.sql} AND file_hash = @sha
    ) WHERE id IS NOT @excludeId
  `);
  return twin.pluck().get(...scope.args, ...scope.args, { sha, excludeId: excludeId ?? null }) ?? null;
}

/** Under this an invoice that was issued on the network service is known, whichever way it came here. */
export function issuedInvoiceRef(id: number | string): string {
  return `network-invoice:${id}`;
}

/** The document that carries the reference, or the one that its carrier was folded into. */
export function resolveDocRef(mcId: number, ref: string | null | undefined): number | null {
  if (!ref) return null;
  const carrier = sql<number>('SELECT id FROM parsed_invoices WHERE managed_client_id = ? AND external_ref = ?')
    .pluck()
    .get(mcId, ref);
  if (carrier !== undefined) return carrier;
  const scope = scopeSql(mcId, 'alias.managed_client_id');
  const kept = sql<number>(`
    SELECT doc.id FROM document_aliases AS alias JOIN parsed_invoices AS doc ON doc.id = alias.invoice_id
    WHERE ${scope.sql} AND alias.ref = ?
  `);
  return kept.pluck().get(...scope.args, ref) ?? null;
}

/** The company's papers of an invoice, which another company may have as well. */
export function copiesIn(mcId: number, invoice: InvoiceFacts): DocumentRow[] {
  const scope = scopeSql(mcId);
  const query = `SELECT * FROM parsed_invoices WHERE ${scope.sql} AND issue_date = ? ORDER BY id`;
  const ofThatDay = sql<DocumentRow>(query).all(...scope.args, invoice.issue_date);
  return ofThatDay.filter((paper) => areOneInvoice(paper, invoice));
}

/** Another paper of the same invoice that has a payment. The two are about to be folded into one document. */
export function paidCopyOf(id: number): number | null {
  const paper = documentRow(id);
  if (!paper) return null;
  const scope = scopeSql(paper.managed_client_id);
  const paid = sql<DocumentRow>(`
    SELECT * FROM parsed_invoices
    WHERE ${scope.sql} AND issue_date = @day AND id <> @id AND linked_transfer_id NOTNULL
      AND NOT EXISTS (SELECT 1 FROM (${SEPARATE_DOCUMENTS}) WHERE invoice_id IN (parsed_invoices.id, @id))
  `).all(...scope.args, { id, day: paper.issue_date });
  return paid.find((other) => areOneInvoice(paper, other))?.id ?? null;
}

/** A screen may still show a paper that has been folded into another since. What is typed, linked or paid there is that one’s. */
export function standingDocument(id: number): number {
  if (sql('SELECT 1 FROM parsed_invoices WHERE id = ?').get(id)) return id;
  const keeper = sql<number>('SELECT keeper_id FROM document_merge_log WHERE merged_id = ?').pluck().get(id);
  return keeper === undefined ? id : standingDocument(keeper);
}

/** The company's documents by the hashes of their files, be it a file whose document was folded into another. */
export function documentsOfFiles(mcId: number, hashes: readonly string[]): { id: number; sha256: string }[] {
  const [own, folded] = [scopeSql(mcId, 'document.managed_client_id'), scopeSql(mcId, 'alias.managed_client_id')];
  const wanted = JSON.stringify(hashes);
  return sql<{ id: number; sha256: string }>(
    `SELECT document.id, file.value AS sha256 FROM json_each(?) AS file
     CROSS JOIN parsed_invoices AS document ON ${docKeySql('document')} = file.value WHERE ${own.sql}
     UNION SELECT alias.invoice_id, file.value FROM json_each(?) AS file
     CROSS JOIN document_aliases AS alias ON alias.ref = '${DOC_PREFIX}' || file.value WHERE ${folded.sql}`,
  ).all(wanted, ...own.args, wanted, ...folded.args);
}

/** The program ids by which the log names these documents, with those of the papers that were folded into them. */
export function programIdsOf(documentIds: readonly number[]): { id: number; qzid: string }[] {
  const wanted = JSON.stringify(documentIds);
  return sql<{ id: number; qzid: string }>(
    `SELECT id, qzid FROM parsed_invoices WHERE id IN (SELECT value FROM json_each(?)) AND qzid NOTNULL
     UNION SELECT invoice_id, ref FROM document_aliases
     WHERE invoice_id IN (SELECT value FROM json_each(?)) AND ref GLOB '${DOC_PREFIX}*'`,
  ).all(wanted, wanted);
}

export function recordAlias(mcId: number, ref: string | null | undefined, invoiceId: number, reason: string): void {
  if (!ref) return;
  sql('INSERT OR REPLACE INTO document_aliases (managed_client_id, ref, invoice_id, reason) VALUES (?, ?, ?, ?)').run(
    mcId,
    ref,
    invoiceId,
    reason.slice(0, LONGEST_REASON),
  );
}
