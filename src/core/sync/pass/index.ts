/**
 * The network sync keeps what the sync log does not carry in step with the service. With the log on, that is the
 * work of its companions; with the log off, each company's pass does the whole job.
 */
import { background, backgroundAfter, backgroundEvery } from '#core/base/background';
import { host } from '#core/base/host';
import { onStop } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { syncLogEnabled, whenSyncLogEnabled } from '#core/network/registry';
import { keysNow, keysPool } from '#core/sharing/pass/companions/keys';
import { memory, passState } from '#core/sharing/pass/state';
import { lite, primaryOf } from '#core/store/companies';
import { type Cancel, now } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { syncNow as checkLogNow } from '../engine';
import { repairDuplicateBanks } from '../merge-banks';
import { startDownloader } from '../vault/downloads';
import { capabilities, takesPart, vaultEligible } from './capabilities';
import { companionsAfterSignIn, startLogCompanions } from './companions';
import { areasPool, clearAreasRefusals } from './companions/areas';
import { readersPool } from './companions/readers';
import { personPullDue, vaultPullDue } from './due';
import { markKeyringDirty } from './keyring';
import { cancelScheduled, enqueue, passPool, schedule } from './run';
import { BOOT_DELAY_MS, DAILY_MS, PERSON_PULL_TICK_MS, SAFETY_TICK_MS } from './timing';

const FOCUS_GAP_MS = 5 * MINUTE_MS;
const SWEEP_DELAY_MS = 5 * SECOND_MS;

function sweep(reason: 'boot' | 'tick' | 'focus' | 'resume'): void {
  for (const { id } of lite()) {
    if (!takesPart(capabilities(id))) continue;
    const { dirty, lastOkAt, lastRunAt } = passState(id);
    const isDue = dirty || now() - lastOkAt > DAILY_MS || reason === 'boot';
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
    if (!passPool().has(id) && (personPullDue(id, caps) || vaultPullDue(id, caps))) enqueue(id);
  }
}

function sweepOnFocusAndResume(): void {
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

function startPasses(): void {
  sweep('boot');
  backgroundAfter(BOOT_DELAY_MS, '[vault] starting the downloader', startDownloader);
  markKeyringDirty('boot', BOOT_DELAY_MS);
  const ticks: Cancel[] = [
    backgroundEvery(SAFETY_TICK_MS, '[networkSync] safety tick', safetyTick),
    backgroundEvery(PERSON_PULL_TICK_MS, '[networkSync] pull tick', pullTick),
  ];
  sweepOnFocusAndResume();
  whenSyncLogEnabled(() => {
    for (const stop of ticks) stop();
    startLogCompanions();
  });
}

async function repairBanks(): Promise<void> {
  try {
    await repairDuplicateBanks();
  } catch (error) {
    log.warn(`[netsync] bank repair skipped — ${errorText(error, 200)}`);
  }
}

export function startNetworkSync(): void {
  if (memory().started) return;
  memory().started = true;
  background('[netsync] bank repair', repairBanks);
  if (syncLogEnabled()) startLogCompanions();
  else startPasses();
}

/** Completes when the company's pass, or with the log on the engine's check, has run. */
export function syncNow(mcId: number): Promise<void> {
  if (syncLogEnabled()) return checkLogNow(mcId);
  cancelScheduled(passState(mcId));
  return passPool().push(mcId, { front: true, force: true });
}

/** The person has opened the company, so it goes first in every pool. */
export function vaultLookFirst(mcId: number): void {
  const primaryId = primaryOf(mcId);
  for (const pool of [passPool, readersPool, areasPool, keysPool]) pool().setOnScreen(primaryId);
  keysNow(primaryId);
  if (syncLogEnabled() || memory().vaultCheckedAt.has(primaryId) || !vaultEligible(primaryId)) return;
  void passPool().push(primaryId, { front: true });
}

export function resumeAfterSignIn(): void {
  if (!memory().started) return;
  clearAreasRefusals();
  if (syncLogEnabled()) background('[netsync] after the sign-in', companionsAfterSignIn);
  else sweep('resume');
}
