/** Each company's pass, which does the whole of the syncing while the sync log is off. */
import { background, backgroundAfter, backgroundEvery } from '#core/base/background';
import { host } from '#core/base/host';
import { onStop } from '#core/base/lifecycle';
import { syncLogEnabled, whenSyncLogEnabled } from '#core/network/registry';
import { memory, passState } from '#core/sharing/pass/state';
import { lite } from '#core/store/companies';
import { type Cancel, now } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { capabilities, takesPart, vaultEligible } from '../../pass/capabilities';
import { startLogCompanions } from '../../pass/companions';
import { BOOT_DELAY_MS, DAILY_MS, PERSON_PULL_TICK_MS, SAFETY_TICK_MS } from '../../pass/timing';
import { startDownloader } from '../../vault/downloads';
import { markKeyringDirty } from '../keyring';
import { personPullDue, vaultPullDue } from './due';
import { cancelScheduled, enqueue, passPool, schedule } from './run';

const FOCUS_GAP_MS = 5 * MINUTE_MS;
const SWEEP_DELAY_MS = 5 * SECOND_MS;

/**
 * Goes through the companies that take part and schedules a pass for those that are due. It only
 * sets timers, and `schedule` keeps an earlier one, so sweeps that follow each other closely do
 * not pile up passes.
 */
export function sweep(reason: 'boot' | 'tick' | 'focus' | 'resume'): void {
  for (const { id } of lite()) {
    if (!takesPart(capabilities(id))) continue;
    const { dirty, lastOkAt, lastRunAt } = passState(id);
    const isDue = dirty || now() - lastOkAt > DAILY_MS || reason === 'boot';
    // Only a focus is held back by a recent run, even when the company is dirty. With a run three
    // minutes ago, a focus skips it, while a tick or a resume still schedules it.
    const justRan = reason === 'focus' && now() - lastRunAt < FOCUS_GAP_MS;
    if (isDue && !justRan) schedule(id, reason === 'boot' ? BOOT_DELAY_MS : SWEEP_DELAY_MS);
  }
}

function safetyTick(): void {
  sweep('tick');
  markKeyringDirty('tick');
}

function pullTick(): void {
  if (syncLogEnabled()) return;
  for (const { id } of lite()) {
    const caps = capabilities(id);
    // This goes straight into the queue without a timer, so a company that the pool already has is
    // left out.
    if (!passPool().has(id) && (personPullDue(id, caps) || vaultPullDue(id, caps))) enqueue(id);
  }
}

function sweepOnFocusAndResume(): void {
  // Makes the first focus pass the gap check, whatever the clock says.
  let focusedAt = Number.NEGATIVE_INFINITY;
  function onFocus(): void {
    if (syncLogEnabled() || now() - focusedAt < FOCUS_GAP_MS) return;
    focusedAt = now();
    sweep('focus');
  }
  function onResume(): void {
    if (!syncLogEnabled()) sweep('resume');
  }
  onStop(host().on('focus', () => background('[networkSync] focus', onFocus)));
  onStop(host().on('resume', () => background('[networkSync] wake', onResume)));
}

/**
 * Starts everything that triggers passes. The boot sweep, the downloader and the keyring share one
 * boot delay, and the ticks and window events then keep things going until the sync log takes
 * over.
 */
export function startPasses(): void {
  sweep('boot');
  backgroundAfter(BOOT_DELAY_MS, '[vault] starting the downloader', startDownloader);
  markKeyringDirty('boot', BOOT_DELAY_MS);
  const ticks: Cancel[] = [
    backgroundEvery(SAFETY_TICK_MS, '[networkSync] safety tick', safetyTick),
    backgroundEvery(PERSON_PULL_TICK_MS, '[networkSync] pull tick', pullTick),
  ];
  sweepOnFocusAndResume();
  // Only the ticks are stopped here. The focus and resume handlers stay attached and look at the
  // log's state themselves.
  whenSyncLogEnabled(() => {
    for (const stop of ticks) stop();
    startLogCompanions();
  });
}

/** Completes when the company's pass has run. */
export function runPassNow(mcId: number): Promise<void> {
  // Drops the waiting timer first, or it would fire later and queue a second pass for work that
  // this one has done.
  cancelScheduled(passState(mcId));
  return passPool().push(mcId, { front: true, force: true });
}

/** The person has opened the company. */
export function passLookFirst(primaryId: number): void {
  passPool().setOnScreen(primaryId);
  // The vault pull sets `vaultCheckedAt` as it begins, so opening a company brings a pass forward
  // only until its vault has been looked at once.
  if (syncLogEnabled() || memory().vaultCheckedAt.has(primaryId) || !vaultEligible(primaryId)) return;
  void passPool().push(primaryId, { front: true });
}
