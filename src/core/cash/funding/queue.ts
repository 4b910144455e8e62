/** Drafts made without a network. They wait on this Mac, and go to the service with the next connection. */
import { backgroundEvery } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { currentPersonUid, serverNow, sessionActive } from '#core/identity/session-store';
import { mayPassLater } from '#core/network/client';
import { isOnline } from '#core/network/installation';
import { primaryIdForUid } from '#core/store/companies';
import { bestEffort, jsonSetting } from '#core/store/settings';
import { SingleFlights } from '#shared/async';
import { type CashAnswer, type CashCall, type CashTopUp, callFor, isSameDues, isSameNeed } from '#shared/cash/forecast';
import { unique } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import { parseStamp } from '#shared/stamps';
import { isRecord, list, record } from '#shared/values';
import { parseCashCall } from '../forecast/records';
import { announceChange, type CashCompany, callService } from '../forecast/service';
import { cancelEarlierDrafts, isOvertaken } from './earlier-drafts';

const QUEUE = 'cash0250:queue';
export const QUEUED_PREFIX = 'queued:';

/** What a draft keeps of the forecast that proposed it. */
export type DraftBasis = Pick<CashAnswer, 'inputs_sha' | 'floor_minor' | 'as_of' | 'as_of_at' | 'series' | 'currency'>;

type DraftBody = ReturnType<typeof draftBody>;

interface QueuedDraft {
  uid: string;
  body: DraftBody;
  /** The service knows the plan's currency, and the body does not name it. */
  currency?: string;
  /** By the service's clock, as its drafts are dated. */
  at: number;
  /** When its forecast was made. */
  forecastAt?: number | null;
  person: string;
}

const flushes = perRun(() => new SingleFlights<null, void>());

export function draftBody(topup: CashTopUp, { inputs_sha, floor_minor, as_of, series }: DraftBasis) {
  const { amount_minor, due_on, ask_by, confidence, confidence_base, why, stale, covers, working, breakdown } = topup;
  const grounds = { confidence, confidence_base, why, stale, covers, working, breakdown, next_year: topup.next_year };
  return {
    amount_minor,
    due_on,
    breakdown,
    floor_minor,
    low_minor: working?.lowest_minor ?? null,
    forecast_sha: inputs_sha,
    topup: { amount_minor, due_on, ask_by, ...grounds, as_of, series },
  };
}

export function needOf({ due_on, amount_minor, topup: { covers } }: DraftBody) {
  return { due_on, amount_minor, covers };
}

function isQueuedDraft(value: unknown): value is QueuedDraft {
  const { at, body } = record(value);
  return typeof at === 'number' && isRecord(body) && typeof body.forecast_sha === 'string';
}

function queueSetting() {
  return bestEffort(jsonSetting(QUEUE, (stored) => list(stored).filter(isQueuedDraft)));
}

function queued(): QueuedDraft[] {
  return queueSetting().get() ?? [];
}

function removeWhere(leaves: (draft: QueuedDraft) => boolean): void {
  queueSetting().set(queued().filter((draft) => !leaves(draft)));
}

function idOf({ body }: QueuedDraft): string {
  return `${QUEUED_PREFIX}${body.forecast_sha.slice(0, 16)}:${body.amount_minor}:${body.due_on}`;
}

function shownAsCall(draft: QueuedDraft): CashCall | null {
  const { body, currency, at } = draft;
  const drafted = { at: new Date(at).toISOString() };
  const call = parseCashCall({ ...body.topup, ...body, currency, id: idOf(draft), drafted });
  return call && { ...call, queued: true };
}

export function withQueued(uid: string, calls: readonly CashCall[]): CashCall[] {
  const waiting = queued().filter((draft) => draft.uid === uid && !callFor(draft.body, calls));
  return [...calls, ...waiting.flatMap((draft) => shownAsCall(draft) ?? [])];
}

/** Replaces an earlier draft for the same need. Null when it could not be kept. */
export function queueDraft(
  { uid, person }: CashCompany,
  body: DraftBody,
  { currency, as_of_at }: DraftBasis,
): CashCall | null {
  const isReplaced = (draft: QueuedDraft) => draft.uid === uid && isSameNeed(needOf(draft.body), needOf(body));
  const others = queued().filter((draft) => !isReplaced(draft));
  queueSetting().set([...others, { uid, body, currency, at: serverNow(), forecastAt: parseStamp(as_of_at), person }]);
  return callFor(body, withQueued(uid, []));
}

/** Answers the draft as cancelled; null for an id that no draft could have. */
export function cancelQueued(uid: string, id: string): CashCall | null {
  const [, , amount_minor, due_on] = id.split(':');
  removeWhere((draft) => draft.uid === uid && idOf(draft) === id);
  return parseCashCall({ id, state: 'cancelled', amount_minor, due_on });
}

/** Answers whether it left the queue. */
async function offer(draft: QueuedDraft): Promise<boolean> {
  const isThis = (other: QueuedDraft) =>
    other.uid === draft.uid && other.at === draft.at && isSameDues(other.body, draft.body);
  // It may have been cancelled while an earlier one was on its way.
  if (draft.person !== currentPersonUid() || !queued().some(isThis)) return false;
  const since = { drafted: draft.at, forecast: draft.forecastAt ?? draft.at };
  const isLate = await isOvertaken(draft.uid, needOf(draft.body), since);
  if (isLate === null) return false;
  if (isLate) {
    log.info('[cash] queued draft dropped: there is a newer request for the same weeks');
    removeWhere(isThis);
    return true;
  }
  const reply = await callService('POST', draft.uid, 'budget/cashcalls', { body: draft.body });
  if (mayPassLater(reply)) return false;
  const { ok, status, code, message } = reply;
  if (!ok) log.warn(`[cash] queued draft refused ${status} ${code ?? ''}: ${message.slice(0, 120)}`);
  removeWhere(isThis);
  const call = ok && parseCashCall(reply.data.cashcall);
  if (call) await cancelEarlierDrafts(draft.uid, call, draft.at);
  return true;
}

/** Those who ask while it runs wait for the same run. */
export function flushQueue(): Promise<void> {
  return flushes().run(null, async () => {
    if (!isOnline() || !sessionActive()) return;
    const left: string[] = [];
    for (const draft of queued()) if (await offer(draft)) left.push(draft.uid);
    for (const mcId of unique(left).flatMap((uid) => primaryIdForUid(uid) ?? [])) announceChange(mcId);
  });
}

/** Every read of Cash offers them first. This takes them along when nobody opens it, and lets an open page read anew. */
export function startFundingDrafts(): void {
  backgroundEvery(MINUTE_MS, '[cash] drafts made offline', flushQueue);
}
