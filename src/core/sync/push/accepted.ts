/** What follows from a batch that the service answered entry by entry. */
import { log } from '#core/base/log';
import { followLog } from '#core/budget/store/appliers';
import { registryBehind, rememberRegistry } from '#core/network/registry';
import { followAnswers } from '#core/provisioning/store/answered';
import { ctxOf, shortUid } from '#core/sharing/context';
import { cursorOf, saveCursor } from '#core/sharing/cursors';
import { memory } from '#core/sharing/memory';
import { applyReceipts, type ReceiptSummary, refuseStale } from '#core/sharing/outbox/receipts';
import type { OutboxRow } from '#core/sharing/outbox/rows';
import { sql } from '#core/store/db';
import { ANSWER_CODES } from '#shared/answer-codes';
import { now } from '#shared/clock';
import { REGISTRY_SHA256, REGISTRY_VERSION } from '#shared/log-types';
import { adoptCurrent } from '../apply';
import { docAfterStale } from '../consumers/documents';
import { applyHooks, deps } from '../engine/deps';
import { pauseCompany, unexpectedStatus } from '../engine/failures';
import { changedHere, notifyApplied } from '../pull/batch';
import type { EntriesReply } from '../transport';
import { applyBankStops } from './bank-stops';

type Refused = ReceiptSummary['refused'];

/** One push, from its first batch to its last. */
export interface PushRun {
  reason: string;
  /** Companies whose rows this push no longer takes. */
  hold: Set<string>;
  /** The service reported a head that this Mac has not read. */
  headAhead: boolean;
}

/**
 * Splits refusals in two: those that go back to the queue, and those that logAnswer reports as
 * refused.
 */
function needsStepUp({ code }: Refused[number]): boolean {
  return code === ANSWER_CODES.stepUpNeeded;
}

/** Rows refused only for the pass-through wait with their signatures. Answers their companies. */
export function requeueStepUp(refused: Refused): Set<string> {
  const rows = refused.filter(needsStepUp).map(({ row }) => row);
  // Clearing the answer and the send time makes the row look unsent. Its evt is left alone, so the
  // next send carries the same id and the service can recognise it.
  const requeue = sql(
    "UPDATE entries_outbox SET status = 'queued', code = NULL, error = NULL, sent_at = NULL WHERE id = ?",
  );
  for (const { id } of rows) requeue.run(id);
  return new Set(rows.map((row) => row.company_uid));
}

/** The pull that follows finds these entries already applied, so the windows are told here. */
function adoptNewer(uid: string, stale: ReceiptSummary['stale']): void {
  // A stale row without a current entry adopts nothing, yet it still goes through refuseStale
  // below. The result of each adoption is kept beside its entry, because changedHere works out
  // from the pairs what the windows must hear.
  const ctx = ctxOf(uid);
  const hooks = applyHooks();
  const adopted = stale.flatMap(({ row, current }) => {
    if (!current) return [];
    const result = adoptCurrent(ctx, current, hooks);
    if (row.type === 'doc') docAfterStale(ctx, row, current, result);
    return { entry: current, result };
  });
  for (const { row } of stale) refuseStale(row);
  notifyApplied(uid, changedHere(adopted));
}

function settleOwnRows(uid: string, rows: readonly OutboxRow[]): void {
  const { primaryId } = ctxOf(uid);
  if (primaryId === null) return;
  followAnswers(primaryId, rows);
  for (const { type, object } of rows) followLog(primaryId, uid, type, object);
}

/**
 * Rows that wait for the step-up are not counted as refused. Of 5 refusals with 2 of that kind,
 * the line says "refused 3" and "paused (2096) 2". The warning groups the rest by type and code,
 * so two txn rows with 2291 read "txn 2291 ×2".
 */
function logAnswer(uid: string, sent: number, summary: ReceiptSummary, reason: string): void {
  const refused = summary.refused.filter((each) => !needsStepUp(each));
  const paused = summary.refused.length - refused.length;
  const counts = [
    `applied ${summary.applied}`,
    `duplicate ${summary.duplicate}`,
    `stale ${summary.stale.length}`,
    `refused ${refused.length}`,
  ];
  if (paused > 0) counts.push(`paused (2096) ${paused}`);
  if (summary.resign > 0) counts.push(`to sign again ${summary.resign}`);
  log.info(`[sync] entries: ${shortUid(uid)} sent ${sent} — ${counts.join(' · ')} (${reason})`);
  if (refused.length === 0) return;
  const kinds = Map.groupBy(refused, ({ row, code }) => `${row.type} ${code ?? '?'}`);
  const items = [...kinds].map(([kind, rows]) => `${kind} ×${rows.length}`);
  log.warn(`[sync] entries: ${shortUid(uid)} refused ${items.join(', ')} — kept here, listed in Sync`);
}

/**
 * Works through one 200 answer. The receipts come first, since the later steps work from their
 * summary. The check that can throw comes last, so heads, bank stops and the log line are kept
 * even when the answer settles nothing.
 */
export function takeAnswer(uid: string, rows: readonly OutboxRow[], reply: EntriesReply, run: PushRun): void {
  memory().answeredAt = now();
  memory().registryRefused = false;
  // The service has just taken entries under this build's registry.
  if (registryBehind()) rememberRegistry({ registry: { version: REGISTRY_VERSION, sha256: REGISTRY_SHA256 } });

  const summary = applyReceipts(rows, reply.results);
  // The requeued rows are ready to send again, so without the hold the next batch of this same
  // push would take them straight back to the service.
  for (const paused of requeueStepUp(summary.refused)) {
    pauseCompany(paused);
    run.hold.add(paused);
  }
  adoptNewer(uid, summary.stale);
  settleOwnRows(uid, rows);
  const here = deps().companies();
  for (const [company, head] of Object.entries(reply.heads)) {
    if (!here.includes(company)) continue;
    // Once true it stays true for the whole push, and pushInner then pulls. With the cursor at 12,
    // a head of 15 sets it and a head of 12 does not. Only the reported head is saved here; the
    // read position is left to the pull.
    run.headAhead ||= head.seq > cursorOf(company).seq;
    saveCursor(company, { head_seq: head.seq, head_hash: head.hash });
  }
  applyBankStops(summary.refused);
  logAnswer(uid, rows.length, summary, run.reason);
  // All of them are still queued, and would be sent again at once.
  const answered = new Set(reply.results.map(({ evt }) => evt));
  // One answered row is enough to go on, and a row without an evt does not count. Three rows met
  // by an empty result list throw, which ends the batches in pushInner and hands the error to
  // fail.
  if (!rows.some(({ evt }) => evt !== null && answered.has(evt)))
    throw unexpectedStatus('entries', { ...reply, message: 'without results' });
}
