/** Fetches the files that other devices' document entries name. */
import { backgroundAfter } from '#core/base/background';
import { writeFileAtomic } from '#core/base/files';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { uidOf } from '#core/network/company-calls';
import { BrokenOff, VaultError } from '#core/network/vault/errors';
import { isTransient } from '#core/network/vault/state';
import { type FetchedBlobs, networkTransport } from '#core/network/vault/transport';
import { companiesOnThisMac } from '#core/sharing/context';
import { memory } from '#core/sharing/memory';
import { docIsSql } from '#core/sharing/outbox/hooks/documents';
import { primaryIdForUid, scopeSql } from '#core/store/companies';
import { placeholders, sql, transaction } from '#core/store/db';
import { SERVICE_NAME } from '#shared/addresses';
import { singleFlight } from '#shared/async';
import { MINUTE_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { isOverSql, markFailed, markFetched, postponeDownloads } from './blobs';

const DOWN_PER_PASS = 40;
const LOOK_AGAIN_MS = 5 * MINUTE_MS;

interface WantedFile {
  uid: string;
  sha256: string;
  dest: string;
}

/**
 * Those of a company that has left this Mac would only take the places of others. Those that have waited come last, so that
 * files which fail each time hold up none.
 */
function dueFiles(prefer: string | null): WantedFile[] {
  const companies = companiesOnThisMac();
  return sql<WantedFile>(`
    SELECT company_uid AS uid, sha256, dest FROM sync_blobs
    WHERE dest IS NOT NULL AND fetched_at IS NULL AND ${isOverSql('next_at')}
      AND company_uid IN (${placeholders(companies)})
    ORDER BY company_uid IS ? DESC, next_at, attempts, rowid LIMIT ${DOWN_PER_PASS}
  `).all(...companies, prefer);
}

/** Another company that has the same paper gets a file of its own, as this one goes with its company. */
function placeFile({ uid, sha256, dest }: WantedFile, primaryId: number, bytes: Uint8Array): void {
  const company = scopeSql(primaryId);
  writeFileAtomic(dest, bytes);
  transaction(() => {
    markFetched(uid, sha256);
    sql(`
      UPDATE parsed_invoices AS p SET download_status = 'ok', file_path = ?
      WHERE download_status = 'pending' AND ${docIsSql()} AND ${company.sql}
    `).run(dest, sha256, sha256, ...company.args);
  });
}

/** Null when the service refuses the company, whose files then wait and do not hold up those of others. */
async function fetchFiles(
  uid: string,
  primaryId: number,
  files: WantedFile[],
): Promise<FetchedBlobs | BrokenOff | null> {
  try {
    return await networkTransport(primaryId).getMany(files.map((file) => file.sha256));
  } catch (error) {
    if (error instanceof BrokenOff) return error;
    if (!(error instanceof VaultError) || isTransient(error)) throw error;
    postponeDownloads(uid, errorText(error, 160));
    return null;
  }
}

/** A file that neither came nor was refused stays due for the next pass. */
export async function fetchPendingBlobs(prefer: string | null): Promise<{ fetched: number; missing: number }> {
  const counts = { fetched: 0, missing: 0 };
  let brokenOff: BrokenOff | null = null;
  for (const [uid, files] of Map.groupBy(dueFiles(prefer), (file) => file.uid)) {
    const primaryId = primaryIdForUid(uid);
    if (primaryId === null || !uidOf(primaryId)) continue;
    const answer = await fetchFiles(uid, primaryId, files);
    if (answer instanceof BrokenOff) brokenOff = answer;
    // Removed while its files were on their way, the company must leave nothing behind.
    if (primaryIdForUid(uid) === null) continue;
    if (answer instanceof BrokenOff) {
      // The line may still bring the files of other companies.
      markFailed(uid, answer.sha256, errorText(answer, 160), { willPass: true });
      continue;
    }
    if (!answer) {
      counts.missing += files.length;
      continue;
    }
    for (const file of files) {
      const bytes = answer.got.get(file.sha256);
      if (bytes) {
        placeFile(file, primaryId, bytes);
        counts.fetched += 1;
      } else if (answer.missing.has(file.sha256)) {
        markFailed(uid, file.sha256, `not on ${SERVICE_NAME} yet`);
        counts.missing += 1;
      }
    }
  }
  if (counts.fetched > 0) log.info(`[sync] ${counts.fetched} document(s) fetched`);
  if (brokenOff && counts.fetched + counts.missing === 0) throw brokenOff;
  return counts;
}

async function fetchAll(): Promise<void> {
  try {
    for (let settled = 1; settled > 0; ) {
      const { fetched, missing } = await fetchPendingBlobs(memory().prefer);
      settled = fetched + missing;
    }
    for (const { uid, sha256 } of dueFiles(memory().prefer)) markFailed(uid, sha256, 'it did not arrive whole');
  } finally {
    lookAgainLater();
  }
}

function isAnyAwaited(): boolean {
  const companies = companiesOnThisMac();
  const awaited = sql(`
    SELECT 1 FROM sync_blobs WHERE dest IS NOT NULL AND fetched_at IS NULL AND company_uid IN (${placeholders(companies)})
  `);
  return awaited.get(...companies) !== undefined;
}

function lookAgainLater(): void {
  const downloads = state();
  if (downloads.isLookingAgain || !isAnyAwaited()) return;
  downloads.isLookingAgain = true;
  backgroundAfter(LOOK_AGAIN_MS, '[sync] fetching documents', () => {
    downloads.isLookingAgain = false;
    return fetchDocuments();
  });
}

const state = perRun(() => ({ fetchAll: singleFlight(fetchAll), isLookingAgain: false }));

/** Pass after pass, until nothing more comes: on a quiet log, the next pull can be long in coming. */
export function fetchDocuments(): Promise<void> {
  return state().fetchAll();
}
