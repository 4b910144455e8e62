/** The inbox as the pages show it. */
import { log } from '#core/base/log';
import { documentRow } from '#core/documents/rows';
import { companyBanks, primaryOf } from '#core/store/companies';
import { namesOfTransfer, transferResolver } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import { type NoticeRow, noticesFor } from '#core/store/notices';
import { jsonSetting } from '#core/store/settings';
import type { ReceiptRow } from '#core/sync/phone-receipts/queue';
import { isVarnholtReceipt } from '#shared/activity-words';
import { SERVICE_NAME } from '#shared/addresses';
import { bankName } from '#shared/bank-kinds';
import { errorText } from '#shared/errors';
import { isoUtc } from '#shared/stamps';
import { compareText } from '#shared/text';
import { clamp, parseJson, recordOrNull } from '#shared/values';
import { normalizeReceiptPayload } from '../receipt-match/payload';
import { DESKTOP_ACTOR, type EventRow, type NetworkEvent, type ReceiptState } from './record';

const DEFAULT_LIMIT = 100;
const MAX_LIMIT = 500;
const NOTICE_COUNT = 20;

export interface EventQuery {
  /** The transaction's id at the bank that is asked for. */
  transferId?: string | null;
  unreadOnly?: boolean;
  /**
   * 100 if absent. Other values are brought into the range from 1 to 500, so 0 becomes 1 and 900
   * becomes 500.
   */
  limit?: number | null;
}

type Resolver = ReturnType<typeof transferResolver>;

export interface ReceiptQueueError {
  at: string;
  error: string;
  /** The events that could not be queued. */
  seqs: number[];
}

/**
 * One setting for each company, under its primary client. It is exported so that the same key
 * serves for writing and reading.
 */
export const queueErrorSetting = (mcId: number) => jsonSetting<ReceiptQueueError>(`receipt_queue_error:${mcId}`);

export function receiptQueueError(mcId: number): ReceiptQueueError | null {
  return queueErrorSetting(mcId).get();
}

/**
 * An event without a transaction has no bank of its own, so `bankMc` falls back to the client that
 * the row is stored under. A payload that isn't a JSON object becomes null.
 */
function toEvent(row: EventRow, resolve: Resolver): NetworkEvent {
  const local = row.transfer_id ? resolve(row.transfer_id) : null;
  return {
    seq: row.seq,
    managedClientId: row.managed_client_id,
    transferId: row.transfer_id,
    kind: row.kind,
    actorKind: row.actor_kind,
    actorLabel: row.actor_label,
    entityId: row.entity_id,
    payload: recordOrNull(parseJson(row.payload)),
    clientCreatedAt: row.client_created_at,
    offline: row.offline === 1,
    receivedAt: row.received_at,
    readAt: row.read_at,
    bankMc: local?.mcId ?? row.managed_client_id,
    bankTransferId: local?.transferId ?? null,
  };
}

function noticeAsRow(primaryId: number, { id, kind, payload, created_at }: NoticeRow): EventRow {
  // Notice 7 gets the number -7, which keeps it apart from the feed's events. It is marked as read
  // from the moment it was made, so it never looks unread.
  return {
    seq: -id,
    managed_client_id: primaryId,
    transfer_id: null,
    kind,
    actor_kind: DESKTOP_ACTOR,
    actor_label: SERVICE_NAME,
    entity_id: null,
    payload,
    client_created_at: created_at,
    offline: 0,
    received_at: created_at,
    read_at: created_at,
  };
}

/**
 * The receipt of an event, as it is queued. One that came both by the older feed and by the log is queued once, under the number of
 * the first event, so it is also sought by its reference.
 */
function queuedReceipt({ managedClientId, seq, payload }: NetworkEvent): ReceiptRow | undefined {
  const receipt = normalizeReceiptPayload(payload, { seq });
  // If the payload can't be normalized, the reference is null. In SQL nothing equals null, so the
  // receipt is then found by its event number alone.
  return sql<ReceiptRow>(
    'SELECT * FROM external_receipts WHERE managed_client_id = ? AND (external_ref = ? OR event_seq = ?)',
  ).get(managedClientId, 'error' in receipt ? null : receipt.externalRef, seq);
}

/** What has become of a receipt that a person has linked since. Its row in the queue doesn't tell that. */
function linkedByPerson({ status, match_status, invoice_id }: ReceiptRow): Partial<ReceiptState> {
  // The document is looked up only for an imported receipt that the queue doesn't already call
  // linked.
  const document = status === 'imported' && match_status !== 'linked' && invoice_id ? documentRow(invoice_id) : null;
  // An empty result leaves the queue's own state in force.
  if (!document?.linked_transfer_id) return {};
  const { linked_transfer_id: transferId, linked_transfer_mc: transferMc } = document;
  return { match: 'linked', code: 'ready', transferId, transferMc, reason: null };
}

function receiptState(row: ReceiptRow, resolve: Resolver): ReceiptState {
  const linked = row.transfer_id ? resolve(row.transfer_id) : null;
  const failed = row.status === 'failed';
  // The spread must stay last, because a link made by a person overrides the match, code,
  // transaction and reason from the queue. A failed receipt gives its last error as the reason,
  // and counts as retrying only while a next attempt is planned.
  return {
    status: row.status,
    match: row.match_status,
    code: row.match_code,
    transferId: linked?.transferId ?? null,
    transferMc: linked?.mcId ?? null,
    invoiceId: row.invoice_id,
    reason: failed ? row.last_error : row.reason,
    attempts: row.attempts,
    retrying: failed && row.next_attempt_at !== null,
    ...linkedByPerson(row),
  };
}

function unqueuedState(primaryId: number): ReceiptState | null {
  // Null without a recorded failure: the receipt then simply has no row yet, and nothing more can
  // be said of it.
  const failure = receiptQueueError(primaryId);
  if (!failure) return null;
  const reason = `Could not be queued on this Mac — ${failure.error}. Tolvik tries again with the next update.`;
  const unlinked = { match: null, code: null, transferId: null, transferMc: null, invoiceId: null };
  // Zero attempts, because the receipt never got as far as the queue, where attempts are counted.
  return { status: 'failed', ...unlinked, reason, attempts: 0, retrying: true };
}

/**
 * Writes the states into the given events. If reading fails, the error is logged and the inbox is
 * still shown, with the remaining receipts left without a state.
 */
function addReceiptStates(primaryId: number, events: NetworkEvent[], resolve: Resolver): void {
  try {
    for (const event of events.filter(isVarnholtReceipt)) {
      const row = queuedReceipt(event);
      event.receipt = row ? receiptState(row, resolve) : unqueuedState(primaryId);
    }
  } catch (error) {
    log.warn(`[events] mc=${primaryId}: receipt states not read — ${errorText(error, 200)}`);
  }
}

/** Names the bank of each event if the company has several. A receipt belongs to the bank of the payment that it was matched to. */
function addBankNames(primaryId: number, events: NetworkEvent[]): void {
  const banks = companyBanks(primaryId);
  if (banks.length < 2) return;
  const names = new Map(banks.map((bank) => [bank.id, bankName(bank.bank_kind)]));
  // Relies on the receipt states having been added before. A receipt event that names no
  // transaction would otherwise be shown under the primary bank, even if its payment was found at
  // another one.
  for (const event of events) event.bankName = names.get(event.receipt?.transferMc ?? event.bankMc);
}

function newestFirst(events: NetworkEvent[]): NetworkEvent[] {
  // Times are brought into one form so that comparing them as text orders them by time. An event
  // without any time gets an empty string and goes to the end.
  const timeOf = (event: NetworkEvent) => isoUtc(event.receivedAt ?? event.clientCreatedAt) ?? '';
  return events.toSorted((one, other) => compareText(timeOf(other), timeOf(one)));
}

/** Newest first. The whole inbox of a company also holds the app's own notices. */
export function listEvents(mcId: number, { transferId, unreadOnly, limit }: EventQuery = {}): NetworkEvent[] {
  // Events are stored under the primary client only, whichever of the company's banks is asked
  // for.
  const primaryId = primaryOf(mcId);
  const resolve = transferResolver(mcId);
  const count = clamp(limit ?? DEFAULT_LIMIT, 1, MAX_LIMIT);
  // `transferId` only switches its condition on, and the ids themselves are bound. The last
  // filter, for the view of a secondary bank, can't be part of the SQL, as an event's bank is
  // known only once its transaction has been resolved.
  const events = sql<EventRow>(`
    SELECT * FROM network_events WHERE managed_client_id = @primaryId
      ${transferId ? 'AND transfer_id IN (SELECT value FROM json_each(@names))' : ''} ${unreadOnly ? 'AND read_at IS NULL' : ''}
    ORDER BY seq DESC LIMIT @count
  `)
    .all({ primaryId, count, names: transferId && JSON.stringify(namesOfTransfer(mcId, transferId)) })
    .map((row) => toEvent(row, resolve))
    .filter((event) => mcId === primaryId || transferId || event.bankMc === mcId);
  addReceiptStates(primaryId, events, resolve);
  addBankNames(primaryId, events);
  // Notices belong to no bank and no transaction and are always read, so a narrower list leaves
  // them out.
  if (mcId !== primaryId || transferId || unreadOnly) return events;

  const notices = noticesFor(primaryId, NOTICE_COUNT).map((row) => toEvent(noticeAsRow(primaryId, row), resolve));
  // Notices have negative numbers, so the merged list is ordered by time instead of `seq`. It is
  // then cut again: 100 events and 20 notices with a limit of 100 give the 100 newest of both.
  return notices.length > 0 ? newestFirst([...events, ...notices]).slice(0, count) : events;
}
