/** Desktop notifications of what other people just did. */

import { showAndEmit } from '#bridge/events';
import { background } from '#core/base/background';
import { host } from '#core/base/host';
import { notifyPaymentDecisions } from '#core/company/notifications';
import { canNotify, isQuietHour } from '#core/company/notifications/notices';
import { localTransfer } from '#core/store/companies/connections';
import * as managed from '#core/store/managed-clients';
import { getSettings } from '#core/store/settings';
import type { DesktopNotification } from '#host/host';
import { activityVerb } from '#shared/activity-words';
import { SERVICE_NAME } from '#shared/addresses';
import { joinPresent } from '#shared/text';
import { numberOrNull, record, text } from '#shared/values';
import { plainAmount } from '#shared/written-money';
import { isVarnholtReceiptEvent, varnholtActor } from '../receipt-match/payload';
import { type FeedEvent, unreadCount } from './record';

/**
 * Up to three events get a notification each. From four on, a single one stands for all of them.
 */
const MAX_NOTIFY_INDIVIDUAL = 3;
const QUOTED_LENGTH = 140;

function whoDidWhat(event: FeedEvent): string {
  const { kind, payload, actor_label: actorLabel } = event;
  if (isVarnholtReceiptEvent(event)) return `${varnholtActor(actorLabel)} added a receipt`;
  // An empty label counts as missing too, so the sentence always begins with a name.
  const who = actorLabel || (event.actor_kind === 'lanternwick' ? 'Lanternwick' : SERVICE_NAME);
  return `${who} ${activityVerb(kind, payload)}`;
}

function reference({ transfer_id }: FeedEvent): string {
  // The end of the id is enough to recognise it: "ab-1234567890" is shown as "#34567890".
  return transfer_id ? `#${transfer_id.slice(-8)}` : '';
}

function detail(event: FeedEvent): string {
  const payload = record(event.payload);
  if (isVarnholtReceiptEvent(event)) {
    // Compared with null so that a total of 0 is still shown, while a missing one is left out.
    const total = numberOrNull(payload.total);
    return joinPresent([text(payload.supplier_name), total !== null && plainAmount(total, text(payload.currency))]);
  }
  const note = text(payload.body);
  // An event without a note gives an empty string rather than a pair of empty quotation marks.
  return note && `“${note.slice(0, QUOTED_LENGTH)}”`;
}

/**
 * Sends the message that `broadcastEvents` also sends, but with true at the end, and brings up the
 * window for it.
 */
function showInbox(mcId: number): void {
  showAndEmit('networkEventsChanged', mcId, unreadCount(mcId), true);
}

/**
 * The event names its transaction in the network's form, so it is translated into the bank and id
 * used on this device, which may belong to another of the company's banks.
 */
function showTransaction(companyMcId: number, networkId: string): void {
  const { mcId, transferId } = localTransfer(companyMcId, networkId);
  showAndEmit('focusTransaction', mcId, transferId);
}

function notificationsFor(mcId: number, fresh: FeedEvent[]): DesktopNotification[] {
  const company = managed.get(mcId)?.label || SERVICE_NAME;
  if (fresh.length > MAX_NOTIFY_INDIVIDUAL) {
    // The summary quotes the first three events in the order given, while its title counts them
    // all: five events give three lines under "5 updates from the network". As they may concern
    // different transactions, a click opens the inbox.
    const lines = fresh
      .slice(0, MAX_NOTIFY_INDIVIDUAL)
      .map((event) => joinPresent([whoDidWhat(event), reference(event)], ' '));
    const title = `${company}: ${fresh.length} updates from the network`;
    return [{ title, body: lines.join('\n'), onClick: () => showInbox(mcId) }];
  }
  return fresh.map((event) => ({
    title: joinPresent([whoDidWhat(event), reference(event)]),
    body: joinPresent([company, detail(event), event.offline && 'written offline']),
    // Decided by the event itself: one with a transaction leads there, any other to the inbox.
    onClick: () => (event.transfer_id ? showTransaction(mcId, event.transfer_id) : showInbox(mcId)),
  }));
}

/** Shows what has just come in. In quiet hours nothing is shown, and it waits in the inbox, unread. */
export function notifyFresh(mcId: number, fresh: FeedEvent[]): void {
  background('[events] notification', () => {
    // Whether notifications are allowed is asked once for the whole batch. Returning here changes
    // nothing in the store, so the events stay unread.
    if (!canNotify() || isQuietHour(getSettings())) return;
    for (const notification of notificationsFor(mcId, fresh)) host().notifications.show(notification);
  });
}

/** Passes on the owner's decisions on payments that are among the events. */
export function announceDecisions(mcId: number, events: FeedEvent[]): void {
  const decisions = events.flatMap(({ kind, payload, entity_id, seq }) => {
    // An approval without a parent record can't be tied to a payment and is passed over, like
    // every other kind.
    if (kind !== 'record.approval.created' || typeof payload?.parent_id !== 'string') return [];
    // The record's id is sought in the payload first, then in the event's entity. The sequence
    // number is the last resort, so that each decision still has an id of its own.
    return { recordId: text(payload.record_id ?? entity_id ?? seq), parentId: payload.parent_id };
  });
  // No job is started when the events hold no decision. Unlike `notifyFresh`, this doesn't look at
  // quiet hours itself.
  if (decisions.length > 0) background('[events] payment decisions', () => notifyPaymentDecisions(mcId, decisions));
}
