/** Carries out what the person chose for the rows of a Dext export: documents, their files, and their links. */
import { emit } from '#bridge/events';
import { flushDocHost } from '#core/archive/hosting';
import { attempt } from '#core/base/background';
import { standingDocument } from '#core/documents/consolidate/identity';
import { linkDocument } from '#core/documents/links';
import { documentRow } from '#core/documents/rows';
import { transaction } from '#core/store/db';
import { mapConcurrently } from '#shared/async';
import { parseTxnKey } from '#shared/txn-key';
import { integerOrNull, records, trimmedOrNull } from '#shared/values';
import { isTaken } from '../commit/links';
import { DOWNLOADS_AT_ONCE, fetchDocumentFile } from '../downloads';
import { heldReceipt, insertReceipt } from './documents';
import type { DextScanRow } from './scan';
import { assertUnchanged, dextCancel, sessionOf, type WizardSession } from './wizard';

export interface DextDecision {
  /** The scanned row's. */
  index: number;
  action: DextScanRow['action'];
  /** For "link": "<managed-client id>:<transfer id>". */
  transferId: string | null;
}

/**
 * `imported` counts documents newly written, so a receipt that was already held can raise
 * `downloaded` or `linked` without it. `failed` counts files alone; a link that could not be made
 * shows only in `errors`.
 */
export interface DextOutcome {
  imported: number;
  linked: number;
  downloaded: number;
  failed: number;
  skipped: number;
  errors: string[];
}

interface Job {
  documentId: number;
  receiptId: string;
  transferKey: string | null;
}

const MOST_ERRORS = 10;

/**
 * The decisions are checked as unknown values. An index that is no integer becomes -1, which finds
 * no row in `writeDocuments`, and an action other than "link" or "import" becomes "skip" and is
 * counted as skipped.
 */
function decisionsFrom(value: unknown): DextDecision[] {
  return records(value).map(({ index, action, transferId }) => ({
    index: integerOrNull(index) ?? -1,
    action: action === 'link' || action === 'import' ? action : 'skip',
    transferId: trimmedOrNull(transferId),
  }));
}

/**
 * Makes one job for each wanted row that has a receipt id, an image and a reading; the others are
 * dropped without being counted. A receipt named by two decisions is written once: the second
 * lookup finds the document that the first has just inserted, and both jobs share its id.
 */
function writeDocuments({ mcId, rows }: WizardSession, wanted: readonly DextDecision[], outcome: DextOutcome): Job[] {
  return transaction(() =>
    wanted.flatMap(({ index, action, transferId }) => {
      const { receiptId, image, parsed } = rows[index] ?? {};
      if (!receiptId || !image || !parsed) return [];
      let documentId = heldReceipt(mcId, receiptId);
      if (documentId === null) {
        documentId = insertReceipt(mcId, receiptId, image, parsed);
        outcome.imported++;
      }
      // A null key makes `linkToPayment` pass the job over, so a plain import still gets its file
      // but no payment.
      return { documentId, receiptId, transferKey: action === 'link' ? transferId : null };
    }),
  );
}

function note({ errors }: DextOutcome, { receiptId }: Job, words: string): void {
  if (errors.length < MOST_ERRORS) errors.push(`${receiptId}: ${words}`);
}

async function fetchFile(job: Job, outcome: DextOutcome): Promise<void> {
  // A document that was held with its file is not fetched again, and counts as neither downloaded
  // nor failed.
  if (documentRow(job.documentId)?.file_path) return;
  const failure = await fetchDocumentFile(job.documentId);
  if (failure === null) outcome.downloaded++;
  else {
    outcome.failed++;
    note(outcome, job, failure);
  }
}

function linkToPayment(mcId: number, job: Job, outcome: DextOutcome): void {
  const { receiptId, transferKey } = job;
  // It may have been folded into another paper while the files were fetched.
  const documentId = standingDocument(job.documentId);
  // Without a file there is no link. A failed download was already noted by `fetchFile`, so
  // nothing is added here.
  if (!transferKey || !documentRow(documentId)?.file_path) return;
  // A key that does not parse is taken for a bare transfer id of the session's own managed client.
  const payment = parseTxnKey(transferKey) ?? { mcId, transferId: transferKey };
  // Asked again at this moment, because the payment may have gained a document since the scan
  // proposed it.
  if (isTaken(payment, documentId)) {
    outcome.errors.push(`${receiptId}: that transaction gained a document while importing — left unlinked`);
    return;
  }
  const options = { role: 'receipt', by: 'manual', txnMc: payment.mcId } as const;
  const { ok, error } = linkDocument(documentId, payment.transferId, options);
  if (ok) outcome.linked++;
  else note(outcome, job, error ?? 'could not link');
}

/** Ends the session, unless there was nothing to do. */
export async function dextApply(token: string, decisions: DextDecision[]): Promise<DextOutcome> {
  const session = sessionOf(token);
  const { mcId: managedClientId } = session;
  // Must come before the first write: the decisions point at rows by index, and those rows were
  // scanned from the file as it was then.
  await assertUnchanged(session);
  const given = decisionsFrom(decisions);
  const wanted = given.filter(({ action }) => action !== 'skip');
  const skipped = given.length - wanted.length;
  const outcome: DextOutcome = { imported: 0, linked: 0, downloaded: 0, failed: 0, skipped, errors: [] };
  // The session stays open here, so the same token can be applied again with other decisions.
  if (wanted.length === 0) return outcome;

  const jobs = writeDocuments(session, wanted, outcome);
  const total = jobs.length;
  function announce(phase: 'downloading' | 'linking' | 'done', done: number, message: string): void {
    emit('dextWizardProgress', { managedClientId, phase, done, total, message });
  }
  let done = 0;
  announce('downloading', done, 'Downloading documents…');
  // All files are awaited before any link is made, since `linkToPayment` needs the stored file
  // path. Downloads end in any order, so `done` counts finished jobs and says nothing of which.
  await mapConcurrently(jobs, DOWNLOADS_AT_ONCE, async (job) => {
    await fetchFile(job, outcome);
    announce('downloading', ++done, 'Downloading documents…');
  });
  announce('linking', 0, 'Linking to transactions…');
  // One after another, so that the check for a taken payment sees the links of the jobs before.
  for (const job of jobs) linkToPayment(managedClientId, job, outcome);
  await attempt('[docHost] flush', flushDocHost);
  announce('done', total, 'Done');
  // Reached only if no step before has thrown; from here on the token counts as expired.
  dextCancel(token);
  return outcome;
}
