/** Reads a company's documents again: those that the current reader has not read, all of them, or one. */
import { existsSync } from 'node:fs';
import { emit } from '#bridge/events';
import type { WaitReason } from '#core/ai/errors';
import { READER_VERSION } from '#core/ai/reading/version';
import type { Origin } from '#core/ai/results/once';
import { perRun } from '#core/base/lifecycle';
import { documentRow } from '#core/documents/rows';
import { chunk } from '#shared/collections';
import { errorText } from '#shared/errors';
import { round2 } from '#shared/money';
import { clamp } from '#shared/values';
import {
  afterReading,
  type BatchOutcome,
  failedTooOften,
  handled,
  type ReadCounts,
  readAgain,
  readBatch,
} from './batch';
import { CompanyRuns } from './company-runs';
import {
  documentCounts,
  dueDocuments,
  everyDocument,
  isIssuedPayslip,
  type ReadableDocument,
  revisitMissingFiles,
} from './documents';
import { readerSpending } from './spending';

/**
 * Serves as the default and the ceiling for one call, and as the slice size of the long runs.
 * Because the cap is only looked at between batches, it also bounds how many documents can still
 * be read once the cap is close.
 */
const BATCH = 60;
/**
 * Shared by every empty result, so it must not be changed in place: `newRun` spreads it into a
 * fresh object before `countBatch` adds to that.
 */
const NOTHING_READ: ReadCounts = { read: 0, failed: 0, missing: 0 };

export interface RereadStatus {
  /** Read by an earlier reader. These are not due: only the person has them read again. */
  older: number;
  /**
   * The figure that `dueCount` hands to the loops, so it decides when a long run is finished.
   */
  remaining: number;
  total: number;
  /**
   * Derived rather than counted: with 100 in total, 30 remaining and 5 unreadable it is 65.
   */
  read: number;
  /** Failed twice. */
  unreadable: number;
  /**
   * The remaining documents times the average price. With 40 remaining and the fallback of 0.03
   * each, that is 1.20.
   */
  estimateUsd: number;
  /**
   * What the current reader has cost this company over all its runs, unlike the field of the same
   * name in `LongRereadResult`, which covers one run.
   */
  spentUsd: number;
  /** Whether the estimate rests on the company's own readings. */
  measured: boolean;
  running: boolean;
  readerVersion: string;
}

export interface RereadResult extends ReadCounts {
  remaining: number;
  stopped: boolean;
  /**
   * Comes through from the batch in `rereadBatch`; `conclude` does not pass it on for the long
   * runs.
   */
  waiting?: WaitReason;
}

/**
 * 'busy' means that another run held the company and nothing was started. 'no-progress' means that
 * a batch had to wait or left as many documents due as before.
 */
type Ending = 'busy' | 'done' | 'stopped' | 'cap' | 'failures' | 'no-progress';

export interface LongRereadResult extends RereadResult {
  batches: number;
  spentUsd: number;
  why: Ending;
}

/** A run of several batches, with what it has done so far. */
interface LongRun extends ReadCounts {
  mcId: number;
  capUsd: number;
  batches: number;
  /**
   * Kept unrounded, so that the cap is compared with the true sum; `conclude` rounds it once at
   * the end.
   */
  usd: number;
}

/**
 * Single batches, long runs and forced runs all go through this one object, which is how they keep
 * out of each other's way within a company.
 */
const runs = perRun(() => new CompanyRuns());

/**
 * `revisitMissingFiles` comes before the counts, so that whatever it changes is already in them.
 * Every caller of `dueCount` passes through here too.
 */
export function rereadStatus(mcId: number): RereadStatus {
  revisitMissingFiles(mcId);
  const counts = documentCounts(mcId);
  const { spentUsd, perDocumentUsd, measured } = readerSpending(mcId);
  return {
    ...counts,
    read: counts.total - counts.remaining - counts.unreadable,
    estimateUsd: round2(counts.remaining * perDocumentUsd),
    spentUsd: round2(spentUsd),
    measured,
    running: isRereading(mcId),
    readerVersion: READER_VERSION,
  };
}

export function isRereading(mcId: number): boolean {
  return runs().has(mcId);
}

function dueCount(mcId: number): number {
  return rereadStatus(mcId).remaining;
}

function announceDone(mcId: number, remaining: number): void {
  emit('vatProgress', { managedClientId: mcId, phase: 'done', current: 0, total: 0, remaining });
}

/**
 * A busy company gets zero counts and no 'done' event, since the other run is still reporting its
 * own progress. The limit is forced into 1 to 60: 0 reads one document, 500 reads sixty.
 */
export async function rereadBatch(mcId: number, limit = BATCH, origin: Origin = 'user'): Promise<RereadResult> {
  if (runs().has(mcId)) return { ...NOTHING_READ, remaining: dueCount(mcId), stopped: false };
  const { usd: _usd, ...outcome } = await runs().run(mcId, async (stop) => {
    const batch = await readBatch(mcId, dueDocuments(mcId, clamp(limit, 1, BATCH)), { origin, stop });
    // Looked at after the batch, so a stop that arrives while the last documents are being
    // finished is still reported.
    return { ...batch, stopped: stop.aborted };
  });
  await afterReading(mcId);
  const remaining = dueCount(mcId);
  announceDone(mcId, remaining);
  return { ...outcome, remaining };
}

function newRun(mcId: number, capUsd: number): LongRun {
  return { ...NOTHING_READ, mcId, capUsd, batches: 0, usd: 0 };
}

/**
 * A stop wins over the cap. Reaching the cap exactly counts, so a cap of 0 ends a run before its
 * first batch. With a cap of 5 and 4.90 spent another batch still starts, and the sum may end
 * above 5.
 */
function interruption({ usd, capUsd }: LongRun, stop: AbortSignal): Ending | null {
  if (stop.aborted) return 'stopped';
  return usd >= capUsd ? 'cap' : null;
}

async function countBatch(run: LongRun, batch: BatchOutcome): Promise<void> {
  for (const count of ['read', 'failed', 'missing', 'usd'] as const) run[count] += batch[count];
  run.batches++;
  await afterReading(run.mcId);
}

/**
 * A busy ending announces nothing, because 'done' would close the progress of the run that is
 * still at work.
 */
function conclude({ mcId, read, failed, missing, batches, usd }: LongRun, why: Ending, remaining: number) {
  if (why !== 'busy') announceDone(mcId, remaining);
  return { read, failed, missing, remaining, stopped: why === 'stopped', batches, spentUsd: round2(usd), why };
}

async function readDue(run: LongRun, stop: AbortSignal): Promise<Ending> {
  // Fixed for the whole run, so that the progress shown has a steady total while `due` shrinks.
  const total = dueCount(run.mcId);
  let due = total;
  while (due > 0 && !interruption(run, stop)) {
    const progress = { done: handled(run), total };
    const batch = await readBatch(run.mcId, dueDocuments(run.mcId, BATCH), { origin: 'user', stop, progress });
    if (batch.waiting) return 'no-progress';
    await countBatch(run, batch);
    if (failedTooOften(batch)) return 'failures';
    const left = dueCount(run.mcId);
    // Each batch must lower the number due, otherwise the loop would fetch the same documents for
    // ever and keep paying for them. From 150 due, full success gives 90, 30 and 0.
    if (left >= due) return 'no-progress';
    due = left;
  }
  // Asked even when nothing is due any more, so a stop or a cap reached during the last batch is
  // named instead of 'done'.
  return interruption(run, stop) ?? 'done';
}

/** Batch after batch of due documents. The cap is looked at between batches. */
export async function rereadAll(mcId: number, capUsd: number): Promise<LongRereadResult> {
  const run = newRun(mcId, capUsd);
  const why = runs().has(mcId) ? 'busy' : await runs().run(mcId, (stop) => readDue(run, stop));
  return conclude(run, why, dueCount(mcId));
}

/**
 * Walks a list fixed beforehand, so it ends by itself and needs no check on progress. `force` is
 * set because these documents may have been read by the current reader already.
 */
async function readForced(run: LongRun, documents: ReadableDocument[], stop: AbortSignal): Promise<Ending> {
  for (const slice of chunk(documents, BATCH)) {
    const ending = interruption(run, stop);
    if (ending) return ending;
    const progress = { done: handled(run), total: documents.length };
    const batch = await readBatch(run.mcId, slice, { origin: 'user', force: true, stop, progress });
    await countBatch(run, batch);
    if (failedTooOften(batch)) return 'failures';
  }
  // A stop during the last slice counts only if documents were left over; when all were handled,
  // the run is done.
  return stop.aborted && handled(run) < documents.length ? 'stopped' : 'done';
}

/** Every document whose file is on this device, whoever read it before. */
export async function rereadEverything(mcId: number, capUsd: number): Promise<LongRereadResult> {
  // Filtered before the run, so absent files count neither in the progress total nor in what
  // remains.
  const documents = everyDocument(mcId).filter(({ file_path }) => existsSync(file_path));
  const run = newRun(mcId, capUsd);
  const why = runs().has(mcId) ? 'busy' : await runs().run(mcId, (stop) => readForced(run, documents, stop));
  return conclude(run, why, documents.length - handled(run));
}

/** Runs beside any batch, and is not booked. */
export async function rereadOne(invoiceId: number): Promise<{ ok: true } | { ok: false; error: string }> {
  const row = documentRow(invoiceId);
  if (!row) return { ok: false, error: 'Unknown document' };
  // Refused before the file is looked at, since a new reading could replace the issued figures.
  if (isIssuedPayslip(row)) return { ok: false, error: 'A payslip keeps the figures with which it was issued.' };
  if (!existsSync(row.file_path)) return { ok: false, error: 'The document’s file is not on this Mac' };
  try {
    await readAgain(invoiceId, { origin: 'user', force: true });
  } catch (error) {
    return { ok: false, error: errorText(error, 200) };
  }
  // Reached only after a successful reading; a failure returns above without follow-up or event.
  await afterReading(row.managed_client_id);
  announceDone(row.managed_client_id, dueCount(row.managed_client_id));
  return { ok: true };
}

/** The documents in hand are still finished. */
export function rereadStop(mcId: number): void {
  runs().stop(mcId);
}
