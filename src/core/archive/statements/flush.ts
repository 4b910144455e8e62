/** How the records of issued documents reach the network: in the vault or, with the older keys, one post each. */

import { background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { refuseWebPage } from '#core/base/stray-page';
import { legacyKeysAllowed } from '#core/identity/one-sign-in';
import { sql } from '#core/store/db';
import { singleFlight, withAbortAfter } from '#shared/async';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { type EndpointPatch, getEndpoint, getToken, patchConfig } from './config';
import type { ExportRecord } from './index';

const SCHEMA = 'statement-archive/v1';
/**
 * The most that one flush posts; of 102 pending records, two wait for another call.
 */
const BATCH = 100;
const UPLOAD_TIMEOUT_MS = 15 * SECOND_MS;
const LONGEST_REASON = 200;
/**
 * Has no condition of its own, so each use must append a WHERE, or the whole table would be
 * marked.
 */
const MARK_UPLOADED = 'UPDATE statement_archive SET uploaded = 1, uploaded_at = CURRENT_TIMESTAMP, last_error = NULL';

export interface ArchiveStatus {
  endpoint: string;
  hasToken: boolean;
  pending: number;
  uploaded: number;
  /** Of the newest pending record that has failed. */
  lastError: string | null;
}

/**
 * One flight for each run of the core, so two flushes cannot post the same record side by side.
 */
const flush = perRun(() => singleFlight(doFlush));

/** Answers why the endpoint did not take the record; null when it did. */
function post(endpoint: string, token: string, entry: ExportRecord): Promise<string | null> {
  const headers = { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) };
  // `payload` goes in as a string, not as parsed JSON, so the receiver gets exactly the text that
  // was signed.
  const body = JSON.stringify({ schema: SCHEMA, source: 'quendrill', ...entry });
  // The time limit covers reading the answer too. A timeout or network error becomes a reason in
  // the catch, so `doFlush` can go on to the next record.
  return withAbortAfter(UPLOAD_TIMEOUT_MS, async (signal) => {
    const response = await fetch(endpoint, { method: 'POST', headers, body, signal });
    const answer = await response.text().catch(() => '');
    // Comes before `ok` is tested: a throw here ends in the catch and counts as a failure, even
    // with a status of 200.
    refuseWebPage(response, answer);
    return response.ok ? null : `HTTP ${response.status} ${answer.slice(0, LONGEST_REASON)}`.trim();
  }).catch((error) => errorText(error, LONGEST_REASON));
}

async function doFlush(): Promise<void> {
  const endpoint = legacyKeysAllowed() && getEndpoint();
  if (!endpoint) return;
  const token = getToken();
  // A failed record keeps `uploaded = 0` and its place in the order, so it is tried again ahead of
  // newer ones, however many attempts it has had.
  const batch = sql<ExportRecord>(`
    SELECT ref, hash, kid, signature, payload, format, issued_at AS issuedAt, managed_client_id AS managedClientId
    FROM statement_archive WHERE uploaded = 0 ORDER BY created_at, rowid LIMIT ?
  `).all(BATCH);
  for (const entry of batch) {
    const failure = await post(endpoint, token, entry);
    if (failure === null) sql(`${MARK_UPLOADED} WHERE hash = ?`).run(entry.hash);
    else
      sql('UPDATE statement_archive SET attempts = attempts + 1, last_error = ? WHERE hash = ?').run(
        failure,
        entry.hash,
      );
  }
}

/** Posts one batch. A call during a flush joins it. */
export function flushArchive(): Promise<void> {
  // The first call fetches this run's flight, the second starts or joins it.
  return flush()();
}

export function startArchiveFlush(): void {
  background('[statementArchive] flush', flushArchive);
}

export function getArchiveStatus(): ArchiveStatus {
  const count = (uploaded: 0 | 1) =>
    sql<number>('SELECT count(*) FROM statement_archive WHERE uploaded = ?').pluck().get(uploaded) ?? 0;
  // There is no LIMIT because `get` reads only the first row.
  const lastError = sql<string>(`
    SELECT last_error FROM statement_archive WHERE uploaded = 0 AND last_error NOTNULL
    ORDER BY created_at DESC, rowid DESC
  `)
    .pluck()
    .get();
  return {
    endpoint: getEndpoint(),
    hasToken: getToken() !== '',
    pending: count(0),
    uploaded: count(1),
    lastError: lastError ?? null,
  };
}

export function setArchiveConfig(patch: EndpointPatch): ArchiveStatus {
  patchConfig(patch);
  // The flush runs in the background, so the status returned next may still count records that are
  // about to be posted. If `patchConfig` throws, no flush starts.
  startArchiveFlush();
  return getArchiveStatus();
}

/** Marks the records that the vault holds, and answers how many were not yet. Never throws: the vault has them all the same. */
export function markArchivedInVault(hashes: readonly string[]): number {
  try {
    // The hashes are passed as one JSON parameter, so their number does not change the statement.
    // Testing `uploaded = 0` keeps the first upload time and leaves records already marked out of
    // the count.
    const pending = 'uploaded = 0 AND hash IN (SELECT value FROM json_each(?))';
    return sql(`${MARK_UPLOADED} WHERE ${pending}`).run(JSON.stringify(hashes)).changes;
  } catch (error) {
    log.warn(`[statementArchive] records not marked as archived — ${errorText(error, 160)}`);
    return 0;
  }
}
