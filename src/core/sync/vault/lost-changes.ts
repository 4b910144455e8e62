/** Changes of the vault's tables that gave way to others', and what becomes of them when the person decides. */
import { perRun } from '#core/base/lifecycle';
import { mayWriteArea, requireCtx, vaultCtx } from '#core/network/vault/state';
import { computeRun } from '#core/payroll/runs';
import { assertItemsOpen } from '#core/payroll/runs/pay-items';
import { markDirtyLazy, sharePayrollChange } from '#core/sharing/changed';
import type { LostField, Row } from '#core/sharing/join';
import type { LostChange } from '#core/sharing/lost-changes';
import { primaryIdForUid } from '#core/store/companies';
import { databaseNow, dataVersion } from '#core/store/db';
import { getOrCreate } from '#shared/collections';
import { type JsonRecord, numberOr, text, textOrNull } from '#shared/values';
import { portableForm, write } from './apply/entries';
import { toLocal } from './apply/local-values';
import { type Merge, type Origin, originOf, startMerge } from './apply/merge';
import { computeAgain } from './apply/pay';
import { deleteRow, findByKey, type LocalRow } from './apply/rows';
import { joinTyped, typedDifferences } from './apply/typed-rows';
import { afterMerge } from './pull/follow-ups';
import { shadowOf } from './shadow';
import { columnsOf, specOf } from './tables';
import { BANK } from './tables/specs';

/**
 * What a lost change comes to once it is joined with the row as it is today.
 */
interface Wish {
  /**
   * Null when the row is not on this device.
   */
  now: Row;
  /** The row with the lost change in it. */
  wished: Row;
  /**
   * Where `now` and `wished` differ. An empty list means that there is nothing left to make again.
   */
  fields: LostField[];
}

/**
 * Where a lost change lands here. `local` is null when no row goes by the change's key, so that
 * writing adds one and deleting has nothing to do.
 */
interface Place {
  merge: Merge;
  origin: Origin;
  local: LocalRow | null;
}

export function isOfVault({ kind }: Pick<LostChange, 'kind'>): boolean {
  return specOf(kind) !== undefined;
}

/**
 * False as well for a company without a vault context here and for a table that the vault does not
 * know.
 */
export function mayChangeInVault(mcId: number, table: string): boolean {
  const [ctx, spec] = [vaultCtx(mcId, false), specOf(table)];
  return ctx !== null && spec !== undefined && mayWriteArea(ctx, spec.area);
}

/** Sync asks often, and each merge reads the names of its rows anew. */
const reading = perRun(() => ({ version: -1, merges: new Map<string, Merge>() }));

/**
 * Keeps one merge per company until the data version moves, since its names may then be out of
 * date. It serves reading only: `changeInVaultAgain` writes, and so starts its own with `mergeOf`.
 */
function mergeToRead(companyUid: string): Merge {
  const state = reading();
  if (state.version !== dataVersion()) state.merges.clear();
  state.version = dataVersion();
  return getOrCreate(state.merges, companyUid, () => mergeOf(companyUid));
}

function mergeOf(companyUid: string): Merge {
  return startMerge(requireCtx(primaryIdForUid(companyUid), false));
}

/** Null when the row's bank is not on this device any more. */
function placeOf(merge: Merge, { kind, object, stands, wished }: LostChange): Place | null {
  const spec = specOf(kind);
  // The bank is read from the row that stands or, where that is null, from the lost one.
  const origin = spec && originOf(merge, spec, kind, textOrNull((stands ?? wished)?.[BANK]));
  return origin ? { merge, origin, local: findByKey(merge, origin, object) } : null;
}

/**
 * Joins three rows: `stands` is the one both sides start from, the lost row is mine, and the row
 * as it is now counts as theirs.
 */
function wishAt({ merge, origin: { spec }, local }: Place, { object, stands, wished: mine }: LostChange): Wish {
  const now = local && portableForm(merge, spec, local, shadowOf(merge.ctx.uid, spec.table, object));
  const { wished } = joinTyped(spec.table, { seen: stands, mine, theirs: now });
  return { now, wished, fields: typedDifferences(spec.table, now, wished) };
}

export function wishInVault(change: LostChange): Wish {
  const place = placeOf(mergeToRead(change.companyUid), change);
  // Without a place there is no current row to join with, so the change is shown as it was
  // recorded.
  if (place) return wishAt(place, change);
  const { kind, stands: now, wished } = change;
  return { now, wished, fields: typedDifferences(kind, now, wished) };
}

/**
 * Stamps a row as a new change, in those columns that its table has. A `rev` of 4 becomes 5, and
 * one that is no number becomes 1.
 */
function asOfNow({ spec: { table } }: Origin, row: JsonRecord): JsonRecord {
  const columns = columnsOf(table);
  return {
    ...row,
    ...(columns.has('updated_at') && { updated_at: databaseNow() }),
    ...(columns.has('rev') && { rev: numberOr(row.rev, 0) + 1 }),
  };
}

/**
 * A null wish deletes the row. A refusal from `write` is thrown, so that the caller neither
 * computes nor shares anything after it.
 */
function put({ merge, origin, local }: Place, wished: Row): void {
  if (!wished) {
    if (local) deleteRow(origin.spec, local);
    return;
  }
  const refusal = write(merge, origin, toLocal(merge, origin, asOfNow(origin, wished)).values, local, null);
  if (refusal) throw new Error(`This cannot be changed any more: ${refusal}`);
}

/** A payslip is computed, never sent. An approved run takes those that it lacks, and keeps the figures of the others. */
function addPayslips({ companyUid, stands, wished }: LostChange): boolean {
  if (stands) throw new Error('This month’s pay is closed — add the difference to the next month’s as an item');
  const { primaryId } = requireCtx(primaryIdForUid(companyUid), false);
  computeRun(primaryId, text(wished?.period));
  sharePayrollChange(primaryId);
  return true;
}

/** Makes the change again, on the row as it stands now. False when there is nothing left to change. */
export function changeInVaultAgain(change: LostChange): boolean {
  if (change.kind === 'payroll_payslips') return addPayslips(change);
  const place = placeOf(mergeOf(change.companyUid), change);
  const wish = place && wishAt(place, change);
  if (!place || !wish || wish.fields.length === 0) return false;
  const { merge, origin, local } = place;
  const { primaryId } = merge.ctx;
  if (change.kind === 'payroll_pay_items') {
    // A wish to delete has no row of its own, so the month and contract then come from the row
    // that is still there.
    const { period, contract_id } = wish.wished ?? wish.now ?? {};
    // Has to come before `put`, so that a closed month stops the change while nothing is written.
    // The contract travels under its vault uid and is turned into the local id here, or 0 when
    // unknown.
    assertItemsOpen(primaryId, merge.maps.idOf('payroll_contracts', contract_id) ?? 0, text(period));
    merge.toCompute.add(text(period));
  }
  put(place, wish.wished);
  // Follows `put`, so that the months noted in `toCompute` are computed with the row just written.
  computeAgain(merge);
  afterMerge(merge.ctx, merge.report);
  if (origin.spec.area === 'payroll') sharePayrollChange(primaryId);
  else markDirtyLazy(primaryId, change.kind);
  // With no row here and none wished, `put` has done nothing.
  return local !== null || wish.wished !== null;
}
