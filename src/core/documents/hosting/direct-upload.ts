/** With the older keys, this Mac uploads each file to the document host itself. */

import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { extname } from 'node:path';
import { refuseWebPage } from '#core/base/stray-page';
import { legacyKeysAllowed } from '#core/identity/one-sign-in';
import { databaseNow, sql, transaction } from '#core/store/db';
import { withAbortAfter } from '#shared/async';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { MIME_BY_EXTENSION, UNKNOWN_MIME } from '../files';
import { type DocumentRow, updateDocument } from '../rows';
import { hostEndpoint, hostToken } from './config';

const BATCH = 50;
/**
 * Also what ends uploadQueue: a file that keeps failing leaves the queue after its fifth try.
 */
const MAX_ATTEMPTS = 5;
const UPLOAD_TIMEOUT_MS = 30 * SECOND_MS;

type QueuedFile = Pick<DocumentRow, 'id' | 'file_path' | 'mime_type'> & { capability_id: string };

/** The file's own ending decides; then the type it was stored with; and what is unknown goes up as a PDF. */
export function uploadType(filePath: string, mime?: string | null): { mime: string; ext: string } {
  const ext = extname(filePath).toLowerCase();
  const known = MIME_BY_EXTENSION.get(ext);
  if (known) return { mime: known, ext };
  if (!mime || mime === UNKNOWN_MIME) return { mime: 'application/pdf', ext: '.pdf' };
  // The first ending listed for the stored type is taken; a type without one is kept but gets the
  // ending .pdf.
  return { mime, ext: [...MIME_BY_EXTENSION].find(([, type]) => type === mime)?.[0] ?? '.pdf' };
}

export function canUploadDirectly(): boolean {
  return legacyKeysAllowed() && hostEndpoint() !== '';
}

/**
 * Throws on a missing file, a timeout, a web page or an HTTP error; uploadQueue records the
 * message, while hostOneFile passes the error on to its caller.
 */
export async function uploadFile(capabilityId: string, filePath: string, storedMime?: string | null): Promise<void> {
  if (!existsSync(filePath)) throw new Error('file missing on disk');
  const { mime, ext } = uploadType(filePath, storedMime);
  const body = new FormData();
  body.set('capability_id', capabilityId);
  // The host gets the capability id as the file name, so the local name is not sent.
  body.set('file', new Blob([await readFile(filePath)], { type: mime }), `${capabilityId}${ext}`);
  const token = hostToken();
  // No content type is set here, because fetch has to add the one with the multipart boundary
  // itself.
  const headers: Record<string, string> = token ? { authorization: `Bearer ${token}` } : {};
  await withAbortAfter(UPLOAD_TIMEOUT_MS, async (signal) => {
    const response = await fetch(hostEndpoint(), { method: 'POST', headers, body, signal });
    // Read before the status is looked at, since the error message quotes it, and inside the time
    // limit, so a stalled answer is cut off too.
    const answer = await response.text();
    refuseWebPage(response, answer);
    if (!response.ok) throw new Error(`HTTP ${response.status} ${answer.slice(0, 160)}`.trim());
  });
}

function markUploaded(invoiceId: number): void {
  transaction(() => {
    sql(`
      UPDATE hosted_documents SET uploaded = 1, uploaded_at = CURRENT_TIMESTAMP, last_error = NULL WHERE invoice_id = ?
    `).run(invoiceId);
    updateDocument(invoiceId, { host_status: 'uploaded', hosted_at: databaseNow(), host_error: null });
  });
}

/**
 * Leaves `uploaded` at 0, so nextBatch offers the file again until its attempts run out.
 */
function markFailed(invoiceId: number, reason: string): void {
  transaction(() => {
    sql('UPDATE hosted_documents SET attempts = attempts + 1, last_error = ? WHERE invoice_id = ?').run(
      reason,
      invoiceId,
    );
    updateDocument(invoiceId, { host_status: 'failed', host_error: reason });
  });
}

function nextBatch(): QueuedFile[] {
  return sql<QueuedFile>(`
    SELECT doc.id, doc.file_path, doc.mime_type, hosted.capability_id
    FROM hosted_documents AS hosted JOIN parsed_invoices AS doc ON doc.id = hosted.invoice_id
    WHERE hosted.uploaded = 0 AND hosted.attempts < ? AND doc.download_status = 'ok' AND doc.file_path <> ''
    ORDER BY hosted.created_at, hosted.invoice_id LIMIT ?
  `).all(MAX_ATTEMPTS, BATCH);
}

/** Works the queue until every file is up or resting, and answers how many went up. */
export async function uploadQueue(): Promise<number> {
  // Runs once, before the loop: inside it, a failing file queued more than a day ago would go back
  // to 0 each time and the loop would not end.
  sql(`
    UPDATE hosted_documents SET attempts = 0
    WHERE uploaded = 0 AND attempts >= ? AND created_at < datetime(CURRENT_TIMESTAMP, '-1 day')
  `).run(MAX_ATTEMPTS);
  let uploaded = 0;
  // Each batch is read anew, so a file that failed comes round again in the same run: one that
  // keeps failing has its five tries in one call.
  for (let batch = nextBatch(); batch.length > 0; batch = nextBatch()) {
    for (const file of batch) {
      try {
        await uploadFile(file.capability_id, file.file_path, file.mime_type);
        markUploaded(file.id);
        uploaded++;
      } catch (error) {
        markFailed(file.id, errorText(error, 200));
      }
    }
  }
  return uploaded;
}
