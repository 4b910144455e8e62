/**
 * The moves that a merge is made of, for rows of any table. No row is lost: one that cannot stand beside its twin is
 * set aside in the merge log. Table and column names come from our own code or from the schema, never from outside.
 */
import { isDeepStrictEqual } from 'node:util';
import { sql } from '#core/store/db';
import type { JsonRecord } from '#shared/values';

export interface Merge {
  keep: number;
  drop: number;
  /** Whether the dropped client has the connection uid that stays. Its rows are then those that the vault knows. */
  dropIsCanonical: boolean;
  /** By table: rows that moved over, and rows that the kept client had already. */
  moved: Record<string, number>;
  same: Record<string, number>;
  setAside: { table: string; row: JsonRecord; why: string }[];
}

export interface Row {
  rowId: number;
  /** Every column but `id` and `managed_client_id`, which say only where the row is kept. */
  values: JsonRecord;
}

export function count(tally: Record<string, number>, table: string, rows = 1): void {
  if (rows > 0) tally[table] = (tally[table] ?? 0) + rows;
}

export function hasColumns(table: string, names: readonly string[]): boolean {
  const columns = sql<string>('SELECT name FROM pragma_table_info(?)').pluck().all(table);
  return names.every((name) => columns.includes(name));
}

function valuesOf({ id: _id, managed_client_id: _owner, ...values }: JsonRecord): JsonRecord {
  return values;
}

export function rowsWhere(table: string, condition: string, ...params: unknown[]): Row[] {
  return sql<JsonRecord & { row_id: number }>(`SELECT rowid AS row_id, * FROM "${table}" WHERE ${condition}`)
    .all(...params)
    .map(({ row_id, ...columns }) => ({ rowId: row_id, values: valuesOf(columns) }));
}

export function rowsOf(table: string, mcId: number): Row[] {
  return rowsWhere(table, 'managed_client_id = ? ORDER BY rowid', mcId);
}

/** The kept client's row with the same values in the key columns, a null being equal to a null. */
export function twinOf(merge: Merge, table: string, keys: readonly string[], row: Row): Row | undefined {
  const condition = ['managed_client_id = ?', ...keys.map((key) => `"${key}" IS ?`)].join(' AND ');
  return rowsWhere(table, condition, merge.keep, ...keys.map((key) => row.values[key]))[0];
}

export function differ(one: Row, other: Row, ignored: readonly string[] = []): boolean {
  const compared = Object.keys(one.values).filter((column) => !ignored.includes(column));
  return compared.some((column) => !isDeepStrictEqual(one.values[column], other.values[column]));
}

export function setAside(merge: Merge, table: string, { values }: Pick<Row, 'values'>, why: string): void {
  merge.setAside.push({ table, row: values, why });
}

export function deleteRow(table: string, { rowId }: Row): void {
  sql(`DELETE FROM "${table}" WHERE rowid = ?`).run(rowId);
}

export function moveRow(merge: Merge, table: string, { rowId }: Row): void {
  sql(`UPDATE "${table}" SET managed_client_id = ? WHERE rowid = ?`).run(merge.keep, rowId);
}

/** Gives the row those of `values` that are its columns, except its keys. */
export function overwrite(table: string, row: Row, values: JsonRecord, keys: readonly string[]): void {
  const columns = Object.keys(row.values).filter((column) => column in values && !keys.includes(column));
  if (columns.length === 0) return;
  const assignments = columns.map((column) => `"${column}" = ?`).join(', ');
  sql(`UPDATE "${table}" SET ${assignments} WHERE rowid = ?`).run(
    ...columns.map((column) => values[column]),
    row.rowId,
  );
}

/** Moves those of the dropped client's rows that no unique rule of the table holds back. */
export function moveWhatFits(merge: Merge, table: string): void {
  const update = sql(`UPDATE OR IGNORE "${table}" SET managed_client_id = ? WHERE managed_client_id = ?`);
  count(merge.moved, table, update.run(merge.keep, merge.drop).changes);
}

/** Deletes the rows that still have the value in that column, and sets each aside. */
export function setAsideRest(merge: Merge, table: string, column: string, value: number, why: string): void {
  for (const row of sql<JsonRecord>(`DELETE FROM "${table}" WHERE "${column}" = ? RETURNING *`).all(value)) {
    setAside(merge, table, { values: valuesOf(row) }, why);
  }
}
