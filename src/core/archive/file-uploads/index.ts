/** The upload pass, which the sync log's engine drives: a few of the documents whose files are only on this Mac. */

import { isSha } from '#core/base/hash';
import { perRun } from '#core/base/lifecycle';
import { signals } from '#core/base/signals';
import { type DocumentRow, documentRow, updateDocument } from '#core/documents/rows';
import { sessionActive } from '#core/identity/session-store';
import { NeedsSignIn } from '#core/network/errors';
import { companiesOnThisMac, ctxOf } from '#core/sharing/context';
import { memory } from '#core/sharing/memory';
import { docKeyOf, docKeySql } from '#core/sharing/outbox/hooks/documents';
import { placeholders, sql } from '#core/store/db';
import { hashFile } from '#core/store/file-hash';
import { now } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { errorText } from '#shared/errors';
import { parseStamp } from '#shared/stamps';
import { earliestRetry, endWaits, isOverSql, isUploaded } from './blobs';
import { planPass, UP_PER_PASS } from './plan';
import { uploadDoc, uploadFailed } from './upload';

interface UploadCounts {
  sent: number;
  failed: number;
}

interface Turn {
  uid: string;
  item: number;
}

interface Uploads {
  lookAgain: boolean;
  retryAt: number | null;
  /** The last company served, apart from the preferred one. */
  lastServed: string | null;
  /** The companies at which a pass stopped, and which have got no file through since. */
  heldUp: Set<string>;
  passing: Promise<UploadCounts> | null;
}

const state = perRun<Uploads>(() => ({
  lookAgain: true,
  retryAt: null,
  lastServed: null,
  heldUp: new Set(),
  passing: null,
}));

export function docsDue(): boolean {
  const { lookAgain, retryAt } = state();
  return lookAgain || (retryAt !== null && retryAt <= now());
}

export function docsMayWait(): void {
  state().lookAgain = true;
}

/** Someone has signed in. */
export function retryFilesNow(): void {
  endWaits();
  docsMayWait();
}

/** What is selected of the documents whose files are here alone. */
function selectUnsent<Value>(uid: string, selected: string, rest = ''): Value[] {
  const { mcIds } = ctxOf(uid);
  return sql<Value>(`
    SELECT ${selected} FROM parsed_invoices p
    LEFT JOIN sync_blobs b ON b.company_uid = ? AND b.sha256 = coalesce(${docKeySql()}, '')
    WHERE p.managed_client_id IN (${placeholders(mcIds)}) AND p.download_status = 'ok' AND p.file_path <> ''
      AND b.uploaded_at IS NULL ${rest}
  `)
    .pluck()
    .all(uid, ...mcIds);
}

/**
 * Those that have waited come after the others, so that documents which fail each time hold up none. A month's payslips need not
 * wait for a scan that takes a yacht's line for an hour.
 */
function pendingIds(uid: string): number[] {
  const size = 'SELECT size FROM vault_file_hash WHERE path = p.file_path';
  const smallestFirst = `ORDER BY b.next_at, (${size}) NULLS LAST, p.id LIMIT ${UP_PER_PASS}`;
  return selectUnsent(uid, 'p.id', `AND ${isOverSql('b.next_at')} ${smallestFirst}`);
}

/**
 * The files that the vault leaves to the passes: over a yacht's line none should go up twice. One that was refused waits here for
 * long, and may well go with the next version.
 */
export function leftToUploads(uid: string): Set<string> {
  const { started, registryRefused } = memory();
  // Entries that are refused as a whole keep the passes from running.
  if (!started || registryRefused || !sessionActive()) return new Set();
  const files = selectUnsent<string>(uid, docKeySql(), 'AND coalesce(b.attempts, 0) = 0');
  if (files.length > 0) signals().filesWaiting();
  return new Set(files);
}

/** A document known by an older kind of hash may have the same file as one that is up already. */
function alreadyUp(uid: string, document: DocumentRow): boolean {
  const hash = isSha(docKeyOf(document)) ? null : hashFile(document.file_path);
  if (!hash) return false;
  if (!document.content_sha256) updateDocument(document.id, { content_sha256: hash.sha256 });
  return isUploaded(uid, hash.sha256);
}

/** The next document would fare no better. */
function stopsPass(error: unknown): boolean {
  return error instanceof NeedsSignIn || /Sign in|HTTP 5\d\d/i.test(errorText(error));
}

async function sendPlanned(plan: Turn[]) {
  const { heldUp } = state();
  const tally = { sent: 0, failed: 0, resolved: 0, stopped: false };
  for (const { uid, item: invoiceId } of plan) {
    const document = documentRow(invoiceId);
    if (!document) continue;
    try {
      if (alreadyUp(uid, document)) tally.resolved += 1;
      else if (await uploadDoc(uid, document)) {
        heldUp.delete(uid);
        tally.sent += 1;
      } else tally.failed += 1;
    } catch (error) {
      tally.failed += 1;
      uploadFailed(uid, invoiceId, error);
      if (!stopsPass(error)) continue;
      heldUp.add(uid);
      return { ...tally, stopped: true };
    }
  }
  return tally;
}

/** What the service has against one company's files, or one of them, must not keep those of others on this Mac. */
function planTurns(queues: [uid: string, ids: number[]][], prefer: string | null): Turn[] {
  const { heldUp, lastServed } = state();
  const planOf = (isHeldUp: boolean) =>
    planPass(new Map(queues.filter(([uid]) => heldUp.has(uid) === isHeldUp)), prefer, lastServed);
  return [...planOf(false), ...planOf(true)].slice(0, UP_PER_PASS);
}

async function runPass(prefer: string | null): Promise<UploadCounts> {
  const uploads = state();
  uploads.lookAgain = false;
  const queues = companiesOnThisMac()
    .map((uid): [string, number[]] => [uid, pendingIds(uid)])
    .filter(([, ids]) => ids.length > 0);
  const plan = planTurns(queues, prefer);
  uploads.lastServed = plan.findLast(({ uid }) => uid !== prefer)?.uid ?? uploads.lastServed;

  const { sent, failed, resolved, stopped } = await sendPlanned(plan);
  const leftOver = sumBy(queues, ([, ids]) => ids.length) > plan.length;
  if (!stopped && (resolved > 0 || leftOver || sent + failed >= UP_PER_PASS)) uploads.lookAgain = true;
  const retryAt = earliestRetry();
  uploads.retryAt = retryAt === null ? null : parseStamp(retryAt);
  return { sent, failed };
}

/** One pass at a time. A call during a pass gets the running one, and leaves another due. */
export function pushPendingDocs(prefer: string | null): Promise<UploadCounts> {
  const uploads = state();
  if (uploads.passing) docsMayWait();
  uploads.passing ??= runPass(prefer).finally(() => {
    uploads.passing = null;
  });
  return uploads.passing;
}
