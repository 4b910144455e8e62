/** The older road of notes and events, taken only while the sync log is off. */

import { background, backgroundAfter, backgroundEvery } from '#core/base/background';
import { host } from '#core/base/host';
import { onStop, perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { isInactive, mayRead, personModeFor, signedInAccount } from '#core/identity/access';
import { legacyKeysAllowed } from '#core/identity/one-sign-in';
import { ensureKeyRegistered, passphraseOf, uidOf } from '#core/network/company-calls';
import { getEndpoint } from '#core/network/endpoint';
import { NeedsPassphrase, NeedsSignIn } from '#core/network/errors';
import { isOnline } from '#core/network/installation';
import { syncLogEnabled } from '#core/network/registry';
import { broadcastEvents } from '#core/reconcile/events';
import { unreadCount } from '#core/reconcile/events/record';
import { isPrimary } from '#core/store/companies';
import * as managed from '#core/store/managed-clients';
import { now } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import type { PushStatus } from '../pass/status';
import { pushStatus } from '../pass/status';
import { flushOutbox, waitingEntities } from './outbox';
import { pollEvents } from './poll';
import { getState, patchState } from './state';

const FIRST_RUN_MS = 8 * SECOND_MS;
const POLL_MS = 3 * MINUTE_MS;
const FOCUS_DEBOUNCE_MS = 30 * SECOND_MS;
const KICK_MS = 1500;

export interface NetworkStatus {
  managedClientId: number;
  online: boolean;
  /** How many notes and plans wait to be sent. */
  pending: number;
  lastFlushAt: string | null;
  lastPollAt: string | null;
  lastSeq: number;
  lastError: string | null;
  unread: number;
  push: PushStatus;
  needsPassphrase: boolean;
  configured: boolean;
}

/**
 * Starting at `-Infinity` lets the first focus through the debounce, whatever the clock says.
 */
const loop = perRun(() => ({
  started: false,
  focusRunAt: -Infinity,
  running: new Set<number>(),
  kicked: new Set<number>(),
}));

/**
 * A passphrase matters only here: legacy keys are allowed, and the client has neither a person
 * mode nor a signed-in account.
 */
function usesCompanyKey(mcId: number): boolean {
  return legacyKeysAllowed() && !personModeFor(mcId) && !signedInAccount(mcId);
}

export function status(mcId: number): NetworkStatus {
  const state = getState(mcId);
  const hasUid = uidOf(mcId) !== null;
  return {
    managedClientId: mcId,
    online: isOnline(),
    pending: waitingEntities(mcId).length,
    lastFlushAt: state.last_flush_at,
    lastPollAt: state.last_poll_at,
    lastSeq: state.last_seq,
    lastError: state.last_error,
    unread: unreadCount(mcId),
    push: pushStatus(mcId),
    needsPassphrase: hasUid && usesCompanyKey(mcId) && !passphraseOf(mcId),
    configured: hasUid && getEndpoint() !== '',
  };
}

/**
 * Sending comes first, and when it throws, the poll is skipped for this attempt.
 */
async function flushAndPoll(mcId: number): Promise<void> {
  await flushOutbox(mcId);
  await pollEvents(mcId);
}

/**
 * Registers the key, then sends and, for a primary company, polls. Others only send, outside the
 * `try`, so a 404 there goes straight to `run` without a second attempt.
 */
async function exchange(mcId: number, uid: string): Promise<void> {
  await ensureKeyRegistered(mcId, uid);
  if (!isPrimary(mcId)) return flushOutbox(mcId);
  try {
    await flushAndPoll(mcId);
  } catch (error) {
    // This is how the service answers when it no longer knows the company's key.
    if (!errorText(error).includes('HTTP 404')) throw error;
    // The whole round is repeated once after this forced call. A second failure, even another 404,
    // goes up to `run`.
    await ensureKeyRegistered(mcId, uid, true);
    await flushAndPoll(mcId);
  }
}

/**
 * Turns an error into the text kept as `last_error`. The two errors that wait for the person
 * become fixed phrases and are not logged; all others are.
 */
function reportFailure(mcId: number, error: unknown): string {
  if (error instanceof NeedsPassphrase) return 'needs passphrase';
  if (error instanceof NeedsSignIn) return 'needs sign-in';
  const message = errorText(error, 300);
  log.warn(`[annotations] mc=${mcId}: ${message}`);
  return message;
}

async function run(mcId: number, uid: string): Promise<void> {
  // `add` returns the set itself, so the `finally` below removes the id from the very set it was
  // put into.
  const running = loop().running.add(mcId);
  let failure: string | null = null;
  try {
    if (isOnline()) await exchange(mcId, uid);
    else failure = 'offline';
  } catch (error) {
    failure = reportFailure(mcId, error);
  } finally {
    running.delete(mcId);
  }
  // The running mark is gone by now, so a round asked for in answer to the broadcast is not turned
  // away by it.
  if (failure !== null) patchState(mcId, { last_error: failure });
  if (failure !== null || isPrimary(mcId)) broadcastEvents(mcId);
}

/**
 * No `await` lies between this check and the mark set in `run`, so two callers at once cannot both
 * start a round for the same client.
 */
function mayRun(mcId: number): boolean {
  if (syncLogEnabled() || !getEndpoint() || loop().running.has(mcId)) return false;
  return !isInactive(mcId) && mayRead(mcId, 'txn.read');
}

/** One round for one managed client. A failure is kept in the status. */
export async function syncClient(mcId: number): Promise<NetworkStatus> {
  const uid = uidOf(mcId);
  // Being offline does not stop a round here; `run` records it as a failure. A client without a
  // uid, or one that may not run, just gets its present status.
  if (uid && mayRun(mcId)) await run(mcId, uid);
  return status(mcId);
}

async function syncAll(): Promise<void> {
  // Clients take turns. A failed exchange is caught in `run`, so the next client still gets its
  // round.
  for (const client of managed.list()) await syncClient(client.id);
}

/** Asks for a round soon. Changes made close together share it. */
export function kick(mcId: number): void {
  const { kicked } = loop();
  // Only the first kick sets the timer, and later ones do not put it off: kicks at 0 and 1400 ms
  // both lead to rounds at about 1500 ms. Clearing the set lets the next kick set a new timer.
  if (kicked.size === 0) {
    backgroundAfter(KICK_MS, '[annotations] kick', () => {
      for (const id of kicked) background('[annotations] sync', () => syncClient(id));
      kicked.clear();
    });
  }
  // Added after the size check, for otherwise the set would never look empty and no timer would
  // start.
  kicked.add(mcId);
}

function syncOnFocus(): void {
  // The time is noted only when a round starts. After one at 0 s, a focus at 20 s is ignored and
  // one at 30 s runs.
  if (now() - loop().focusRunAt < FOCUS_DEBOUNCE_MS) return;
  loop().focusRunAt = now();
  background('[annotations] sync', syncAll);
}

/**
 * Starts the three triggers: a first round after 8 seconds, one every 3 minutes, and one on focus.
 * The flag makes a second call harmless, which would otherwise double the timers and the listener.
 */
export function startAnnotationSync(): void {
  if (loop().started) return;
  loop().started = true;
  backgroundAfter(FIRST_RUN_MS, '[annotations] sync', syncAll);
  backgroundEvery(POLL_MS, '[annotations] sync', syncAll);
  onStop(host().on('focus', syncOnFocus));
}
