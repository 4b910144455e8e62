/** The records of a company's activity inbox, and how many of them are unread. */

import { sql } from '#core/store/db';
import { PEOPLE_KINDS_SQL } from '#shared/activity-words';
import { integerOrNull, type JsonRecord, recordOrNull, text, textOrNull } from '#shared/values';

/** The actor kind of the desktop app, whatever its edition. */
export const DESKTOP_ACTOR = 'quendrill';

/** An event as the network's feed sends it, or as it is made from a sync-log entry. */
export interface FeedEvent {
  seq: number;
  /** In the network's form. */
  transfer_id: string | null;
  kind: string;
  actor_kind: string | null;
  actor_label: string | null;
  entity_id: string | null;
  payload: JsonRecord | null;
  client_created_at: string | null;
  offline: boolean;
  received_at: string | null;
}

export interface FeedItem {
  event: FeedEvent;
  /** Fixed conditions on `network_events`, with their values. A stored event that meets one tells of the same change. */
  same: { sql: string; args: unknown[] }[];
}

/** A row of `network_events`, kept under the company's primary managed client. */
export interface EventRow extends Omit<FeedEvent, 'payload' | 'offline'> {
  managed_client_id: number;
  payload: string | null;
  offline: number;
  read_at: string | null;
}

/** What became of a phone receipt. */
export interface ReceiptState {
  status: string;
  match: string | null;
  code: string | null;
  transferId: string | null;
  transferMc: number | null;
  invoiceId: number | null;
  reason: string | null;
  attempts: number;
  retrying: boolean;
}

export interface NetworkEvent {
  /** Negative for a notice of the app itself. */
  seq: number;
  managedClientId: number;
  /** In the network's form; `bankMc` and `bankTransferId` name the transaction on this device. */
  transferId: string | null;
  kind: string;
  actorKind: string | null;
  actorLabel: string | null;
  entityId: string | null;
  payload: JsonRecord | null;
  clientCreatedAt: string | null;
  offline: boolean;
  receivedAt: string | null;
  readAt: string | null;
  bankMc: number;
  bankTransferId: string | null;
  /** Only in a company with several banks. */
  bankName?: string;
  /** Only on a phone receipt. */
  receipt?: ReceiptState | null;
}

/** Null for an event that has no sequence number to be stored under. */
export function readFeedEvent(sent: JsonRecord): FeedEvent | null {
  const seq = integerOrNull(sent.seq);
  if (seq === null) return null;
  return {
    seq,
    transfer_id: text(sent.transfer_id) || null,
    kind: text(sent.kind),
    actor_kind: textOrNull(sent.actor_kind),
    actor_label: textOrNull(sent.actor_label),
    entity_id: text(sent.entity_id) || null,
    payload: recordOrNull(sent.payload),
    client_created_at: textOrNull(sent.client_created_at),
    offline: Boolean(sent.offline),
    received_at: textOrNull(sent.received_at),
  };
}

export function unreadCount(mcId: number): number {
  const query = `SELECT count(*) FROM network_events WHERE managed_client_id = ? AND read_at IS NULL AND ${PEOPLE_KINDS_SQL}`;
  return sql<number>(query).pluck().get(mcId) ?? 0;
}
