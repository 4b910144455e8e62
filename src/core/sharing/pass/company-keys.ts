/** Asks for the keys that the maker has set up for a company, whether the sync log is on or off. */
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { type KeyRefresh, refreshSetupKeys } from '#core/identity/provided-keys';
import { primaryOf } from '#core/store/companies';
import * as managed from '#core/store/managed-clients';
import { isRecent, now } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { plural } from '#shared/text';
import { primaryIds } from './companies';
import { noteJob } from './jobs';
import { COMPANION_POOL, SyncQueue } from './queue';
import { memory, tellWindows } from './state';

const KEYS_FLOOR_MS = MINUTE_MS;
/**
 * This only sets the retry time that the sync status shows for a failed job; no timer is started
 * from it here.
 */
const KEYS_RETRY_MS = 30 * MINUTE_MS;
const KEYS_JUST_ASKED_MS = 15 * SECOND_MS;

/**
 * The two maps hold times by primary company id. An ask is noted when it is queued and again when
 * it ends, a fetch only when it ends.
 */
const state = perRun(() => ({
  keysAskedAt: new Map<number, number>(),
  keysFetchedAt: new Map<number, number>(),
  /** The companies whose connect sheet waits for the keys. */
  keysWatched: new Set<number>(),
  askedAll: false,
}));

export const keysPool = perRun(() => new SyncQueue(keysRun, COMPANION_POOL));

function within(ms: number, at: number | undefined): boolean {
  return at !== undefined && isRecent(at, ms);
}

/**
 * A rejected refresh becomes a result with an error, so the lines below still run and a waiting
 * connect sheet is still released.
 */
export async function keysRun(primaryId: number, force: boolean): Promise<void> {
  const { keysAskedAt, keysFetchedAt, keysWatched } = state();
  const { ran, error, applied } = await refreshSetupKeys(primaryId, force).catch(
    (failure: unknown): KeyRefresh => ({ ran: false, applied: 0, error: errorText(failure) }),
  );
  if (ran !== false) {
    keysFetchedAt.set(primaryId, now());
    // The floor counts again from the answer: asked at 0 s and answered at 20 s, the company is
    // not asked by `keysNow` until about 80 s.
    keysAskedAt.set(primaryId, now());
  }
  // A refresh that did not run and gave no error says nothing about the job, so its count of
  // failures stays.
  if (error || ran !== false) noteJob(primaryId, 'keys', !error, KEYS_RETRY_MS);
  // Deleting also tells whether a sheet was waiting. It hears of the end even when no key was
  // applied.
  const wasWatched = keysWatched.delete(primaryId);
  if (wasWatched || applied > 0) tellWindows(primaryId);
}

export function keysForAll({ force = false } = {}): void {
  if (!memory().started) return;
  const asks = state();
  // Only a forced ask passes over companies fetched in the last 15 seconds; a plain one queues
  // them all and leaves the choice to the refresh.
  const wanted = primaryIds().filter((id) => !(force && within(KEYS_JUST_ASKED_MS, asks.keysFetchedAt.get(id))));
  if (wanted.length === 0) return;
  for (const primaryId of wanted) void keysPool().push(primaryId, { force });
  if (force || !asks.askedAll) {
    log.info(
      `[netsync] Tolvik's keys: ${plural(wanted.length, 'company', 'companies')} asked${force ? ' (forced)' : ''}`,
    );
  }
  asks.askedAll = true;
}

/** Whether an ask was started. */
export function keysNow(mcId: number): boolean {
  const primaryId = primaryOf(mcId);
  const { keysAskedAt } = state();
  if (!managed.get(primaryId) || within(KEYS_FLOOR_MS, keysAskedAt.get(primaryId))) return false;
  // Noted before the run starts, so a second call within the minute does not queue another.
  keysAskedAt.set(primaryId, now());
  void keysPool().push(primaryId, { front: true, force: true });
  return true;
}

/** Whether the company's keys are being fetched. When they are, the windows are told of their arrival. */
export function keysPending(mcId: number): boolean {
  const primaryId = primaryOf(mcId);
  if (!keysPool().has(primaryId)) return false;
  state().keysWatched.add(primaryId);
  return true;
}

/**
 * The ask must come first, so that the pool already holds the company when `keysPending` looks.
 * The answer can be true although the floor stopped a new ask, because an earlier one is still
 * under way.
 */
export function keysForConnectSheet(mcId: number): boolean {
  keysNow(mcId);
  return keysPending(mcId);
}

export function forgetKeyAsks(): void {
  state().keysAskedAt.clear();
  state().keysFetchedAt.clear();
}
