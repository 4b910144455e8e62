/** Sends the outbox, one company's batch at a time. */

import { docsDue, docsMayWait, pushPendingDocs } from '#core/archive/file-uploads';
import { stoppedBankLanes } from '#core/bank/ownership/standing';
import { background, backgroundAfter } from '#core/base/background';
import { inThisRun, perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { NotSignedIn } from '#core/network/errors';
import { shortUid } from '#core/sharing/context';
import { pausedCompanies, saveCursor } from '#core/sharing/cursors';
import { memory } from '#core/sharing/memory';
import { SYNC_LIMITS } from '#core/sharing/outbox';
import { takeBatch } from '#core/sharing/outbox/batch';
import type { OutboxRow } from '#core/sharing/outbox/rows';
import { signRows } from '#core/sharing/outbox/signing';
import { bringToDisk } from '#core/store/on-disk';
import { SERVICE_NAME } from '#shared/addresses';
import { ANSWER_CODES } from '#shared/answer-codes';
import { nextTurn } from '#shared/async';
import { steadyNow } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { deps, mayCallService } from '../engine/deps';
import {
  backOff,
  fail,
  inBackoff,
  LONGEST_BACKOFF_FAILURES,
  pauseCompany,
  ranThrough,
  statusAndCode,
  unexpectedStatus,
} from '../engine/failures';
import { fetchRegistry } from '../engine/type-registry';
import { pullInBackground } from '../pull';
import { broadcastSyncLog } from '../status';
import type { Reply } from '../transport';
import { type PushRun, takeAnswer } from './accepted';

const MAX_PUSH_BATCHES = 40;
/** Over a yacht's line a full call takes longer than anybody waits. This is a matter of seconds, and holds the largest entry. */
const SMALL_CALL_BYTES = 128 * 1024;
/** Long enough for a burst of changes to travel together. */
const KICK_MS = 1500;
const DOCUMENT_KICK_MS = 4 * SECOND_MS;
const REFUSED_HOLD_MS = 5 * MINUTE_MS;
const NEWER_TYPES = 2181;

const state = perRun(() => ({
  kickPending: false,
  documentKickPending: false,
  /** Until when a refused company's rows are not sent. */
  heldUntil: new Map<string, number>(),
  /** Falls after a failure, since the line may have been too slow for the call, and doubles with each that arrives. */
  callBytes: SYNC_LIMITS.bytesPerCall as number,
}));

function holdRefusedCompany(uid: string): void {
  state().heldUntil.set(uid, steadyNow() + REFUSED_HOLD_MS);
}

export function refusedCompanies(): string[] {
  const { heldUntil } = state();
  for (const [uid, until] of heldUntil) {
    if (until <= steadyNow()) heldUntil.delete(uid);
  }
  return [...heldUntil.keys()];
}

/** A call carries one company's rows. Null when nothing is left to send. */
function firstCompany(rows: OutboxRow[]): { uid: string; rows: OutboxRow[] } | null {
  const uid = rows[0]?.company_uid;
  return uid === undefined ? null : { uid, rows: rows.filter((row) => row.company_uid === uid) };
}

/** The company's rows stay queued, and the other companies go on. */
function setCompanyAside(uid: string, kept: number, reply: Reply, run: PushRun): void {
  run.hold.add(uid);
  if (reply.code === ANSWER_CODES.stepUpNeeded) {
    pauseCompany(uid);
    log.warn(`[sync] entries: ${shortUid(uid)} 403 2096 — paused, ${kept} kept (${run.reason})`);
    return;
  }
  const refusal = statusAndCode(reply);
  holdRefusedCompany(uid);
  saveCursor(uid, { last_error: `${SERVICE_NAME} refused this company's changes (${refusal}) — kept here` });
  log.warn(`[sync] entries: ${shortUid(uid)} refused HTTP ${refusal} — held 5 min, ${kept} kept (${run.reason})`);
}

function noteNewerTypes(): void {
  memory().registryRefused = true;
  memory().lastError = `${SERVICE_NAME} knows newer types — update the app; your changes are kept here`;
  backOff(LONGEST_BACKOFF_FAILURES);
  background('[sync] reading the registry', () => fetchRegistry(String(NEWER_TYPES)));
}

/** False when the service will take no entries at all for now. */
async function sendBatch(uid: string, rows: OutboxRow[], run: PushRun): Promise<boolean> {
  const entries = signRows(rows);
  memory().needsSignIn = false;
  await bringToDisk();
  const reply = await deps().transport.entries(entries);
  if (reply.status === 401) {
    memory().needsSignIn = true;
    log.warn(`[sync] entries: HTTP 401 — sign in to Tolvik; ${rows.length} kept for ${shortUid(uid)} (${run.reason})`);
    return false;
  }
  if (reply.status === 409 && reply.code === NEWER_TYPES) {
    noteNewerTypes();
    return false;
  }
  if (reply.status === 403) setCompanyAside(uid, rows.length, reply, run);
  else if (reply.status === 200) takeAnswer(uid, rows, reply, run);
  else throw unexpectedStatus('entries', reply);
  return true;
}

async function pushInner(reason: string): Promise<void> {
  if (!mayCallService() || inBackoff()) return;
  const run: PushRun = { reason, hold: new Set([...pausedCompanies(), ...refusedCompanies()]), headAhead: false };
  try {
    for (let sent = 0; sent < MAX_PUSH_BATCHES; sent++) {
      const { prefer, peopleWaiting } = memory();
      const isUrgent = peopleWaiting > 0;
      const rows = takeBatch({
        prefer,
        hold: run.hold,
        lanes: stoppedBankLanes(),
        mostBytes: isUrgent ? SMALL_CALL_BYTES : state().callBytes,
        // What nobody waits for only fills up the first call. A long history would keep the log from being read to its end.
        onlyWritten: isUrgent && sent > 0,
      });
      const batch = firstCompany(rows);
      if (!batch) break;
      if (!(await sendBatch(batch.uid, batch.rows, run))) return;
      // Taking an answer holds the core for a while, and so does signing what goes next.
      await inThisRun(nextTurn());
      state().callBytes = Math.min(2 * state().callBytes, SYNC_LIMITS.bytesPerCall);
    }
    ranThrough();
  } catch (error) {
    state().callBytes = SMALL_CALL_BYTES;
    fail(error);
    if (error instanceof NotSignedIn) return;
  }
  if (docsDue()) background('[sync] sending documents', () => pushPendingDocs(memory().prefer));
  if (run.headAhead) pullInBackground('after sending');
}

/** One push at a time. A call during a push gets the running one. */
export function push(reason: string): Promise<void> {
  const engine = memory();
  if (engine.pushing) return engine.pushing;
  engine.pushing = Promise.resolve(reason)
    .then(pushInner)
    .finally(() => {
      engine.pushing = null;
      broadcastSyncLog();
    });
  broadcastSyncLog();
  return engine.pushing;
}

/** A change was queued. */
export function kick(): void {
  const held = state();
  if (held.kickPending) return;
  held.kickPending = true;
  backgroundAfter(KICK_MS, '[sync] push', () => {
    held.kickPending = false;
    return push('a change');
  });
}

/** Some document's file may be waiting to go up. */
export function kickBlobs(): void {
  docsMayWait();
  const held = state();
  if (!memory().started || held.documentKickPending) return;
  held.documentKickPending = true;
  backgroundAfter(DOCUMENT_KICK_MS, '[sync] sending documents', async () => {
    held.documentKickPending = false;
    if (!deps().online()) return;
    const { sent } = await pushPendingDocs(memory().prefer);
    if (sent > 0) await push('documents sent');
  });
}
