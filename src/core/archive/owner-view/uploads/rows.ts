/** The table of uploads. Each row lies with the company's primary managed client. */
import { sql } from '#core/store/db';

/**
 * Covers 'received', 'suggested' and 'parsed'. The column has no prefix, so keep this outside
 * subqueries that read another table with a `status`, such as `document_links`.
 */
const UNDECIDED = "status NOT IN ('accepted', 'rejected')";

/** Matches `doc` to the upload's document. After duplicates are folded, only `invoice_id` still leads there. */
const ITS_DOCUMENT = `(doc.id = upload.invoice_id
  OR (doc.managed_client_id = upload.managed_client_id AND doc.external_ref = upload.upload_id))`;

export interface LanternwickUpload {
  uploadId: string;
  transferId: string | null;
  /** "suggested" once the AI has read it; earlier versions called that "parsed". */
  status: 'received' | 'suggested' | 'parsed' | 'accepted' | 'rejected';
  reason: string | null;
  invoiceId: number | null;
  name: string | null;
  /**
   * Both times are written with SQLite's CURRENT_TIMESTAMP, which is UTC in whole seconds.
   * `decidedAt` stays null while the upload is undecided.
   */
  receivedAt: string;
  decidedAt: string | null;
}

/** What the sender says of an upload. */
export interface UploadClaim {
  uploadId: string;
  /** A network transfer id. */
  transferId: string | null;
  name: string | null;
  mime: string;
}

/**
 * The same rule as `UNDECIDED` has in SQL; a new final status has to be added to both.
 */
export function isUndecided({ status }: Pick<LanternwickUpload, 'status'>): boolean {
  return status !== 'accepted' && status !== 'rejected';
}

/**
 * A row of any status counts, so a rejected upload is not taken in a second time.
 */
export function knownUpload(companyId: number, uploadId: string): boolean {
  const query = 'SELECT 1 FROM lanternwick_uploads WHERE managed_client_id = ? AND upload_id = ?';
  return sql(query).get(companyId, uploadId) !== undefined;
}

export function newestUploads(companyId: number, limit: number): LanternwickUpload[] {
  // Uploads of one poll often share a second, so `rowid` settles their order: the one inserted
  // last comes first.
  return sql<LanternwickUpload>(`
    SELECT upload_id AS uploadId, transfer_id AS transferId, status, reason, invoice_id AS invoiceId, name,
      received_at AS receivedAt, decided_at AS decidedAt
    FROM lanternwick_uploads WHERE managed_client_id = ? ORDER BY received_at DESC, rowid DESC LIMIT ?
  `).all(companyId, limit);
}

export function pendingUploads(companyId: number): number {
  const query = `SELECT count(*) FROM lanternwick_uploads WHERE managed_client_id = ? AND ${UNDECIDED}`;
  return sql<number>(query).pluck().get(companyId) ?? 0;
}

/**
 * On a conflict with an existing row the insert is dropped without an error, and the earlier row
 * keeps its status and document.
 */
export function receiveUpload(
  companyId: number,
  { uploadId, transferId, name, mime }: UploadClaim,
  { path, sha256, bytes }: { path: string; sha256: string; bytes: number },
  invoiceId: number,
): void {
  sql(`
    INSERT OR IGNORE INTO lanternwick_uploads
      (managed_client_id, upload_id, transfer_id, status, file_path, sha256, name, mime, bytes, invoice_id, received_at)
    VALUES (?, ?, ?, 'received', ?, ?, ?, ?, ?, ?, CURRENT_TIMESTAMP)
  `).run(companyId, uploadId, transferId, path, sha256, name, mime, bytes, invoiceId);
}

/**
 * The row is final from the start: it is received and decided at the same moment, and it has
 * neither a file nor a document.
 */
export function rejectUpload(
  companyId: number,
  { uploadId, transferId, name, mime }: UploadClaim,
  reason: string,
  bytes: number | null,
): void {
  sql(`
    INSERT OR IGNORE INTO lanternwick_uploads
      (managed_client_id, upload_id, transfer_id, status, reason, name, mime, bytes, received_at, decided_at)
    VALUES (?, ?, ?, 'rejected', ?, ?, ?, ?, CURRENT_TIMESTAMP, CURRENT_TIMESTAMP)
  `).run(companyId, uploadId, transferId, reason, name, mime, bytes);
}

/**
 * Accepted uploads, and those rejected earlier, keep their status, reason and date.
 */
export function rejectUndecided(companyId: number, reason: string): void {
  sql(`
    UPDATE lanternwick_uploads SET status = 'rejected', reason = ?, decided_at = CURRENT_TIMESTAMP
    WHERE managed_client_id = ? AND ${UNDECIDED}
  `).run(reason, companyId);
}

/** The oldest first. */
export function unreadUploads(companyId: number, limit: number) {
  // The join leaves out an upload whose document is not here yet. The id returned is that of the
  // document found, which may differ from the upload's own `invoice_id` when the match came
  // through `external_ref`; `markSuggested` then stores it.
  return sql<{ uploadId: string; invoiceId: number }>(`
    SELECT upload.upload_id AS uploadId, doc.id AS invoiceId
    FROM lanternwick_uploads AS upload JOIN parsed_invoices AS doc ON ${ITS_DOCUMENT}
    WHERE upload.managed_client_id = ? AND upload.status = 'received' AND doc.file_path != ''
    ORDER BY upload.received_at, upload.rowid LIMIT ?
  `).all(companyId, limit);
}

/**
 * The reading by the AI is awaited before this call, so an upload may have been decided meanwhile.
 * The condition on 'received' keeps that decision from being overwritten.
 */
export function markSuggested(companyId: number, uploadId: string, invoiceId: number): void {
  sql(`
    UPDATE lanternwick_uploads SET status = 'suggested', invoice_id = ?
    WHERE managed_client_id = ? AND upload_id = ? AND status = 'received'
  `).run(invoiceId, companyId, uploadId);
}

/**
 * Nobody decides an upload as such: linking its document accepts it, and removing the document rejects it. Until the document
 * that a colleague's Mac has filed is here, `invoice_id` is empty.
 */
export function echoMaintenance(companyId: number): void {
  // One active link is enough. This update needs a document and the next needs there to be none,
  // so no upload qualifies for both.
  sql(`
    UPDATE lanternwick_uploads AS upload SET status = 'accepted', decided_at = CURRENT_TIMESTAMP
    WHERE managed_client_id = ? AND ${UNDECIDED} AND EXISTS (
      SELECT 1 FROM parsed_invoices AS doc JOIN document_links AS link ON link.invoice_id = doc.id
      WHERE ${ITS_DOCUMENT} AND link.status = 'active')
  `).run(companyId);
  // Without the test on `invoice_id`, an upload whose document has yet to arrive from another Mac
  // would be rejected as removed.
  sql(`
    UPDATE lanternwick_uploads AS upload
    SET status = 'rejected', reason = 'removed by operator', decided_at = CURRENT_TIMESTAMP
    WHERE managed_client_id = ? AND ${UNDECIDED} AND invoice_id NOTNULL
      AND NOT EXISTS (SELECT 1 FROM parsed_invoices AS doc WHERE ${ITS_DOCUMENT})
  `).run(companyId);
}
