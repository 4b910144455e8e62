/** From "something changed" to a pass, or to the log's companions. */
import { signInExpiredFor } from '#core/identity/access';
import { syncLogEnabled } from '#core/network/registry';
import { AREAS, hasAreaRole } from '#core/network/vault/state';
import { forgetJobs } from '#core/sharing/pass/jobs';
import { memory, passState } from '#core/sharing/pass/state';
import { primaryOf } from '#core/store/companies';
import { now } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { passPool, schedule } from '../older-road/pass/run';
import { broadcastSyncLog } from '../status';
import { vaultEligible } from './capabilities';
import { areasOpened, areasSoon } from './companions/areas';
import { readersSoon } from './companions/readers';
import { DEBOUNCE_MS, MIN_GAP_MS } from './timing';
import { noteUnsent, typedAreas } from './unsent';

const DEBOUNCE_BANK_MS = 20 * SECOND_MS;
/** The person is waiting to see the company. */
const DEBOUNCE_ARRIVAL_MS = 1500;

/** Nobody typed these, or the log carries what was typed, so no person waits until the vault has them. */
const NOT_AWAITED = [
  ...['opened', 'signed in', 'log', 'repaired', 'bank', 'profiles'],
  ...['documents', 'notes', 'categories', 'budget', 'records'],
];

/** Says at once that it is still to be shared, and not with the next look at the log. */
function noteTyped(mcId: number, reason: string): void {
  const primaryId = primaryOf(mcId);
  // What else people type there lies in areas that the same people may write.
  const area = AREAS.find((named) => reason.startsWith(named)) ?? 'company';
  if (typedAreas(primaryId).includes(area) || !(vaultEligible(primaryId) || signInExpiredFor(primaryId))) return;
  // Whoever has no role there has typed nothing: this Mac took it from what others had shared.
  if (!hasAreaRole(primaryId, area)) return;
  noteUnsent(primaryId, area);
  broadcastSyncLog();
}

/**
 * `reason` is a short word for what changed. "bank", "opened" and "signed in" alter the timing, and what the log brought
 * ("log") is no change for the vault's own tables.
 */
export function markDirty(mcId: number, reason: string): void {
  if (!memory().started) return;
  const arrivalMs = reason === 'opened' || reason === 'signed in' ? DEBOUNCE_ARRIVAL_MS : undefined;
  const quietMs = reason === 'bank' ? DEBOUNCE_BANK_MS : arrivalMs;
  if (syncLogEnabled()) {
    if (reason === 'signed in') areasOpened(mcId);
    readersSoon(mcId, quietMs);
    if (!NOT_AWAITED.includes(reason)) noteTyped(mcId, reason);
    if (reason !== 'log') areasSoon(mcId, arrivalMs, reason !== 'opened');
    return;
  }
  const state = passState(mcId);
  state.dirty = true;
  state.reasons.add(reason);
  schedule(mcId, Math.max(quietMs ?? DEBOUNCE_MS, state.lastRunAt + MIN_GAP_MS - now()));
}

/** The managed client was removed, or access to its company has ended. */
export function forget(mcId: number): void {
  memory().passes.get(mcId)?.timer?.();
  memory().passes.delete(mcId);
  passPool().remove(mcId);
  forgetJobs(mcId);
}
