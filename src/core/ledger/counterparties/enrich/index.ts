/** Gives counterparties their profiles: those that are due after a pass, one that a person asks for, or all anew. */

import { isConfigured } from '#core/ai/credentials';
import { isUnasked, type WaitReason } from '#core/ai/errors';
import { companyKeyOf } from '#core/ai/results';
import { counterpartySubject } from '#core/ai/results/jobs';
import { type Origin, once } from '#core/ai/results/once';
import { attempt, background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { withCompany } from '#core/identity/company-context';
import { uidOf } from '#core/network/company-calls';
import { markDirtyLazy } from '#core/sharing/changed';
import { sql, transaction } from '#core/store/db';
import { isCategory } from '#shared/categories';
import { chunk } from '#shared/collections';
import { errorText } from '#shared/errors';
import { numberOr, recordOrNull } from '#shared/values';
import { categorizeStored } from '../../categorize';
import { learnFromCounterparty } from '../../categorize/merchants';
import type { Counterparty, CounterpartyPassResult, CounterpartyRow, StoredProfile } from '../records';
import { withRelationship } from '../relationship';
import { postParties } from '../service';
import { broadcast, OF_CLIENT, rowOfClient, toCounterparty } from '../store';
import { inferProfile, nameInLog } from './infer';

/**
 * `priority` lets the model call skip the queue in `withSlot`, and `force` is handed on to `once`.
 */
interface EnrichOptions {
  origin: Origin;
  priority?: boolean;
  force?: boolean;
}

/**
 * One object is shared by the calls that `enrichRows` starts side by side. Each adds its own
 * result to it, so `stored` follows the order in which they finish, not that of the rows.
 */
interface Enrichment {
  stored: { row: CounterpartyRow; profile: StoredProfile }[];
  waiting?: WaitReason;
  /** No model could be asked about some of them. */
  unasked?: boolean;
}

const MAX_ENRICH_PER_RUN = 25;
/**
 * A pass works through up to 100 rows in rounds of at most 25. Profiles of one round are shared
 * and broadcast before the next round is read.
 */
const MAX_ENRICH_PER_PASS = 100;
const ENRICH_CONCURRENCY = 3;
/**
 * At 0.6 a profile's category is taught to the categoriser; at 0.59 the profile is stored but
 * teaches nothing.
 */
const CONFIDENCE_TO_TEACH = 0.6;

/** Bind the managed client's id, then its company key. One failure leaves a counterparty due; the second settles it. */
const DUE = `FROM counterparties WHERE ${OF_CLIENT} AND enrichment IS NULL AND NOT EXISTS (
  SELECT 1 FROM ai_results
  WHERE company_uid = ? AND task = 'intel.counterparty' AND subject = 'cp:' || lower(trim(tolvik_uid))
    AND state IN ('ok', 'none', 'failed:2')
)`;

/**
 * The ids of managed clients with a pass under way.
 */
const enriching = perRun(() => new Set<number>());

/**
 * Counts by the same `DUE` condition that `workOffDue` selects by, so that the number left and the
 * rows taken cannot drift apart.
 */
export function pendingEnrichCount(mcId: number): number {
  return sql<number>(`SELECT count(*) ${DUE}`).pluck().get(mcId, companyKeyOf(mcId)) ?? 0;
}

/** The longest unchanged first. */
export function profiledCounterparties(mcId: number): CounterpartyRow[] {
  // `storeProfile` renews `updated_at`, which sends a rewritten row to the end. Repeated rechecks
  // with a limit therefore move on through the list.
  const query = `SELECT * FROM counterparties WHERE ${OF_CLIENT} AND enrichment IS NOT NULL ORDER BY updated_at`;
  return sql<CounterpartyRow>(query).all(mcId);
}

function storeProfile(mcId: number, row: CounterpartyRow, profile: StoredProfile): void {
  // A stored profile may lack a usable confidence. It then counts as 0, which is below the
  // threshold for teaching.
  const confidence = numberOr(profile.confidence, 0);
  // The profile and what is learnt from it are written in one transaction, so a failure in the
  // second leaves neither. Marking, logging and broadcasting wait until it is through.
  transaction(() => {
    sql(`
      UPDATE counterparties SET enrichment = ?, enriched_at = CURRENT_TIMESTAMP, updated_at = CURRENT_TIMESTAMP
      WHERE tolvik_uid = ?
    `).run(JSON.stringify(profile), row.tolvik_uid);
    if (isCategory(profile.defaultCategory) && confidence >= CONFIDENCE_TO_TEACH) {
      learnFromCounterparty(row.name ?? row.merchant_key, profile.defaultCategory);
    }
  });
  markDirtyLazy(mcId, 'profiles');
  const how = `${profile.webSearched ? 'web' : 'light'} · ${Math.round(confidence * 100)}%`;
  log.info(`[counterparties] profiled ${nameInLog(row)} (${how})`);
  broadcast(mcId);
}

/**
 * Reports through `done` and catches its own errors, since a rejection would make the
 * `Promise.all` in `enrichRows` fail for the whole group.
 */
async function enrichOne(mcId: number, row: CounterpartyRow, options: EnrichOptions, done: Enrichment): Promise<void> {
  const { origin, force, priority = false } = options;
  const subject = counterpartySubject(row.tolvik_uid);
  try {
    const outcome = await once({ mcId, task: 'intel.counterparty', subject, origin, force }, async () => {
      const made = await withCompany(mcId, () => inferProfile(row, priority));
      // `inferProfile` answers null for an unreadable reply. Throwing keeps that from being handed
      // back as a made profile.
      if (!made) throw new Error('no profile came back');
      return { out: made, model: made.model };
    });
    // Nothing is written for a counterparty that has to wait; the reason travels up to the pass,
    // which then ends.
    if (outcome.status === 'waiting') {
      done.waiting = outcome.why;
      return;
    }
    const profile = recordOrNull(outcome.out);
    if (!profile) return;
    storeProfile(mcId, row, profile);
    done.stored.push({ row, profile });
  } catch (error) {
    log.warn(`[counterparties] enrich ${nameInLog(row)}: ${errorText(error, 200)}`);
    // This flag also ends the pass, as the next rows would meet the same obstacle. Other errors
    // are logged and the pass carries on.
    if (isUnasked(error)) done.unasked = true;
  }
}

function pushItem({ row, profile }: Enrichment['stored'][number]): object {
  const { local_key: key, kind, iban_norm: iban, name, country, merchant_key } = row;
  return { key, kind, iban, name, country, merchant_key, enrichment: profile };
}

async function enrichRows(mcId: number, rows: CounterpartyRow[], options: EnrichOptions): Promise<Enrichment> {
  const done: Enrichment = { stored: [] };
  // A group starts once the previous one has finished, so at most three rows of this call are in
  // work at a time.
  for (const group of chunk(rows, ENRICH_CONCURRENCY)) {
    await Promise.all(group.map((row) => enrichOne(mcId, row, options, done)));
  }
  // Without a new profile there is nothing to share and no reason to categorise again.
  if (done.stored.length === 0) return done;
  if (uidOf(mcId))
    await attempt('[counterparties] sharing profiles', () => postParties(mcId, done.stored.map(pushItem)));
  // Not awaited: the caller gets its result while the stored transactions are still being
  // categorised.
  background('[counterparties] categories from profiles', () => categorizeStored(mcId));
  return done;
}

/** Answers whether another pass could get further now. */
async function workOffDue(mcId: number, result: CounterpartyPassResult, origin: Origin): Promise<boolean> {
  // The budget falls by the rows tried, not by the profiles made: a round of 25 with 20 stored
  // leaves 75. Failing rows thus cannot keep a pass going without end.
  for (let budget = MAX_ENRICH_PER_PASS; budget > 0; ) {
    const limit = Math.min(MAX_ENRICH_PER_RUN, budget);
    // Read afresh in each round. Rows that got a profile have left `DUE` by then, so no offset is
    // needed.
    const rows = sql<CounterpartyRow>(`SELECT * ${DUE} ORDER BY updated_at LIMIT ?`).all(
      mcId,
      companyKeyOf(mcId),
      limit,
    );
    if (rows.length === 0) return true;
    log.info(`[counterparties] enriching ${rows.length} counterparties for mc=${mcId}`);
    const { stored, waiting, unasked } = await enrichRows(mcId, rows, { origin });
    budget -= rows.length;
    result.enriched += stored.length;
    if (waiting) result.waiting = waiting;
    // False makes `enrichPending` answer 0, so its caller is not told of work that could not be
    // done now anyway.
    if (waiting || unasked) return false;
    // A round without a single profile ends the pass, or the same failing rows could be picked
    // again at once.
    if (stored.length === 0) return true;
    broadcast(mcId);
  }
  return true;
}

/** Makes some of the profiles that are due, counts them into `result`, and answers how many need another pass. */
export async function enrichPending(mcId: number, result: CounterpartyPassResult, origin: Origin): Promise<number> {
  const busy = enriching();
  if (busy.has(mcId)) return 0;
  if (!isConfigured(mcId)) {
    log.warn('[counterparties] enrichment skipped — no Claude key in main');
    return 0;
  }
  // Nothing is awaited between the look into the set and this line, so two calls cannot both get
  // past the check.
  busy.add(mcId);
  // The id is removed even when the pass throws; otherwise this client would count as busy for the
  // rest of the run.
  const mayGoOn = await workOffDue(mcId, result, origin).finally(() => busy.delete(mcId));
  return mayGoOn ? pendingEnrichCount(mcId) : 0;
}

/** Null for a counterparty that none of the managed client's transactions points to. */
export async function enrichNow(mcId: number, tolvikUid: string, force = false): Promise<Counterparty | null> {
  const row = rowOfClient(mcId, tolvikUid);
  if (!row) return null;
  if ((force || !row.enrichment) && isConfigured(mcId)) {
    await enrichRows(mcId, [row], { origin: 'user', priority: true, force });
  }
  // Read again, because `storeProfile` changed the stored row and not the object in hand.
  return withRelationship(toCounterparty(rowOfClient(mcId, tolvikUid) ?? row));
}

export async function recheckProfiles(
  mcId: number,
  { limit, shouldStop }: { limit?: number; shouldStop?: () => boolean } = {},
): Promise<{ profiled: number }> {
  let profiled = 0;
  if (!isConfigured(mcId)) return { profiled };
  // The list is read once, before any profile is rewritten, so rows that move to its end are not
  // met twice. Without a limit `slice` keeps the whole list.
  for (const batch of chunk(profiledCounterparties(mcId).slice(0, limit), MAX_ENRICH_PER_RUN)) {
    // Asked between batches; a batch that has begun is finished.
    if (shouldStop?.()) break;
    profiled += (await enrichRows(mcId, batch, { origin: 'user', force: true })).stored.length;
    broadcast(mcId);
  }
  return { profiled };
}
