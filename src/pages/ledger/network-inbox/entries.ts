/** A company's latest network events, as the entries of its inbox. */
import type { NetworkEvent } from '#core/reconcile/events/record';
import { fmtMoney } from '#pages/kit/format';
import {
  activityActor,
  activityTier,
  activityVerb,
  eventActor,
  isVarnholtReceipt,
  receiptOutcome,
} from '#shared/activity-words';
import { clip, joinPresent } from '#shared/text';
import { numberOrNull, text } from '#shared/values';
import { fmtAgoShort } from '../facts/ago';

export interface InboxEntry {
  /** The first of the run of like events that the entry stands for. */
  event: NetworkEvent;
  who: string;
  /** The rest of the first line. */
  what: string;
  body: string;
  outcome: string;
  when: string;
  unread: boolean;
  quiet: boolean;
  /**
   * Where the entry leads, or null when there is no transaction to open.
   */
  transaction: { mcId: number; transferId: string } | null;
}

const BODY_LENGTH = 120;

export function isUnread(event: NetworkEvent): boolean {
  // Only events of the "people" tier can be unread; others count as read even without a `readAt`.
  return !event.readAt && activityTier(event.kind) === 'people';
}

export function isSystemEvent(event: NetworkEvent): boolean {
  return activityTier(event.kind) === 'system';
}

function actorOf(event: NetworkEvent): string {
  return activityActor(eventActor(event), 'Tolvik');
}

function verbOf(event: NetworkEvent): string {
  return isVarnholtReceipt(event) ? 'added a receipt' : activityVerb(event.kind, event.payload);
}

export function sentenceOf(event: NetworkEvent): string {
  // Also the measure of likeness in `continues`, so a change of wording changes which events are
  // folded together.
  return `${actorOf(event)} ${verbOf(event)}`;
}

export function agoOf(event: NetworkEvent): string {
  // The time of receipt comes first; the time of writing stands in while there is none.
  return fmtAgoShort(event.receivedAt ?? event.clientCreatedAt);
}

function bodyOf(event: NetworkEvent): string {
  const payload = event.payload ?? {};
  // A note wins over the receipt's details, which are given only when there is no note.
  const note = text(payload.body);
  // One to the whole company is read nowhere else.
  if (note) return `“${event.transferId ? clip(note, BODY_LENGTH) : note}”`;
  if (!isVarnholtReceipt(event)) return '';
  const total = numberOrNull(payload.total);
  const currency = text(payload.currency);
  return joinPresent([
    text(payload.supplier_name) || 'Supplier not read',
    total !== null && currency ? fmtMoney(total, currency) : 'amount not read',
    text(payload.issue_date),
  ]);
}

function transactionOf(event: NetworkEvent): InboxEntry['transaction'] {
  const { receipt, bankMc } = event;
  if (!isVarnholtReceipt(event)) {
    // The bank's own id for the transfer is preferred where the event has both.
    const transferId = event.bankTransferId ?? event.transferId;
    return transferId ? { mcId: bankMc, transferId } : null;
  }
  // A receipt leads somewhere only once it is linked; any other match gives no transaction.
  if (receipt?.match !== 'linked' || !receipt.transferId) return null;
  return { mcId: receipt.transferMc ?? bankMc, transferId: receipt.transferId };
}

function continues(first: NetworkEvent, event: NetworkEvent): boolean {
  // An event with a body starts an entry of its own, or its words would be lost in the count.
  // Receipts are therefore never folded into an earlier entry.
  return sentenceOf(event) === sentenceOf(first) && event.transferId === first.transferId && !bodyOf(event);
}

function entryOf(event: NetworkEvent, count: number, primary: number): InboxEntry {
  const transaction = transactionOf(event);
  // Three like events read as the verb followed by "×3"; a single one has no count.
  const deed = joinPresent([verbOf(event), count > 1 && `×${count}`]);
  // The last eight characters are enough of a reference for the line; the whole id stays in
  // `transaction`.
  const reference = transaction ? ` #${transaction.transferId.slice(-8)}` : '';
  return {
    event,
    who: actorOf(event),
    what: joinPresent([deed + reference, (transaction?.mcId ?? event.bankMc) !== primary && event.bankName]),
    body: bodyOf(event),
    outcome: receiptOutcome(event),
    when: joinPresent([agoOf(event), event.offline && 'written offline']),
    unread: isUnread(event),
    quiet: activityTier(event.kind) !== 'people',
    transaction,
  };
}

/** `primary` is the company's first bank, which an entry need not name. */
export function inboxEntries(events: readonly NetworkEvent[], primary: number): InboxEntry[] {
  const runs: { first: NetworkEvent; count: number }[] = [];
  for (const event of events) {
    // Skipped before the comparison, so a system event between two like ones does not break their
    // run.
    if (isSystemEvent(event)) continue;
    // Only the latest run is compared, so like events with a different one between them stay
    // apart: A, A, B, A gives A ×2, B and A.
    const run = runs.at(-1);
    if (run && continues(run.first, event)) run.count += 1;
    else runs.push({ first: event, count: 1 });
  }
  return runs.map(({ first, count }) => entryOf(first, count, primary));
}
