/** Brings the rest of the app in step with the rows that a merge wrote. */
import { markArchivedInVault } from '#core/archive/statements/flush';
import { background } from '#core/base/background';
import { log } from '#core/base/log';
import { scheduleComplianceRecompute } from '#core/documents/compliance';
import { scheduleConsolidate } from '#core/documents/consolidate';
import { syncAliasColumns } from '#core/documents/links';
import { scheduleAllocationOf } from '#core/ledger/allocations';
import type { VaultContext } from '#core/network/vault/state';
import { listApprovals } from '#core/payments/approval';
import { movePayment } from '#core/payments/from-log';
import { settleFromLedger } from '#core/payments/settle';
import { withoutHooks } from '#core/sharing/outbox/hooks';
import { catchUpWithLog } from '#core/sharing/outbox/hooks/payments';
import { adoptVaultRecord } from '#core/sharing/records/adopt';
import { collapseSingletons, relabelMemberships } from '#core/sharing/records/local/repairs';
import { sql, transaction } from '#core/store/db';
import { recomputeClaimable } from '#core/vat/assess';
import { SERVICE_NAME } from '#shared/addresses';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import { type ApplyReport, wroteRows } from '../apply/merge';
import { adoptParkedReadings } from '../readings';
import { shadowKeys } from '../shadow';
import { setAsideUntold } from '../unconfirmed';

/**
 * Both statements bind the time first and the key second. A `synced_at` that already holds a time
 * keeps it, while null or '' takes the new one. For `records`, `synced_rev` is also raised to
 * `rev`: a row at rev 7 with synced_rev 5 ends with 7 in both.
 */
const MARK_SYNCED_SQL = {
  records: "UPDATE records SET synced_rev = rev, synced_at = coalesce(nullif(synced_at, ''), ?) WHERE record_id = ?",
  transaction_notes: "UPDATE transaction_notes SET synced_at = coalesce(nullif(synced_at, ''), ?) WHERE note_id = ?",
};

/** What people decide about VAT. It travels, while each device works out the answers itself. */
const VAT_DECISIONS = ['vat_doc_overrides', 'vat_profiles'];

/** What came from the vault must not go out again as a change of this device. */
function markShared({ touchedDocs, touchedRecords, touchedAnnotations }: ApplyReport): void {
  for (const id of touchedDocs) syncAliasColumns(id);
  for (const { mc, table, id, record } of touchedRecords) {
    adoptVaultRecord(mc, table, id, record);
    if (table === 'outgoing_payments') catchUpWithLog(Number(id), movePayment);
  }
  // The annotation's table picks the statement, so `key` is matched against `record_id` for a
  // record and `note_id` for a note.
  for (const { table, key } of touchedAnnotations) sql(MARK_SYNCED_SQL[table]).run(nowIso(), key);
}

/**
 * A failure ends here as a warning, so the rest of `afterMerge` still runs. If relabelling throws,
 * collapsing is skipped as well.
 */
function tidyRecords({ uid, primaryId }: VaultContext): void {
  try {
    relabelMemberships();
    collapseSingletons(primaryId);
  } catch (error) {
    log.warn(`[vault] ${uid}: records not tidied — ${errorText(error, 120)}`);
  }
}

/** The records of issued documents that the vault holds, whichever device sent them there. */
export function statementsInVault({ uid }: VaultContext): void {
  const count = markArchivedInVault(shadowKeys(uid, 'statement_archive'));
  if (count > 0) log.info(`[vault] ${uid}: ${count} statement record(s) archived on ${SERVICE_NAME}`);
}

/**
 * `mergeVersion` calls this before it saves the version as merged, so an error thrown from here
 * leaves that version unrecorded. `placeWhatWaited` calls it too, with the report of a merge
 * without parts.
 */
export function afterMerge(ctx: VaultContext, report: ApplyReport): void {
  if (report.touchedDocs.length > 0) {
    background('[vault] folding', () => scheduleConsolidate(ctx.primaryId));
    background('[vault] category split', () => scheduleAllocationOf(report.touchedDocs));
  }
  // Hooks stay off for the marking and the tidying alike, since both write to rows that the outbox
  // could otherwise take for local changes. The marks are set in one transaction, all or none;
  // tidying follows outside it, so its failure can't undo them.
  withoutHooks(() => {
    transaction(() => markShared(report));
    if (report.touchedAnnotations.some(({ table }) => table === 'records')) tidyRecords(ctx);
  });
  // Placed before the return below, so that it also happens after a merge that wrote no rows.
  statementsInVault(ctx);
  if (!wroteRows(report)) return;
  if (report.byTable.bank_transactions) setAsideUntold(ctx.uid);
  background('[payments] settling from the ledger', () => settleFromLedger(ctx.primaryId));
  // The owner may have decided on a payment before its row came here.
  if (report.byTable.outgoing_payments) {
    background('[payments] reading the decisions', () => listApprovals(ctx.primaryId));
  }
  // Compliance is scheduled for each bank of the company, whereas the other steps take the primary
  // alone.
  for (const mcId of ctx.mcIds) background('[vault] compliance', () => scheduleComplianceRecompute(mcId));
  // One recompute is enough: a report that names both tables starts it once, just as a report with
  // `vat_profiles` alone does.
  if (VAT_DECISIONS.some((table) => report.byTable[table])) {
    background('[vault] VAT answers', () => recomputeClaimable(ctx.primaryId));
  }
}

/**
 * Errors are caught and logged, so a merge or a later pull goes on without these readings. With
 * none placed, nothing is scheduled or logged.
 */
export function placeParked(ctx: VaultContext): void {
  try {
    const { placed, changed } = adoptParkedReadings(ctx);
    if (placed === 0) return;
    scheduleAllocationOf(changed);
    log.info(`[vault] ${ctx.uid}: ${placed} document reading(s) placed — their documents came through the log`);
    background('[vault] compliance', () => scheduleComplianceRecompute(ctx.primaryId));
  } catch (error) {
    log.warn(`[vault] ${ctx.uid}: waiting readings not placed — ${errorText(error, 160)}`);
  }
}
