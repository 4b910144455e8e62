/** Which local rows are shared as records: their kinds, ids and bodies. */

import { isSha, sha256Hex } from '#core/base/hash';
import { hasRole, personModeFor } from '#core/identity/access';
import { loadSession } from '#core/identity/session-store';
import { authorLabel } from '#core/network/installation';
import { recordIdFor, stableRecordKey } from '#core/network/keys';
import { sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { syncType, writeAbilities } from '#shared/log-types';
import { stableStringify } from '#shared/stable-json';
import { type JsonRecord, text } from '#shared/values';
import { PAY_OMIT, sharedColumns } from './columns';
import { certificateRecordBody, certificateRecordId, profileRecordBody, profileRecordId } from './crew';
import { recordState } from './state';

const AUTHOR_LABEL_MAX_LENGTH = 120;

export interface RecordSource {
  kind: string;
  table: string;
  /** Columns that stay on this Mac. */
  omit?: readonly string[];
  /** The row's key within its table, when that is not its id. */
  keyColumns?: readonly string[];
  /** The rows that are shared, as SQL, when not all are. */
  filterSql?: string;
  /** Takes the place of the derived record id, unless it answers null. */
  recordId?: (mcId: number, row: JsonRecord) => string | null;
  /** Takes the place of the row's columns. */
  body?: (mcId: number, row: JsonRecord) => JsonRecord;
  /** Hashed in place of the body, where that is costly to build. It must change whenever the body does. */
  hashed?: (row: JsonRecord) => string;
}

/** A row of a source, with its local id beside it. */
export interface SourceRow {
  localId: string;
  row: JsonRecord;
}

/** In the order of staging: an employee comes before the profile and certificates that name its record. */
export const SOURCES: readonly RecordSource[] = [
  { kind: 'payroll_employee', table: 'payroll_employees' },
  { kind: 'payroll_contract', table: 'payroll_contracts', omit: ['contract_file_path'] },
  { kind: 'payroll_provider', table: 'payroll_providers' },
  { kind: 'payroll_run', table: 'payroll_runs' },
  {
    kind: 'payroll_payslip',
    table: 'payroll_payslips',
    body: (_mcId, row) => withPdfHash(sharedColumns(row, ['pdf_path']), row.document_id),
    // A filed payslip's PDF never changes, so the row alone decides.
    hashed: (row) => Object.values({ ...row, managed_client_id: null, pdf_path: null }).join('\0'),
  },
  { kind: 'payroll_settlement', table: 'payroll_settlements', omit: ['pdf_path'] },
  { kind: 'payroll_pay_item', table: 'payroll_pay_items' },
  {
    kind: 'payroll_rule_verification',
    table: 'payroll_rule_verifications',
    keyColumns: ['rule_pack', 'rule_version'],
  },
  { kind: 'payment', table: 'outgoing_payments', body: paymentBody },
  { kind: 'beneficiary', table: 'saved_beneficiaries' },
  {
    kind: 'crew_profile',
    table: 'payroll_employees',
    filterSql: "status IS NOT 'inactive'",
    recordId: (mcId, row) => profileRecordId(mcId, row),
    body: (mcId, row) => profileRecordBody(mcId, row),
  },
  {
    kind: 'crew_certificate',
    table: 'payroll_certificates',
    recordId: (mcId, row) => certificateRecordId(mcId, row),
    body: (mcId, row) => certificateRecordBody(mcId, row),
  },
];

/** The kind of each table's own record. An employee's crew profile is only a view of it. */
export const RECORD_KINDS: Readonly<Record<string, string>> = Object.fromEntries(
  SOURCES.filter(({ kind }) => kind !== 'crew_profile').map(({ table, kind }) => [table, kind]),
);

/** The kinds that travel as log entries. Payments have a hook of their own; the rest take the records route. */
export const LOG_KINDS: readonly string[] = [
  'payroll_run',
  'payroll_employee',
  'beneficiary',
  'crew_profile',
  'crew_certificate',
];

export function sourceOfKind(kind: string): RecordSource | undefined {
  return SOURCES.find((source) => source.kind === kind);
}

/** The source of a table's own record. */
export function sourceOfTable(table: string): RecordSource | undefined {
  return SOURCES.find((source) => source.table === table);
}

const ID = ['id'];

function localIdSql({ keyColumns = ID }: RecordSource): string {
  return keyColumns.join(" || '@' || ");
}

/** The managed client's rows that are shared. */
export function sourceRows({ table, filterSql = 'true', keyColumns = ID }: RecordSource, mcId: number): SourceRow[] {
  return sql<JsonRecord>(`SELECT * FROM ${table} WHERE managed_client_id = ? AND ${filterSql} ORDER BY rowid`)
    .all(mcId)
    .map((row) => ({ localId: keyColumns.map((column) => row[column]).join('@'), row }));
}

/** Whether the row is there, and not one that the source leaves out. */
export function isSharedRow(source: RecordSource, mcId: number, localId: string): boolean {
  const find = sql(
    `SELECT 1 FROM ${source.table}
     WHERE managed_client_id = ? AND ${localIdSql(source)} = ? AND ${source.filterSql ?? 'true'}`,
  );
  return find.get(mcId, localId) !== undefined;
}

export function sourceRow(source: RecordSource, mcId: number, localId: string): JsonRecord | null {
  const find = sql<JsonRecord>(
    `SELECT * FROM ${source.table} WHERE managed_client_id = ? AND ${localIdSql(source)} = ?`,
  );
  return find.get(mcId, localId) ?? null;
}

/** The record id that every device gives the row. */
export function derivedRecordId(
  source: RecordSource,
  mcId: number,
  companyUid: string,
  { localId, row }: SourceRow,
): string {
  return (
    source.recordId?.(mcId, row) ?? recordIdFor(companyUid, source.kind, stableRecordKey(source.table, row, localId))
  );
}

/** The record id that a row was staged under. */
export function recordIdOfRow(mcId: number, table: string, localId: string | number): string | null {
  const source = sourceOfTable(table);
  return (source && recordState(mcId, source.kind, String(localId))?.record_id) ?? null;
}

function paymentBody(mcId: number, row: JsonRecord): JsonRecord {
  const connection_uid = managed.get(mcId)?.connection_uid;
  return { ...(connection_uid && { connection_uid }), ...sharedColumns(row, PAY_OMIT) };
}

/** Adds the hash of a signed PDF, by which its reader fetches it. */
export function withPdfHash(body: JsonRecord, documentId: unknown): JsonRecord {
  const hash = sql('SELECT lower(file_hash) FROM parsed_invoices WHERE id = ?').pluck().get(text(documentId));
  return isSha(hash) ? { ...body, file_sha256: hash } : body;
}

export function sourceBody(source: RecordSource, row: JsonRecord, mcId: number): JsonRecord {
  return source.body?.(mcId, row) ?? sharedColumns(row, source.omit ?? []);
}

/** Changes whenever the row's record does. It is only ever compared on this Mac. */
export function bodyHash(source: RecordSource, row: JsonRecord, mcId: number): string {
  return sha256Hex(source.hashed?.(row) ?? stableStringify(sourceBody(source, row, mcId)));
}

/**
 * Outside person mode the service decides, so any type that it knows may be tried. What is written after days offline is queued
 * too: it goes out once the access is confirmed.
 */
export function mayWriteType(mcId: number, type: string): boolean {
  const rules = syncType(type);
  if (!rules) return false;
  return !personModeFor(mcId) || writeAbilities(rules).some((ability) => hasRole(mcId, ability));
}

export function recordAuthorLabel(): string {
  return loadSession()?.person.name?.trim().slice(0, AUTHOR_LABEL_MAX_LENGTH) || authorLabel();
}
