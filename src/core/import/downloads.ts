/** Fetches the files of imported documents that were stored with a link, and tries again what failed. */
import { emit } from '#bridge/events';
import { flushDocHost } from '#core/archive/hosting';
import { background } from '#core/base/background';
import { writeFileAtomic } from '#core/base/files';
import { perRun } from '#core/base/lifecycle';
import { scheduleConsolidate } from '#core/documents/consolidate';
import { type DocumentRow, documentRow, IMPORTED_SOURCES, updateDocument } from '#core/documents/rows';
import { isOnline } from '#core/network/installation';
import { sql } from '#core/store/db';
import { clientFolder } from '#core/store/managed-clients';
import { mapConcurrently, SingleFlights } from '#shared/async';
import { errorText } from '#shared/errors';
import { type FetchedFile, fetchExported, safeStem } from './fetch-image';

const MAX_ATTEMPTS = 4;
export const DOWNLOADS_AT_ONCE = 4;
const ANNOUNCED_EVERY = 5;

const IS_DUE = `source_image_url IS NOT NULL AND download_status IN ('pending', 'failed')
  AND download_attempts < ${MAX_ATTEMPTS} AND source IN (${IMPORTED_SOURCES.map((source) => `'${source}'`).join(', ')})`;

export interface DextImportStatus {
  /** An export is being read, or files are being fetched. */
  running: boolean;
  /** The documents that came from Dext. */
  total: number;
  imported: number;
  downloaded: number;
  /** Those whose file is not tried again. */
  failed: number;
  phase: 'parsing' | 'downloading' | 'idle';
  lastError: string | null;
}

const state = perRun(() => ({
  parsing: new Set<number>(),
  downloading: new Set<number>(),
  lastErrors: new Map<number, string>(),
  /** By document: the wizard and a pass may want the same file. */
  fetches: new SingleFlights<number, string | null>(),
}));

export function dextImportStatus(mcId: number): DextImportStatus {
  const counts = sql<Pick<DextImportStatus, 'total' | 'downloaded' | 'failed'>>(`
    SELECT count(*) AS total, count(*) FILTER (WHERE download_status = 'ok') AS downloaded,
      count(*) FILTER (WHERE download_status = 'failed' AND download_attempts >= ${MAX_ATTEMPTS}) AS failed
    FROM parsed_invoices WHERE managed_client_id = ? AND source = 'dext_csv'
  `).get(mcId) ?? { total: 0, downloaded: 0, failed: 0 };
  const { parsing, downloading, lastErrors } = state();
  const busy = downloading.has(mcId) ? 'downloading' : 'idle';
  const phase = parsing.has(mcId) ? 'parsing' : busy;
  return {
    running: phase !== 'idle',
    ...counts,
    imported: counts.total,
    phase,
    lastError: lastErrors.get(mcId) ?? null,
  };
}

export function announce(mcId: number, phase: 'parsing' | 'downloading' | 'done'): void {
  emit('dextImportProgress', { ...dextImportStatus(mcId), phase });
}

/** False while an export of that managed client is being read already. */
export function beginParsing(mcId: number): boolean {
  const { parsing } = state();
  if (parsing.has(mcId)) return false;
  parsing.add(mcId);
  return true;
}

export function endParsing(mcId: number): void {
  state().parsing.delete(mcId);
}

function keepFile({ id, managed_client_id: mcId, external_ref: ref }: DocumentRow, file: FetchedFile): void {
  // The document may have been deleted, or given its file by hand, in the meantime.
  if (documentRow(id)?.file_path !== '') return;
  const path = clientFolder(mcId, 'invoices', `dext-${safeStem(ref ?? '')}-${id}${file.ext}`);
  writeFileAtomic(path, file.buf);
  updateDocument(id, { file_path: path, mime_type: file.mime, download_status: 'ok', download_error: null });
}

async function fetchOnce(id: number): Promise<string | null> {
  const document = documentRow(id);
  if (!document?.source_image_url || document.file_path) return null;
  try {
    keepFile(document, await fetchExported(document.source_image_url));
    return null;
  } catch (error) {
    const message = errorText(error, 300);
    // A laptop that starts offline a few times must not give up a file that nobody refused it.
    const attempts = isOnline() ? 1 : 0;
    sql(`
      UPDATE parsed_invoices
      SET download_status = 'failed', download_error = ?, download_attempts = download_attempts + ?
      WHERE id = ? AND file_path = ''
    `).run(message, attempts, id);
    return message;
  }
}

/** Fetches the document's file where it has none. Answers why that failed, or null. */
export function fetchDocumentFile(id: number): Promise<string | null> {
  return state().fetches.run(id, () => fetchOnce(id));
}

async function downloadDue(mcId: number): Promise<void> {
  const { lastErrors } = state();
  const query = `SELECT id FROM parsed_invoices WHERE managed_client_id = ? AND ${IS_DUE} ORDER BY id`;
  const due = sql<number>(query).pluck().all(mcId);
  let done = 0;
  await mapConcurrently(due, DOWNLOADS_AT_ONCE, async (id) => {
    const failure = await fetchDocumentFile(id);
    if (failure) lastErrors.set(mcId, failure);
    if (++done % ANNOUNCED_EVERY === 0) announce(mcId, 'downloading');
  });
  announce(mcId, 'done');
  if (due.length > 0) background('[docHost] flush', flushDocHost);
}

/** One pass over the files that are due. A call while one runs for that managed client does nothing. */
export async function downloadPending(mcId: number): Promise<void> {
  const { downloading, lastErrors } = state();
  if (downloading.has(mcId)) return;
  downloading.add(mcId);
  lastErrors.delete(mcId);
  try {
    await downloadDue(mcId);
  } finally {
    downloading.delete(mcId);
    scheduleConsolidate(mcId);
  }
}

/** Goes on with what an earlier run left. */
export function kickPendingDownloads(): void {
  const due = sql<number>(`SELECT DISTINCT managed_client_id FROM parsed_invoices WHERE ${IS_DUE}`).pluck().all();
  for (const mcId of due) background('[import] pending downloads', () => downloadPending(mcId));
}
