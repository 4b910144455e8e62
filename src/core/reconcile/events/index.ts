/** A company's activity inbox: storing what others did, and what of it has been read. */

import { emit } from '#bridge/events';
import { primaryOf } from '#core/store/companies';
import { namesOfTransfer, transferResolver } from '#core/store/companies/connections';
import { sql, transaction } from '#core/store/db';
import { activityTier } from '#shared/activity-words';
import { nowIso } from '#shared/clock';
import { getOrCreate, unique } from '#shared/collections';
import { isoUtc } from '#shared/stamps';
import { adoptServerNote } from '../notes';
import { announceDecisions, notifyFresh } from './notify';
import { DESKTOP_ACTOR, type FeedEvent, type FeedItem, unreadCount } from './record';

/**
 * Numbers are the events' `seq`. A `transferId` is the bank's own id on this device, not the
 * network's form of it.
 */
export type EventsToMark = 'all' | number[] | { transferId: string };

/**
 * `count` is of notes and `unread` of events, so a transaction without notes can still have unread
 * events.
 */
export interface NoteCount {
  count: number;
  unread: number;
}

/** Tells the windows that the inbox changed, and with it the transactions that `events` name. */
export function broadcastEvents(mcId: number, events: FeedEvent[] = []): void {
  // A transaction that several events name is announced once, and events without one are passed
  // over.
  for (const transferId of unique(events.flatMap((event) => event.transfer_id ?? []))) {
    emit('notesChanged', mcId, transferId);
  }
  emit('networkEventsChanged', mcId, unreadCount(mcId), false);
}

/**
 * The backlog, the app's own doings and kinds outside the `people` tier are stored as already
 * read, so they neither raise the unread count nor cause a notification.
 */
function arrivesUnread(event: FeedEvent, backlog: boolean): boolean {
  return !backlog && event.actor_kind !== DESKTOP_ACTOR && activityTier(event.kind) === 'people';
}

/** False when the company already has an event of that number. */
function insertEvent(mcId: number, event: FeedEvent, backlog: boolean): boolean {
  // On a number that is already stored, the old row stays untouched, including the time it was
  // read, and `changes` is 0. Booleans and the payload are converted first, since SQLite has no
  // type for either.
  const { changes } = sql(`
    INSERT OR IGNORE INTO network_events (
      managed_client_id, seq, transfer_id, kind, actor_kind, actor_label, entity_id, payload, client_created_at,
      offline, received_at, read_at
    ) VALUES (
      @mcId, @seq, @transfer_id, @kind, @actor_kind, @actor_label, @entity_id, @payload, @client_created_at,
      @offline, @received_at, @read_at
    )
  `).run({
    ...event,
    mcId,
    payload: event.payload && JSON.stringify(event.payload),
    offline: event.offline ? 1 : 0,
    received_at: isoUtc(event.received_at),
    read_at: arrivesUnread(event, backlog) ? null : nowIso(),
  });
  return changes > 0;
}

function adoptNoteOf(mcId: number, event: FeedEvent): void {
  const { kind, payload, client_created_at, offline, received_at } = event;
  // Other kinds carry no note, and without a payload there is nothing to adopt.
  if (!kind.startsWith('note.') || !payload) return;
  // The payload's own transaction goes before the event's. A deletion is dated by when the event
  // was received, or by now if that is unknown; for other kinds `deleted_at` is null.
  adoptServerNote(mcId, {
    note_id: payload.note_id,
    transfer_id: payload.transfer_id ?? event.transfer_id,
    body: payload.body,
    rev: payload.rev,
    author_kind: event.actor_kind,
    author_label: event.actor_label,
    client_created_at,
    offline,
    received_at,
    deleted_at: kind === 'note.deleted' ? (received_at ?? nowIso()) : null,
  });
}

/** Stores one event and answers whether it is fresh: new here, and unread. */
export function applyEvent(mcId: number, event: FeedEvent, backlog: boolean): boolean {
  // Event and note are stored together or not at all. If adopting the note throws, the event is
  // rolled back too; otherwise a second delivery would be ignored as a duplicate and the note
  // would be lost.
  return transaction(() => {
    if (!insertEvent(mcId, event, backlog)) return false;
    adoptNoteOf(mcId, event);
    return arrivesUnread(event, backlog);
  });
}

/**
 * One matching condition is enough, and an item without conditions is never taken as told.
 */
function isAlreadyTold(mcId: number, { event, same }: FeedItem): boolean {
  return same.some((change) => {
    // The event's own number is left out, as `insertEvent` deals with that case. The condition
    // becomes part of the SQL text, so its values have to come through `args`, in the order of its
    // placeholders.
    const query = `SELECT 1 FROM network_events WHERE managed_client_id = ? AND seq <> ? AND ${change.sql}`;
    return sql(query).get(mcId, event.seq, ...change.args) !== undefined;
  });
}

/** Stores the events made from applied sync-log entries and answers how many were new. */
export function mirrorLogEvents(mcId: number, items: FeedItem[], quiet = false): number {
  const written: FeedEvent[] = [];
  // Each check also sees the rows written earlier in this loop, so of two items that tell of the
  // same change only the first is stored.
  transaction(() => {
    for (const item of items) {
      if (!isAlreadyTold(mcId, item) && insertEvent(mcId, item.event, quiet)) written.push(item.event);
    }
  });
  if (written.length === 0) return 0;
  // Follows the transaction, so that windows which read the inbox on this message find the events
  // committed.
  broadcastEvents(mcId, written);
  // A quiet run stores the events as read and still refreshes the windows, but shows and announces
  // nothing.
  if (!quiet) {
    const fresh = written.filter((event) => arrivesUnread(event, false));
    notifyFresh(mcId, fresh);
    // Gets all the new events, not just the unread ones, as a decision matters whatever its tier.
    announceDecisions(mcId, written);
  }
  return written.length;
}

/**
 * Rows that are already read are skipped and so keep their first reading time. Further conditions
 * are appended with AND, their values following the time and the company.
 */
const MARK_READ = 'UPDATE network_events SET read_at = ? WHERE read_at IS NULL AND managed_client_id = ?';

export function markEventsRead(mcId: number, which: EventsToMark): void {
  if (which === 'all') {
    sql(MARK_READ).run(nowIso(), mcId);
  } else if (Array.isArray(which)) {
    // The list is bound as one JSON value, so the statement's text is the same for any number of
    // events.
    sql(`${MARK_READ} AND seq IN (SELECT value FROM json_each(?))`).run(nowIso(), mcId, JSON.stringify(which));
  } else {
    // Events are stored under the company's primary client and name transactions in the network's
    // form, so both the client and the id are translated before the update.
    const primaryId = primaryOf(mcId);
    const names = JSON.stringify(namesOfTransfer(mcId, which.transferId));
    sql(`${MARK_READ} AND transfer_id IN (SELECT value FROM json_each(?))`).run(nowIso(), primaryId, names);
    // The rows belong to the primary client's inbox, whose windows must hear of it as well as
    // those of the bank that was asked for.
    if (primaryId !== mcId) broadcastEvents(primaryId);
  }
  broadcastEvents(mcId);
}

/**
 * `table` and `condition` go into the SQL as they stand, so they must be fixed text and never
 * input.
 */
function countByTransfer(table: string, condition: string, mcId: number) {
  return sql<{ id: string; count: number }>(`
    SELECT transfer_id AS id, count(*) AS count FROM ${table}
    WHERE managed_client_id = ? AND transfer_id IS NOT NULL AND ${condition} GROUP BY transfer_id
  `).all(mcId);
}

/** The live notes and unread events of each of the bank's transactions that has any. */
export function noteCounts(mcId: number): Record<string, NoteCount> {
  const counts = new Map<string, NoteCount>();
  for (const { id, count } of countByTransfer('transaction_notes', 'deleted_at IS NULL', mcId)) {
    counts.set(id, { count, unread: 0 });
  }
  const resolve = transferResolver(mcId);
  // Notes are counted under this bank's own client, but events under the primary one, so each id
  // has to be resolved and those of other banks dropped. The counts are added up because several
  // network ids can resolve to one transaction: 2 notes with 1 and 3 unread events give a count of
  // 2 and 4 unread.
  for (const { id, count } of countByTransfer('network_events', 'read_at IS NULL', primaryOf(mcId))) {
    const local = resolve(id);
    if (local.mcId === mcId) getOrCreate(counts, local.transferId, () => ({ count: 0, unread: 0 })).unread += count;
  }
  return Object.fromEntries(counts);
}
