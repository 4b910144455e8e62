/** What the model did on another device. A result that is stored here is never asked for again. */
import type { ParsedDocument } from '#core/ai/reading/record';
import { validate } from '#core/ai/reading/validate';
import { TYPED_VERSION } from '#core/ai/reading/version';
import { type AiResultRow, getResult, putResult } from '#core/ai/results';
import { docSubject, isOnceTask, type OnceTask, shaOfSubject, TASK_VERSION } from '#core/ai/results/jobs';
import { attempt, background, backgroundAfter, defer } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { adoptCompanyInference } from '#core/company/profile/look-up';
import { scheduleComplianceRecompute } from '#core/documents/compliance';
import { scheduleConsolidate } from '#core/documents/consolidate';
import { correctFolded, takeOutUnlike } from '#core/documents/consolidate/separate';
import { joinFigures, passOnFigures, shownFigures } from '#core/documents/ingest/figures';
import { keepPayeeAccount, readingColumns, writeReading } from '#core/documents/ingest/write-reading';
import { isWagesPaper } from '#core/documents/rights';
import { type DocumentRow, readingOfRow, updateDocument } from '#core/documents/rows';
import { categorizeStored } from '#core/ledger/categorize';
import { takeSharedMerchant } from '#core/ledger/categorize/merchants';
import type { LogEntry } from '#core/network/entry';
import { deviceId } from '#core/network/installation';
import type { CompanyContext } from '#core/sharing/context';
import { aiReadObject } from '#core/sharing/outbox/hooks';
import { scopeIds } from '#core/store/companies';
import { localTransfer } from '#core/store/companies/connections';
import { databaseNow, databaseTime, placeholders, sql } from '#core/store/db';
import { runVatPass } from '#core/vat/passes';
import { isCategory } from '#shared/categories';
import { now, nowIso } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { leapsTooFar } from '#shared/log-types';
import {
  isOneOf,
  isPositiveInteger,
  isPresent,
  isRecord,
  type JsonRecord,
  list,
  numberOr,
  numberOrNull,
  parseJson,
  record,
  text,
  textOrNull,
} from '#shared/values';
import { type EntryState, KEPT } from '../apply/result';
import { CompanyJobs } from '../consumers/steps';
import { isUsedElsewhere } from '../vault/shadow';
import { docRowsOf, keeperOf } from './documents/rows';

const BAD_BODY = `${KEPT}bad ai.read body`;
const NO_RESULT = 'kept: an answer without its result (over 48 KB) — not counted as read here';
const CATEGORIES_DELAY_MS = 3 * SECOND_MS;
const VAT_PASS_DELAY_MS = SECOND_MS;

interface Reading {
  ctx: CompanyContext;
  primaryId: number;
  subject: string;
  out: unknown;
  version: string;
  gen: number;
  at: string;
}

const toCategorize = perRun(() => new Set<number>());
const vatPasses = perRun(() => new CompanyJobs('[sync] VAT pass', runVatPass));

/** However many merchants arrive meanwhile, each company is categorised once. */
function scheduleCategories(primaryId: number): void {
  const waiting = toCategorize();
  if (waiting.size === 0) {
    backgroundAfter(CATEGORIES_DELAY_MS, '[sync] categories', () => {
      const companies = [...waiting];
      waiting.clear();
      background('[sync] categories', async () => {
        for (const mcId of companies.flatMap(scopeIds)) {
          await attempt(`[sync] categories mc=${mcId}`, () => categorizeStored(mcId, { origin: 'auto' }));
        }
      });
    });
  }
  waiting.add(primaryId);
}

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

/** A colleague has made `typed` of the figures `seen` on a paper that is folded here. */
export function joinFolded(keeper: DocumentRow, sha: string, seen: JsonRecord, typed: JsonRecord): void {
  defer('[sync] figures of a folded paper', () => {
    if (!joinFigures(keeper.id, sha, seen, typed)) takeOutUnlike(keeper.id, sha);
  });
  judgeSoon(keeper.managed_client_id);
}

/** What a colleague has typed of a folded paper is the invoice’s, whose own file may have been read or typed otherwise. */
function joinTyped(reading: Reading, parsed: ParsedDocument): void {
  const { ctx, subject, version } = reading;
  const sha = shaOfSubject(subject);
  const keeper = sha && version === TYPED_VERSION ? keeperOf(ctx, sha) : null;
  if (!sha || !keeper) return;
  const before = correctFolded(keeper.id, sha, readingColumns(parsed, version)) ?? keeper;
  if (!isTypedHere(reading)) {
    joinFolded(keeper, sha, shownFigures(validate(readingOfRow(before))), shownFigures(parsed));
  }
}

function named(subject: string, prefix: string): string {
  return subject.startsWith(prefix) ? subject.slice(prefix.length) : '';
}

/** No entry brings the fiscal verdict, so a document that was judged unread has to be judged again here. */
export function judgeSoon(mcId: number): void {
  vatPasses().request(mcId, VAT_PASS_DELAY_MS);
}

/** A colleague's clock may be ahead. */
function readAt(at: string): string {
  return databaseTime(Math.min(now(), Date.parse(at) || now()));
}

function writeDocumentReading(reading: Reading): void {
  if (!isRecord(reading.out)) return;
  const parsed = validate(reading.out);
  const documents = documentsOf(reading);
  if (documents.length === 0) joinTyped(reading, parsed);
  for (const document of documents.filter((each) => !isWagesPaper(each))) {
    // Its figures may have been typed for a copy that was folded into it, of which this file's first reading knows nothing.
    if (reading.gen === 1 && reading.version !== TYPED_VERSION && document.reader_version === TYPED_VERSION) continue;
    keepPayeeAccount(document.id, JSON.stringify(parsed));
    const shown = shownFigures(validate(readingOfRow(document)));
    writeReading(document.id, parsed, reading.version, readAt(reading.at));
    if (reading.version === TYPED_VERSION) {
      defer('[sync] figures of folded papers', () => passOnFigures(document.id, shown));
    }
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

function writeDocumentCheck(reading: Reading): void {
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

function writeStrictCheck(reading: Reading): void {
  for (const { id } of documentsOf(reading)) updateDocument(id, { strict_checked_at: databaseNow() });
}

function writeLinkCheck({ ctx, primaryId, out }: Reading): void {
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

function writeMerchantCategory({ ctx, primaryId, subject, out }: Reading): void {
  const key = named(subject, 'merchant:');
  if (!key || !isCategory(out)) return;
  takeSharedMerchant(ctx.companyUid, key, { category: out, source: 'ai' });
  scheduleCategories(primaryId);
}

/** Counterparties are every company's on this Mac, so one company's colleague only fills their gaps. */
function writeCounterpartyProfile({ ctx, subject, out }: Reading): void {
  const uid = named(subject, 'cp:');
  sql(
    `UPDATE counterparties SET enrichment = ?, enriched_at = CURRENT_TIMESTAMP, updated_at = CURRENT_TIMESTAMP
     WHERE tolvik_uid = ? AND (enrichment IS NULL OR NOT ?)`,
  ).run(JSON.stringify(out), uid, Number(isUsedElsewhere(ctx.companyUid, 'counterparties', uid)));
}

function writeCompanyLookUp({ primaryId, out }: Reading): void {
  defer('[sync] company look-up', () => adoptCompanyInference(primaryId, out));
}

function writeCompanyPaperFacts({ ctx, subject, out }: Reading): void {
  sql(
    `UPDATE company_documents SET facts_json = ?, updated_at = CURRENT_TIMESTAMP
     WHERE lower(file_hash) = ? AND facts_json IS NULL AND managed_client_id IN (${placeholders(ctx.mcIds)})`,
  ).run(JSON.stringify(out), shaOfSubject(subject), ctx.mcIds);
}

/** The results of the other tasks are read from `ai_results` alone. */
const FEATURE_WRITERS: Partial<Record<OnceTask, (reading: Reading) => void>> = {
  'read.doc': writeDocumentReading,
  'check.doc': writeDocumentCheck,
  'check.strict': writeStrictCheck,
  'check.chain': writeLinkCheck,
  'cat.merchant': writeMerchantCategory,
  'intel.counterparty': writeCounterpartyProfile,
  'intel.company': writeCompanyLookUp,
  'read.company_doc': writeCompanyPaperFacts,
};

/**
 * Of two results of one generation the earlier stays, so that every device ends with the same one. The log has only one
 * under the name that both go by, and one made here that it did not take reaches nobody else.
 */
function beats(stored: AiResultRow, { companyUid }: CompanyContext, object: string, gen: number, at: string): boolean {
  if (stored.state.startsWith('failed')) return true;
  if (gen !== stored.gen) return gen > stored.gen;
  const isInOurPlace =
    stored.by_device === deviceId() && object === aiReadObject(companyUid, stored.task, stored.subject, gen);
  return isInOurPlace || at < stored.at;
}

export function applyReading(ctx: CompanyContext, entry: LogEntry, state: EntryState): string | null {
  const body = state ?? {};
  const { task, gen, out } = body;
  const subject = textOrNull(body.subject);
  if (!isOnceTask(task) || !subject || !isPositiveInteger(gen)) return BAD_BODY;
  const at = textOrNull(body.at) || nowIso();
  const stored = getResult(ctx.companyUid, task, subject);
  // Nothing that anybody types afterwards could follow it.
  if (leapsTooFar(gen, stored?.gen ?? 0)) return BAD_BODY;
  if (stored && !beats(stored, ctx, entry.object, gen, at))
    return `kept: generation ${stored.gen} is here (this one is ${gen})`;
  const found = body.state !== 'none';
  if (found && !isPresent(out)) return NO_RESULT;

  const version = text(body.tv) || TASK_VERSION[task];
  putResult({
    companyKey: ctx.companyUid,
    task,
    subject,
    fp: textOrNull(body.fp),
    version,
    gen,
    state: found ? 'ok' : 'none',
    model: textOrNull(body.model),
    usd: numberOr(body.usd, 0),
    at,
    byDevice: entry.device,
    out,
  });
  const { primaryId } = ctx;
  if (found && primaryId !== null) FEATURE_WRITERS[task]?.({ ctx, primaryId, subject, out, version, gen, at });
  return null;
}
