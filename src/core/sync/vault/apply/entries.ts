/** The three-way merge of one row: the local row, the incoming one, and the hash on which both last agreed. */

import type { JoinedRow } from '#core/sharing/join';
import { tellLost } from '#core/sharing/lost-changes';
import { RECORD_KINDS } from '#core/sharing/records/kinds';
import { isChoice, isTyped, KEPT_TABLES } from '#core/sharing/typed-tables';
import { sql } from '#core/store/db';
import { errorCode, errorText } from '#shared/errors';
import { type JsonRecord, text, textOrNull } from '#shared/values';
import { isLocalAlias, localRecordId, toPortable, withExtras } from '../build/portable';
import { admitted, mayBeDeleted } from '../gate';
import { rowHash } from '../parts';
import { agreeOnReading } from '../readings';
import { DEL, dropForeign, isForeign, type Shadow, saveShadow, setAside, shadowOf } from '../shadow';
import { DOCUMENTS } from '../tables';
import type { TableSpec } from '../tables/specs';
import { DELETED_HERE, isDeletedHere } from '../unfiled';
import { DOCUMENT_MISSING } from '../without-document';
import { isIssued, PAY_TABLES, whosePay } from './closed-pay';
import { resolveConflict } from './conflicts';
import { fillLateColumns } from './late-columns';
import { toLocal } from './local-values';
import { countWrite, type Merge, type Origin } from './merge';
import { deleteRow, findByKey, findLocal, type LocalRow, takeVaultUid, writeRow } from './rows';
import { hasChanged, joinTyped, typedDifferences } from './typed-rows';

const NOT_TAKEN = 'the log tells of it';

/** The portable row to write, or why nothing is written. */
type Decision = JsonRecord | 'unchanged' | 'kept';

export function portableForm({ ctx, maps }: Merge, spec: TableSpec, local: LocalRow, shadow: Shadow | null) {
  const portable = toPortable(spec, local.row, ctx, maps);
  return portable && withExtras(spec, portable, shadow?.extras).row;
}

/** Puts it to the person in Sync that others' word stands. */
function tell(merge: Merge, { table: kind }: TableSpec, object: string, change: Pick<JoinedRow, 'row' | 'wished'>) {
  tellLost({ companyUid: merge.ctx.uid, kind, object, stands: change.row, wished: change.wished });
}

/** What others left out of the pay that they closed. What that leaves unpaid is only known once all is merged. */
export function tellLeftOut(
  merge: Merge,
  spec: TableSpec,
  key: string,
  change: Pick<JoinedRow, 'row' | 'wished'>,
): void {
  const payslip = change.wished ?? { ...change.row, gross_cents: 0, net_cents: 0 };
  const isTheirs = whosePay(merge.closedPay, spec.table, payslip) === 'theirs';
  if (isTyped(spec.table)) tell(merge, spec, key, change);
  else if (spec.table === 'payroll_payslips' && isTheirs) merge.leftOut.set(key, payslip);
}

/** Where both sides computed a month's pay, neither did so from all that was typed. */
function noteBothChanged({ toCompute }: Merge, { table }: TableSpec, { period }: JsonRecord): void {
  if (PAY_TABLES.includes(table)) toCompute.add(text(period));
}

/** What others typed for a run that was approved here, or a payslip that was issued, without knowing it. */
function isLeftOut({ closedPay }: Merge, { table }: TableSpec, incoming: JsonRecord | null): boolean {
  return incoming !== null && whosePay(closedPay, table, incoming) === 'ours' && !isIssued(incoming);
}

interface Sides {
  ours: JsonRecord;
  incoming: JsonRecord;
  shadow: Shadow | null;
}

function joinConflict(merge: Merge, spec: TableSpec, key: string, { ours, incoming, shadow }: Sides): JsonRecord {
  if (!isTyped(spec.table)) return resolveConflict(spec, ours, incoming);
  // Whoever else undid a deletion has also changed what was there before it.
  const seen = shadow?.state ?? null;
  const { row, wished } = joinTyped(spec.table, { seen, mine: ours, theirs: incoming });
  const stands = whosePay(merge.closedPay, spec.table, incoming) === 'theirs' || !row ? incoming : row;
  if (typedDifferences(spec.table, stands, wished).length > 0) tell(merge, spec, key, { row: stands, wished });
  return stands;
}

/** Whoever closed the month's pay had not seen what was changed here, though the vault had it already. */
function tellIfTakenBack(merge: Merge, spec: TableSpec, key: string, { ours, incoming, shadow }: Sides): void {
  if (!shadow?.madeOn || whosePay(merge.closedPay, spec.table, incoming) !== 'theirs') return;
  const { wished } = isTyped(spec.table)
    ? joinTyped(spec.table, { seen: shadow.madeOn, mine: ours, theirs: incoming })
    : { wished: ours };
  const isLost = typedDifferences(spec.table, incoming, wished).length > 0;
  if (isLost) tellLeftOut(merge, spec, key, { row: incoming, wished });
}

function decide(
  merge: Merge,
  spec: TableSpec,
  key: string,
  local: LocalRow,
  incoming: JsonRecord,
  shadow: Shadow | null,
): Decision {
  const ours = portableForm(merge, spec, local, shadow);
  const localHash = ours && rowHash(ours);
  const incomingHash = rowHash(incoming);
  if (localHash === incomingHash) return 'unchanged';
  if (incomingHash === shadow?.hash) return 'kept';
  if (isLeftOut(merge, spec, incoming)) return 'kept';
  if (!ours || !hasChanged(spec.table, ours, shadow)) {
    if (ours) tellIfTakenBack(merge, spec, key, { ours, incoming, shadow });
    return incoming;
  }

  merge.report.conflicts += 1;
  noteBothChanged(merge, spec, incoming);
  const merged = joinConflict(merge, spec, key, { ours, incoming, shadow });
  const mergedHash = rowHash(merged);
  if (mergedHash === incomingHash) return incoming;
  return mergedHash === localHash ? 'kept' : merged;
}

function touchDocument({ report }: Merge, table: string, row: JsonRecord): void {
  if (table === 'document_links') report.touchedDocs.push(Number(row.invoice_id));
  if (table === DOCUMENTS) report.touchedDocs.push(Number(row.id));
}

/** A row that stands otherwise than it came has still to be shared as a record. */
function noteWritten(
  merge: Merge,
  { spec: { table }, mcId }: Origin,
  written: JsonRecord,
  came: JsonRecord | null,
): void {
  const { maps, report } = merge;
  maps.learn(table, written.id, written);
  touchDocument(merge, table, written);
  if (RECORD_KINDS[table] && came) {
    const record = textOrNull(came.__record);
    report.touchedRecords.push({ table, id: localRecordId(table, written), mc: mcId, record });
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

/**
 * Answers why the row was not written: the gate's reason, or the database's. `came` is the portable row, unless what stands
 * is another.
 */
export function write(
  merge: Merge,
  origin: Origin,
  wanted: JsonRecord,
  local: LocalRow | null,
  came: JsonRecord | null,
): string | null {
  const { spec, mcId } = origin;
  const values = admitted({ uid: merge.ctx.uid, mcId, spec, here: local?.row ?? null, wanted });
  if (!values) {
    // Set aside, it travels on. It would otherwise count as deleted here.
    if (!local) return NOT_TAKEN;
    merge.report.kept += 1;
    return null;
  }
  try {
    noteWritten(merge, origin, { ...values, id: writeRow(origin, values, local) }, came);
    if (local && spec.conflict === 'payroll') followDocument(local.row, values);
    if (local && spec.table === 'payroll_employees') merge.paidPeople.push({ before: local.row, after: values });
    if (local && spec.table === 'payroll_contracts') merge.theirContracts.add(local.row.id);
  } catch (error) {
    if (isRefusedRow(error)) return errorText(error, 200);
    throw error;
  }
  countWrite(merge.report, spec.table, local ? 'updated' : 'inserted');
  return null;
}

/** Of a row that was deleted here while others changed it, so that it is there again. */
function tellUndeleted(merge: Merge, spec: TableSpec, key: string, incoming: JsonRecord, shadow: Shadow | null): void {
  if (!shadow || isForeign(merge.ctx.uid, spec.table, key)) return;
  const wasSent = shadow.hash === DEL;
  if (wasSent && (!shadow.isSentHere || isChoice(spec.table))) return;
  noteBothChanged(merge, spec, incoming);
  tellLeftOut(merge, spec, key, { row: incoming, wished: null });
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
    if (!wasDeletedHere && !isLeftOut(merge, spec, incoming)) {
      if (isDeletedHere(ctx.uid, spec.table, key, shadow)) return DELETED_HERE;
      tellUndeleted(merge, spec, key, incoming, shadow);
      return write(merge, origin, values, null, incoming);
    }
    report.kept += 1;
    return null;
  }

  const local = fillLateColumns(merge, origin, takeVaultUid(merge, spec, found, incoming.vault_uid), shadow);
  // What waited here was agreed, but nobody here has changed it: they made a row of their own.
  const held = isForeign(ctx.uid, spec.table, key) ? null : shadow;
  const decision = decide(merge, spec, key, local, incoming, held);
  if (typeof decision === 'string') {
    report[decision] += 1;
    return null;
  }
  if (decision === incoming) return write(merge, origin, values, local, incoming);
  const came = KEPT_TABLES.has(spec.table) ? null : incoming;
  return write(merge, origin, toLocal(merge, origin, decision).values, local, came);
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
  const state = KEPT_TABLES.has(spec.table) ? JSON.stringify(incoming) : null;
  saveShadow(ctx.uid, { tbl: spec.table, rkey: key, hash: rowHash(incoming), bank, state }, extras);
  if (spec.table === DOCUMENTS) agreeOnReading(ctx, key, incoming, bank);
}

/** A person's certificates are deleted with them, and stay with them. */
function staysWithPerson({ stayingPeople }: Merge, { table }: TableSpec, { row }: LocalRow): boolean {
  return table === 'payroll_certificates' && stayingPeople.has(row.employee_id);
}

/** Deletes the row as others did, and answers whether it did: one that has changed here since it was agreed stays. */
function deleteAgreed(merge: Merge, spec: TableSpec, key: string, local: LocalRow, shadow: Shadow | null): boolean {
  const ours = portableForm(merge, spec, local, shadow);
  const isAsAgreed = shadow && ours && !hasChanged(spec.table, ours, shadow);
  if (!isAsAgreed || isLeftOut(merge, spec, ours) || staysWithPerson(merge, spec, local)) return false;
  deleteRow(spec, local);
  countWrite(merge.report, spec.table, 'deleted');
  if (spec.table === 'document_links') touchDocument(merge, spec.table, local.row);
  // Whoever approved the run had not seen it.
  const isLeftOutThere = shadow.isSentHere && whosePay(merge.closedPay, spec.table, ours) === 'theirs';
  if (isLeftOutThere) tellLeftOut(merge, spec, key, { row: null, wished: ours });
  return true;
}

/** A row that stays goes out again with the next version. */
export function mergeTombstone(merge: Merge, origin: Origin, key: string): void {
  const { ctx, report } = merge;
  const { spec, bank } = origin;
  if (!mayBeDeleted(spec)) {
    // It does not touch a row that waits for the log either.
    report.kept += 1;
    return;
  }
  const local = findByKey(merge, origin, key);
  const shadow = shadowOf(ctx.uid, spec.table, key);
  const stays = local !== null && !deleteAgreed(merge, spec, key, local, shadow);
  if (stays) {
    noteBothChanged(merge, spec, local.row);
    if (spec.table === 'payroll_employees') merge.stayingPeople.add(local.row.id);
    report.kept += 1;
  }
  dropForeign(ctx.uid, spec.table, key);
  const state = stays && shadow?.state ? JSON.stringify(shadow.state) : null;
  saveShadow(ctx.uid, { tbl: spec.table, rkey: key, hash: DEL, bank, state });
}
