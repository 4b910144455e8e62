/** Some of a company's entries: verified, applied in one transaction, then told to the windows and the consumers. */
import { emit } from '#bridge/events';
import { background } from '#core/base/background';
import { log } from '#core/base/log';
import { signals } from '#core/base/signals';
import { scheduleComplianceRecompute } from '#core/documents/compliance';
import { type ChainWalk, walkChain } from '#core/network/chain';
import type { LogEntry } from '#core/network/entry';
import { settleFromLedger } from '#core/payments/settle';
import { type CompanyContext, ctxOf, shortUid } from '#core/sharing/context';
import { type Cursor, saveCursor, VERIFIED } from '#core/sharing/cursors';
import { readWith } from '#core/sharing/left-out';
import { transaction } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import { applyEntry } from '../apply';
import { replayHeld } from '../apply/held';
import { type AppliedEntry, BANK_WINS_SKIP, wasSkippedAs } from '../apply/result';
import { activityAfterBatch } from '../consumers/activity';
import { mayBeOwnMembership } from '../consumers/activity/me-refresh';
import { docsAfterBatch } from '../consumers/documents';
import { importsAfterBatch } from '../consumers/imports';
import { receiptsAfterBatch } from '../consumers/receipts';
import { applyHooks, deps } from '../engine/deps';

const BANK_ROW_TYPES = ['txn', 'account', 'card', 'rec.category'];
const OWNER_VIEW_TYPES = [...BANK_ROW_TYPES, 'doc', 'rec.link', 'rec.note'];

interface Backlog {
  /** The log is being caught up with. */
  quiet: boolean;
  /** Of what others did up to this place in it, nobody is notified. */
  backlogTo: number;
}

export interface BatchResult {
  applied: number;
  /** Held entries included. */
  skipped: number;
  failed: number;
  /** How far the entries verify. Those after that are not applied. */
  walk: ChainWalk;
}

/** The entries that changed local data. A transaction of a bank that is read here is skipped, yet sets its category. */
export function changedHere(results: readonly AppliedEntry[]): LogEntry[] {
  return results
    .filter(
      ({ entry, result }) =>
        result.applied === 'applied' || (entry.type === 'txn' && wasSkippedAs(result, BANK_WINS_SKIP)),
    )
    .map(({ entry }) => entry);
}

export function notifyApplied(uid: string, entries: readonly LogEntry[]): void {
  const { primaryId, mcIds } = ctxOf(uid);
  if (primaryId === null) return;
  const types = new Set(entries.map(({ type }) => type));
  if (types.has('rec.note')) emit('notesChanged', primaryId, null);
  if (types.values().some((type) => type === 'pay' || (type.startsWith('rec.') && type !== 'rec.note'))) {
    emit('recordsChanged', primaryId, '*');
  }
  if (BANK_ROW_TYPES.some((type) => types.has(type))) {
    for (const mcId of mcIds) emit('bankSyncState', mcId);
  }
  // Whether a payment is documented does not travel in the log: each device works it out.
  if (['txn', 'rec.category', 'apa.charter'].some((type) => types.has(type))) scheduleComplianceRecompute(primaryId);
  // Of a payment and its transaction, either can be heard of first.
  if (types.has('txn') || types.has('pay')) {
    background('[payments] settling from the ledger', () => settleFromLedger(primaryId));
  }
  if (types.has('doc') || types.has('ai.read')) {
    emit('docChecked', primaryId);
    emit('reconcileChanged', primaryId);
  }
  // The owner reads a copy that only one of the Macs writes, and what a colleague did must reach it too.
  if (OWNER_VIEW_TYPES.some((type) => types.has(type))) signals().dataChanged(primaryId, 'log');
}

function cursorAfter(cursor: Cursor, walk: ChainWalk, lastEntry: LogEntry | undefined): Partial<Cursor> {
  // The log can have grown since its head was asked for. Whoever may not see its last entries goes on from the head's hash.
  const isPastHead = walk.headSeq > cursor.head_seq;
  return {
    seq: walk.headSeq,
    hash: walk.headHash,
    ...(isPastHead && { head_seq: walk.headSeq, head_hash: cursor.head_hash && walk.headHash }),
    paused: null,
    denied: null,
    last_changes_at: nowIso(),
    last_entry_at: lastEntry?.at ?? cursor.last_entry_at,
    ...(walk.ok && VERIFIED),
  };
}

/** The batch is committed, so a consumer's failure neither undoes it nor stops the next consumer. */
function runConsumers(
  ctx: CompanyContext,
  results: AppliedEntry[],
  ownDevice: string | null,
  { quiet, backlogTo }: Backlog,
): void {
  const uid = ctx.companyUid;
  function guarded(failure: string, consume: () => void): void {
    try {
      consume();
    } catch (error) {
      log.warn(`[sync] ${shortUid(uid)}: ${failure}: ${errorText(error, 200)}`);
    }
  }
  guarded('receipts not handed over', () => receiptsAfterBatch(ctx, results, ownDevice));
  importsAfterBatch(ctx, results, ownDevice);
  guarded('activity not mirrored', () => activityAfterBatch(ctx, results, ownDevice, quiet, backlogTo));
  guarded('document links not added', () => {
    const linksAdded = docsAfterBatch(ctx, results, ownDevice);
    const document = results.find(({ entry }) => entry.type === 'doc');
    if (linksAdded > 0 && document) notifyApplied(uid, [document.entry]);
  });
}

/** Applies the entries up to the first that does not verify. */
export function applyBatch(uid: string, cursor: Cursor, entries: readonly LogEntry[], backlog: Backlog): BatchResult {
  const sorted = entries.toSorted((one, other) => (one.seq ?? 0) - (other.seq ?? 0));
  const walk = walkChain(sorted, cursor.seq, cursor.hash);
  const verified = walk.ok ? sorted : sorted.slice(0, walk.checked - 1);
  const ctx = ctxOf(uid);
  const hooks = applyHooks();

  const results = transaction(() => {
    // Only a log's very first entry verifies without a link of its own.
    const applied = verified.map((entry) => ({
      entry,
      result: applyEntry(ctx, entry, entry.prev ?? cursor.hash, hooks),
    }));
    saveCursor(uid, cursorAfter(cursor, walk, verified.at(-1)));
    // With which role this page was read is known once the service names the abilities again.
    if (!backlog.quiet && verified.some(mayBeOwnMembership)) readWith(uid, []);
    return applied;
  });
  notifyApplied(uid, changedHere(results));
  runConsumers(ctx, results, hooks.ownDevice(), backlog);

  const outcome: BatchResult = { applied: 0, skipped: 0, failed: 0, walk };
  for (const { result } of results) outcome[result.applied] += 1;
  return outcome;
}

/** Tries again the entries that an earlier launch could not apply. */
export function replayHeldEntries(): { applied: number; kept: number } {
  const hooks = applyHooks();
  const { applied, kept, byCompany } = replayHeld(
    new Set(deps().companies()),
    (uid, entry, prevHash) => applyEntry(ctxOf(uid), entry, prevHash, hooks).applied,
  );
  for (const [uid, counts] of byCompany) {
    log.info(`[sync] ${shortUid(uid)}: held entries — applied ${counts.applied}, still kept ${counts.kept}`);
  }
  return { applied, kept };
}
