/** What the notes card says of a note, of the line's activity, and of whether notes reach the service. */

import type { NetworkEvent } from '#core/reconcile/events/record';
import type { TransactionNote } from '#core/reconcile/notes';
import type { NetworkStatus } from '#core/sync/annotation-sync';
import type { ChipWords } from '#pages/kit/chip';
import { eventLine, receiptOutcome } from '#shared/activity-words';
import { SERVICE_NAME } from '#shared/addresses';
import { joinPresent } from '#shared/text';
import { fmtAgo, fmtWhen } from '../time-words';

const EVENTS_SHOWN = 8;

export interface NoteWords {
  noteId: string;
  body: string;
  own: boolean;
  who: string;
  initials: string;
  /** Not written in this app. */
  isForeign: boolean;
  /** Where and when it was written. */
  origin: string;
  state: ChipWords;
  edited: string | null;
}

export interface EventWords {
  line: string;
  time: string;
  unread: boolean;
}

type SyncFacts = Pick<
  NetworkStatus,
  'configured' | 'needsPassphrase' | 'online' | 'pending' | 'lastError' | 'lastPollAt'
>;

export function syncLine(status: SyncFacts | null, notes: readonly TransactionNote[], at: number): ChipWords {
  if (!status?.configured) {
    const title = 'Set the account’s Tolvik UID + network endpoint to sync notes';
    return { text: `Not connected to ${SERVICE_NAME}`, tone: 'neutral', title };
  }
  const { needsPassphrase, online, lastError, lastPollAt } = status;
  // The status does not count what waits in the sync log's outbox, and must not call a pending note saved.
  const pending = Math.max(status.pending, notes.filter((note) => note.pending).length);
  if (needsPassphrase) {
    const title = 'Notes sync signs with the account’s sync passphrase';
    return { text: 'Needs the sync passphrase', tone: 'warn', title };
  }
  if (!online) return { text: pending > 0 ? `Offline · ${pending} pending` : 'Offline · will sync', tone: 'warn' };
  if (lastError && lastError !== 'offline')
    return { text: 'Sync problem · see tooltip', tone: 'warn', title: lastError };
  if (pending > 0) return { text: `${pending} pending · syncing`, tone: 'warn' };
  const checked = lastPollAt && `checked ${fmtAgo(lastPollAt, at)}`;
  return { text: joinPresent([`Saved to ${SERVICE_NAME}`, checked]), tone: 'ok' };
}

function anonymous(kind: string | null): { name: string; letters: string } {
  if (kind === 'lanternwick') return { name: 'Lanternwick', letters: 'LW' };
  return kind === 'network' ? { name: SERVICE_NAME, letters: 'TN' } : { name: 'Quendrill', letters: 'QD' };
}

export function initials(label: string | null, kind: string | null): string {
  if (!label) return anonymous(kind).letters;
  const [first, second] = label.split(/[\s._-]+/).filter(Boolean);
  return (first && second ? first.charAt(0) + second.charAt(0) : label.slice(0, 2)).toUpperCase();
}

function sourceOf({ authorKind, own, deviceLabel }: TransactionNote): string {
  if (authorKind === 'quendrill') return own ? 'Quendrill' : `Quendrill · ${deviceLabel || 'other device'}`;
  return authorKind === 'lanternwick' ? joinPresent(['Lanternwick', deviceLabel]) : `via ${SERVICE_NAME}`;
}

function stateOf({ pending, own, offline }: TransactionNote): ChipWords {
  if (pending)
    return { text: offline ? 'written offline · pending' : 'pending · syncs on the next check', tone: 'warn' };
  if (own) return { text: offline ? 'written offline · synced' : 'synced', tone: 'neutral' };
  return { text: offline ? 'from the network · written offline' : 'from the network', tone: 'busy' };
}

export function noteWords(note: TransactionNote, at: number): NoteWords {
  const { noteId, body, own, authorLabel, authorKind, clientUpdatedAt } = note;
  const isEdited = clientUpdatedAt && note.rev > 1 && !note.deletedAt;
  return {
    noteId,
    body,
    own,
    who: authorLabel || anonymous(authorKind).name,
    initials: initials(authorLabel, authorKind),
    isForeign: authorKind !== 'quendrill',
    origin: joinPresent([sourceOf(note), fmtWhen(note.clientCreatedAt, at)]),
    state: stateOf(note),
    edited: isEdited ? `· edited ${fmtWhen(clientUpdatedAt, at)}` : null,
  };
}

/** A note that was written or changed speaks for itself; only its removal is told as an event. */
export function activityWords(events: readonly NetworkEvent[], at: number): EventWords[] {
  return events
    .filter(({ kind }) => !kind.startsWith('note.') || kind === 'note.deleted')
    .slice(0, EVENTS_SHOWN)
    .map((event) => ({
      line: joinPresent([eventLine(event), receiptOutcome(event)]),
      time: joinPresent([fmtWhen(event.clientCreatedAt ?? event.receivedAt, at), event.offline && 'written offline']),
      unread: !event.readAt,
    }));
}
