/** Builds the sync log's status record, and sends it to the windows when it has changed. */

import { emit } from '#bridge/events';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { cardEditsLeft, cardEditsWaiting } from '#core/company/card/store/queue';
import { isInactive } from '#core/identity/access';
import { loadSession, sessionActive } from '#core/identity/session-store';
import { registryBehind, syncLogEnabled, updateGateOn } from '#core/network/registry';
import { shortUid } from '#core/sharing/context';
import { allCursors, type Cursor } from '#core/sharing/cursors';
import { priorState } from '#core/sharing/objects';
import { leftCount } from '#core/sharing/outbox/batch';
import { listRefused, refusedCount } from '#core/sharing/outbox/refused';
import { type OutboxRow, pendingCount } from '#core/sharing/outbox/rows';
import { jobsFailedTwice } from '#core/sharing/pass/jobs';
import { pendingLocalRecords } from '#core/sharing/records/local';
import { recordsWaiting } from '#core/sharing/records/sync';
import { lite, primaryIdForUid } from '#core/store/companies';
import { sql } from '#core/store/db';
import { orElse } from '#core/store/guarded';
import { companyUidOf } from '#core/store/managed-clients';
import { sumBy } from '#shared/collections';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { isoUtc } from '#shared/stamps';
import { isOneOf, parseJson, record, textOrNull } from '#shared/values';
import { engineState } from '../engine/state';
import { lostEntries, refusedBudgetChange } from '../lost-changes';
import { tablesLeft, tablesWaiting } from '../pass/unsent';
import { demoState } from './demo';
import type { RefusedEntry, SyncLogCompany, SyncLogState, SyncLogStatus } from './record';

/** A record that is otherwise the same is sent again when the service's answer time has moved by this much. */
const ANSWER_EVERY_MS = 30 * SECOND_MS;
const MAX_UPLOAD_ATTEMPTS = 5;

/**
 * What `broadcastSyncLog` last sent: the status as text without its answer time, and that time in
 * milliseconds.
 */
const lastSent = perRun(() => ({ text: '', answeredAt: 0 }));

/** The managed client's label without its bank. */
function labelOfMc(mcId: number | null, fallback = `company ${mcId}`): string {
  const client = lite().find(({ id }) => id === mcId);
  // An empty label takes the fallback too, hence `||`. 'Aurelia · Bank' becomes 'Aurelia'.
  return client?.label.split(' · ')[0] || fallback;
}

function labelOf(uid: string): string {
  return labelOfMc(primaryIdForUid(uid), shortUid(uid));
}

/**
 * Counts documents that are downloaded, have a file and are not uploaded yet. One that has used up
 * its five attempts no longer counts, so it cannot hold the status at 'sending'.
 */
function documentsWaiting(mcId: number): number {
  const count = sql<number>(
    `SELECT count(*) FROM hosted_documents AS hosted JOIN parsed_invoices AS document ON document.id = hosted.invoice_id
     WHERE hosted.managed_client_id = ? AND hosted.uploaded = 0 AND hosted.attempts < ?
       AND document.download_status = 'ok' AND document.file_path <> ''`,
  );
  return count.pluck().get(mcId, MAX_UPLOAD_ATTEMPTS) ?? 0;
}

/** What others who wrote it here have to sign in for, beside their entries of the log. */
export function leftBeside(mcId: number): number {
  return tablesLeft(mcId) + cardEditsLeft(mcId);
}

/**
 * `leftBeside` is part of this sum because `stateWord` compares pending and waiting with left:
 * what only a colleague can send has to stand on both sides to cancel out.
 */
export function waitingFor(mcId: number): number {
  const counts = [documentsWaiting, recordsWaiting, pendingLocalRecords, tablesWaiting, cardEditsWaiting, leftBeside];
  // Each count has its own fallback of 0, so the others still add up.
  return sumBy(counts, (count) => orElse(0, () => count(mcId)));
}

function isShared(mcId: number): boolean {
  return !isInactive(mcId) && companyUidOf(mcId) !== null;
}

/**
 * `syncLogStatus` calls this twice, once for all that waits and once with `leftBeside`. Both must
 * cover the same clients, which is why the test for shared ones sits here and not in the counts.
 */
export function waitingHere(count = waitingFor): number {
  return sumBy(lite(), ({ id }) => orElse(0, () => (isShared(id) ? count(id) : 0)));
}

function companyRow(cursor: Cursor): SyncLogCompany {
  const uid = cursor.company_uid;
  // `headSeq` never falls below `seq`: with a stored head of 10 and a cursor at 12 it is 12, so
  // progress never shows more read than there is.
  return {
    uid,
    managedClientId: primaryIdForUid(uid),
    label: labelOf(uid),
    seq: cursor.seq,
    headSeq: Math.max(cursor.head_seq, cursor.seq),
    at: cursor.last_entry_at,
    checkedAt: cursor.last_changes_at,
    pending: pendingCount(uid),
    refused: refusedCount(uid),
    paused: cursor.paused,
    denied: cursor.denied,
    brokenAt: cursor.broken_seq,
    brokenReason: cursor.broken_reason,
    lastError: cursor.last_error,
  };
}

/** Of an order, or of the one that was received. */
function orderNumber({ company_uid, type, object, body }: OutboxRow): string | null {
  if (!isOneOf(type, ['prov.order', 'prov.receipt'])) return null;
  // A receipt names its order in its body. When the body names none, the entry's own object is
  // taken as the order.
  const order = textOrNull(record(parseJson(body)).order) ?? object;
  return textOrNull(priorState(company_uid, order)?.number);
}

function refusedRow(row: OutboxRow): RefusedEntry {
  const { id, company_uid, type, object, code, error, at } = row;
  // A budget change brings its own name and typed values. Any other entry gets the order number,
  // if it has one, and an empty list.
  const change = refusedBudgetChange(row) ?? { name: orderNumber(row), typed: [], wasDeletion: false };
  return { id, company: labelOf(company_uid), type, object, ...change, code, error, at };
}

function shownCompany(companies: SyncLogCompany[], prefer: string | null): SyncLogCompany | undefined {
  const preferred = companies.find(({ uid }) => uid === prefer);
  // `reduce` without a start value throws on an empty list, so that case has to return first.
  if (preferred || companies.length === 0) return preferred;
  // The times are compared as text, and a company without one counts as the oldest. On a tie the
  // earlier in the list stays.
  return companies.reduce((latest, company) => ((company.at ?? '') > (latest.at ?? '') ? company : latest));
}

/**
 * The order is the priority, and the first condition that holds names the state. A broken log
 * hides a pause, and a pause hides an ended sign-in. Moving a line changes what people are told
 * first.
 */
function stateWord(status: Omit<SyncLogStatus, 'state'>): SyncLogState {
  if (!status.enabled) return 'off';
  if (updateGateOn()) return 'update';
  if (status.brokenCompanies > 0) return 'unverified';
  if (status.pausedCompanies > 0) return 'needs_code';
  if (status.needsSignIn) return 'signin';
  if (status.refused > 0) return 'refused';
  if (!status.online) return 'offline';
  if (status.bringing) return 'bringing';
  // With 2 pending, 3 waiting and 5 left, nothing is on its way, because all of it needs a
  // colleague's sign-in. With 4 left, one item is being sent.
  if (status.pending + status.waiting > status.left) return 'sending';
  // While a pass runs, the shown company's missing entry time means that nothing is known yet. At
  // rest it takes an empty list of companies.
  const knowsNothingYet = status.running ? status.at === null : status.companies.length === 0;
  return knowsNothingYet ? 'checking' : 'uptodate';
}

/** Whether the person's sign-in has ended. */
export function hasLapsed(): boolean {
  return loadSession() !== null && !sessionActive();
}

/** What somebody wrote for a company before they lost access to it. It is not on its way: it waits until they are back. */
function withoutAccess(companies: SyncLogCompany[]): number {
  const lost = companies.filter(({ managedClientId: id }) => id !== null && isInactive(id));
  // What `leftCount` covers stays in pending, because `left` already offsets it in `stateWord`. Of
  // 5 entries with 2 left, 3 are taken out here; taking all 5 would count those 2 twice.
  return sumBy(lost, ({ uid, pending }) => pending - leftCount(uid));
}

/** Only reads: it never starts a pull or a push. */
export function syncLogStatus(): SyncLogStatus {
  const { online, running, bringing, prefer, answeredAt, needsSignIn, registryRefused, lastError } = engineState();
  const companies = allCursors().map(companyRow);
  const shown = shownCompany(companies, prefer);
  const pending = pendingCount() - withoutAccess(companies);
  const refusedTotal = refusedCount();
  // `refusedTotal` keeps the refused entries alone, while `refused` also takes in the pending ones
  // when the registry is refused.
  const facts: Omit<SyncLogStatus, 'state'> = {
    enabled: syncLogEnabled(),
    pending,
    waiting: waitingHere(),
    left: leftCount() + waitingHere(leftBeside),
    refused: refusedTotal + (registryRefused ? pending : 0),
    online,
    running,
    entry: shown?.seq ?? null,
    at: shown?.at ?? null,
    company: shown?.label ?? null,
    bringing,
    pausedCompanies: companies.filter(({ paused }) => paused !== null).length,
    brokenCompanies: companies.filter(({ brokenAt }) => brokenAt !== null).length,
    answeredAt: answeredAt === null ? null : new Date(answeredAt).toISOString(),
    jobs: jobsFailedTwice().map(({ mcId, job, failures, retryAt }) => ({
      company: labelOfMc(mcId),
      job,
      failures,
      retryAt: isoUtc(retryAt),
    })),
    // After a restart nothing is asked while the sign-in is over, so the engine has not heard of it.
    needsSignIn: needsSignIn || hasLapsed(),
    registryRefused,
    registryBehind: registryRefused || registryBehind(),
    lastError,
    companies,
    refusedTotal,
    refusedEntries: listRefused().map(refusedRow),
    lostEntries: lostEntries(labelOf),
  };
  // The word comes last, since it is worked out from the finished facts. The demo may then replace
  // both.
  return demoState({ ...facts, state: stateWord(facts) });
}

export function broadcastSyncLog(): void {
  // A status that cannot be built or sent is only logged, so the caller's own work goes on.
  try {
    const status = syncLogStatus();
    // The answer time is blanked for the comparison. Otherwise each new answer would make an
    // unchanged status look new.
    const text = JSON.stringify({ ...status, answeredAt: null });
    const answeredAt = engineState().answeredAt ?? 0;
    const last = lastSent();
    // With the same text, an answer time that moved by 29 seconds is held back and one that moved
    // by 30 is sent. A changed text goes out at once.
    if (text === last.text && answeredAt - last.answeredAt < ANSWER_EVERY_MS) return;
    Object.assign(last, { text, answeredAt });
    emit('syncLogChanged', status);
  } catch (error) {
    log.debug(`[sync] status not sent: ${errorText(error, 160)}`);
  }
}
