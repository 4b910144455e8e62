/** The readers' copy: the company's whole vault version, written only by the Mac that writes its owner view. */
import { backgroundAfter } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { syncLogEnabled } from '#core/network/registry';
import { shortVersion, tagOf } from '#core/sharing/pass/companies';
import { jobFailed, jobOk } from '#core/sharing/pass/jobs';
import { COMPANION_POOL, SyncQueue } from '#core/sharing/pass/queue';
import { noteVaultMore } from '#core/sharing/pass/state';
import { primaryOf } from '#core/store/companies';
import { orElse } from '#core/store/guarded';
import { updateRequired } from '#core/updater';
import { now, steadyNow } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { publishesView } from '../../vault/owner-view';
import { type PushResult, pushVault } from '../../vault/push';
import { vaultEligible } from '../capabilities';
import { historyUnderWay } from './history';

/**
 * The default wait of readersSoon. It also applies when a caller passes undefined, as markDirty
 * does for reasons without a timing of their own.
 */
const READERS_QUIET_MS = 2 * MINUTE_MS;
/** The least time between two copies, and the wait after a failure. */
const READERS_GAP_MS = 10 * MINUTE_MS;
const HISTORY_WAIT_MS = 15 * SECOND_MS;

/**
 * `waiting` holds the companies whose timer is set but has not fired; `lastAt` holds when the last
 * copy began, by the steady clock.
 */
const state = perRun(() => ({ waiting: new Set<number>(), lastAt: new Map<number, number>() }));

export const readersPool = perRun(() => new SyncQueue(readersRun, COMPANION_POOL));

export function writesReaders(primaryId: number): boolean {
  // An error while either question is answered counts as no.
  return orElse(false, () => vaultEligible(primaryId) && publishesView(primaryId));
}

/** By the steady clock. */
export function readersLastAt(primaryId: number): number {
  return state().lastAt.get(primaryId) ?? Number.NEGATIVE_INFINITY;
}

export function readersSoon(mcId: number, delayMs = READERS_QUIET_MS): void {
  const primaryId = primaryOf(mcId);
  const { waiting } = state();
  // The first request wins: while one waits, a later one is dropped even if it asks for a shorter
  // delay.
  if (waiting.has(primaryId) || !writesReaders(primaryId)) return;
  waiting.add(primaryId);
  // The gap since the last copy outweighs a shorter delay. If a copy began 3 minutes ago and the
  // delay is 20 seconds, the wait is 7 minutes; with no earlier copy the delay stands.
  const waitMs = Math.max(delayMs, readersLastAt(primaryId) + READERS_GAP_MS - steadyNow());
  backgroundAfter(waitMs, '[netsync] the readers’ copy', () => {
    // Cleared before the run, because readersRun itself calls readersSoon to come back later, and
    // that call would be dropped while the mark stood.
    waiting.delete(primaryId);
    return readersPool().push(primaryId);
  });
}

function resultWords({ unchanged, versionId, reason }: PushResult): string {
  if (unchanged) return 'unchanged, nothing sent';
  return versionId ? `version ${shortVersion(versionId)} committed` : `not written (${reason ?? 'nothing to write'})`;
}

export async function readersRun(primaryId: number): Promise<void> {
  // Asked again because things may have changed during the wait. Nothing is rescheduled here; the
  // next change or safety tick asks anew.
  if (!syncLogEnabled() || !writesReaders(primaryId) || updateRequired().required) return;
  if (historyUnderWay(primaryId)) {
    readersSoon(primaryId, HISTORY_WAIT_MS);
    return;
  }
  // Stamped before the push, so the gap runs from the start of an attempt and holds after a failed
  // one too. The wait for history above leaves it untouched.
  state().lastAt.set(primaryId, steadyNow());
  try {
    const result = await pushVault(primaryId);
    noteVaultMore(primaryId, result.more);
    log.info(`${tagOf(primaryId)} the readers’ copy — ${resultWords(result)}`);
    jobOk(primaryId, 'copy');
    if (result.more) readersSoon(primaryId, READERS_GAP_MS);
  } catch (error) {
    log.warn(`${tagOf(primaryId)} the readers’ copy not sent — ${errorText(error, 160)}`);
    readersSoon(primaryId, READERS_GAP_MS);
    // The retry time is given by the wall clock, unlike the waits, which are reckoned by the
    // steady one.
    jobFailed(primaryId, 'copy', now() + READERS_GAP_MS);
  }
}
