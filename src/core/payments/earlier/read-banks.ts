/**
 * A ledger is as old as its last reading, and somebody may have paid since in the bank's own app. So each bank is read before
 * anybody pays, and Revolut and Wise whenever a person looks at payments. Portals allow only so many requests.
 */
import { isPortalBank } from '#core/bank/capabilities';
import { bankAnsweredAt } from '#core/bank/entity/answered';
import { READ_MEANWHILE } from '#core/bank/portal/payments';
import { getStaleness } from '#core/bank/read-cache';
import { bankRequestsLeft } from '#core/bank/request-budget';
import { BUDGET } from '#core/bank/request-budget/refusals';
import { canBeAsked, getAccounts, syncBankHistory } from '#core/bank/router';
import { attempt, background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { getSyncState } from '#core/ledger/history-state';
import { scopeIds } from '#core/store/companies';
import { isDisconnected } from '#core/store/companies/disconnected';
import { sql } from '#core/store/db';
import { withTimeout } from '#shared/async';
import { isRecent, steadyNow } from '#shared/clock';
import { MINUTE_MS, SECOND_MS, utcDay } from '#shared/days';
import { parseStamp } from '#shared/stamps';
import { joinWords } from '#shared/text';
import { nearTime, shortDayText } from '#shared/written-days';
import { postponeReading, readWhatWaits } from '../after-paying';
import { payingBankName } from '../intents';

/** Whoever pays waits no longer than this for a bank, counted from when its reading began. */
const WAIT_MS = 10 * SECOND_MS;
/** A bill is looked at when it is ordered, and again when it is sent. */
const NEW_TO_PAYERS_MS = MINUTE_MS;
const NEW_TO_READERS_MS = 5 * MINUTE_MS;
/** For a portal whose requests run short while somebody pays one bill after another. */
const NEW_IN_A_ROW_MS = 10 * MINUTE_MS;

/** An office pays its bills together, and an hour's requests have to be enough for so many. */
const PAYMENTS_AN_HOUR = 15;
/** Whoever has made so many payments in an hour is paying a row of bills. */
const FEW_PAYMENTS = 3;

interface Read {
  startedAt: number;
  done: Promise<void>;
  /** Whether the bank has told what is new, or can't be asked. */
  hasAnswered: boolean;
}

const reads = perRun(() => new Map<number, Read>());

async function readBank(mcId: number): Promise<void> {
  if (await canBeAsked(mcId)) {
    await syncBankHistory(mcId, { latest: true });
    // The accounts tell colleagues until when the bank was read. A portal's are read only after paying, which spares requests.
    if (!isPortalBank(mcId)) background('[payments] the accounts after the history', () => getAccounts(mcId));
  }
  // The sign-in may have ended meanwhile. The bank is then read anew as soon as somebody has signed in.
  if (!(await canBeAsked(mcId))) reads().delete(mcId);
}

function latestRead(mcId: number, newForMs: number): Read {
  const known = reads().get(mcId);
  if (known && steadyNow() - known.startedAt < newForMs) return known;
  const done = attempt('[payments] reading the bank first', async () => {
    await readBank(mcId);
    read.hasAnswered = true;
  });
  const read: Read = { startedAt: steadyNow(), done, hasAnswered: false };
  reads().set(mcId, read);
  return read;
}

async function waitFor({ startedAt, done }: Read): Promise<void> {
  await withTimeout(done, Math.max(0, startedAt + WAIT_MS - steadyNow()), () => undefined);
}

/** Whether the bank can be read first and still has enough requests for the payments of this hour. */
function canAffordLook(mcId: number): boolean {
  const paid = sql<number>(
    "SELECT count(*) FROM outgoing_payments WHERE executed_at > datetime(CURRENT_TIMESTAMP, '-1 hour')",
  ).pluck();
  const inHour = paid.get() ?? 0;
  const isEnough = bankRequestsLeft(mcId) > BUDGET.perPayment * (PAYMENTS_AN_HOUR - inHour) + READ_MEANWHILE;
  return inHour < FEW_PAYMENTS || isEnough;
}

/** Whether a portal was read lately, also by a refresh, by a sign-in or after the last payment. */
function wasPortalRead(mcId: number, withinMs: number): boolean {
  return isPortalBank(mcId) && isRecent(parseStamp(getSyncState(mcId).syncedAt), withinMs);
}

function isNewEnough(mcId: number): boolean {
  return wasPortalRead(mcId, canAffordLook(mcId) ? NEW_TO_PAYERS_MS : NEW_IN_A_ROW_MS);
}

/** For a person who has opened a screen. Nobody waits for it, and colleagues hear of what it brings. */
export function readBanksAside(mcId: number): void {
  for (const id of scopeIds(mcId)) {
    if (!isPortalBank(id)) latestRead(id, NEW_TO_READERS_MS);
    else readWhatWaits(id);
  }
}

export async function readBanks(mcId: number): Promise<void> {
  const ids = scopeIds(mcId);
  for (const id of ids) postponeReading(id);
  await Promise.all(ids.map((id) => isNewEnough(id) || waitFor(latestRead(id, NEW_TO_PAYERS_MS))));
}

/** The day on which a bank was last read, if that is not today. Of colleagues' banks, only the day is known, in UTC. */
export function unreadSince(mcId: number): string | null {
  const day = bankAnsweredAt(mcId)?.slice(0, 10);
  return day !== undefined && day < utcDay() && !isDisconnected(mcId) ? day : null;
}

function unreadAt(mcId: number): string | [] {
  const bank = payingBankName(mcId);
  const day = unreadSince(mcId);
  if (day) return `${bank} was last read on ${shortDayText(day)}`;
  const at = bankAnsweredAt(mcId);
  if (!at || wasPortalRead(mcId, NEW_TO_PAYERS_MS)) return [];
  if (isNewEnough(mcId) || getStaleness(mcId).overLimit) return `${bank} was last read at ${nearTime(at)}`;
  return reads().get(mcId)?.hasAnswered === false
    ? `${bank} doesn’t answer now and was last read at ${nearTime(at)}`
    : [];
}

/** What whoever pays can't know: what was paid at banks that weren't read just now, or not since yesterday, such as a colleague's. */
export async function unreadWords(mcId: number): Promise<string | null> {
  await readBanks(mcId);
  const unread = scopeIds(mcId).flatMap(unreadAt);
  return unread.length > 0 ? `${joinWords(unread)}. What was paid there since isn’t known here.` : null;
}
