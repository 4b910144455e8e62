/** The day through which a company's books are locked, as the network service holds it. */
import type { Refusal } from '#core/base/refusal';
import { withTimeout } from '#shared/async';
import { type KnownLock, type LockView, lockView } from '#shared/budget/service-reports/period-lock';
import { nowIso } from '#shared/clock';
import { dayParts, SECOND_MS } from '#shared/days';
import { clippedOrNull, integerOrNull } from '#shared/values';
import { asMember, PERIOD_LOCKED, read, refusalOf, type ServiceWrite, writeAnew } from './transport';

const MAX_NOTE = 191;
/** How long somebody who records money waits to hear of the lock. */
const PATIENCE_MS = 3 * SECOND_MS;
const NOT_KNOWN: KnownLock = { lock: null, at: null };

/**
 * As it was last read, while offline. Without a year, that of today, or the year before until today's has a budget: the
 * lock is the company's, and comes with each. It never fails: an unknown lock is null.
 */
export async function lockKnown(mcId: number, fiscalYear?: unknown): Promise<KnownLock> {
  const asked = integerOrNull(fiscalYear) ?? 0;
  const isAsked = asked >= 2000 && asked <= 2100;
  const year = isAsked ? asked : dayParts(nowIso()).year;
  // Some callers look at it only after their other reads, so it must not reject when the sign-in has expired.
  const answer = await asMember(mcId, async (uid) => {
    const current = await read(uid, `budget/${year}`);
    return current.ok || isAsked ? current : read(uid, `budget/${year - 1}`);
  }).catch(() => null);
  if (!answer?.ok) return NOT_KNOWN;
  const { data, at, offline } = answer;
  return { lock: lockView(data.lock), at, ...(offline && { offline }) };
}

/**
 * Tells why money of a day can't be placed anew, or null. Offline it may have been unlocked since, so the log decides, and so it
 * does on a slow line.
 */
export async function closedBooks(mcId: number): Promise<(day: string) => Refusal | null> {
  const { lock: known, offline } = await withTimeout(lockKnown(mcId), PATIENCE_MS, () => NOT_KNOWN);
  const through = (!offline && known?.locked && known.through) || '';
  const [message = ''] = known?.words?.split('\n') ?? [];
  return (day) => (day <= through ? refusalOf({ code: PERIOD_LOCKED, status: 409, message }) : null);
}

/** Null unlocks. */
export async function lock(
  uid: string,
  through: string | null,
  note: unknown,
): Promise<ServiceWrite<{ lock: LockView | null; previous: LockView | null }>> {
  const why = clippedOrNull(note, MAX_NOTE);
  const answer = await writeAnew(uid, 'budget/periods/lock', { through, ...(why && { note: why }) });
  if (!answer.ok) return answer;
  const { data } = answer;
  return { ok: true, data: { ...data, lock: lockView(data.lock), previous: lockView(data.previous) } };
}
