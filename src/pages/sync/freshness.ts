import type { SyncLogStatus } from '#core/sync/status/record';
import { now } from '#shared/clock';
import { upToDateWords } from '#shared/written-days';
import { currentSyncLog } from './feed';
import { ANSWER_WINDOW_MS } from './status-words/state';
import { parseAt, timeWords } from './time-words';

/**
 * How fresh a screen is that was read from this Mac's log. Reading it says nothing of the service, which may not have
 * answered for days, or not yet at all: then the words are as old as its last answer, or null.
 */
export function logFreshness(
  mcId: number,
  readAt: string,
  log: SyncLogStatus | null = currentSyncLog(),
  at = now(),
): string | null {
  if (!log?.enabled) return upToDateWords(readAt, navigator.onLine === false);
  const company = log.companies.find(({ managedClientId }) => managedClientId === mcId);
  const checkedAt = parseAt(company?.checkedAt);
  if (checkedAt === null) return null;
  const answeredAt = Math.max(checkedAt, parseAt(log.answeredAt) ?? 0);
  if (log.online && at - answeredAt <= ANSWER_WINDOW_MS) return upToDateWords(readAt);
  return `${log.online ? 'As of' : 'Offline · as of'} ${timeWords(answeredAt, at)}`;
}

/** Whether the service can be reached, as far as is known: nobody asks it once the sign-in is over, or before an update. */
export function isAnswering(log: SyncLogStatus, at = now()): boolean {
  const { online, answeredAt, lastError, needsSignIn, state } = log;
  if (!online || needsSignIn || state === 'update') return online;
  const heardAt = parseAt(answeredAt);
  return heardAt === null ? lastError === null : at - heardAt <= ANSWER_WINDOW_MS;
}
