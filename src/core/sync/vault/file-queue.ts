/** The table `vault_file_queue`: files that merged rows point to and that are still to be fetched. */
import { isOverSql, markUploaded } from '#core/archive/file-uploads/blobs';
import { NOT_KEPT } from '#core/network/vault/state';
import { docIsSql } from '#core/sharing/outbox/hooks/documents';
import { databaseTime, sql, transaction } from '#core/store/db';
import { now } from '#shared/clock';
import { DAY_MS, MINUTE_MS } from '#shared/days';
import { parseStamp } from '#shared/stamps';
import type { WantedFile } from './apply/merge';
import { writeVaultFile } from './files';

export const SHORT_PAUSE_MS = 10 * MINUTE_MS;
const SHORT_PAUSES = 4;
const IS_DUE = isOverSql('next_at');

export interface DueFile {
  sha256: string;
  attempts: number;
}

export function queueFiles(uid: string, files: readonly WantedFile[]): void {
  const insert = sql('INSERT OR IGNORE INTO vault_file_queue (company_uid, sha256, dest, area) VALUES (?, ?, ?, ?)');
  transaction(() => {
    for (const { sha256, dest, area } of files) insert.run(uid, sha256, dest, area);
  });
}

/** How many have not been asked for in vain. The others may never come, so nothing waits for them. */
export function filesOnTheirWay(uid: string): number {
  const query = 'SELECT count(DISTINCT sha256) FROM vault_file_queue WHERE company_uid = ? AND last_error IS NULL';
  return sql<number>(query).pluck().get(uid) ?? 0;
}

/** Those that have waited come after the others, so that files which fail each time hold up none. */
export function dueFiles(uid: string, limit: number): DueFile[] {
  return sql<DueFile>(`
    SELECT sha256, min(attempts) AS attempts FROM vault_file_queue WHERE company_uid = ? AND ${IS_DUE}
    GROUP BY sha256 ORDER BY min(next_at), min(attempts), min(rowid) LIMIT ?
  `).all(uid, limit);
}

export function companiesWithDueFiles(): string[] {
  return sql<string>(`SELECT DISTINCT company_uid FROM vault_file_queue WHERE ${IS_DUE} ORDER BY 1`).pluck().all();
}

/** When the earliest postponed file of any company falls due. */
export function nextDueAt(): number | null {
  const query = 'SELECT min(next_at) FROM vault_file_queue WHERE next_at > CURRENT_TIMESTAMP';
  const earliest = sql<string | null>(query).pluck().get();
  return earliest ? parseStamp(earliest) : null;
}

/** Writes the file wherever it is wanted. */
export function deliverFile(uid: string, sha256: string, bytes: Uint8Array): void {
  const rows = 'FROM vault_file_queue WHERE company_uid = ? AND sha256 = ?';
  for (const dest of sql<string>(`SELECT dest ${rows}`).pluck().all(uid, sha256)) {
    writeVaultFile(dest, bytes);
    // Its row may come from a Mac that did not have the file.
    sql(`
      UPDATE parsed_invoices AS p SET download_status = 'ok'
      WHERE ${docIsSql()} AND file_path = ? AND download_status IN ('pending', 'missing')
    `).run(sha256, sha256, dest);
    const published = sql(`
      SELECT 1 FROM parsed_invoices AS p WHERE ${docIsSql()} AND file_path = ? AND host_status = 'uploaded'`);
    // A new Mac would else send all that it has just been given.
    if (published.get(sha256, sha256, dest)) markUploaded(uid, sha256, sha256);
  }
  sql(`DELETE ${rows}`).run(uid, sha256);
}

export function postponeFile(uid: string, { sha256, attempts }: DueFile, reason: string): void {
  const nextAt = databaseTime(now() + (attempts < SHORT_PAUSES ? SHORT_PAUSE_MS : DAY_MS));
  sql(`
    UPDATE vault_file_queue SET attempts = attempts + 1, last_error = ?, next_at = ?
    WHERE company_uid = ? AND sha256 = ?
  `).run(reason, nextAt, uid, sha256);
}

/** The line could not bring it for now, which says nothing of the file. */
export function putBack(uid: string, sha256: string, reason: string): void {
  sql('UPDATE vault_file_queue SET last_error = ?, next_at = ? WHERE company_uid = ? AND sha256 = ?').run(
    reason,
    databaseTime(now() + SHORT_PAUSE_MS),
    uid,
    sha256,
  );
}

export function postponeCompany(uid: string, ms: number): void {
  sql('UPDATE vault_file_queue SET next_at = ? WHERE company_uid = ?').run(databaseTime(now() + ms), uid);
}

/** A new version names these files, so the service holds them by now. */
export function endWaitsFor(uid: string, digests: readonly string[]): void {
  sql(`
    UPDATE vault_file_queue SET next_at = NULL
    WHERE company_uid = ? AND last_error = ? AND sha256 IN (SELECT value FROM json_each(?))
  `).run(uid, NOT_KEPT, JSON.stringify(digests));
}

/** What the service refused to one person, it may give to the next. */
export function endWaits(): void {
  sql('UPDATE vault_file_queue SET next_at = NULL WHERE next_at IS NOT NULL').run();
}
