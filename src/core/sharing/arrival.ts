/** Whether a company is all here. On a new Mac its history comes from its vault, once, before its log is read. */
import { signals } from '#core/base/signals';
import { isInactive, signedInAccount } from '#core/identity/access';
import { isOnline } from '#core/network/installation';
import { syncLogEnabled } from '#core/network/registry';
import { sql } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { withTimeout } from '#shared/async';
import { nowIso } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { cursorOf, isSound } from './cursors';
import { syncState } from './state';

const HISTORY_EMPTY = 'vault:history-empty:';

/** Without the service, figures rest on what is here. */
const LONGEST_WAIT_MS = 10 * SECOND_MS;

export function historyState(uid: string): 'merged' | 'empty' | 'never' {
  try {
    if (sql('SELECT 1 FROM vault_state WHERE company_uid = ? AND merged_version_id IS NOT NULL').get(uid))
      return 'merged';
    return syncState(HISTORY_EMPTY + uid).get() === null ? 'never' : 'empty';
  } catch {
    // Nothing is to be fetched into a database that cannot be read.
    return 'merged';
  }
}

/** The first time stays. */
export function markHistoryEmpty(uid: string): void {
  const mark = syncState(HISTORY_EMPTY + uid);
  if (mark.get() === null) mark.set(nowIso());
}

export function forgetHistoryEmpty(uid: string): void {
  syncState(HISTORY_EMPTY + uid).clear();
}

/** Kept until entries that this Mac lacks have been read to the end of the company's log, also over a restart. */
export const unreadMark = (uid: string) => syncState(`log:unread:${uid}`);

/** The log is read again, and what lies after this place is news to the person. A company that still arrives stays backlog. */
export function markUnreadAfter(uid: string, seq: number): void {
  const mark = unreadMark(uid);
  if (mark.get() === null) mark.set(`after ${seq}`);
}

/** Up to which place what others wrote is backlog, of which nobody is told. */
export function backlogEnd(uid: string): number {
  const mark = unreadMark(uid).get();
  if (mark === null) return 0;
  return Number(/^after (\d+)$/.exec(mark)?.[1] ?? Infinity);
}

/** Whether this Mac does not know yet all that the company has in its vault and its log, being new or after a raised role. */
export function isYetToArrive(mcId: number): boolean {
  const uid = companyUidOf(mcId);
  if (!uid || !syncLogEnabled() || !signedInAccount(mcId) || isInactive(mcId)) return false;
  return historyState(uid) === 'never' || (unreadMark(uid).get() !== null && isSound(cursorOf(uid)));
}

/** What is signed or kept for good must rest on all that the company has. */
export function assertHasArrived(mcId: number): void {
  if (!isYetToArrive(mcId)) return;
  throw new Error(
    'This company is still arriving on this Mac, so its figures are not complete yet. Try again once it is here.',
  );
}

/** For whoever is about to keep figures. The log tells of colleagues' papers, and then the vault brings what they have kept. */
export async function hearColleagues(mcId: number): Promise<void> {
  if (!isOnline()) return;
  const heard = signals()
    .syncWanted(mcId)
    .then(() => signals().rowsWanted(mcId));
  await withTimeout(heard, LONGEST_WAIT_MS, () => undefined);
}
