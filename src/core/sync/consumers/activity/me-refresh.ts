/** Reads the signed-in person's companies and rights again when the log suggests that they changed. */
import { background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { refreshCompanies } from '#core/company/roster';
import { currentPersonUid, loadSession } from '#core/identity/session-store';
import type { LogEntry } from '#core/network/entry';
import { isRecent, now } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import { text } from '#shared/values';
import { type AppliedEntry, stateOf } from '../../apply/result';
import { warnFailed } from '../steps';

const ME_STALE_MS = 5 * MINUTE_MS;

interface State {
  started: boolean;
  askedAt: number;
  inFlight: boolean;
  /** The latest reason that came while a refresh was in flight. */
  nextReason: string | null;
}

const state = perRun((): State => ({ started: false, askedAt: -Infinity, inFlight: false, nextReason: null }));

export function startMeRefresh(): void {
  state().started = true;
}

/** A delete or an unnamed membership may be anyone's. */
export function mayBeOwnMembership(entry: LogEntry): boolean {
  if (entry.type !== 'rec.membership') return false;
  const me = currentPersonUid()?.toLowerCase();
  const person = text(stateOf(entry)?.person).toLowerCase();
  return Boolean(me) && (entry.op === 'delete' || ['', me, `qz:person:${me}`].includes(person));
}

export function meReason(
  results: readonly AppliedEntry[],
  ownDevice: string | null,
): 'company rules' | 'membership' | null {
  for (const { entry, result } of results) {
    if (result.applied !== 'applied' || entry.device === ownDevice) continue;
    if (entry.type === 'rec.company_rules') return 'company rules';
    if (mayBeOwnMembership(entry)) return 'membership';
  }
  return null;
}

async function refresh(reason: string): Promise<void> {
  state().askedAt = now();
  try {
    await refreshCompanies();
  } catch (error) {
    warnFailed(`[sync] me not read again (${reason})`, error);
  }
}

/** Whether a refresh started. Reasons that come during one are folded into a single further refresh. */
export function meNow(reason: string): boolean {
  const me = state();
  if (!me.started) return false;
  me.nextReason = me.inFlight ? reason : null;
  if (me.inFlight) return false;
  me.inFlight = true;
  background('[sync] me', async () => {
    await refresh(reason);
    me.inFlight = false;
    if (me.nextReason) meNow(me.nextReason);
  });
  return true;
}

/** Whether a refresh started: a log that merely moved causes one only when what is known has grown stale. */
export function companiesMoved(reason: 'heads' | 'changes'): boolean {
  const { started, askedAt } = state();
  const readAt = Date.parse(loadSession()?.lastMeAt ?? '');
  if (!started || [askedAt, readAt].some((time) => isRecent(time, ME_STALE_MS))) return false;
  background('[sync] me', () => refresh(reason));
  return true;
}
