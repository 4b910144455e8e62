/** Finds and writes the local twin of an incoming row. Names in this SQL are the specs' or the schema's own. */
import { keepPayeeAccount } from '#core/documents/ingest/write-reading';
import { placeholders, sql } from '#core/store/db';
import { type JsonRecord, text, textOrNull } from '#shared/values';
import { targetOf } from '../maps';
import { isEmpty } from '../parts';
import { isLiveKey } from '../shadow';
import { columnsOf, DOCUMENTS, inList } from '../tables';
import { BANK, type TableSpec } from '../tables/specs';
import { VIRTUAL } from '../tables/virtual';
import type { Merge, Origin } from './merge';

export interface LocalRow {
  /** Null in a virtual table. */
  rowid: number | null;
  row: JsonRecord;
}

function bindable(value: unknown): unknown {
  if (typeof value === 'boolean') return Number(value);
  return typeof value === 'object' && value !== null ? JSON.stringify(value) : (value ?? null);
}

/** The oldest first. Never a row of another company, even where a key is unique on the whole device. */
export function rowsWhere({ ctx }: Merge, spec: TableSpec, condition: string, values: unknown[]): LocalRow[] {
  // The plus keeps the planner from walking all the company's rows when the condition has an index of its own.
  const ofCompany = spec.mcCol ? `AND +${spec.mcCol} IN (${inList(ctx.mcIds)})` : '';
  return sql<JsonRecord>(`SELECT rowid AS __rowid, * FROM ${spec.table} WHERE ${condition} ${ofCompany}`)
    .all(...values.map(bindable))
    .map(({ __rowid, ...row }) => ({ rowid: Number(__rowid), row }))
    .sort((left, right) => left.rowid - right.rowid);
}

/** An empty value matches a column that is null or empty. */
function rowsLike(merge: Merge, spec: TableSpec, columns: readonly string[], values: JsonRecord): LocalRow[] {
  if (columns.some((column) => !columnsOf(spec.table).has(column) || values[column] === undefined)) return [];
  const terms = columns.map((column) => (isEmpty(values[column]) ? `coalesce(${column}, '') = ''` : `${column} = ?`));
  const bound = columns.map((column) => values[column]).filter((value) => !isEmpty(value));
  return rowsWhere(merge, spec, terms.join(' AND '), bound);
}

/** The row with the same identity. */
function findExactly(merge: Merge, { spec, mcId }: Origin, values: JsonRecord): LocalRow | null {
  const virtual = VIRTUAL.get(spec.table);
  if (virtual) {
    const row = virtual.find(mcId, values);
    return row && { rowid: null, row };
  }
  if (spec.find.some((column) => isEmpty(values[column]))) return null;
  return rowsLike(merge, spec, spec.find, values)[0] ?? null;
}

/** A row that looks the same, and is not known to be another row of the vault. */
function findLookalike(merge: Merge, spec: TableSpec, columns: readonly string[], values: JsonRecord) {
  if (columns.every((column) => column === spec.mcCol || isEmpty(values[column]))) return undefined;
  const hasGaps = columns.some((column) => isEmpty(values[column]));
  const isAnotherRow = (uid: string) =>
    merge.arriving.get(spec.table)?.has(uid) || (hasGaps && isLiveKey(merge.ctx.uid, spec.table, uid));
  return rowsLike(merge, spec, columns, values).find(({ row }) => !isAnotherRow(text(row.vault_uid)));
}

/** `values` holds the managed client, as those of `toLocal` do. */
export function findLocal(merge: Merge, origin: Origin, values: JsonRecord): LocalRow | null {
  const exact = findExactly(merge, origin, values);
  if (exact) return exact;
  for (const columns of origin.spec.fallback ?? []) {
    const lookalike = findLookalike(merge, origin.spec, columns, values);
    if (lookalike) return lookalike;
  }
  return null;
}

export function findByKey(merge: Merge, origin: Origin, key: string): LocalRow | null {
  const { spec, mcId } = origin;
  const pieces = key.split('|');
  const values: JsonRecord = spec.mcCol ? { [spec.mcCol]: mcId } : {};
  for (const [index, field] of spec.key.entries()) {
    if (field === BANK) continue;
    // The last field may hold the separator itself.
    const piece = index === spec.key.length - 1 ? pieces.slice(index).join('|') : pieces[index];
    const reference = spec.refs?.[field];
    values[field] = reference && reference.kind !== 'file' ? merge.maps.idOf(targetOf(reference), piece) : piece;
  }
  return findExactly(merge, origin, values);
}

/** The same thing, made on two devices before they shared a vault, becomes one row under the vault's uid. */
export function takeVaultUid({ maps }: Merge, { table }: TableSpec, local: LocalRow, vaultUid: unknown): LocalRow {
  if (!columnsOf(table).has('vault_uid') || !text(vaultUid) || vaultUid === local.row.vault_uid) return local;
  const update = sql(`UPDATE OR IGNORE ${table} SET vault_uid = ? WHERE rowid = ?`);
  if (update.run(text(vaultUid), local.rowid).changes === 0) return local;
  const row: JsonRecord = { ...local.row, vault_uid: vaultUid };
  maps.learn(table, row.id, row);
  return { ...local, row };
}

/** Inserts the values, or writes them over the local row. Answers the row's id where its table has ids. */
export function writeRow({ spec, mcId }: Origin, values: JsonRecord, local: LocalRow | null): number | null {
  const { table } = spec;
  const virtual = VIRTUAL.get(table);
  if (virtual) {
    virtual.write(mcId, values);
    return null;
  }
  const known = columnsOf(table);
  const columns = Object.keys(values).filter((column) => column !== 'id' && known.has(column));
  const names = columns.map((column) => `"${column}"`).join(', ');
  const bound = columns.map((column) => bindable(values[column]));
  if (!local) {
    const { lastInsertRowid } = sql(`INSERT INTO ${table} (${names}) VALUES (${placeholders(bound)})`).run(...bound);
    return known.has('id') ? Number(lastInsertRowid) : null;
  }
  if (columns.length > 0) {
    if (table === DOCUMENTS) keepPayeeAccount(Number(local.row.id), textOrNull(values.parsed_json));
    sql(`UPDATE ${table} SET (${names}) = (${placeholders(bound)}) WHERE rowid = ?`).run(...bound, local.rowid);
  }
  return known.has('id') ? Number(local.row.id) : null;
}

export function deleteRow({ table }: TableSpec, { rowid }: LocalRow): void {
  sql(`DELETE FROM ${table} WHERE rowid = ?`).run(rowid);
}
