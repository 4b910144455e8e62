/**
 * The network sync keeps what the sync log does not carry in step with the service. With the log on, that is the
 * work of its companions; with the log off, each company's pass does the whole job.
 */
import { background } from '#core/base/background';
import { log } from '#core/base/log';
import { syncLogEnabled } from '#core/network/registry';
import { keysNow, keysPool } from '#core/sharing/pass/company-keys';
import { memory } from '#core/sharing/pass/state';
import { primaryOf } from '#core/store/companies';
import { errorText } from '#shared/errors';
import { syncNow as checkLogNow } from '../engine';
import { repairDuplicateBanks } from '../merge-banks';
import { passLookFirst, runPassNow, startPasses, sweep } from '../older-road/pass';
import { keepAgreedRows } from '../vault/kept-states';
import { companionsAfterSignIn, startLogCompanions } from './companions';
import { areasPool, startAreasAnew } from './companions/areas';
import { readersPool } from './companions/readers';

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
  background('[vault] keeping the agreed rows', keepAgreedRows);
  background('[netsync] bank repair', repairBanks);
  if (syncLogEnabled()) startLogCompanions();
  else startPasses();
}

/** Completes when the company's pass, or with the log on the engine's check, has run. */
export function syncNow(mcId: number): Promise<void> {
  return syncLogEnabled() ? checkLogNow(mcId) : runPassNow(mcId);
}

/** The person has opened the company, so it goes first in every pool. */
export function vaultLookFirst(mcId: number): void {
  const primaryId = primaryOf(mcId);
  for (const pool of [readersPool, areasPool, keysPool]) pool().setOnScreen(primaryId);
  keysNow(primaryId);
  passLookFirst(primaryId);
}

export function resumeAfterSignIn(): void {
  if (!memory().started) return;
  startAreasAnew();
  if (syncLogEnabled()) background('[netsync] after the sign-in', companionsAfterSignIn);
  else sweep('resume');
}
