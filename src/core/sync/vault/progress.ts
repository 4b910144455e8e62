/** What the pages are told while a company's copy arrives, and after a merge or a push. */
import { emit } from '#bridge/events';
import { perRun } from '#core/base/lifecycle';
import { stateOf, type VaultContext, vaultCtx } from '#core/network/vault/state';
import { sql } from '#core/store/db';
import { orElse } from '#core/store/guarded';
import { isRecent, now, nowIso } from '#shared/clock';
import { status as networkStatus } from '../annotation-sync';
import { broadcastRestore } from '../restore-progress';
import { type ApplyReport, wroteRows } from './apply/merge';
import { filesOnTheirWay } from './file-queue';
import { inList } from './tables';

const EMIT_GAP_MS = 350;

type VaultPhase = 'checking' | 'ledger' | 'documents' | 'done' | 'empty' | 'waiting' | 'failed';

/** What this device holds of the company. */
interface Held {
  transactions: number;
  documents: number;
  banks: number;
}

interface Steps {
  phase: VaultPhase;
  versionAt: string | null;
  versionFrom: string | null;
  partsDone: number;
  partsTotal: number;
  filesDone: number;
  filesTotal: number;
  message: string | null;
}

export interface VaultProgress extends Steps, Held {
  /** The company's primary. */
  managedClientId: number;
  at: string;
}

const NO_STEPS: Steps = {
  phase: 'checking',
  versionAt: null,
  versionFrom: null,
  partsDone: 0,
  partsTotal: 0,
  filesDone: 0,
  filesTotal: 0,
  message: null,
};

const memory = perRun(() => ({ records: new Map<number, VaultProgress>(), emittedAt: -Infinity }));

function held({ mcIds }: VaultContext): Held {
  const count = (table: string) =>
    sql<number>(`SELECT count(*) FROM ${table} WHERE managed_client_id IN (${inList(mcIds)})`)
      .pluck()
      .get() ?? 0;
  return { transactions: count('bank_transactions'), documents: count('parsed_invoices'), banks: mcIds.length };
}

function recordOf(ctx: VaultContext, steps: Partial<Steps>): VaultProgress {
  return { ...NO_STEPS, ...steps, ...held(ctx), managedClientId: ctx.primaryId, at: nowIso() };
}

function restingPhase(ctx: VaultContext): VaultPhase {
  return held(ctx).transactions > 0 ? 'done' : 'empty';
}

/** Null before the company's first version is merged. */
function mergedPhase({ uid }: VaultContext): VaultPhase | null {
  if (stateOf(uid).merged_version_id === null) return null;
  return filesOnTheirWay(uid) > 0 ? 'documents' : 'done';
}

export function hasProgress(ctx: VaultContext): boolean {
  return memory().records.has(ctx.primaryId);
}

/** Always stored. Within a phase it is sent only now and then, unless forced. */
export function progress(ctx: VaultContext, changes: Partial<Steps>, { force = false } = {}): void {
  const state = memory();
  const previous = state.records.get(ctx.primaryId);
  const current = recordOf(ctx, { ...previous, ...changes });
  state.records.set(ctx.primaryId, current);
  if (!force && previous?.phase === current.phase && isRecent(state.emittedAt, EMIT_GAP_MS)) return;
  state.emittedAt = now();
  emit('vaultProgress', current);
}

/** Nothing is on its way. */
export function restProgress(ctx: VaultContext): void {
  progress(ctx, { phase: restingPhase(ctx), message: null }, { force: true });
}

/** A company that is here stays so, also when the service can't be asked for what is new. */
export function pullFailed(ctx: VaultContext, phase: 'waiting' | 'failed', message: string): void {
  progress(ctx, { phase: mergedPhase(ctx) ?? phase, message }, { force: true });
}

export function fileCounts(total: number, left: number): Pick<Steps, 'filesTotal' | 'filesDone'> {
  return { filesTotal: total, filesDone: Math.max(0, total - left) };
}

function canSync({ primaryId }: VaultContext): boolean {
  return orElse(false, () => {
    const { configured, needsPassphrase } = networkStatus(primaryId);
    return configured && !needsPassphrase;
  });
}

/** Null for a company to which nothing will come. */
export function vaultProgressOf(mcId: number): VaultProgress | null {
  const ctx = vaultCtx(mcId, false);
  if (!ctx) return null;
  const stored = memory().records.get(ctx.primaryId);
  if (stored) {
    // A bank may have been connected since.
    const phase = stored.phase === 'empty' ? restingPhase(ctx) : stored.phase;
    return { ...stored, ...held(ctx), phase };
  }

  const { merged_version_id, merged_at, checked_at, last_error } = stateOf(ctx.uid);
  if (merged_version_id === null && checked_at === null) return canSync(ctx) ? recordOf(ctx, {}) : null;
  const phase = mergedPhase(ctx) ?? restingPhase(ctx);
  return recordOf(ctx, { phase, versionAt: merged_at, filesTotal: filesOnTheirWay(ctx.uid), message: last_error });
}

/** After a merge, with its report, or after a push. */
export function broadcast(ctx: VaultContext, report?: ApplyReport): void {
  const { primaryId, mcIds } = ctx;
  emit('networkSyncChanged', primaryId);
  if (!report || !wroteRows(report)) return;
  for (const mcId of mcIds) {
    emit('reconcileChanged', mcId);
    emit('complianceChanged', mcId);
  }
  emit('notesChanged', primaryId, null);
  emit('recordsChanged', primaryId, '*');
  emit('companyProfileChanged', primaryId);
  const { transactions, documents } = held(ctx);
  const links = report.byTable.document_links?.inserted ?? 0;
  broadcastRestore(primaryId, { phase: 'done', label: 'Company vault', at: nowIso(), transactions, documents, links });
}
