/** Who touched a company's bank and data from this computer. Events wait here until the network service has them. */
import { randomUUID } from 'node:crypto';
import { attempt, backgroundAfter } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { currentPersonUid } from '#core/identity/session-store';
import { signedCall, uidOf } from '#core/network/company-calls';
import { isCredentialGap } from '#core/network/errors';
import { actorBlock, isOnline } from '#core/network/installation';
import { sql, transaction } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { nowIso, steadyNow } from '#shared/clock';
import { HOUR_MS, SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { type JsonRecord, parseJson, record } from '#shared/values';

const FLUSH_DEBOUNCE_MS = 15 * SECOND_MS;
const UNSUPPORTED_RETRY_MS = 6 * HOUR_MS;
const MAX_PER_CALL = 200;
/**
 * With 200 events a call, one flush sends at most 4000. Whatever is left stays queued for a later
 * flush.
 */
const MAX_CALLS_PER_FLUSH = 20;
const MAX_DETAIL_CHARS = 4000;
const MAX_DETAIL_KEYS = 20;
const MAX_ERROR_CHARS = 300;

export type AccessEventKind =
  | 'bank.connect'
  | 'bank.disconnect'
  | 'bank.refresh'
  | 'bank.documents'
  | 'bank.payment'
  | 'bank.ownership.refused'
  | 'export.created'
  | 'crew.profile_opened'
  | 'machine.restore';

/**
 * A row as SQLite holds it: offline is a number and detail is JSON text. sendBatch turns both back
 * before sending.
 */
interface EventRow {
  event_id: string;
  kind: AccessEventKind;
  at: string;
  offline: 0 | 1;
  detail: string;
}

/** The register names whoever sends an event, so what somebody else did here waits for them. */
const OWN = 'coalesce(person_uid, @me) IS @me';

/**
 * Both are kept in memory by company and not in the outbox table. The pause is measured with
 * steadyNow, so it must not be compared with the wall-clock times in the rows.
 */
const state = perRun(() => ({ flushScheduled: new Set<number>(), pausedUntil: new Map<number, number>() }));

/** Never fails its caller. */
export function recordAccessEvent(mcId: number, kind: AccessEventKind, detail: JsonRecord = {}): void {
  // The whole body is inside the try, so a failing insert or a detail that can't be turned into
  // JSON ends as a warning in the log.
  try {
    // No register would ever take it.
    if (!managed.get(mcId)) return;
    // Connection and person are stored now because the flush comes later, when the computer may be
    // online again or somebody else signed in.
    sql(`
      INSERT INTO access_event_outbox (event_id, managed_client_id, kind, at, offline, detail, person_uid)
      VALUES (?, ?, ?, ?, ?, ?, ?)
    `).run(randomUUID(), mcId, kind, nowIso(), isOnline() ? 0 : 1, detailText(detail), currentPersonUid());
    scheduleFlush(mcId);
  } catch (error) {
    log.warn(`[accessEvents] could not queue: ${errorText(error, 200)}`);
  }
}

/**
 * Cutting the JSON text itself would leave something that can't be parsed, so a detail that is too
 * long is replaced by a marker and its first 20 keys. Exactly 4000 characters still pass whole.
 */
function detailText(detail: JsonRecord): string {
  const whole = JSON.stringify(detail);
  if (whole.length <= MAX_DETAIL_CHARS) return whole;
  return JSON.stringify({ truncated: true, keys: Object.keys(detail).slice(0, MAX_DETAIL_KEYS) });
}

/**
 * The first event starts the wait and later ones join it without extending it, so a steady stream
 * of events can't put the flush off.
 */
function scheduleFlush(mcId: number): void {
  const { flushScheduled } = state();
  if (flushScheduled.has(mcId)) return;
  flushScheduled.add(mcId);
  backgroundAfter(FLUSH_DEBOUNCE_MS, '[accessEvents] flush', () => {
    // Cleared before the flush begins, so an event recorded while it is sending can schedule the
    // next one.
    flushScheduled.delete(mcId);
    return flushAccessEvents(mcId);
  });
}

export function pendingAccessEvents(mcId: number): number {
  // A row without a person counts for whoever is signed in. IS also matches null with null, so
  // with nobody signed in just the rows without a person are counted; with = the comparison would
  // be null and none would match.
  const count = sql<number>(`SELECT COUNT(*) FROM access_event_outbox WHERE managed_client_id = @mcId AND ${OWN}`);
  return count.pluck().get({ mcId, me: currentPersonUid() }) ?? 0;
}

/** Two flushes may overlap and send a batch twice: the service knows each event by its id. */
export async function flushAccessEvents(mcId: number): Promise<{ sent: number; pending: number }> {
  // A company without a pause compares against 0 and passes. One that has no uid sends nothing,
  // and its events stay pending.
  const maySend = steadyNow() >= (state().pausedUntil.get(mcId) ?? 0) && uidOf(mcId) !== null;
  const sent = maySend ? await sendQueued(mcId) : 0;
  return { sent, pending: pendingAccessEvents(mcId) };
}

export async function flushAllAccessEvents(): Promise<void> {
  const mcIds = sql<number>('SELECT DISTINCT managed_client_id FROM access_event_outbox').pluck().all();
  // Companies take their turn one after another, each in its own attempt.
  for (const mcId of mcIds) await attempt('[accessEvents] flush', () => flushAccessEvents(mcId));
}

async function sendQueued(mcId: number): Promise<number> {
  let sent = 0;
  for (let calls = 0; calls < MAX_CALLS_PER_FLUSH; calls++) {
    // Each round reads from the head of the queue again, which moves on only because accepted rows
    // are deleted below. The rowid settles the order of events that share a timestamp.
    const batch = sql<EventRow>(`
      SELECT event_id, kind, at, offline, detail FROM access_event_outbox
      WHERE managed_client_id = @mcId AND ${OWN} ORDER BY at, rowid LIMIT ${MAX_PER_CALL}
    `).all({ mcId, me: currentPersonUid() });
    if (batch.length === 0 || !(await sendBatch(mcId, batch))) break;
    // Deleting waits for acceptance, so a failed call loses nothing. It goes by event id, which
    // leaves alone whatever was queued during the call.
    transaction(() => {
      for (const row of batch) sql('DELETE FROM access_event_outbox WHERE event_id = ?').run(row.event_id);
    });
    sent += batch.length;
    // A batch that isn't full was the end of the queue. 450 events stop here in the third round,
    // after 50; exactly 400 need a third query, which finds nothing.
    if (batch.length < MAX_PER_CALL) break;
  }
  return sent;
}

/** Whether the service accepted the batch. */
async function sendBatch(mcId: number, batch: EventRow[]): Promise<boolean> {
  const events = batch.map((row) => ({ ...row, offline: row.offline === 1, detail: record(parseJson(row.detail)) }));
  try {
    const { status, message } = await signedCall(mcId, 'POST', 'access-events', 'access-events', {
      events,
      actor: actorBlock(),
    });
    if (status === 200) return true;
    // A 404 pauses this company for six hours and is not counted as a failed attempt on the
    // events.
    if (status === 404) state().pausedUntil.set(mcId, steadyNow() + UNSUPPORTED_RETRY_MS);
    else countFailure(batch, `HTTP ${status} ${message}`.trim());
  } catch (error) {
    // A credential gap leaves attempts and last_error as they were; the events simply wait for a
    // later flush.
    if (!isCredentialGap(error)) countFailure(batch, errorText(error));
  }
  return false;
}

/**
 * Marks every event of the batch, since they were refused together. The rows stay in the outbox,
 * and the reason is cut to 300 characters.
 */
function countFailure(batch: EventRow[], reason: string): void {
  const count = sql('UPDATE access_event_outbox SET attempts = attempts + 1, last_error = ? WHERE event_id = ?');
  transaction(() => {
    for (const row of batch) count.run(reason.slice(0, MAX_ERROR_CHARS), row.event_id);
  });
}
