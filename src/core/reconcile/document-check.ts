/** The double-check: the model compares facts that came with a document against the document's own file. */

import { emit } from '#bridge/events';
import { neededObjectIn } from '#core/ai/answers';
import { isConfigured } from '#core/ai/credentials';
import type { WaitReason } from '#core/ai/errors';
import { docSubject } from '#core/ai/results/jobs';
import type { Origin } from '#core/ai/results/once';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { scheduleComplianceRecompute } from '#core/documents/compliance';
import { type DocumentRow, updateDocument } from '#core/documents/rows';
import { databaseNow, sql } from '#core/store/db';
import { mapConcurrently } from '#shared/async';
import { errorText } from '#shared/errors';
import { clamp, type JsonRecord, record, records } from '#shared/values';
import { askReader, checkOnce, docShaFor, isGivenUp, NO_API_KEY } from './check-gate';

/**
 * Counted after the gate's filter, so documents it gave up on use up none of these places.
 * Whatever is beyond the cap stays waiting for a later run.
 */
const MAX_PER_RUN = 120;
const WORKERS = 3;
const TIMEOUT_MS = 45_000;
const MAX_TOKENS = 1024;
/**
 * With 12 rows, listeners hear `docChecked` after the 5th and the 10th, and once more when the run
 * ends.
 */
const ANNOUNCE_EVERY = 5;

/**
 * The count and the selection share this fragment, so they agree on what is waiting. A row leaves
 * it once `ai_check_status` is set; a failed check leaves that null, so the row comes up again.
 */
const WAITING = `
  FROM parsed_invoices WHERE managed_client_id = @mcId AND source IN ('dext_csv', 'bank_attachment')
    AND download_status = 'ok' AND file_path <> '' AND ai_check_status IS NULL`;

const SYSTEM = `You are a meticulous accounting verifier. You compare a recorded expense with the attached source \
document (an invoice or receipt) and report discrepancies. Answer with a single JSON object and nothing else: no \
prose and no code fences.`;

/**
 * Only `confidence` and `discrepancies` are kept from the answer; `findingsIn` drops the `ocr`
 * fields.
 */
const INSTRUCTIONS = `Read the attached document (OCR) and return exactly one JSON object:
{
  "ocrSupplier": string | null,
  "ocrInvoiceNumber": string | null,
  "ocrDate": "YYYY-MM-DD" | null,
  "ocrTotal": number | null,
  "ocrCurrency": string | null,
  "discrepancies": [
    {
      "field": "supplier" | "total" | "date" | "currency" | "invoiceNumber",
      "recorded": the value on record,
      "observed": the value on the document,
      "severity": "low" | "medium" | "high"
    }
  ],
  "confidence": number from 0 to 1
}
Rules:
- A differing total or supplier has severity "high"; a differing date or currency "medium".
- Minor formatting differences are "low", or are left out.
- List a field only when it really disagrees. Leave it out when it matches or cannot be read on the document.
- "confidence" is your overall confidence that the recorded expense matches the document.`;

/** As the model gave it; only `field` is known to be text. */
export interface Discrepancy {
  field: string;
  recorded?: unknown;
  observed?: unknown;
  severity?: unknown;
}

interface Findings {
  /**
   * Null means that the model gave no number, which differs from a confidence of 0.
   */
  confidence: number | null;
  discrepancies: Discrepancy[];
}

export interface DocCheckOptions {
  /** One document's id. */
  only?: number;
  origin?: Origin;
  /**
   * Also lets through documents that the gate gave up on. It doesn't repeat a finished check,
   * since the query still takes only rows without a status.
   */
  force?: boolean;
}

export interface DocCheckResult {
  /**
   * False only if the run was refused. Documents that fail, or a wait, leave it true.
   */
  ok: boolean;
  checked: number;
  remaining: number;
  waiting?: WaitReason;
  error?: string;
}

const running = perRun(() => new Set<number>());

export function pendingCheckCount(mcId: number): number {
  return sql<number>(`SELECT count(*) ${WAITING}`).pluck().get({ mcId }) ?? 0;
}

/**
 * Entries whose `field` is not text are dropped; the other values pass through unchecked, so
 * readers must test them.
 */
export function discrepanciesIn(value: unknown): Discrepancy[] {
  return records(value).flatMap(({ field, ...rest }) => (typeof field === 'string' ? { field, ...rest } : []));
}

/**
 * Applied to the model's answer and again to what the gate hands back. The second pass changes
 * nothing in clean findings: a confidence of 1.4 becomes 1 and stays 1.
 */
function findingsIn({ confidence, discrepancies }: JsonRecord): Findings {
  return {
    confidence: typeof confidence === 'number' ? clamp(confidence, 0, 1) : null,
    discrepancies: discrepanciesIn(discrepancies),
  };
}

async function checkOne(row: DocumentRow): Promise<Findings> {
  const userText = `Our recorded expense:
- supplier: ${row.vendor_name}
- invoiceNumber: ${row.invoice_number}
- date (ISO): ${row.issue_date}
- total: ${row.total}
- currency: ${row.currency}

${INSTRUCTIONS}`;
  const question = { system: SYSTEM, userText, files: [row.file_path], maxTokens: MAX_TOKENS, timeoutMs: TIMEOUT_MS };
  return findingsIn(neededObjectIn(await askReader(question), 'no JSON in response'));
}

/** Documents that the gate gave up on wait for a forced check, and must not keep the others from their turn. */
function nextRows(mcId: number, { only, force }: DocCheckOptions): DocumentRow[] {
  // Task and subject must be built just as in `checkRow`, or the gate would be asked about another
  // record.
  const isWorthAsking = (row: DocumentRow) => force || !isGivenUp(mcId, 'check.doc', docSubject(docShaFor(row) ?? ''));
  const query = sql<DocumentRow>(`SELECT * ${WAITING} AND (@only IS NULL OR id = @only) ORDER BY id`);
  const rows = query.all({ mcId, only: only ?? null });
  // The iterator is lazy: the gate is asked row by row, lowest id first, and no further once the
  // cap is reached. If the first 30 of 500 are given up, it is asked about 150.
  return rows.values().filter(isWorthAsking).take(MAX_PER_RUN).toArray();
}

async function checkRow(
  row: DocumentRow,
  { origin, force }: DocCheckOptions,
): Promise<'checked' | 'failed' | WaitReason> {
  const mcId = row.managed_client_id;
  const sha = docShaFor(row);
  if (!sha) return 'failed';
  const subject = docSubject(sha);
  try {
    const outcome = await checkOnce({ mcId, task: 'check.doc', subject, fp: sha, origin, force }, () => checkOne(row));
    if (outcome.status === 'waiting') return outcome.why;
    // Must come before the update, or a document without an answer would be stored as checked with
    // no discrepancies.
    if (!outcome.out && isGivenUp(mcId, 'check.doc', subject)) return 'failed';
    const { confidence, discrepancies } = findingsIn(record(outcome.out));
    updateDocument(row.id, {
      ai_check_status: 'ok',
      ai_confidence: confidence,
      ai_discrepancies: JSON.stringify(discrepancies),
      ai_checked_at: databaseNow(),
    });
    return 'checked';
  } catch (error) {
    // The error ends here, so one bad document doesn't stop the others.
    log.warn(`[docCheck] document ${row.id} not checked — ${errorText(error, 200)}`);
    return 'failed';
  }
}

async function checkRows(mcId: number, rows: DocumentRow[], options: DocCheckOptions): Promise<DocCheckResult> {
  let current = 0;
  let checked = 0;
  let waiting: WaitReason | undefined;
  function report(): void {
    // Counted afresh, as failed rows move `current` on but still wait.
    const remaining = pendingCheckCount(mcId);
    emit('vatProgress', { managedClientId: mcId, phase: 'errors', current, total: rows.length, remaining });
  }

  report();
  await mapConcurrently(rows, WORKERS, async (row) => {
    // After one worker is told to wait, rows not yet begun are passed over. Those already under
    // way still finish and count.
    if (waiting) return;
    const result = await checkRow(row, options);
    if (result !== 'checked' && result !== 'failed') {
      waiting = result;
      return;
    }
    if (result === 'checked') checked++;
    current++;
    if (current % ANNOUNCE_EVERY === 0) emit('docChecked', mcId);
    report();
  });
  emit('docChecked', mcId);
  // A finding of high severity counts against the documentation of the document's payments.
  if (checked > 0) scheduleComplianceRecompute(mcId);
  return { ok: true, checked, remaining: pendingCheckCount(mcId), ...(waiting && { waiting }) };
}

export async function runDocCheck(mcId: number, options: DocCheckOptions = {}): Promise<DocCheckResult> {
  const refuse = (error: string) => ({ ok: false, checked: 0, remaining: pendingCheckCount(mcId), error });
  const runs = running();
  if (runs.has(mcId)) return refuse('A check is already running.');
  if (!isConfigured(mcId)) return refuse(NO_API_KEY);
  const rows = nextRows(mcId, options);
  if (rows.length === 0) return { ok: true, checked: 0, remaining: 0 };
  // Nothing is awaited between the test of `runs` and this line, so two calls for one client can't
  // both get through.
  runs.add(mcId);
  try {
    // Without `await` here, `finally` would release the client while its rows were still being
    // checked.
    return await checkRows(mcId, rows, options);
  } finally {
    runs.delete(mcId);
  }
}

/** The check outside a VAT batch. It reports progress, which the status line shows until it hears of the end. */
export async function runDocCheckAlone(mcId: number, options?: DocCheckOptions): Promise<DocCheckResult> {
  const result = await runDocCheck(mcId, options);
  const { ok, remaining } = result;
  // A refused run stays silent, since `done` would end the progress shown for the run that is
  // still going.
  if (ok) emit('vatProgress', { managedClientId: mcId, phase: 'done', current: 0, total: 0, remaining });
  return result;
}
