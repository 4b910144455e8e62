/** Refreshing every bank of a company: which to ask, the run, and the sentence after it. */
import { errorCode, errorText } from '#shared/errors';
import { joinPresent } from '#shared/text';
import { record } from '#shared/values';

type SkipReason = 'held-elsewhere' | 'not-signed-in' | 'asks-to-wait' | 'over-limit';

export interface RefreshPlan {
  ask: number[];
  skipped: { id: number; why: SkipReason }[];
}

export interface RefreshResult {
  /** The banks that answered. */
  asked: number[];
  silent: number[];
  skipped: RefreshPlan['skipped'];
  /** The bank that has ended its session, and those after it, which were not asked. */
  signedOut: number | null;
  notReached: number[];
}

const AUTH_CODES = new Set(['SESSION_DEAD', 'NO_COOKIE']);
/** Only an error's sentence crosses the bridge, so the words have to tell as well. */
const AUTH_WORDS =
  /SESSION_DEAD|NO_COOKIE|\b401\b|unauthori[sz]ed|session (?:has |is )?(?:expired|ended|dead)|\b(?:sign|log) in\b|not (?:signed|logged) in|authorise again|reconnect/i;

/** After one, Refresh may ask the bank again under the same session, though the sentence names a new sign-in, too. */
const REFUSED = /\bHTTP 403\b/;

/** The company's primary bank first. */
export function askOrder(ids: readonly number[], primary: number | null): number[] {
  return ids.toSorted((left, right) => Number(right === primary) - Number(left === primary));
}

/** Whether a bank's failure says that the session or the login must be renewed. */
export function isAuthFailure(error: unknown): boolean {
  if (AUTH_CODES.has(errorCode(error) ?? '') || record(error).status === 401) return true;
  const words = errorText(error);
  return AUTH_WORDS.test(words) && !REFUSED.test(words);
}

export function planRefreshAll(
  ids: readonly number[],
  primary: number | null,
  state: (id: number) => { signedIn: boolean; heldElsewhere: boolean; asksToWait?: boolean },
): RefreshPlan {
  const plan: RefreshPlan = { ask: [], skipped: [] };
  for (const id of askOrder(ids, primary)) {
    const { signedIn, heldElsewhere, asksToWait } = state(id);
    if (heldElsewhere) plan.skipped.push({ id, why: 'held-elsewhere' });
    else if (!signedIn) plan.skipped.push({ id, why: 'not-signed-in' });
    else if (asksToWait) plan.skipped.push({ id, why: 'asks-to-wait' });
    else plan.ask.push(id);
  }
  return plan;
}

/**
 * Asks one bank at a time. One that does not answer keeps no other from being asked; one that wants a new sign-in stops the rest.
 * `ask` answers false where this computer may not ask the bank now.
 */
export async function refreshAllSerial(
  { ask: ids, skipped }: RefreshPlan,
  ask: (id: number, index: number, count: number) => Promise<boolean>,
): Promise<RefreshResult> {
  const result: RefreshResult = { asked: [], silent: [], skipped: [...skipped], signedOut: null, notReached: [] };
  for (const [index, id] of ids.entries()) {
    try {
      if (await ask(id, index, ids.length)) result.asked.push(id);
      else result.skipped.push({ id, why: 'over-limit' });
    } catch (error) {
      if (isAuthFailure(error)) return { ...result, signedOut: id, notReached: ids.slice(index + 1) };
      result.silent.push(id);
    }
  }
  return result;
}

export function refreshAllToast(result: RefreshResult, nameOf: (id: number) => string): string {
  const names = (ids: number[]) => ids.map((id) => nameOf(id)).join(' and ');
  const skippedAs = (why: SkipReason) => names(result.skipped.filter((bank) => bank.why === why).map(({ id }) => id));
  const asked = names(result.asked);
  const silent = names(result.silent);
  const notReached = names(result.notReached);
  const signedOut = skippedAs('not-signed-in');
  const elsewhere = skippedAs('held-elsewhere');
  const waiting = skippedAs('asks-to-wait');
  const overLimit = skippedAs('over-limit');
  const ended = result.signedOut !== null && `${nameOf(result.signedOut)} needs you to sign in again`;
  const sentence = joinPresent([
    asked && `Asked ${asked}`,
    silent && `${silent} did not answer`,
    ended && notReached ? `${ended} — ${notReached} not asked` : ended,
    signedOut && `${signedOut} not signed in`,
    elsewhere && `${elsewhere} connected on another Mac`,
    waiting && `${waiting} asked Tolvik to wait`,
    overLimit && `${overLimit} not asked now`,
  ]);
  return sentence || 'Nothing to ask — no bank is signed in here';
}
