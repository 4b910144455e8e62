/**
 * Which companies have tables here that only the vault carries and that it lacks. It is kept, so that what was changed
 * offline or just before a quit goes out soon after the next launch.
 */
import { companyUidOf } from '#core/sharing/outbox';
import { syncState } from '#core/sharing/state';
import { isPrimary } from '#core/store/companies';
import { uncounted } from '#core/store/db';

const TYPED = 'typed';

const markOf = (primaryId: number) => syncState(`vault:unsent:${companyUidOf(primaryId)}`);

export function isUnsent(primaryId: number): boolean {
  return markOf(primaryId).get() !== null;
}

/** Whether people changed them, who wait for it to be shared. */
export function isTypedUnsent(primaryId: number): boolean {
  return markOf(primaryId).get() === TYPED;
}

/** All that was typed in these tables counts as one change, on the company's first bank. */
export function tablesWaiting(mcId: number): number {
  return Number(isPrimary(mcId) && isTypedUnsent(mcId));
}

export function noteUnsent(primaryId: number, isTyped = false): void {
  const mark = markOf(primaryId);
  const before = mark.get();
  if (before === null || (isTyped && before !== TYPED)) uncounted(() => mark.set(isTyped ? TYPED : 'derived'));
}

export function noteSent(primaryId: number): void {
  uncounted(() => markOf(primaryId).clear());
}
