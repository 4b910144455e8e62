/** Has the reader replace the provisional readings of a bank's documents. */
import { existsSync } from 'node:fs';
import { emit } from '#bridge/events';
import { AiWaiting } from '#core/ai/errors';
import { attempt } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { sql } from '#core/store/db';
import { mapConcurrently } from '#shared/async';
import { reparseRow } from '../ingest';
import type { DocumentRow } from '../rows';
import { downloadAllBankAttachments } from './fetch';
import { ingestBankAttachments } from './ingest';

const PARSE_MAX_PER_RUN = 60;
const PARSE_CONCURRENCY = 3;

/** Binds the managed client, then 1 to take the read ones too. */
const TO_READ = `FROM parsed_invoices WHERE managed_client_id = ? AND source = 'bank_attachment' AND file_path <> ''
  AND (? OR vision_parsed_at IS NULL)`;

interface ParseOptions {
  /** Also those that have been read. */
  force?: boolean;
  max?: number;
  /** Asks the bank for all attachments first: once a launch, or each time with `force`. */
  fetchFromBank?: boolean;
  origin?: 'user' | 'auto';
}

export interface AttachmentsParsed {
  parsed: number;
  failed: number;
  remaining: number;
}

const state = perRun(() => ({ parseInFlight: new Set<number>(), bankProbedThisSession: new Set<number>() }));

function remainingOf(mcId: number, force: boolean): number {
  try {
    return sql<number>(`SELECT count(*) ${TO_READ}`).pluck().get(mcId, Number(force)) ?? 0;
  } catch {
    // Only a figure for the progress bar; the run has logged what is wrong.
    return 0;
  }
}

async function collect(mcId: number, { force, fetchFromBank }: ParseOptions): Promise<void> {
  const { bankProbedThisSession } = state();
  if (fetchFromBank && (force || !bankProbedThisSession.has(mcId))) {
    bankProbedThisSession.add(mcId);
    await attempt('[bankReceipts] download', () => downloadAllBankAttachments(mcId));
  }
  await attempt('[bankReceipts] ingest', () => ingestBankAttachments(mcId));
}

async function readAll(mcId: number, opts: ParseOptions): Promise<Omit<AttachmentsParsed, 'remaining'>> {
  const { force = false, max = PARSE_MAX_PER_RUN, origin = opts.fetchFromBank ? 'user' : 'auto' } = opts;
  const documents = sql<Pick<DocumentRow, 'id' | 'file_path'>>(`SELECT id, file_path ${TO_READ} ORDER BY id LIMIT ?`)
    .all(mcId, Number(force), max)
    .filter((document) => existsSync(document.file_path));
  const tally = { parsed: 0, failed: 0 };
  function tell(): void {
    const progress = { current: tally.parsed + tally.failed, total: documents.length };
    emit('vatProgress', { managedClientId: mcId, phase: 'parsing', ...progress, remaining: remainingOf(mcId, force) });
  }

  tell();
  let mustWait = false;
  await mapConcurrently(documents, PARSE_CONCURRENCY, async ({ id }) => {
    if (mustWait) return;
    try {
      tally[(await reparseRow(id, { origin, force })) ? 'parsed' : 'failed']++;
    } catch (error) {
      if (error instanceof AiWaiting) mustWait = true;
      else tally.failed++;
    }
    tell();
  });
  return tally;
}

/** One run for each managed client at a time: a second call answers zero counts at once. It never throws. */
export async function parseAttachments(mcId: number, opts: ParseOptions = {}): Promise<AttachmentsParsed> {
  const { parseInFlight } = state();
  let tally = { parsed: 0, failed: 0 };
  if (!parseInFlight.has(mcId)) {
    parseInFlight.add(mcId);
    await attempt('[bankReceipts] reading run', async () => {
      await collect(mcId, opts);
      tally = await readAll(mcId, opts);
    });
    parseInFlight.delete(mcId);
  }
  return { ...tally, remaining: remainingOf(mcId, opts.force ?? false) };
}
