/** Works through the transfers that the bank has still to be asked about, a batch at a time. */
import { type CoreEvents, emit } from '#bridge/events';
import { clamp } from '#shared/values';
import { fetchTransferDocuments, type Interruption, type TransferFetch } from './fetch';
import { countWhere, DUE, KEPT_FOR_PAYMENTS, mustLeaveRequests, newestWhere, UNDOCUMENTED } from './probes';

/**
 * Asks the bank about one transfer after another and adds up what came back. Both sweeps choose
 * their transfers before the loop and check the request budget before each fetch, so that a run
 * can end early with what it has. The one over due transfers also emits progress and bears single
 * failures; the other works silently through undocumented payments. What remains is counted afresh
 * at the end.
 */
const MAX_ERRORS_IN_A_ROW = 3;
const PAUSED = { stopped: true, paused: true, error: KEPT_FOR_PAYMENTS };

export interface Sweep extends Interruption {
  probed: number;
  withDocs: number;
  linked: number;
  remaining: number;
  /** We stopped asking of our own accord; the bank did not. */
  paused?: boolean;
}

export function pendingBankSweepCount(mcId: number): number {
  return countWhere(DUE, mcId);
}

export function undocumentedTransferCount(mcId: number): number {
  return countWhere(UNDOCUMENTED, mcId);
}

function newSweep(): Sweep {
  return { probed: 0, withDocs: 0, linked: 0, remaining: 0, sessionDead: false };
}

/**
 * Counts transfers and links separately: a transfer with 3 attachments, 2 of them newly linked,
 * adds 1 to withDocs and 2 to linked.
 */
function count(sweep: Sweep, fetched: TransferFetch): void {
  sweep.probed++;
  if (fetched.attachments > 0) sweep.withDocs++;
  sweep.linked += fetched.linked;
}

/** Why a sweep ends at this transfer. A passing failure only ends it when it comes time after time. */
function endBy({ sessionDead, stopped, error }: TransferFetch, errorsInARow: number): Partial<Sweep> | null {
  // A dead session or a stop ends the sweep at the first sight of it, whatever the count of
  // errors.
  if (sessionDead) return { sessionDead };
  if (stopped) return { stopped, error: error ?? 'the bank asked Tolvik to stop' };
  return errorsInARow >= MAX_ERRORS_IN_A_ROW ? { error } : null;
}

export async function sweepBankDocuments(mcId: number, max = 25): Promise<Sweep> {
  // The batch is kept between 1 and 100: a max of 0 still asks about one transfer, and 500 about a
  // hundred.
  const transferIds = newestWhere(DUE, mcId, clamp(max, 1, 100));
  const sweep = newSweep();
  let index = 0;
  let errorsInARow = 0;
  function tell(phase: CoreEvents['bankSweepProgress'][0]['phase'], transferId: string | null): void {
    const { withDocs, linked } = sweep;
    const total = transferIds.length;
    emit('bankSweepProgress', { managedClientId: mcId, index, total, transferId, withDocs, linked, phase });
  }

  for (const transferId of transferIds) {
    // Checked anew for each transfer, since every fetch may use up requests.
    if (mustLeaveRequests(mcId)) {
      Object.assign(sweep, PAUSED);
      break;
    }
    // Rises before the bank is asked, so the first transfer is shown as 1. Failed transfers move
    // it too, and it can therefore run ahead of sweep.probed.
    index++;
    tell('asking', transferId);
    const fetched = await fetchTransferDocuments(mcId, transferId);
    // One success starts the count again: two errors, a success and two more errors leave it at 2,
    // and the sweep goes on.
    errorsInARow = fetched.error ? errorsInARow + 1 : 0;
    const end = endBy(fetched, errorsInARow);
    if (end) {
      Object.assign(sweep, end);
      break;
    }
    if (fetched.error) continue;
    count(sweep, fetched);
    tell(fetched.attachments > 0 ? 'found' : 'empty', transferId);
  }
  // Reached after a break as well, so an interrupted sweep still reports what is left and sends
  // its closing event.
  sweep.remaining = pendingBankSweepCount(mcId);
  tell('batch-done', null);
  return sweep;
}

/** Asks only about outgoing account payments that have no document. */
export async function fetchDocumentsForUndocumented(mcId: number, max = 20): Promise<Sweep> {
  const sweep = newSweep();
  for (const transferId of newestWhere(UNDOCUMENTED, mcId, clamp(max, 1, 50))) {
    if (mustLeaveRequests(mcId)) {
      Object.assign(sweep, PAUSED);
      break;
    }
    const fetched = await fetchTransferDocuments(mcId, transferId);
    if (fetched.sessionDead) sweep.sessionDead = true;
    if (fetched.stopped) sweep.stopped = true;
    // Leaves before counting, so the transfer at which the bank broke off does not pass for a
    // probed one.
    if (sweep.sessionDead || sweep.stopped) break;
    count(sweep, fetched);
  }
  return { ...sweep, remaining: undocumentedTransferCount(mcId) };
}
