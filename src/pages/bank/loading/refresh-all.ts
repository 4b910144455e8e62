/** Refreshing every bank of a company: which to ask, the run, and the sentence after it. */
import { ipcErrorText } from '#pages/kit/format';
import { errorCode, errorText } from '#shared/errors';
import { joinPresent } from '#shared/text';
import { record } from '#shared/values';

type SkipReason = 'held-elsewhere' | 'not-signed-in' | 'asks-to-wait';

export interface RefreshPlan {
  ask: number[];
  skipped: { id: number; why: SkipReason }[];
}

export interface RefreshResult {
  /** The banks that answered. */
  asked: number[];
  skipped: RefreshPlan['skipped'];
  failed: { id: number; error: string; auth: boolean } | null;
  notReached: number[];
}

const MAX_ERROR_LENGTH = 200;
const AUTH_CODES = new Set(['SESSION_DEAD', 'NO_COOKIE']);
/** Only an error's sentence crosses the bridge, so the words have to tell as well. */
const AUTH_WORDS =
  /SESSION_DEAD|NO_COOKIE|\b401\b|unauthori[sz]ed|session (?:has |is )?(?:expired|ended|dead)|\b(?:sign|log) in\b|not (?:signed|logged) in|authorise again|reconnect/i;

/** The company's primary bank first. */
export function askOrder(ids: readonly number[], primary: number | null): number[] {
  return ids.toSorted((left, right) => Number(right === primary) - Number(left === primary));
}

/** Whether a bank's failure says that the session or the login must be renewed. */
export function isAuthFailure(error: unknown): boolean {
  return AUTH_CODES.has(errorCode(error) ?? '') || record(error).status === 401 || AUTH_WORDS.test(errorText(error));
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

/** Asks one bank at a time, so that the first failure stops the rest. */
export async function refreshAllSerial(
  { ask: ids, skipped }: RefreshPlan,
  ask: (id: number, index: number, count: number) => Promise<unknown>,
): Promise<RefreshResult> {
  for (const [index, id] of ids.entries()) {
    try {
      await ask(id, index, ids.length);
    } catch (failure) {
      const error = ipcErrorText(failure, 'The bank did not answer').slice(0, MAX_ERROR_LENGTH);
      const failed = { id, error, auth: isAuthFailure(failure) };
      return { asked: ids.slice(0, index), skipped, failed, notReached: ids.slice(index + 1) };
    }
  }
  return { asked: [...ids], skipped, failed: null, notReached: [] };
}

export function refreshAllToast(result: RefreshResult, nameOf: (id: number) => string): string {
  const { failed } = result;
  const names = (ids: number[]) => ids.map((id) => nameOf(id)).join(' and ');
  const skippedAs = (why: SkipReason) => names(result.skipped.filter((bank) => bank.why === why).map(({ id }) => id));
  const asked = names(result.asked);
  const notReached = names(result.notReached);
  const signedOut = skippedAs('not-signed-in');
  const elsewhere = skippedAs('held-elsewhere');
  const waiting = skippedAs('asks-to-wait');
  const failure = failed && `${nameOf(failed.id)} ${failed.auth ? 'needs you to sign in again' : 'did not answer'}`;
  const sentence = joinPresent([
    asked && `Asked ${asked}`,
    failure && notReached ? `${failure} — ${notReached} not asked` : failure,
    signedOut && `${signedOut} not signed in`,
    elsewhere && `${elsewhere} connected on another Mac`,
    waiting && `${waiting} asked Tolvik to wait`,
  ]);
  return sentence || 'Nothing to ask — no bank is signed in here';
}
