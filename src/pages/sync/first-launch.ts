/** Follows the companies that arrive on this Mac, and remembers across launches which have been here. */
import { bridge } from '#pages/kit/bridge';
import { listeners } from '#pages/kit/listeners';
import { readStoredJson, writeStored } from '#pages/kit/storage';
import { list } from '#shared/values';
import { Arrivals, type SetupState } from './arrivals';

const HERE_KEY = 'qz.vault.here.v1';

const arrivals = new Arrivals();
const setupListeners = listeners();
/**
 * Undefined until first use. After that it is the working copy, which markHere changes together
 * with the stored list.
 */
let here: Set<number> | undefined;
let isFollowing = false;

export const onSetupChange = setupListeners.add;

export function initFirstLaunch(): void {
  // A second call would subscribe again and handle each report twice.
  if (isFollowing) return;
  isFollowing = true;
  bridge.onRestoreProgress((id, { phase }) => {
    arrivals.noteRestore(id, phase);
    setupListeners.tell();
  });
  bridge.onVaultProgress((report) => {
    // Ask wasHere before markHere below: the other way round, a company's first report with
    // transactions would already count it as having been here.
    arrivals.noteVault(report, wasHere(report.managedClientId));
    if (report.phase === 'done' || report.transactions > 0) markHere(report.managedClientId);
    setupListeners.tell();
  });
}

export function setupState(): SetupState {
  return arrivals.state();
}

export function clearFinishedRound(): void {
  arrivals.clearFinishedRound();
}

export function arrivingNow(id: number): boolean {
  return arrivals.isOnItsWay(id);
}

function seenHere(): Set<number> {
  // Stored entries that aren't numbers are dropped, since ids are compared as numbers.
  here ??= new Set(list(readStoredJson(HERE_KEY)).filter((id) => typeof id === 'number'));
  return here;
}

function wasHere(id: number): boolean {
  return seenHere().has(id);
}

function markHere(id: number): void {
  // Writes only when the id is new, so repeated progress reports don't rewrite storage.
  if (!wasHere(id)) writeStored(HERE_KEY, JSON.stringify([...seenHere().add(id)]));
}
