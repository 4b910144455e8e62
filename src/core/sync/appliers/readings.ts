/** What the model did on another device. A result that is stored here is never asked for again. */
import { type AiResultRow, getResult, putResult } from '#core/ai/results';
import { isOnceTask, type OnceTask, shaOfSubject, TASK_VERSION } from '#core/ai/results/jobs';
import { attempt, background, backgroundAfter, defer } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { adoptCompanyInference } from '#core/company/profile/look-up';
import { categorizeStored } from '#core/ledger/categorize';
import { takeSharedMerchant } from '#core/ledger/categorize/merchants';
import type { LogEntry } from '#core/network/entry';
import { deviceId } from '#core/network/installation';
import type { CompanyContext } from '#core/sharing/context';
import { aiReadObject } from '#core/sharing/outbox/hooks';
import { scopeIds } from '#core/store/companies';
import { placeholders, sql } from '#core/store/db';
import { isCategory } from '#shared/categories';
import { nowIso } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { leapsTooFar } from '#shared/log-types';
import { isPositiveInteger, isPresent, numberOr, text, textOrNull } from '#shared/values';
import { type EntryState, KEPT } from '../apply/result';
import { isUsedElsewhere } from '../vault/shadow';
import {
  type Reading,
  writeDocumentCheck,
  writeDocumentReading,
  writeLinkCheck,
  writeStrictCheck,
} from './documents/readings';

/**
 * For a body that lacks a known task, a subject or a positive generation, or whose generation
 * leaps too far.
 */
const BAD_BODY = `${KEPT}bad ai.read body`;
/**
 * Nothing is stored in this case, so the result that was here before, if there was one, stays.
 */
const NO_RESULT = 'kept: an answer without its result (over 48 KB) — not counted as read here';
const CATEGORIES_DELAY_MS = 3 * SECOND_MS;

/**
 * Companies that wait for the timer. An empty set also means that no timer is running.
 */
const toCategorize = perRun(() => new Set<number>());

/** However many merchants arrive meanwhile, each company is categorised once. */
function scheduleCategories(primaryId: number): void {
  const waiting = toCategorize();
  // Only the first company starts the timer. If merchants arrive for companies 7, 9 and 7 again
  // within the three seconds, one run takes 7 and 9.
  if (waiting.size === 0) {
    backgroundAfter(CATEGORIES_DELAY_MS, '[sync] categories', () => {
      // Copied and emptied before the work begins, so that a merchant arriving during it starts a
      // new timer instead of being lost.
      const companies = [...waiting];
      waiting.clear();
      background('[sync] categories', async () => {
        for (const mcId of companies.flatMap(scopeIds)) {
          await attempt(`[sync] categories mc=${mcId}`, () => categorizeStored(mcId, { origin: 'auto' }));
        }
      });
    });
  }
  // Has to come after the test for an empty set, or no timer would ever start.
  waiting.add(primaryId);
}

/**
 * 'merchant:PORT VAUBAN' gives 'PORT VAUBAN', and a subject with another prefix gives an empty
 * string.
 */
function named(subject: string, prefix: string): string {
  return subject.startsWith(prefix) ? subject.slice(prefix.length) : '';
}

/**
 * A result that is no known category is dropped here, though it stays among the stored results.
 */
function writeMerchantCategory({ ctx, primaryId, subject, out }: Reading): void {
  const key = named(subject, 'merchant:');
  if (!key || !isCategory(out)) return;
  takeSharedMerchant(ctx.companyUid, key, { category: out, source: 'ai' });
  scheduleCategories(primaryId);
}

/** Counterparties are every company's on this Mac, so one company's colleague only fills their gaps. */
function writeCounterpartyProfile({ ctx, subject, out }: Reading): void {
  const uid = named(subject, 'cp:');
  // The last value is 1 when another company uses the counterparty, and then only an empty profile
  // is filled. With 0 the newer profile replaces the old one.
  sql(
    `UPDATE counterparties SET enrichment = ?, enriched_at = CURRENT_TIMESTAMP, updated_at = CURRENT_TIMESTAMP
     WHERE tolvik_uid = ? AND (enrichment IS NULL OR NOT ?)`,
  ).run(JSON.stringify(out), uid, Number(isUsedElsewhere(ctx.companyUid, 'counterparties', uid)));
}

function writeCompanyLookUp({ primaryId, out }: Reading): void {
  defer('[sync] company look-up', () => adoptCompanyInference(primaryId, out));
}

/**
 * Facts that a paper already has are left alone, and only papers in this company's banks are
 * touched.
 */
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
  // A failed result gives way to whatever comes, even to a lower generation.
  if (stored.state.startsWith('failed')) return true;
  if (gen !== stored.gen) return gen > stored.gen;
  // The entry bears the very name under which this device would have told its own result. The log
  // took the other one, so ours yields even if it is earlier.
  const isInOurPlace =
    stored.by_device === deviceId() && object === aiReadObject(companyUid, stored.task, stored.subject, gen);
  // The times are compared as text, so they must be in the same ISO form. At equal times the
  // stored one stays.
  return isInOurPlace || at < stored.at;
}

/**
 * Returns null when the result was taken, and otherwise a note that says why not. Each refusal
 * comes before the first write, so a refused entry changes nothing.
 */
export function applyReading(ctx: CompanyContext, entry: LogEntry, state: EntryState): string | null {
  const body = state ?? {};
  const { task, gen, out } = body;
  const subject = textOrNull(body.subject);
  if (!isOnceTask(task) || !subject || !isPositiveInteger(gen)) return BAD_BODY;
  // An entry without a time counts as made now, so it loses a tie against a stored result with an
  // earlier time.
  const at = textOrNull(body.at) || nowIso();
  const stored = getResult(ctx.companyUid, task, subject);
  // Nothing that anybody types afterwards could follow it.
  if (leapsTooFar(gen, stored?.gen ?? 0)) return BAD_BODY;
  if (stored && !beats(stored, ctx, entry.object, gen, at))
    return `kept: generation ${stored.gen} is here (this one is ${gen})`;
  // 'none' is an answer as well: it is stored without needing an `out`, but no writer runs for it.
  const found = body.state !== 'none';
  if (found && !isPresent(out)) return NO_RESULT;

  const version = text(body.tv) || TASK_VERSION[task];
  // Stored even when the document has no row yet, because `adoptEarlierReading` picks the reading
  // up from here once there is one.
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
  // Without a local company the result is only stored. The same goes for tasks that have no
  // writer.
  if (found && primaryId !== null) FEATURE_WRITERS[task]?.({ ctx, primaryId, subject, out, version, gen, at });
  return null;
}
