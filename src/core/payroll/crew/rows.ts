/** A person or a certificate is read alike from a row, a record's body and the reader's answer: they share their names. */
import { existsSync } from 'node:fs';
import { sql } from '#core/store/db';
import {
  CERTIFICATE_STATUSES,
  type CertificateFields,
  type CertificateView,
  certLabel,
  isCertType,
} from '#shared/crew';
import { hasDayShape } from '#shared/days';
import { type JsonRecord, oneOf, trimmedOrNull } from '#shared/values';

export const NOT_ON_PAYROLL = 'This person is not on the payroll here';

export type Row = JsonRecord & { id: number };

/**
 * The company is part of the lookup, so an id that belongs to another company gives undefined.
 */
export function employeeRow(mcId: number, id: number): Row | undefined {
  return sql<Row>('SELECT * FROM payroll_employees WHERE managed_client_id = ? AND id = ?').get(mcId, id);
}

export function certificateRow(mcId: number, id: number): Row | undefined {
  return sql<Row>('SELECT * FROM payroll_certificates WHERE managed_client_id = ? AND id = ?').get(mcId, id);
}

/**
 * Ten characters are kept, so a timestamp such as YYYY-MM-DDThh:mm leaves its day. Text of another
 * shape becomes null and does not travel on as a date.
 */
export function dayOrNull(value: unknown): string | null {
  const day = trimmedOrNull(value)?.slice(0, 10);
  return hasDayShape(day) ? day : null;
}

/**
 * Asks the disk at each call, so it turns false when the file is moved or deleted, though the path
 * is still stored. As a type guard it also spares callers a null check.
 */
export function isOnThisMac(path: unknown): path is string {
  return typeof path === 'string' && existsSync(path);
}

/**
 * Expects the snake_case names of a row. An unknown type becomes other, and a missing name is
 * filled with the label of the type, so neither is ever empty because the source left it out.
 */
export function certificateFields(source: JsonRecord): CertificateFields {
  return {
    type: isCertType(source.type) ? source.type : 'other',
    name: trimmedOrNull(source.name) ?? certLabel(source.type),
    number: trimmedOrNull(source.number),
    issuer: trimmedOrNull(source.issuer),
    issuedOn: dayOrNull(source.issued_on),
    expiresOn: dayOrNull(source.expires_on),
  };
}

/**
 * The way back to the table: certificateFields tidies the values, then the two dates regain their
 * column names. The other four names are the same on both sides.
 */
export function certificateColumns(source: JsonRecord) {
  const { issuedOn, expiresOn, ...sameName } = certificateFields(source);
  return { ...sameName, issued_on: issuedOn, expires_on: expiresOn };
}

/** All but where the certificate is kept. */
export function certificateFacts(source: JsonRecord): Omit<CertificateView, 'id' | 'recordId' | 'hasFile'> {
  // A missing or unknown status reads as confirmed, and anything but crew in added_by as payroll.
  return {
    ...certificateFields(source),
    status: oneOf(source.status, CERTIFICATE_STATUSES) ?? 'confirmed',
    addedBy: source.added_by === 'crew' ? 'crew' : 'payroll',
    confirmedBy: trimmedOrNull(source.confirmed_by),
    confirmedAt: trimmedOrNull(source.confirmed_at),
  };
}
