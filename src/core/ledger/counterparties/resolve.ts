/** Ties each transaction to its counterparty: one that is known here already, or one that the network service names. */

import type { Origin } from '#core/ai/results/once';
import { attempt, background, backgroundAfter } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { inTurns, type Steps } from '#core/base/steps';
import { fromSnapshot, sql, transaction } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { chunk, countBy, getOrCreate, indexBy, maxBy, sumBy } from '#shared/collections';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { isRecord, type JsonRecord, record, records, text, trimmedOrNull } from '#shared/values';
import { parseStoredOrNull, type TransactionRow } from '../transactions';
import { enrichPending } from './enrich';
import { identify } from './identify';
import type { CounterpartyIdentity, CounterpartyPassResult, CounterpartyRowResult } from './records';
import { needsSetUp, postParties } from './service';
import { assignCounterparty, broadcast, byLocalKey, counterpartyFor, upsertLocal } from './store';

/**
 * The columns that SELECT_ROWS reads. Nothing checks the two against each other, so change them
 * together.
 */
type Unresolved = Pick<TransactionRow, 'transfer_id' | 'data' | 'category'>;

/** The transactions of one party, newest first. */
interface Group {
  /**
   * Taken from the newest row. Later rows with the same local key add only themselves.
   */
  identity: CounterpartyIdentity;
  rows: Unresolved[];
}

interface Resolved {
  group: Group;
  created: boolean;
}

/**
 * Counts rows with an identity, not parties and not rows read.
 */
const MAX_ROWS_PER_PASS = 600;
/**
 * Counts every row read, so a long stretch without identities still gives way to other work.
 */
const ROWS_PER_STEP = 700;
/**
 * Parties in one request. A pass holds at most 600 groups, so it sends at most four requests.
 */
const MAX_RESOLVE_PER_CALL = 150;
const KICK_DELAY_MS = 2500;
const ENRICH_BACKLOG_REKICK_MS = 45 * SECOND_MS;

const SELECT_ROWS = 'SELECT transfer_id, data, category FROM bank_transactions WHERE managed_client_id = ?';

/**
 * `running` holds the clients whose rows are being resolved, `kicked` those that wait for the next
 * timer.
 */
const state = perRun(() => ({ running: new Set<number>(), kicked: new Set<number>() }));

/** Rows without a party stay unresolved for good. They take no place, or enough of them would hide all older rows. */
function* unresolvedGroups(mcId: number): Steps<Group[]> {
  const groups = new Map<string, Group>();
  let [seen, taken] = [0, 0];
  for (const row of sql<Unresolved>(`${SELECT_ROWS} AND counterparty_uid IS NULL ORDER BY date DESC`).iterate(mcId)) {
    if (++seen % ROWS_PER_STEP === 0) yield;
    const txn = parseStoredOrNull(row.data);
    const identity = txn && identify(txn);
    if (!identity) continue;
    getOrCreate(groups, identity.localKey, () => ({ identity, rows: [] })).rows.push(row);
    taken += 1;
    // Stops at exactly the limit. `resolveNewest` compares the row count with it to tell that
    // older rows may remain.
    if (taken === MAX_ROWS_PER_PASS) break;
  }
  return [...groups.values()];
}

/**
 * Touches only the rows gathered in the group. Other rows of the same party get theirs in a later
 * pass, through `assignIfKnown`.
 */
function assign(mcId: number, { rows }: Group, uid: string): void {
  const transferIds = rows.map((row) => row.transfer_id);
  assignCounterparty(mcId, transferIds, uid);
}

/** Whether the party was known here. */
function assignIfKnown(mcId: number, group: Group): boolean {
  const known = byLocalKey(group.identity.localKey);
  if (known) assign(mcId, group, known.tolvik_uid);
  return known !== null;
}

/**
 * Facts such as `iban` and `country` go under their own names, while the two keys are renamed. The
 * count and the category cover the gathered rows only: with "rent", "rent" and one row without a
 * category, it sends a count of 3 and "rent".
 */
function itemOf({ identity, rows }: Group): JsonRecord {
  const { localKey, merchantKey, ...facts } = identity;
  const categories = countBy(rows.flatMap((row) => row.category || []));
  return {
    key: localKey,
    ...facts,
    merchant_key: merchantKey,
    txn_count: rows.length,
    default_category: maxBy(categories, ([, count]) => count)?.[0] ?? null,
  };
}

/**
 * What the answer says wins, and the transaction's own facts fill its gaps. The local key is the
 * exception: it stays ours, because `byLocalKey` must find the party by it next time. A missing
 * profile goes in as null, which `upsertLocal` takes as "keep what is stored".
 */
function storeAnswer(mcId: number, group: Group, uid: string, answer: JsonRecord): void {
  const { identity } = group;
  upsertLocal({
    tolvik_uid: uid,
    kind: trimmedOrNull(answer.kind) ?? identity.kind,
    local_key: identity.localKey,
    iban_norm: trimmedOrNull(answer.iban) ?? identity.iban,
    bic: trimmedOrNull(answer.bic) ?? identity.bic,
    name: trimmedOrNull(answer.name) ?? identity.name,
    country: trimmedOrNull(answer.country) ?? identity.country,
    city: trimmedOrNull(answer.city) ?? identity.city,
    address: trimmedOrNull(answer.address) ?? identity.address,
    merchant_key: trimmedOrNull(answer.merchant_key) ?? identity.merchantKey,
    enrichment: isRecord(answer.enrichment) ? JSON.stringify(answer.enrichment) : null,
    enriched_at: trimmedOrNull(answer.enriched_at),
    synced_at: nowIso(),
  });
  // After the upsert, so that the rows point to a party that exists.
  assign(mcId, group, uid);
}

/** When a request fails, what the earlier ones brought stays stored. */
async function resolveGroups(mcId: number, groups: Group[]): Promise<Resolved[]> {
  // The groups still without an answer, across all requests. Removing each one when it is answered
  // keeps a repeated key from being stored and counted twice.
  const open = indexBy(groups, (group) => group.identity.localKey);
  const resolved: Resolved[] = [];
  for (const asked of chunk(groups, MAX_RESOLVE_PER_CALL)) {
    const { status, data, message } = await postParties(mcId, asked.map(itemOf));
    if (status !== 200) throw new Error(`Counterparty resolve failed: HTTP ${status} ${message}`.trim());
    // Opened after the reply has come, so no transaction stays open while the network is awaited.
    // Each request has its own.
    transaction(() => {
      for (const answer of records(record(data).results)) {
        const group = open.get(text(answer.key));
        const uid = trimmedOrNull(answer.tolvik_uid);
        // An answer without a uid, or for a key that is not open, changes nothing. Its group stays
        // pending.
        if (!group || !uid) continue;
        storeAnswer(mcId, group, uid, answer);
        open.delete(group.identity.localKey);
        resolved.push({ group, created: Boolean(answer.created) });
      }
    });
  }
  return resolved;
}

/**
 * Writes its counts into `result` as it goes, so they survive a later failure. Say 10 rows form 4
 * groups and one group of 4 rows is known: assigned is 4 and pending 3. If two of the others, with
 * 5 rows, are answered, assigned becomes 9, resolved 2 and pending 1.
 */
async function resolveNewest(mcId: number, result: CounterpartyPassResult): Promise<void> {
  const rowsIn = (some: Group[]) => sumBy(some, (group) => group.rows.length);
  const groups = await inTurns(fromSnapshot(unresolvedGroups(mcId)));
  // The filter also writes: each known group is assigned while it is being sorted out.
  const unknown = transaction(() => groups.filter((group) => !assignIfKnown(mcId, group)));
  result.assigned = rowsIn(groups) - rowsIn(unknown);
  result.pending = unknown.length;
  for (const { group, created } of await resolveGroups(mcId, unknown)) {
    result.assigned += group.rows.length;
    result.resolved += 1;
    result.created += Number(created);
    result.pending -= 1;
  }
  // A bank's first reading brings more rows than one pass takes.
  if (rowsIn(groups) === MAX_ROWS_PER_PASS && result.assigned > 0) kick(mcId);
}

/** Resolves the newest unresolved transactions, then has the profiles made that are due. It never rejects. */
export async function runPass(
  mcId: number,
  { origin = 'auto' }: { origin?: Origin } = {},
): Promise<CounterpartyPassResult> {
  const result: CounterpartyPassResult = { assigned: 0, resolved: 0, created: 0, enriched: 0, pending: 0, error: null };
  const { running } = state();
  // A second call during a pass gets zeros and no error. Nothing is awaited between this test and
  // the `add`, so two calls cannot both get through.
  if (running.has(mcId)) return result;
  running.add(mcId);
  try {
    await resolveNewest(mcId, result);
  } catch (error) {
    result.error = errorText(error, 300);
    // A company that is not set up is an expected state. It is reported in the result but not
    // logged.
    if (!needsSetUp(error)) log.warn(`[counterparties] mc=${mcId}: ${result.error}`);
  } finally {
    // Released before the profiles are made, so new rows can be resolved meanwhile.
    running.delete(mcId);
  }
  // Sent after a failure too, because known parties may have been assigned before it.
  broadcast(mcId);
  await attempt('[counterparties] enrichment', () => enrich(mcId, result, origin));
  return result;
}

/** Makes the profiles that fit into this pass, and asks for another pass for the rest. */
async function enrich(mcId: number, result: CounterpartyPassResult, origin: Origin): Promise<void> {
  const left = await enrichPending(mcId, result, origin);
  if (left === 0) return;
  const seconds = ENRICH_BACKLOG_REKICK_MS / SECOND_MS;
  log.info(`[counterparties] ${left} profiles still pending for mc=${mcId} — continuing in ${seconds}s`);
  // The next pass starts about 47.5 seconds from now: 45 here and 2.5 in `kick`, unless a kick is
  // already waiting by then. It runs with origin 'auto', whatever this one had.
  backgroundAfter(ENRICH_BACKLOG_REKICK_MS, '[counterparties] backlog', () => kick(mcId));
}

function unassigned(outcome: CounterpartyRowResult['state'], error: string | null): CounterpartyRowResult {
  return { state: outcome, counterparty: null, error };
}

/** Resolves one transaction now, as when its details are opened. */
export async function resolveRow(mcId: number, transferId: string): Promise<CounterpartyRowResult> {
  // A transaction that has its party needs no request and no broadcast.
  const counterparty = counterpartyFor(mcId, transferId);
  if (counterparty) return { state: 'assigned', counterparty, error: null };
  const row = sql<Unresolved>(`${SELECT_ROWS} AND transfer_id = ?`).get(mcId, transferId);
  if (!row) return unassigned('error', 'row not in the local store');
  const txn = parseStoredOrNull(row.data);
  if (!txn) return unassigned('error', 'unreadable row');
  const identity = identify(txn);
  if (!identity) return unassigned('unidentifiable', null);

  // A group of one lets the functions of the full pass serve here. Other open rows of the party
  // are left to the next pass.
  const group = { identity, rows: [row] };
  try {
    if (!assignIfKnown(mcId, group)) await resolveGroups(mcId, [group]);
  } catch (error) {
    // Kept apart from 'error', so that the caller can tell a missing set-up from a failed request.
    if (needsSetUp(error)) return unassigned('needs-network', errorText(error));
    return unassigned('error', errorText(error, 200));
  }
  broadcast(mcId);
  return { state: 'assigned', counterparty: counterpartyFor(mcId, transferId), error: null };
}

function runKicked(): void {
  const { kicked } = state();
  const due = [...kicked];
  // Cleared before the passes start, so a kick that comes during one sets a new timer.
  kicked.clear();
  for (const mcId of due) background('[counterparties] pass', () => runPass(mcId));
}

/** Asks for a pass. A burst of kicks gives each managed client one. */
export function kick(mcId: number): void {
  const { kicked } = state();
  // An empty set means that no timer is waiting, so this test must come before the `add`. Kicks
  // for 4, 4 and 7 within 2.5 seconds set one timer and start two passes. Later kicks do not put
  // the timer off.
  if (kicked.size === 0) backgroundAfter(KICK_DELAY_MS, '[counterparties] kick', runKicked);
  kicked.add(mcId);
}
