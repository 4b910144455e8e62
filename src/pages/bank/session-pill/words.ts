/** What the indicators say of a bank's session and of the age of its data. */

import type { PortalSessionInfo } from '#core/bank/records';
import { dayShort } from '#pages/sync/time-words';
import { SERVICE_NAME } from '#shared/addresses';
import { localDay, localTime } from '#shared/days';
import { shortDayText } from '#shared/written-days';

const SAFE = 'Updates run only when you act — never in the background — so your bank login is never locked out.';
/**
 * The limit itself still counts as fine: 300 seconds read as ok, 299 as a warning.
 */
const WARN_SECONDS = 300;

export type Session = Pick<PortalSessionInfo, 'hasToken' | 'secondsLeft'>;

export interface SessionWords {
  mark: 'ok' | 'warn' | 'bad' | 'off';
  /** Empty when the pill is not shown. */
  pill: string;
  pillTitle: string;
  buttonTitle: string;
}

/**
 * Seconds are shown below 90 and rounded minutes from there on: 89 gives `89s`, 90 gives `2m`
 * because 1.5 rounds up, and 299 gives `5m`. Zero and less are expired.
 */
export function fmtMins(seconds: number): string {
  if (seconds <= 0) return 'Expired';
  return seconds < 90 ? `${seconds}s` : `${Math.round(seconds / 60)}m`;
}

/**
 * A token without a known remaining time counts as alive, in line with the active pill in
 * `sessionWords`. A null session, a missing token or zero seconds left do not.
 */
export function isSessionAlive(session: Session | null): boolean {
  return Boolean(session?.hasToken) && (session?.secondsLeft ?? Number.POSITIVE_INFINITY) > 0;
}

/** `session` is null when it could not be read. */
export function sessionWords(session: Session | null): SessionWords {
  // `as const` keeps the mark as the literal `off`; widened to a string, it would not fit
  // `SessionWords`.
  const off = { mark: 'off', pill: '', pillTitle: '' } as const;
  if (!session) return { ...off, buttonTitle: 'Account — status & actions.' };
  if (!session.hasToken)
    return { ...off, buttonTitle: 'Account — offline (not connected). Open for status & actions.' };
  // Must stand before the comparison with zero: JavaScript treats null as 0 there, and a session
  // of unknown length would read as expired.
  if (session.secondsLeft === null) {
    return {
      mark: 'ok',
      pill: '● Active',
      pillTitle: `Bank session active. ${SAFE} Click to refresh.`,
      buttonTitle: 'Account — bank session active. Open for status & actions.',
    };
  }
  if (session.secondsLeft <= 0) {
    return {
      mark: 'bad',
      pill: '● Expired',
      pillTitle: 'Bank session expired — click to reconnect.',
      buttonTitle: 'Account — bank session expired. Open to reconnect.',
    };
  }
  const time = fmtMins(session.secondsLeft);
  if (session.secondsLeft < WARN_SECONDS) {
    return {
      mark: 'warn',
      pill: `● ${time}`,
      pillTitle: `Bank session expires in ${time}. Click to refresh, or reconnect if it lapses. ${SAFE}`,
      buttonTitle: `Account — bank session expires in ${time}. Open for status & actions.`,
    };
  }
  return {
    mark: 'ok',
    pill: `● ${time}`,
    pillTitle: `Bank session · ~${time} left. ${SAFE} Click to refresh now.`,
    buttonTitle: `Account — bank session ~${time} left. Open for status & actions.`,
  };
}

export interface Freshness {
  /**
   * `none` means that neither a sync nor the network has a known time. `at` can still hold one,
   * taken from an answer alone.
   */
  source: 'network' | 'bank' | 'none';
  at: number | null;
}

/** Where a bank's data came from, and when. A time that is not known is not a number. */
export function bankFreshness(times: { answered: number; bankAt: number; networkAt: number }): Freshness {
  const { answered, bankAt, networkAt } = times;
  // `Math.max` gives NaN as soon as one argument is NaN, and minus infinity without arguments.
  // Unknown times are therefore filtered out first, and an empty list becomes null.
  const known = [answered, bankAt, networkAt].filter(Number.isFinite);
  const at = known.length > 0 ? Math.max(...known) : null;
  // The negated comparison is deliberate in its effect: with `bankAt` NaN, `bankAt >= networkAt`
  // is false, so the network is chosen. A plain `bankAt < networkAt` would miss that case.
  // `answered` has no say in the source, only in the time.
  if (Number.isFinite(networkAt) && !(bankAt >= networkAt)) return { source: 'network', at };
  return { source: Number.isFinite(bankAt) ? 'bank' : 'none', at };
}

/** "3 Mar, 14:05". */
export function momentWords(time: number): string {
  return `${dayShort(time)}, ${localTime(time)}`;
}

export interface FreshFacts {
  freshAt: number | null;
  /** Of this day and earlier, payments may be missing. */
  lacksUntil: string | null;
  /**
   * Must have the form that `localDay` returns, since the two are compared as they are.
   */
  today: string;
  /** Empty unless a bank is being asked. */
  busyWords: string;
  notLive: boolean;
  signedIn: boolean;
  /** False in the view-only edition, and for a person who may only look. */
  mayHold: boolean;
}

/**
 * The first matching state wins: a bank being asked, then one that did not answer, then a gap in
 * the history, then the resting text. With `notLive` and `busyWords` both set, the busy words show
 * while `isOld` remains true.
 */
export function freshWords(facts: FreshFacts): { text: string; title: string; isOld: boolean } {
  const { freshAt, busyWords, notLive } = facts;
  const isToday = freshAt !== null && localDay(freshAt) === facts.today;
  // Today's data is shown by its time and older data by its day. Data from 3 September at 09:05
  // reads as 09:05 on that day and as 3 Sept on the next.
  const when = freshAt === null ? null : (isToday ? localTime : dayShort)(freshAt);
  // An unknown time also counts as old, because `isToday` is false for null.
  const isOld = !isToday || notLive;
  if (busyWords) {
    const text = when ? `${busyWords} · showing ${when}` : busyWords;
    return { text, title: 'The bank is answering — you can keep working', isOld };
  }
  if (notLive) {
    return {
      text: when ? `Not live · showing ${when}` : 'Not live · showing this Mac’s copy',
      title: 'The bank did not answer in time — this Mac’s copy is on screen. Click to ask again.',
      isOld,
    };
  }
  if (facts.lacksUntil) {
    const day = shortDayText(facts.lacksUntil);
    const title = `The bank broke off before its whole history was read, so payments up to ${day} may be missing. ${restingTitle(facts)}`;
    return { text: 'Older payments missing', title, isOld: true };
  }
  // Who may not hold the bank sees the service's copy.
  const dated = isToday && facts.mayHold ? `From the bank · ${when}` : `Bank data from ${when}`;
  // `dated` is built even when `when` is null, so this check is what keeps the word null out of
  // the pill.
  return { text: when ? dated : 'No bank data yet', title: restingTitle(facts), isOld };
}

/**
 * The right to hold is checked before the sign-in, so a person who may only look is not told to
 * sign in.
 */
function restingTitle({ mayHold, signedIn }: FreshFacts): string {
  if (!mayHold) return `The copy of the bank that ${SERVICE_NAME} holds for this company`;
  return signedIn ? 'Ask the bank again now (⌘R)' : 'Sign in to the bank to bring it up to date';
}

/**
 * Returns a pair in the order that `showText` takes after its element, so the caller can spread it
 * straight into that call.
 */
export function offlineWords(hasData: boolean): [text: string, title: string] {
  return hasData
    ? ['Offline — reconnect', 'Bank session disconnected — showing your saved data. Click to reconnect.']
    : ['Offline', 'Bank session disconnected. Click to reconnect.'];
}
