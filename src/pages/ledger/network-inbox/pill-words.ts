/** How a company's sync stands, in one line, while the sync log is not in charge of it. */

import type { NetworkStatus } from '#core/sync/annotation-sync';
import type { Tone } from '#pages/kit/tone';
import { SERVICE_NAME } from '#shared/addresses';
import { localTime } from '#shared/days';
import { parseStamp } from '#shared/stamps';
import { clip, joinPresent } from '#shared/text';
import { fmtAgoShort } from '../facts/ago';

/**
 * The text stands on the pill itself; the title holds the longer explanation and what a click
 * does.
 */
export interface PillWords {
  tone: Tone;
  text: string;
  title: string;
}

/**
 * Longest reason, in characters, that goes on the pill. The whole error stays readable in the
 * title.
 */
const REASON_LENGTH = 40;

function clockOf(stamp: string): string {
  return localTime(parseStamp(stamp));
}

/** The first clause of an error. */
function shortReason(error: string): string {
  // Cuts at the first dash, colon, full stop or line break that ends a clause: "HTTP 502: bad
  // gateway" becomes "HTTP 502". The s flag lets the pattern run across line breaks, so the later
  // lines of a long error go too.
  return clip(error.replace(/( — |: |\. |\n).*/s, '').trim(), REASON_LENGTH);
}

function amber(text: string, title: string): PillWords {
  return { tone: 'warn', text, title };
}

/**
 * States in which no sync can run, the most basic first. An account that is not set up says so
 * even when it is offline, and being offline hides a required update. Null means nothing stands in
 * the way.
 */
function blockedWords({ configured, needsPassphrase, online, pending, push }: NetworkStatus): PillWords | null {
  if (!configured) {
    const title = 'Set the account’s Tolvik UID and the network endpoint to sync notes and budgets';
    return { tone: 'neutral', text: 'Network · not set up', title };
  }
  if (needsPassphrase) {
    const title = `Enter the sync passphrase once (Sync with ${SERVICE_NAME}) — notes are signed with it`;
    return amber('Network · needs passphrase', title);
  }
  if (!online) {
    const text = pending > 0 ? `Network · offline · ${pending} pending` : 'Network · offline';
    return amber(text, 'No connection — writes are queued and sync when you are back online');
  }
  if (!push.needsUpdate) return null;
  return amber(
    'Update required — sync paused',
    `This version is below the minimum ${SERVICE_NAME} requires. Update from Settings › About; your changes stay on this Mac.`,
  );
}

/**
 * Work that is under way, failing or waiting, in that order. A running push hides the error of an
 * earlier one, and an error hides the number of pending writes. Null means there is nothing left
 * to do.
 */
function unfinishedWords({ push, lastError, pending }: NetworkStatus): PillWords | null {
  if (push.running) {
    const title = `Pushing banking, documents and the Lanternwick view to ${SERVICE_NAME}`;
    return { tone: 'busy', text: 'Network · syncing…', title };
  }
  if (push.problem) {
    // A problem comes with its own words for the pill, so it is taken before the bare lastError,
    // which has to be shortened. The retry time is named only when one is known.
    const { words, reason, retryAt } = push.problem;
    return amber(words, `${reason} — retrying${retryAt ? ` at ${clockOf(retryAt)}` : ''}. Click to try now.`);
  }
  if (push.lastError) {
    const title = `${push.lastError} — retrying automatically. Click to try now.`;
    return amber(`Sync problem — ${shortReason(push.lastError)}`, title);
  }
  // An error of "offline" is passed over: being offline is already judged from the online field in
  // blockedWords, so here it can only be left from before.
  if (lastError && lastError !== 'offline') {
    return amber(`Sync problem — ${shortReason(lastError)}`, `${lastError} — retrying automatically`);
  }
  if (pending > 0) return amber(`Network · ${pending} pending`, 'Queued writes are being sent');
  // The title below names the time of the next sync, so without a planned time the pill falls
  // through to the synced words.
  if (!push.dirty || !push.nextAt) return null;
  const reasons = push.reasons.join(', ') || 'local edits';
  const title = `Changes queued (${reasons}) — automatic sync at ${clockOf(push.nextAt)}; click to sync now`;
  return { tone: 'ok', text: 'Network · syncing soon', title };
}

/**
 * The age comes from the last successful push, or from the last poll when there has been no push.
 * With neither, the pill reads just "Network · synced".
 */
function syncedWords({ push, lastPollAt }: NetworkStatus): PillWords {
  const title = push.eligible
    ? `Everything is on ${SERVICE_NAME} — banking, documents, notes, budgets and the Lanternwick view sync automatically after changes, at most every 10 minutes, and daily. Click to sync now.`
    : `${SERVICE_NAME} is up to date — click to check now`;
  return { tone: 'ok', text: joinPresent(['Network · synced', fmtAgoShort(push.lastOkAt ?? lastPollAt)], ' '), title };
}

/**
 * The order is the rule: what blocks the sync, then what is unfinished, then synced. The last
 * always gives words, so the pill is never blank.
 */
export function pillWords(status: NetworkStatus): PillWords {
  return blockedWords(status) ?? unfinishedWords(status) ?? syncedWords(status);
}
