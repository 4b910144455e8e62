/** Checks now and then that a published document is still served, and is still the file that this Mac holds. */
import { readFile } from 'node:fs/promises';
import { emit } from '#bridge/events';
import { flushDocHost } from '#core/archive/hosting';
import { attempt } from '#core/base/background';
import { sha256Hex } from '#core/base/hash';
import { syncLogEnabled } from '#core/network/registry';
import { sql, transaction, uncounted } from '#core/store/db';
import type { FileHash } from '#core/store/file-hash';
import { NETWORK_DOMAIN } from '#shared/addresses';
import { withAbortAfter } from '#shared/async';
import { sleep } from '#shared/clock';
import { chunk } from '#shared/collections';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { clamp, integerOrNull } from '#shared/values';
import { archiveRequeued } from './hosting';
import { fetchOriginal, hasChanged } from './original-file';
import { documentRow, updateDocument } from './rows';

const RECHECK_AFTER_DAYS = 7;
const HEAD_TIMEOUT_MS = 15 * SECOND_MS;
const RETRY_DELAY_MS = 400;
const CONCURRENCY = 4;
const DEFAULT_PER_RUN = 60;
const MAX_PER_RUN = 200;

const PUBLISHED = `FROM hosted_documents AS hosted JOIN parsed_invoices AS doc ON doc.id = hosted.invoice_id
  WHERE hosted.uploaded = 1 AND doc.capability_url IS NOT NULL AND (@mcId IS NULL OR hosted.managed_client_id = @mcId)`;

/**
 * Both sides are UTC text of the same form, so comparing them as strings follows time. After a
 * check at 10:00, an error is due again after 11:00, a lost document after a day, the other
 * verdicts after seven.
 */
const IS_DUE = `(verified_at IS NULL OR verified_at < datetime(CURRENT_TIMESTAMP,
  CASE verify_status WHEN 'error' THEN '-1 hour' WHEN 'lost' THEN '-1 day' ELSE '-${RECHECK_AFTER_DAYS} days' END))`;

/**
 * These words are stored in verify_status and spelled out again in the SQL of IS_DUE and
 * docIntegrityStatus, so a renamed one has to change there and in stored rows too.
 */
type Verdict = 'ok' | 'remote-only' | 'replaced' | 'missing' | 'lost' | 'error';

interface Finding {
  verdict: Verdict;
  error: string | null;
}

interface Published {
  id: number;
  file_path: string;
  capability_url: string;
  content_hash: string | null;
  verify_status: Verdict | null;
}

export interface HostedCheck {
  checked: number;
  ok: number;
  requeued: number;
  lost: number;
  remaining: number;
}

export interface DocIntegrityStatus {
  documents: number;
  hosted: number;
  pendingUpload: number;
  verified: number;
  needsAttention: number;
  pendingVerify: number;
  lastVerifiedAt: string | null;
}

/** Past the hash cache, which would miss a file that changed without its size or time. */
function localFile(path: string): Promise<FileHash | null> {
  return readFile(path).then(
    (bytes) => ({ sha256: sha256Hex(bytes), bytes: bytes.length }),
    () => null,
  );
}

/**
 * Only a failed request is tried a second time; an HTTP error status is an answer and comes back
 * as it is. A dead server can cost about 15 + 0.4 + 15 seconds before this rejects.
 */
async function head(url: string): Promise<Response> {
  // A compressed answer would give a length that is not the file's.
  const headers = { 'accept-encoding': 'identity' };
  const ask = () => withAbortAfter(HEAD_TIMEOUT_MS, (signal) => fetch(url, { method: 'HEAD', headers, signal }));
  return ask().catch(() => sleep(RETRY_DELAY_MS).then(ask));
}

/**
 * The order matters: the length counts only once other statuses and web pages are ruled out. A
 * HEAD answer has no body, so the server's copy is compared by length, and the hash compares the
 * local file with the one last recorded.
 */
function judge({ status, headers }: Response, local: FileHash | null, storedHash: string | null): Finding {
  if (status === 404 && local) return { verdict: 'missing', error: `not on ${NETWORK_DOMAIN} any more` };
  if (status === 404) return { verdict: 'lost', error: `gone locally and on ${NETWORK_DOMAIN}` };
  if (status !== 200) return { verdict: 'error', error: `HTTP ${status}` };
  // Such a page can come with status 200 too; its length would otherwise pass for a replaced file
  // and cause an upload.
  if (/html/i.test(headers.get('content-type') ?? ''))
    return { verdict: 'error', error: 'a web page came in its place' };
  if (!local) return { verdict: 'remote-only', error: null };
  const length = integerOrNull(headers.get('content-length'));
  if (length !== null && length !== local.bytes) {
    return { verdict: 'replaced', error: `server has ${length} bytes, local file has ${local.bytes}` };
  }
  // Without a stored hash there is nothing to compare, so the answer is ok and store() records the
  // hash for later checks.
  const hasChanged = storedHash !== null && storedHash !== local.sha256;
  return hasChanged
    ? { verdict: 'replaced', error: 'local file changed since it was uploaded' }
    : { verdict: 'ok', error: null };
}

/**
 * Both verdicts are given only where a local file was read, so there is something to upload.
 */
function needsUpload(verdict: Verdict): boolean {
  return verdict === 'missing' || verdict === 'replaced';
}

function store(id: number, { verdict, error }: Finding, local: FileHash | null): void {
  // Without an answer a changed file has not been acted on, and its new hash would hide the change for good.
  const seen = verdict === 'error' ? null : local;
  const update = sql(`
    UPDATE hosted_documents SET verified_at = CURRENT_TIMESTAMP, verify_status = ?, verify_error = ?,
      content_hash = coalesce(?, content_hash), content_size = coalesce(?, content_size)
    WHERE invoice_id = ?
  `);
  uncounted(() => update.run(verdict, error, seen?.sha256 ?? null, seen?.bytes ?? null, id));
  if (!needsUpload(verdict)) return;
  // The attempts go back to 0 because the direct upload passes over rows that have used up their
  // tries.
  const requeue = sql('UPDATE hosted_documents SET uploaded = 0, attempts = 0, last_error = ? WHERE invoice_id = ?');
  requeue.run(`re-upload: ${error ?? verdict}`, id);
  updateDocument(id, { host_status: 'pending' });
}

/** The stored file. One that has changed is fetched back first, where that can be done. */
async function ownFile({ id, file_path }: Published): Promise<FileHash | null> {
  const [file, row] = [await localFile(file_path), documentRow(id)];
  if (!file || !row || !hasChanged(row, file.sha256) || !(await fetchOriginal(row))) return file;
  // The row is read anew in case the fetch gave it another path; a row that is gone gives the
  // empty path, which reads as null.
  return localFile(documentRow(id)?.file_path ?? '');
}

/**
 * A failure while reading or asking becomes an error verdict, so that one document does not reject
 * the whole group in Promise.all.
 */
async function check(document: Published): Promise<{ id: number; verdict: Verdict; changed: boolean }> {
  let local: FileHash | null = null;
  let finding: Finding;
  try {
    local = await ownFile(document);
    finding = judge(await head(document.capability_url), local, document.content_hash);
  } catch (error) {
    finding = { verdict: 'error', error: errorText(error, 160) };
  }
  // The slow work is over by now, so the transaction holds only the writes, and verdict and
  // requeueing land together or not at all.
  transaction(() => store(document.id, finding, local));
  return { id: document.id, verdict: finding.verdict, changed: finding.verdict !== document.verify_status };
}

export function pendingVerifyCount(mcId: number | null = null): number {
  return sql<number>(`SELECT count(*) ${PUBLISHED} AND ${IS_DUE}`).pluck().get({ mcId }) ?? 0;
}

/** Checks the documents that are due, or with `force` any, of one managed client or of all. */
export async function verifyHostedDocuments(
  opts: { mcId?: number | null; force?: boolean; max?: number } = {},
): Promise<HostedCheck> {
  const { mcId = null, force = false, max = DEFAULT_PER_RUN } = opts;
  // Never checked documents come first, then those checked longest ago, so repeated runs move on
  // to others even with `force`. A max of 500 is cut to 200, and one of 0 raised to 1.
  const documents = sql<Published>(`
    SELECT doc.id, doc.file_path, doc.capability_url, hosted.content_hash, hosted.verify_status
    ${PUBLISHED} AND (@force OR ${IS_DUE}) ORDER BY verified_at NULLS FIRST, doc.id LIMIT @max
  `).all({ mcId, force: Number(force), max: clamp(max, 1, MAX_PER_RUN) });

  const results = [];
  // A group starts when the slowest check of the one before is done, which keeps at most four
  // documents in work at a time.
  for (const group of chunk(documents, CONCURRENCY)) results.push(...(await Promise.all(group.map(check))));

  const requeued = results.filter(({ verdict }) => needsUpload(verdict)).map(({ id }) => id);
  if (requeued.length > 0) {
    await attempt('[docHost] re-upload', () => (syncLogEnabled() ? archiveRequeued(requeued) : flushDocHost()));
  }
  if (results.some(({ changed }) => changed)) emit('docHostChanged');
  return {
    checked: results.length,
    ok: results.filter(({ verdict }) => verdict === 'ok' || verdict === 'remote-only').length,
    requeued: requeued.length,
    lost: results.filter(({ verdict }) => verdict === 'lost').length,
    remaining: pendingVerifyCount(mcId),
  };
}

export function docIntegrityStatus(mcId: number | null = null): DocIntegrityStatus {
  // total() answers 0 where sum() would answer null, as for a company without documents. Unlike
  // PUBLISHED, this takes in rows that are not uploaded yet.
  const counts = sql<Omit<DocIntegrityStatus, 'pendingVerify'>>(`
    SELECT count(*) AS documents, total(uploaded = 1) AS hosted, total(uploaded = 0) AS pendingUpload,
      total(verify_status IN ('ok', 'remote-only')) AS verified,
      total(verify_status IN ('lost', 'error')) AS needsAttention, max(verified_at) AS lastVerifiedAt
    FROM hosted_documents WHERE @mcId IS NULL OR managed_client_id = @mcId
  `).get({ mcId });
  const none = { documents: 0, hosted: 0, pendingUpload: 0, verified: 0, needsAttention: 0, lastVerifiedAt: null };
  return { ...(counts ?? none), pendingVerify: pendingVerifyCount(mcId) };
}
