/** The two records that the crew's phone app and a captain read. Neither holds pay data. */

import { isSha } from '#core/base/hash';
import { recordIdFor, stableRecordKey } from '#core/network/keys';
import { sql } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { CERTIFICATE_STATUSES, type CertType, certLabel, isCertType } from '#shared/crew';
import { docQzid } from '#shared/doc-qzid';
import { maskIban } from '#shared/iban';
import { type JsonRecord, lowerOrNull, oneOf, presentFields, text, trimmedOrNull } from '#shared/values';
import { recordState } from './state';

/**
 * A name added to either list enters the shared bodies. Staging compares hashes of those bodies,
 * so rows that hold a value there count as changed and get a new revision.
 */
const PROFILE_FIELDS = ['role', 'nationality', 'date_of_birth', 'email', 'phone', 'invited_at'];
const CERTIFICATE_FIELDS = ['number', 'issuer', 'issued_on', 'expires_on', 'confirmed_by', 'confirmed_at'];

function trimmedFields(row: JsonRecord, names: readonly string[]): Record<string, string | null> {
  return Object.fromEntries(names.map((name) => [name, trimmedOrNull(row[name])]));
}

/**
 * Bound to the managed client as well as the id, so an employee id of another client finds no row.
 */
function employeeRow(mcId: number, employeeId: unknown): JsonRecord | undefined {
  const find = sql<JsonRecord>('SELECT * FROM payroll_employees WHERE managed_client_id = ? AND id = ?');
  return find.get(mcId, text(employeeId));
}

/** The id under which the employee is shared, or will be. */
export function employeeRecordId(mcId: number, employeeId: unknown): string | null {
  const localId = text(employeeId);
  if (!localId) return null;
  // The id already in use comes first: a row adopted from elsewhere may travel under an id that
  // the derivation below would not give.
  const staged = recordState(mcId, 'payroll_employee', localId);
  if (staged) return staged.record_id;
  const companyUid = companyUidOf(mcId);
  const row = employeeRow(mcId, localId);
  if (!companyUid || !row) return null;
  // The same recipe as `derivedRecordId` uses for this kind, so an id named here before the
  // employee is staged still fits afterwards. The two must change together.
  return recordIdFor(companyUid, 'payroll_employee', stableRecordKey('payroll_employees', row, localId));
}

/**
 * Built on the employee's record id, not the local row id, so devices that hold the employee under
 * one record id agree on the profile's too. Null without a company uid or an employee record id.
 */
export function profileRecordId(mcId: number, employee: JsonRecord): string | null {
  const companyUid = companyUidOf(mcId);
  const employeeId = employeeRecordId(mcId, employee.id);
  return companyUid && employeeId && recordIdFor(companyUid, 'crew_profile', `employee:${employeeId}`);
}

/** A certificate that came from the network keeps the id that it has there. */
export function certificateRecordId(mcId: number, certificate: JsonRecord): string | null {
  const networkId = trimmedOrNull(certificate.network_record_id);
  if (networkId) return networkId;
  const companyUid = companyUidOf(mcId);
  const vaultUid = trimmedOrNull(certificate.vault_uid);
  // On null, `derivedRecordId` falls back to the stable key of the row.
  return companyUid && vaultUid && recordIdFor(companyUid, 'crew_certificate', `vault:${vaultUid}`);
}

/** `fields` are named as the columns of `payroll_employees`. */
export function crewProfileBody(recordId: string, employeeRecord: string, fields: JsonRecord): JsonRecord {
  // Fields are named one by one, so a new column stays on this Mac until it is added here. Of the
  // IBAN, only the masked form goes in.
  return {
    employee_record_id: employeeRecord,
    name: text(fields.full_name).trim(),
    qzid: `qz:rec:${recordId}`,
    ...presentFields({
      ...trimmedFields(fields, PROFILE_FIELDS),
      person_uid: lowerOrNull(fields.person_uid),
      invited_email: lowerOrNull(fields.invited_email),
      iban_masked: maskIban(text(fields.iban)),
    }),
  };
}

/** `fields` are named as the columns of `payroll_certificates`. */
export function crewCertificateBody(recordId: string, employeeRecord: string | null, fields: JsonRecord): JsonRecord {
  const type: CertType = isCertType(fields.type) ? fields.type : 'other';
  const hash = lowerOrNull(fields.file_sha256);
  // A value that is no SHA-256 hash becomes null, and the `qzid` below then names the record
  // instead of the document.
  const file_sha256 = isSha(hash) ? hash : null;
  return {
    employee_record_id: employeeRecord,
    type,
    name: trimmedOrNull(fields.name) ?? certLabel(type),
    status: oneOf(fields.status, CERTIFICATE_STATUSES) ?? 'confirmed',
    added_by: fields.added_by === 'crew' ? 'crew' : 'payroll',
    qzid: file_sha256 ? docQzid(file_sha256) : `qz:rec:${recordId}`,
    ...presentFields({
      ...trimmedFields(fields, CERTIFICATE_FIELDS),
      person_uid: lowerOrNull(fields.person_uid),
      file_sha256,
      uid: trimmedOrNull(fields.vault_uid),
    }),
  };
}

export function profileRecordBody(mcId: number, employee: JsonRecord): JsonRecord {
  const employeeId = employeeRecordId(mcId, employee.id) ?? '';
  return crewProfileBody(profileRecordId(mcId, employee) ?? employeeId, employeeId, employee);
}

export function certificateRecordBody(mcId: number, certificate: JsonRecord): JsonRecord {
  const recordId = certificateRecordId(mcId, certificate) ?? text(certificate.id);
  // An employee's `person_uid` stands in where the certificate has none. Linking the employee to a
  // person therefore changes the certificate's body too, and the next staging of its table shares
  // it again.
  const person_uid = trimmedOrNull(certificate.person_uid) ?? employeeRow(mcId, certificate.employee_id)?.person_uid;
  return crewCertificateBody(recordId, employeeRecordId(mcId, certificate.employee_id), { ...certificate, person_uid });
}
