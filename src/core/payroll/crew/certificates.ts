/** The crew's certificates and identity papers. Each belongs to one person on the payroll. */
import { randomUUID } from 'node:crypto';
import { openDocumentFile } from '#core/documents/open';
import { withRecordEntries } from '#core/sharing/records';
import { databaseNow, sql } from '#core/store/db';
import { nowIso } from '#shared/clock';
import type { CertificateInput, CertificateView } from '#shared/crew';
import { idOf, isOneOf, text, trimmedOrNull } from '#shared/values';
import { isPayrollFile } from '../files';
import { deleteRow, formColumns, insertRow, updateRow } from '../rows';
import { crewAccess, NO_CREW_ACCESS } from './access';
import {
  certificateColumns,
  certificateFacts,
  certificateRow,
  employeeRow,
  isOnThisMac,
  NOT_ON_PAYROLL,
  type Row,
} from './rows';

const TABLE = 'payroll_certificates';

/**
 * `hasFile` tells whether the scan is on this Mac now, so a row can hold a `file_path` and still
 * answer false.
 */
function viewOf(row: Row): CertificateView {
  const kept = { id: row.id, recordId: trimmedOrNull(row.network_record_id), hasFile: isOnThisMac(row.file_path) };
  return { ...kept, ...certificateFacts(row) };
}

function requireRow(mcId: number, id: number): Row {
  const row = certificateRow(mcId, id);
  if (!row) throw new Error('Certificate not found');
  return row;
}

/** One person's, the soonest to expire first. */
export function listCertificates(mcId: number, employeeId: number): CertificateView[] {
  // `expires_on IS NULL` is 0 for a dated row and 1 for an undated one, so papers without an
  // expiry date come last.
  return sql<Row>(
    `SELECT * FROM payroll_certificates WHERE managed_client_id = ? AND employee_id = ?
     ORDER BY expires_on IS NULL, expires_on, name`,
  )
    .all(mcId, employeeId)
    .map(viewOf);
}

/**
 * The path comes from the caller, so one outside the company's payroll folder throws before
 * anything is written. Without a path, `file_path` is null, which `writeCertificate` takes as no
 * new scan.
 */
function scanColumns(mcId: number, input: CertificateInput) {
  const path = trimmedOrNull(input.filePath);
  if (path && !isPayrollFile(mcId, path)) throw new Error('The scan is not in this company’s payroll folder');
  return { file_path: path, file_sha256: trimmedOrNull(input.sha256), mime_type: trimmedOrNull(input.mime) };
}

/**
 * `certificateColumns` also reads the bodies of shared records, which name the two dates in snake
 * case, so the form's dates are renamed to match.
 */
function printedColumns(input: CertificateInput) {
  return certificateColumns({ ...input, issued_on: input.issuedOn, expires_on: input.expiresOn });
}

/**
 * Whatever can refuse the input comes before the insert or update, so a refused form leaves the
 * stored row as it was.
 */
function writeCertificate(mcId: number, input: CertificateInput): number {
  const employee = employeeRow(mcId, idOf(input.employeeId));
  if (!employee) throw new Error(NOT_ON_PAYROLL);
  const stored = input.id ? requireRow(mcId, idOf(input.id)) : null;
  const printed = formColumns(TABLE, mcId, { input, stored: stored && viewOf(stored), columnsOf: printedColumns });
  const [issued, expires] = [text(printed.issued_on), text(printed.expires_on)];
  // The dates are compared as text, which works because year, month and day stand in that order:
  // '2025-05-01' < '2026-05-01' throws. The same day for both passes, and so does a missing issue
  // date, because no text sorts before an empty one.
  if (expires && expires < issued) throw new Error('It cannot expire before it was issued — check the two dates.');
  const scan = scanColumns(mcId, input);
  const personUid = trimmedOrNull(employee.person_uid);
  if (!stored) {
    const owner = { employee_id: employee.id, person_uid: personUid };
    // What payroll enters itself needs no decision. `added_by` also matters later: `decideKnown`
    // takes new facts from a record only for a row added by 'crew'.
    const standing = { status: 'confirmed', added_by: 'payroll' };
    return insertRow(TABLE, mcId, { vault_uid: randomUUID(), ...owner, ...printed, ...scan, ...standing });
  }
  const { id, person_uid } = stored;
  // The scan columns change only when both path and hash are given. `status` is not among the
  // columns, so an edit leaves the decision standing, and a person uid already on the row wins
  // over the employee's.
  updateRow(TABLE, mcId, id, {
    ...printed,
    ...(scan.file_path && scan.file_sha256 ? scan : {}),
    person_uid: trimmedOrNull(person_uid) ?? personUid,
    updated_at: databaseNow(),
  });
  return id;
}

/** An edit without a new scan keeps the one on file. */
export function saveCertificate(mcId: number, input: CertificateInput): CertificateView {
  const id = withRecordEntries(mcId, () => writeCertificate(mcId, input), TABLE);
  // Read back after the write, so the caller gets what was stored and not what was typed.
  return viewOf(requireRow(mcId, id));
}

export function decideCertificate(mcId: number, id: number, decision: unknown, by: string): CertificateView {
  requireRow(mcId, id);
  if (!isOneOf(decision, ['confirmed', 'rejected'])) throw new Error('Confirm or reject');
  // The name and time are kept for a rejection too. Unlike a decision adopted from a record, this
  // one moves `updated_at`, since it is an edit made here.
  const decided = { status: decision, confirmed_by: trimmedOrNull(by), confirmed_at: nowIso() };
  withRecordEntries(mcId, () => updateRow(TABLE, mcId, id, { ...decided, updated_at: databaseNow() }), TABLE);
  return viewOf(requireRow(mcId, id));
}

/** The scan stays in the payroll folder. */
export function removeCertificate(mcId: number, id: number): void {
  withRecordEntries(mcId, () => deleteRow(TABLE, mcId, id), TABLE);
}

/** For a person who leaves the company's records. */
export function removeCertificatesOf(mcId: number, employeeId: number): void {
  const remove = sql('DELETE FROM payroll_certificates WHERE managed_client_id = ? AND employee_id = ?');
  // One statement removes all of the person's rows inside a single `withRecordEntries` call, so
  // their record entries are handled together.
  withRecordEntries(mcId, () => remove.run(mcId, employeeId), TABLE);
}

export async function openCertificateFile(mcId: number, id: number): Promise<void> {
  if (!crewAccess(mcId).crew) throw new Error(NO_CREW_ACCESS);
  // A certificate that is gone gives an undefined path, and so ends in the same error as a scan
  // that has not arrived.
  const path = certificateRow(mcId, id)?.file_path;
  if (!isOnThisMac(path)) throw new Error('The scan is not on this Mac yet');
  await openDocumentFile(path, 'openPath');
}
