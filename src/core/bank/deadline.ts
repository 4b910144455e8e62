/** Nobody waits long for a bank: a late read is answered from this Mac's copy, marked as not live. */
import { emit } from '#bridge/events';
import { withTimeout } from '#shared/async';
import { SECOND_MS } from '#shared/days';
import { WebbankError } from './errors';
import { clearError, recordError } from './read-cache';

export const USER_BANK_DEADLINE_MS = 20 * SECOND_MS;
export const NOT_LIVE_MESSAGE = 'The bank did not answer within 20 seconds — showing this Mac’s copy (not live).';

/** The live bank read that missed its deadline. */
export type LateRead =
  | 'accounts'
  | 'transactions'
  | 'account transactions'
  | 'cards'
  | 'card balance'
  | 'card transactions'
  | 'detail'
  | 'history'
  | 'holder'
  | 'profile';

type ReadCopy<Copy> = () => Copy | null | undefined;

/**
 * A failure that comes in time reaches the caller unchanged. A late call runs on; its success clears the mark and has
 * screens read what it stored.
 */
export function withBankDeadline<Live, Copy = never>(
  mcId: number,
  what: LateRead,
  live: Promise<Live>,
  local: ReadCopy<Copy> = () => null,
): Promise<Live | Copy> {
  return withTimeout(live, USER_BANK_DEADLINE_MS, () => {
    const copy = readCopy(local);
    notLive(mcId, what);
    live.then(
      () => {
        clearError(mcId);
        emit('bankSyncState', mcId);
      },
      // The mark already says that the bank did not answer.
      () => {},
    );
    if (copy === null) throw new WebbankError('The bank did not answer in time — try again in a moment.', 0, 'TIMEOUT');
    return copy;
  });
}

/** A damaged copy is no copy. */
function readCopy<Copy>(local: ReadCopy<Copy>): Copy | null {
  try {
    return local() ?? null;
  } catch {
    return null;
  }
}

function notLive(mcId: number, what: LateRead): void {
  recordError(mcId, new WebbankError(NOT_LIVE_MESSAGE, 0, 'TIMEOUT'));
  emit('bankNotLive', mcId, what);
}
