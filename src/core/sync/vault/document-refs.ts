/**
 * Some texts in a document's row hold a local id: "bankatt:17" names the attachment that it was made from. They travel
 * as "bankatt:uid:<vault uid>".
 */
import { sql } from '#core/store/db';
import { type JsonRecord, text } from '#shared/values';
import type { Maps } from './maps';

const BANKATT = { column: 'file_hash', prefix: 'bankatt:', table: 'transaction_links' };
const BANKATT_REF = { column: 'external_ref', prefix: 'bank-att:', table: 'transaction_links' };
const PAIR_REF = { column: 'external_ref', prefix: 'tolvik-pair:', table: 'parsed_invoices' };
const DOCUMENT_REFS = [BANKATT, BANKATT_REF, PAIR_REF];

function after(prefix: string, value: unknown): string | null {
  const whole = text(value);
  return whole.startsWith(prefix) ? whole.slice(prefix.length) : null;
}

/** Whether it names a row by the id that the row has on one device alone: "bank-att:17". */
export function namesLocalRow(ref: unknown): boolean {
  return DOCUMENT_REFS.some(({ prefix }) => /^\d+$/.test(after(prefix, ref) ?? ''));
}

/** The columns that change on the way out. */
export function portableDocumentRefs(row: JsonRecord, maps: Maps): JsonRecord {
  const columns: JsonRecord = {};
  for (const { column, prefix, table } of DOCUMENT_REFS) {
    const id = after(prefix, row[column]) ?? '';
    if (/^\d+$/.test(id)) columns[column] = `${prefix}uid:${maps.uidOf(table, Number(id)) ?? `x${id}`}`;
  }
  return columns;
}

/** The columns that change on the way in, and those that name a row which is not here. */
export function localDocumentRefs(row: JsonRecord, maps: Maps): { resolved: JsonRecord; unresolved: JsonRecord } {
  const resolved: JsonRecord = {};
  const unresolved: JsonRecord = {};
  for (const { column, prefix, table } of DOCUMENT_REFS) {
    const uid = after(`${prefix}uid:`, row[column]);
    if (uid === null) continue;
    const id = maps.idOf(table, uid);
    if (id === null) unresolved[column] = row[column];
    else resolved[column] = `${prefix}${id}`;
  }
  return { resolved, unresolved };
}

/** What may arrive before its document, since that comes through the log. `key` is the column by which the vault knows a row. */
const AHEAD_OF_DOCUMENTS = [
  { table: 'lanternwick_uploads', key: 'upload_id', document: 'invoice_id' },
  { table: 'payroll_payslips', key: 'vault_uid', document: 'document_id' },
  { table: 'payroll_settlements', key: 'vault_uid', document: 'document_id' },
  { table: 'outgoing_payments', key: 'idempotency_key', document: 'source_invoice_id' },
];

export function findLateDocuments(companyUid: string, maps: Maps): void {
  for (const { table, key, document } of AHEAD_OF_DOCUMENTS) {
    const waiting = sql<{ id: number; uid: string }>(
      `SELECT ${table}.rowid AS id, extras ->> '$.${document}' AS uid FROM ${table}
       JOIN vault_shadow ON company_uid = ? AND tbl = '${table}' AND rkey = ${key} WHERE ${document} ISNULL AND uid NOTNULL`,
    ).all(companyUid);
    const place = sql(`UPDATE ${table} SET ${document} = ? WHERE rowid = ?`);
    for (const { id, uid } of waiting) {
      const found = maps.idOf('parsed_invoices', uid);
      if (found !== null) place.run(found, id);
    }
  }
}
