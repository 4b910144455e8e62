/** Reads the network service's event feed into the inbox, and acts on what it tells. */

import { onBankLeaseEvent } from '#core/bank/lease';
import { attempt, background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { refreshCompanies } from '#core/company/roster';
import { signedCall } from '#core/network/company-calls';
import { applyEvent, broadcastEvents } from '#core/reconcile/events';
import { announceDecisions, notifyFresh } from '#core/reconcile/events/notify';
import { DESKTOP_ACTOR, type FeedEvent, readFeedEvent } from '#core/reconcile/events/record';
import { adoptServerNote } from '#core/reconcile/notes';
import { entityMcIds } from '#core/store/companies';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import { record, records } from '#shared/values';
import { processExternalReceipts } from '../phone-receipts';
import { enqueueReceiptsVisibly, requeueReceiptsFromLog } from '../phone-receipts/queue';
import { adoptServerBudget } from './outbox';
import { dataOf } from './request';
import { getState, patchState } from './state';

/**
 * One poll reads at most 50 pages of 200, so 10,000 events. A longer backlog is continued by the
 * next poll from the highest number seen.
 */
const FEED_PAGE = 200;
const MAX_FEED_PAGES = 50;
const MAX_DOWNLOAD_PAGES = 99;

/** The companies whose stored receipts have been queued again since the app started. */
const requeued = perRun(() => new Set<number>());

/** The first download of a company's notes and plans. */
async function hydrate(mcId: number): Promise<void> {
  // A page that fails throws out of the loop before `hydrated_at` is set, so a later poll starts
  // the download again from page 1.
  for (let page = 1; page <= MAX_DOWNLOAD_PAGES; page++) {
    const data = dataOf(
      await signedCall(mcId, 'GET', 'annotations', `annotations?page=${page}`),
      'Annotations hydrate',
    );
    for (const note of records(data.notes)) adoptServerNote(mcId, note);
    if (page === 1) for (const budget of records(data.budgets)) adoptServerBudget(mcId, budget);
    if (!record(data.meta).has_more) break;
  }
  patchState(mcId, { hydrated_at: nowIso() });
}

/** The plans alone: no note is as new as that day. */
async function hydrateBudgets(mcId: number): Promise<void> {
  // Any other status is passed over without an error, unlike in `hydrate`, where it ends the poll.
  const { status, data } = await signedCall(mcId, 'GET', 'annotations', 'annotations?page=1&since=2100-01-01');
  if (status === 200) for (const budget of records(record(data).budgets)) adoptServerBudget(mcId, budget);
}

/**
 * Pages are fetched lazily: the next request goes out once the caller has worked through the
 * events of the page before. Starting at 40, a page that ends with event 240 makes the next
 * request ask for what follows 240.
 */
async function* feedAfter(mcId: number, seq: number): AsyncGenerator<FeedEvent> {
  let since = seq;
  for (let page = 0; page < MAX_FEED_PAGES; page++) {
    const data = dataOf(
      await signedCall(mcId, 'GET', 'events', `events?since=${since}&limit=${FEED_PAGE}`),
      'Event feed',
    );
    const events = records(data.events).flatMap((sent) => readFeedEvent(sent) ?? []);
    yield* events;
    // Including `since` keeps the position from moving back, and keeps it a number when a page has
    // no readable event, as `Math.max` of nothing is minus infinity.
    since = Math.max(since, ...events.map((event) => event.seq));
    if (!data.has_more) return;
  }
}

/**
 * Every bank of the company hears of the event, each in a background task of its own.
 */
function handToLeases(mcId: number, event: FeedEvent): void {
  for (const bankId of entityMcIds(mcId))
    background('[annotations] lease event', () => onBankLeaseEvent(bankId, event.kind, event.payload));
}

async function workReceipts(mcId: number, events: FeedEvent[]): Promise<void> {
  try {
    // The company is marked only after the requeue has returned. If that throws, the mark is
    // missing and the next poll tries again.
    if (!requeued().has(mcId)) requeueReceiptsFromLog(mcId);
    requeued().add(mcId);
    enqueueReceiptsVisibly(mcId, events);
    await processExternalReceipts(mcId);
  } catch (error) {
    log.warn(`[externalReceipts] mc=${mcId}: ${errorText(error, 200)}`);
  }
}

/** For a company's primary. The cursor moves only after a complete poll; a first poll is backlog and tells nobody. */
export async function pollEvents(mcId: number): Promise<void> {
  // Read before `hydrate` sets its date, so `isFirst` holds for the whole poll. A company with an
  // empty feed keeps 0 as its last number; the date is then what prevents a second download.
  const { last_seq, hydrated_at } = getState(mcId);
  const isFirst = last_seq === 0 && !hydrated_at;
  if (isFirst) await hydrate(mcId);

  const events: FeedEvent[] = [];
  const fresh: FeedEvent[] = [];
  for await (const event of feedAfter(mcId, last_seq)) {
    events.push(event);
    if (applyEvent(mcId, event, isFirst)) fresh.push(event);
    // Lease events in the backlog of a first poll are not acted on, since they tell of the past.
    if (!isFirst && event.kind.startsWith('bank.lease.')) handToLeases(mcId, event);
  }
  // Without events this is `last_seq` again. A failed page throws out of the loop above, so the
  // cursor stays and the same events are read once more.
  const highest = Math.max(last_seq, ...events.map((event) => event.seq));
  patchState(mcId, { last_seq: highest, last_poll_at: nowIso(), last_error: null });

  // Changes made by the desktop app itself need no reading back. However many budget events came,
  // the plans are read once.
  if (events.some(({ kind, actor_kind }) => kind.startsWith('budget.') && actor_kind !== DESKTOP_ACTOR)) {
    await attempt('[annotations] reading the budgets', () => hydrateBudgets(mcId));
  }
  // Runs for a first poll too, as it stands before the early return, and the poll does not wait
  // for it.
  background('[externalReceipts] pass', () => workReceipts(mcId, events));
  broadcastEvents(mcId, events);
  if (isFirst) return;
  notifyFresh(mcId, fresh);
  announceDecisions(mcId, events);
  if (events.some((event) => event.kind === 'company.rules.updated')) {
    background('[annotations] company refresh', () => refreshCompanies());
  }
}
