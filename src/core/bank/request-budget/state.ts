/** What the request budget keeps for each bank host. Times are milliseconds since the epoch. */
import { isRecord, numberOr, record } from '#shared/values';
import { BUDGET } from './refusals';

export interface HostBudget {
  /** When each request of the last 24 hours was admitted, oldest first. */
  stamps: number[];
  /** The bank's own request to stop. Only a person ends it, and not before `until`. */
  stop: { status: number; at: number; until: number } | null;
  /** Failed answers in a row. */
  failures: number;
  coolUntil: number;
  /** By managed client. */
  sessions: Record<string, SessionBudget>;
}

export interface SessionBudget {
  /** The bank refused this session: a person must sign in again or press Try again. */
  needsUser: { status: number; at: number } | null;
  /** The start of the current background window, and the requests admitted in it. */
  bgStart: number;
  bgCount: number;
}

/** A stored budget; a fresh one when there is none or it is malformed. */
export function readHostBudget(stored: unknown): HostBudget {
  if (!isRecord(stored) || !Array.isArray(stored.stamps)) {
    return { stamps: [], stop: null, failures: 0, coolUntil: 0, sessions: {} };
  }
  const sessions = Object.entries(record(stored.sessions)).map(([mcId, session]) => [mcId, readSession(session)]);
  return {
    stamps: stored.stamps.filter((stamp) => typeof stamp === 'number'),
    stop: isRecord(stored.stop) ? { ...readAnswer(stored.stop), until: numberOr(stored.stop.until, 0) } : null,
    failures: Math.trunc(numberOr(stored.failures, 0)),
    coolUntil: numberOr(stored.coolUntil, 0),
    sessions: Object.fromEntries(sessions),
  };
}

/** What lies ahead was dated by a clock that has been put right since. It counts from now, or its wait could last for years. */
export function countFromNow(budget: HostBudget, now: number): void {
  const { stop, sessions } = budget;
  budget.stamps = budget.stamps.map((stamp) => Math.min(stamp, now));
  budget.coolUntil = Math.min(budget.coolUntil, now + BUDGET.backoffMaxMs);
  if (stop && stop.at > now) budget.stop = { ...stop, at: now, until: now + stop.until - stop.at };
  for (const session of Object.values(sessions)) session.bgStart = Math.min(session.bgStart, now);
}

function readSession(stored: unknown): SessionBudget {
  const { needsUser, bgStart, bgCount } = record(stored);
  return {
    needsUser: isRecord(needsUser) ? readAnswer(needsUser) : null,
    bgStart: numberOr(bgStart, 0),
    bgCount: numberOr(bgCount, 0),
  };
}

function readAnswer(stored: unknown): { status: number; at: number } {
  const { status, at } = record(stored);
  return { status: numberOr(status, 0), at: numberOr(at, 0) };
}

export function sessionOf(host: HostBudget, mcId: number): SessionBudget {
  host.sessions[mcId] ??= { needsUser: null, bgStart: 0, bgCount: 0 };
  return host.sessions[mcId];
}
