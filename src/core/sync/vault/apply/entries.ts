/** The three-way merge of one row: the local row, the incoming one, and the hash on which both last agreed. */

import { RECORD_KINDS } from '#core/sharing/records/kinds';
import { sql } from '#core/store/db';
import { errorCode, errorText } from '#shared/errors';
import { type JsonRecord, text, textOrNull } from '#shared/values';
import { isLocalAlias, localRecordId, toPortable, withExtras } from '../build/portable';
import { rowHash } from '../parts';
import { readingShadow } from '../readings';
import { DEL, dropForeign, isForeign, type Shadow, saveShadow, setAside, shadowOf } from '../shadow';
import { DOCUMENTS } from '../tables';
import type { TableSpec } from '../tables/specs';
import { keepPaymentProgress, resolveConflict } from './conflicts';
import { toLocal } from './local-values';
import { countWrite, type Merge, type Origin } from './merge';
import { deleteRow, findByKey, findLocal, type LocalRow, takeVaultUid, writeRow } from './rows';

export const DOCUMENT_MISSING = 'reference not on this Mac';

/** The portable row to write, or why nothing is written. */
type Decision = JsonRecord | 'unchanged' | 'kept';

function portableForm({ ctx, maps }: Merge, spec: TableSpec, local: LocalRow, shadow: Shadow | null) {
  const portable = toPortable(spec, local.row, ctx, maps);
  return portable && withExtras(spec, portable, shadow?.extras).row;
}

function decide(merge: Merge, spec: TableSpec, local: LocalRow, incoming: JsonRecord, shadow: Shadow | null): Decision {
  const ours = portableForm(merge, spec, local, shadow);
  const localHash = ours && rowHash(ours);
  const incomingHash = rowHash(incoming);
  if (localHash === incomingHash) return 'unchanged';
  if (incomingHash === shadow?.hash) return 'kept';
  if (!ours || localHash === shadow?.hash) return incoming;

  merge.report.conflicts += 1;
  const merged = resolveConflict(spec, ours, incoming);
  return rowHash(merged) === localHash ? 'kept' : merged;
}

function touchDocument({ report }: Merge, table: string, row: JsonRecord): void {
  if (table === 'document_links') report.touchedDocs.push(Number(row.invoice_id));
  if (table === DOCUMENTS) report.touchedDocs.push(Number(row.id));
}

function noteWritten(merge: Merge, { spec: { table }, mcId }: Origin, written: JsonRecord, recordId: unknown): void {
  const { maps, report } = merge;
  maps.learn(table, written.id, written);
  touchDocument(merge, table, written);
  if (RECORD_KINDS[table]) {
    report.touchedRecords.push({ table, id: localRecordId(table, written), mc: mcId, record: textOrNull(recordId) });
  }
  if (table === 'records') report.touchedAnnotations.push({ table, key: text(written.record_id) });
  if (table === 'transaction_notes') report.touchedAnnotations.push({ table, key: text(written.note_id) });
}

/** A refusal of this one row, as opposed to a full disk or a damaged database. */
function isRefusedRow(error: unknown): boolean {
  return /^SQLITE_(CONSTRAINT|MISMATCH|TOOBIG)/.test(text(errorCode(error)));
}

/** Two devices may have issued one payslip. What was to pay this one's document then pays the document that stands. */
function followDocument({ document_id: replaced }: JsonRecord, { document_id: standing }: JsonRecord): void {
  if (!replaced || !standing || replaced === standing) return;
  sql('UPDATE outgoing_payments SET source_invoice_id = ? WHERE source_invoice_id = ?').run(standing, replaced);
}

/** Answers the database's reason when it refuses the row. */
function write(merge: Merge, origin: Origin, wanted: JsonRecord, local: LocalRow | null, recordId: unknown) {
  const { table } = origin.spec;
  const values = local && table === 'outgoing_payments' ? keepPaymentProgress(local.row, wanted) : wanted;
  try {
    noteWritten(merge, origin, { ...values, id: writeRow(origin, values, local) }, recordId);
    if (local && origin.spec.conflict === 'payroll') followDocument(local.row, values);
  } catch (error) {
    if (isRefusedRow(error)) return errorText(error, 200);
    throw error;
  }
  countWrite(merge.report, table, local ? 'updated' : 'inserted');
  return null;
}

/** Answers why the row has to be set aside, or null when it is settled. */
function place(merge: Merge, origin: Origin, key: string, incoming: JsonRecord, values: JsonRecord): string | null {
  const { ctx, report } = merge;
  const { spec } = origin;
  if (spec.needsDocument && typeof values.invoice_id !== 'number') return DOCUMENT_MISSING;

  const shadow = shadowOf(ctx.uid, spec.table, key);
  const found = findLocal(merge, origin, values);
  if (!found) {
    // A row that was set aside is agreed and absent too, but nobody deleted it.
    const wasDeletedHere =
      !spec.neverDelete && shadow?.hash === rowHash(incoming) && !isForeign(ctx.uid, spec.table, key);
    if (!wasDeletedHere) return write(merge, origin, values, null, incoming.__record);
    report.kept += 1;
    return null;
  }

  const local = takeVaultUid(merge, spec, found, incoming.vault_uid);
  const decision = decide(merge, spec, local, incoming, shadow);
  if (typeof decision === 'string') {
    report[decision] += 1;
    return null;
  }
  const wanted = decision === incoming ? values : toLocal(merge, origin, decision).values;
  return write(merge, origin, wanted, local, incoming.__record);
}

export function mergeRow(merge: Merge, origin: Origin, key: string, incoming: JsonRecord): void {
  const { ctx, report } = merge;
  const { spec, part, bank } = origin;
  if (isLocalAlias(spec, incoming)) {
    dropForeign(ctx.uid, spec.table, key);
    report.kept += 1;
    return;
  }
  const { values, extras } = toLocal(merge, origin, incoming);
  const reason = place(merge, origin, key, incoming, values);
  if (reason === null) {
    dropForeign(ctx.uid, spec.table, key);
  } else {
    setAside(ctx.uid, { tbl: spec.table, rkey: key, part, row: incoming, reason });
    report.foreign += 1;
  }
  saveShadow(ctx.uid, { tbl: spec.table, rkey: key, hash: rowHash(incoming), bank }, extras);
  if (spec.table === DOCUMENTS) saveShadow(ctx.uid, readingShadow(key, incoming, bank));
}

/** A row that has changed here since it was agreed stays, and goes out again with the next version. */
export function mergeTombstone(merge: Merge, origin: Origin, key: string): void {
  const { ctx, report } = merge;
  const { spec, bank } = origin;
  const local = spec.neverDelete ? null : findByKey(merge, origin, key);
  if (local) {
    const shadow = shadowOf(ctx.uid, spec.table, key);
    const ours = portableForm(merge, spec, local, shadow);
    if (ours && rowHash(ours) === shadow?.hash) {
      deleteRow(spec, local);
      countWrite(report, spec.table, 'deleted');
      if (spec.table === 'document_links') touchDocument(merge, spec.table, local.row);
    } else {
      report.kept += 1;
    }
  }
  dropForeign(ctx.uid, spec.table, key);
  saveShadow(ctx.uid, { tbl: spec.table, rkey: key, hash: DEL, bank });
}
