import { existsSync } from 'node:fs';
import { emit } from '#bridge/events';
import { AiWaiting, ClaudeError, isFilesFault, isUnasked, type WaitReason } from '#core/ai/errors';
import { tokensUsed } from '#core/ai/messages';
import { countsAsUnread, READER_VERSION, TYPED_VERSION } from '#core/ai/reading/version';
import type { Origin } from '#core/ai/results/once';
import { attempt, background } from '#core/base/background';
import { log } from '#core/base/log';
import { scheduleConsolidate } from '#core/documents/consolidate';
import { reparseRow } from '#core/documents/ingest';
import { documentRow, updateDocument } from '#core/documents/rows';
import { markDirtyLazy } from '#core/sharing/changed';
import { scopeIds } from '#core/store/companies';
import { ensureFiscalCheck } from '#core/vat/fiscal-validity/pass';
import { runViesPass } from '#core/vat/vies';
import { mapConcurrently } from '#shared/async';
import { errorText } from '#shared/errors';
import { FAILED_ONCE, FAILED_TWICE, keepBaseline, NO_FILE, type ReadableDocument } from './documents';
import { bookRun } from './spending';

const CONCURRENCY = 3;
const MAX_FAILED_SHARE = 0.2;

export interface ReadCounts {
  read: number;
  failed: number;
  /** Of the failed, those that were the file's own fault, such as a password. They say nothing against the service. */
  refused?: number;
  /** Documents whose file is not on this device. */
  missing: number;
}

export interface BatchOutcome extends ReadCounts {
  refused: number;
  usd: number;
  waiting?: WaitReason;
}

interface BatchOptions {
  origin: Origin;
  stop: AbortSignal;
  /** Reads anew whatever is stored. A failure then leaves the document's mark alone. */
  force?: boolean;
  /** How far the longer run that this batch belongs to has come. */
  progress?: { done: number; total: number };
}

export function handled({ read, failed, missing }: ReadCounts): number {
  return read + failed + missing;
}

export function failedTooOften({ read, failed, refused = 0 }: ReadCounts): boolean {
  const ofService = failed - refused;
  return ofService > 0 && ofService / (read + ofService) > MAX_FAILED_SHARE;
}

/** Throws unless the document has a reading afterwards. */
export async function readAgain(invoiceId: number, options: Pick<BatchOptions, 'origin' | 'force'>): Promise<void> {
  keepBaseline(invoiceId);
  const opened = await reparseRow(invoiceId, options);
  // The gate also answers for a file that it has given up on, and then nothing is written.
  if (!opened || countsAsUnread(documentRow(invoiceId)?.reader_version))
    throw new ClaudeError('The document could not be read', 422);
}

/** A run can take hours, and what people type meanwhile stands. */
function isTyped({ id }: ReadableDocument): boolean {
  return documentRow(id)?.reader_version === TYPED_VERSION;
}

async function readDocument(document: ReadableDocument, { origin, force }: BatchOptions) {
  if (isTyped(document)) return 'read';
  if (!existsSync(document.file_path)) {
    updateDocument(document.id, { reader_version: NO_FILE });
    return 'missing';
  }
  try {
    await readAgain(document.id, { origin, force });
    return 'read';
  } catch (error) {
    if (error instanceof AiWaiting) return error;
    if (isTyped(document)) return 'read';
    const mark = document.reader_version === FAILED_ONCE ? FAILED_TWICE : FAILED_ONCE;
    if (!force && !isUnasked(error)) updateDocument(document.id, { reader_version: mark });
    log.warn(`[reread] document ${document.id}: ${errorText(error, 160)}`);
    return isFilesFault(error) ? 'refused' : 'failed';
  }
}

/** A stop takes effect between documents. The cost is that of every model call made meanwhile. */
export async function readBatch(
  mcId: number,
  documents: ReadableDocument[],
  options: BatchOptions,
): Promise<BatchOutcome> {
  const before = tokensUsed();
  const { done, total } = options.progress ?? { done: 0, total: documents.length };
  const outcome: BatchOutcome = { read: 0, failed: 0, refused: 0, missing: 0, usd: 0 };
  function report(): void {
    const current = done + handled(outcome);
    emit('vatProgress', {
      managedClientId: mcId,
      phase: 'reading',
      current,
      total,
      remaining: Math.max(0, total - current),
    });
  }

  report();
  try {
    await mapConcurrently(documents, CONCURRENCY, async (document) => {
      if (options.stop.aborted || outcome.waiting) return;
      const result = await readDocument(document, options);
      if (result instanceof AiWaiting) {
        outcome.waiting = result.why;
        return;
      }
      if (result === 'refused') outcome.failed++;
      outcome[result]++;
      report();
    });
  } finally {
    const after = tokensUsed();
    const tokens = { input: after.input - before.input, output: after.output - before.output };
    outcome.usd = after.usd - before.usd;
    if (outcome.read + outcome.failed > 0) bookRun(mcId, READER_VERSION, { ...outcome, ...tokens });
  }
  return outcome;
}

/** The passes that depend on what documents say. VAT numbers come first, because validity rests on them. */
export async function afterReading(mcId: number): Promise<void> {
  await attempt('[reread] VAT numbers', () => runViesPass(mcId));
  for (const id of scopeIds(mcId)) await attempt('[reread] VAT validity', () => ensureFiscalCheck(id));
  for (const id of scopeIds(mcId)) background('[reread] folding duplicates', () => scheduleConsolidate(id));
  markDirtyLazy(mcId, 'documents');
}
