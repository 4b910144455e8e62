/** What a reader or a person has found in a document on another device. */
import type { ParsedDocument } from '#core/ai/reading/record';
import { validate } from '#core/ai/reading/validate';
import { TYPED_VERSION } from '#core/ai/reading/version';
import { getResult } from '#core/ai/results';
import { docSubject, shaOfSubject, TASK_VERSION } from '#core/ai/results/jobs';
import { defer } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { scheduleComplianceRecompute } from '#core/documents/compliance';
import { scheduleConsolidate } from '#core/documents/consolidate';
import { noteOwnReading, notePaperReading, weighPapers } from '#core/documents/consolidate/papers';
import { takeOutUnlike } from '#core/documents/consolidate/separate';
import { shownFigures } from '#core/documents/ingest/figures';
import { joinFigures, passOnFigures } from '#core/documents/ingest/told-figures';
import { keepPayeeAccount, readingColumns, writeReading } from '#core/documents/ingest/write-reading';
import { isWagesPaper } from '#core/documents/rights';
import { type DocumentRow, readingOfRow, updateDocument } from '#core/documents/rows';
import type { CompanyContext } from '#core/sharing/context';
import { differences } from '#core/sharing/join';
import { aiReadObject } from '#core/sharing/outbox/hooks';
import { foldedPaperIds } from '#core/sharing/outbox/hooks/documents';
import { localTransfer } from '#core/store/companies/connections';
import { databaseNow, databaseTime, sql } from '#core/store/db';
import { runVatPass } from '#core/vat/passes';
import { now } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import {
  isOneOf,
  isPresent,
  isRecord,
  type JsonRecord,
  list,
  numberOr,
  numberOrNull,
  parseJson,
  record,
  text,
} from '#shared/values';
import { CompanyJobs } from '../../consumers/steps';
import { docRowsOf, keeperOf } from './rows';

const VAT_PASS_DELAY_MS = SECOND_MS;

export interface Reading {
  ctx: CompanyContext;
  primaryId: number;
  subject: string;
  out: unknown;
  version: string;
  gen: number;
  at: string;
}

const vatPasses = perRun(() => new CompanyJobs('[sync] VAT pass', runVatPass));

function documentsOf({ ctx, subject }: Reading): DocumentRow[] {
  const sha = shaOfSubject(subject);
  return sha ? docRowsOf(ctx, sha) : [];
}

/** Whether the same generation was typed here, too. Then `typeAgain` joins the two. */
function isTypedHere({ ctx: { companyUid }, subject, gen }: Reading): boolean {
  const find = sql(
    `SELECT 1 FROM entries_outbox INDEXED BY idx_entries_outbox_object
     WHERE company_uid = ? AND object = ? AND body ->> 'tv' = ?`,
  );
  return find.get(companyUid, aiReadObject(companyUid, 'read.doc', subject, gen), TYPED_VERSION) !== undefined;
}

/** By document and paper, what a colleague has made of the figures that they saw. */
const toJoin = perRun(() => new Map<string, { seen: JsonRecord; typed: JsonRecord }>());

/**
 * A colleague has made `typed` of the figures `seen` on a paper that is folded here. Corrections that come together are one. If each
 * were told to the invoice's other papers, one that was taken back at once would go to and fro between two devices for ever.
 */
export function joinFolded(keeper: DocumentRow, sha: string, seen: JsonRecord, typed: JsonRecord): void {
  const key = `${keeper.id} ${sha}`;
  const earlier = toJoin().get(key);
  toJoin().set(key, { seen: earlier?.seen ?? seen, typed });
  judgeSoon(keeper.managed_client_id);
  if (earlier) return;
  defer('[sync] figures of a folded paper', () => {
    const change = toJoin().get(key);
    toJoin().delete(key);
    if (change && !joinFigures(keeper.id, sha, change.seen, change.typed)) takeOutUnlike(keeper.id, sha);
  });
}

/**
 * A folded paper was read or typed elsewhere. What a colleague has typed of it is the invoice’s, whose own file may have been read
 * or typed otherwise.
 */
function takeOfFolded(reading: Reading, parsed: ParsedDocument): void {
  const { ctx, subject, version } = reading;
  const sha = shaOfSubject(subject);
  const keeper = sha ? keeperOf(ctx, sha) : null;
  if (!sha || !keeper) return;
  const before = notePaperReading(keeper.id, sha, readingColumns(parsed, version)) ?? keeper;
  if (version === TYPED_VERSION && !isTypedHere(reading)) {
    joinFolded(keeper, sha, shownFigures(validate(readingOfRow(before))), shownFigures(parsed));
  }
}

/** No entry brings the fiscal verdict, so a document that was judged unread has to be judged again here. */
export function judgeSoon(mcId: number): void {
  vatPasses().request(mcId, VAT_PASS_DELAY_MS);
}

/** A colleague's clock may be ahead. */
function readAt(at: string): string {
  return databaseTime(Math.min(now(), Date.parse(at) || now()));
}

export function writeDocumentReading(reading: Reading): void {
  if (!isRecord(reading.out)) return;
  const parsed = validate(reading.out);
  const documents = documentsOf(reading);
  if (documents.length === 0) takeOfFolded(reading, parsed);
  for (const document of documents.filter((each) => !isWagesPaper(each))) {
    const isTyped = reading.version === TYPED_VERSION;
    // Typed for a copy that was folded into it, of which this file's first reading knows nothing.
    if (reading.gen === 1 && !isTyped && document.reader_version === TYPED_VERSION) {
      noteOwnReading(document.id, readingColumns(parsed, reading.version));
      continue;
    }
    const isFolded = foldedPaperIds(document.id).length > 0;
    keepPayeeAccount(document.id, JSON.stringify(parsed));
    const shown = shownFigures(validate(readingOfRow(document)));
    writeReading(document.id, parsed, reading.version, readAt(reading.at));
    // What a paper tells better is told of the invoice too, which shows it by then.
    const isNews = differences(shown, shownFigures(parsed)).length > 0;
    if (isNews) noteOwnReading(document.id, readingColumns(parsed, reading.version));
    if (isFolded && !isTyped) weighPapers(document.id);
    if (isTyped || isFolded) defer('[sync] figures of folded papers', () => passOnFigures(document.id, shown));
    judgeSoon(document.managed_client_id);
    scheduleConsolidate(document.managed_client_id);
  }
}

/** Most documents are read before they are shared, so the reading is here before there is a row to write it to. */
export function adoptEarlierReading(ctx: CompanyContext, sha: string, invoiceId: number): void {
  const stored = getResult(ctx.companyUid, 'read.doc', docSubject(sha));
  const out = stored?.state === 'ok' ? parseJson(stored.out) : null;
  if (!stored || !isRecord(out)) return;
  writeReading(invoiceId, validate(out), stored.version ?? TASK_VERSION['read.doc'], readAt(stored.at));
  if (ctx.primaryId !== null) scheduleConsolidate(ctx.primaryId);
}

export function writeDocumentCheck(reading: Reading): void {
  const { confidence, discrepancies } = record(reading.out);
  for (const { id } of documentsOf(reading)) {
    updateDocument(id, {
      ai_check_status: 'ok',
      ai_confidence: numberOrNull(confidence),
      ai_discrepancies: JSON.stringify(list(discrepancies)),
      ai_checked_at: databaseNow(),
    });
    scheduleComplianceRecompute(reading.primaryId);
  }
}

export function writeStrictCheck(reading: Reading): void {
  for (const { id } of documentsOf(reading)) updateDocument(id, { strict_checked_at: databaseNow() });
}

export function writeLinkCheck({ ctx, primaryId, out }: Reading): void {
  const { target, status, confidence, notes } = record(out);
  const { sha, transfer } = record(target);
  if (!text(transfer) || !isOneOf(status, ['ok', 'failed'])) return;
  const { mcId, transferId } = localTransfer(primaryId, text(transfer));
  for (const { id } of docRowsOf(ctx, text(sha).toLowerCase())) {
    sql(
      `UPDATE document_links
       SET verify_status = ?, verify_confidence = ?, verify_notes = ?, verified_at = CURRENT_TIMESTAMP
       WHERE invoice_id = ? AND managed_client_id = ? AND transfer_id = ?`,
    ).run(status, numberOr(confidence, 0), isPresent(notes) ? JSON.stringify(notes) : null, id, mcId, transferId);
    scheduleComplianceRecompute(primaryId);
  }
}
