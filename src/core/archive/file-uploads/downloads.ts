/** Fetches the files that other devices' document entries name. */
import { writeFileAtomic } from '#core/base/files';
import { log } from '#core/base/log';
import { uidOf } from '#core/network/company-calls';
import { networkTransport } from '#core/network/vault/transport';
import { docIsSql } from '#core/sharing/outbox/hooks/documents';
import { primaryIdForUid } from '#core/store/companies';
import { sql, transaction } from '#core/store/db';
import { SERVICE_NAME } from '#shared/addresses';
import { markFailed, markFetched } from './blobs';

const DOWN_PER_PASS = 40;

interface WantedFile {
  uid: string;
  sha256: string;
  dest: string;
}

function dueFiles(prefer: string | null): WantedFile[] {
  return sql<WantedFile>(`
    SELECT company_uid AS uid, sha256, dest FROM sync_blobs
    WHERE dest IS NOT NULL AND fetched_at IS NULL AND (next_at IS NULL OR next_at <= CURRENT_TIMESTAMP)
    ORDER BY company_uid IS ? DESC, attempts, rowid LIMIT ${DOWN_PER_PASS}
  `).all(prefer);
}

function placeFile({ uid, sha256, dest }: WantedFile, bytes: Uint8Array): void {
  writeFileAtomic(dest, bytes);
  transaction(() => {
    markFetched(uid, sha256);
    sql(`
      UPDATE parsed_invoices AS p SET download_status = 'ok', file_path = ?
      WHERE download_status = 'pending' AND ${docIsSql()}
    `).run(dest, sha256, sha256);
  });
}

/** A file that neither came nor was refused stays due for the next pass. */
export async function fetchPendingBlobs(prefer: string | null): Promise<{ fetched: number; missing: number }> {
  const counts = { fetched: 0, missing: 0 };
  for (const [uid, files] of Map.groupBy(dueFiles(prefer), (file) => file.uid)) {
    const primaryId = primaryIdForUid(uid);
    if (primaryId === null || !uidOf(primaryId)) continue;
    const { got, missing } = await networkTransport(primaryId).getMany(files.map((file) => file.sha256));
    for (const file of files) {
      const bytes = got.get(file.sha256);
      if (bytes) {
        placeFile(file, bytes);
        counts.fetched += 1;
      } else if (missing.has(file.sha256)) {
        markFailed(uid, file.sha256, `not on ${SERVICE_NAME} yet`);
        counts.missing += 1;
      }
    }
  }
  if (counts.fetched > 0) log.info(`[sync] ${counts.fetched} document(s) fetched`);
  return counts;
}
