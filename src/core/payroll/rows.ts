/** Writing a company's row of a payroll table. The keys of `columns` become SQL: never spread a record from outside. */
import { databaseNow, sql } from '#core/store/db';
import { idOf } from '#shared/values';

type Table = `payroll_${string}`;
type Columns = Record<string, string | number | null>;

/** Answers the new row's id. */
export function insertRow(table: Table, mcId: number, columns: Columns): number {
  const names = Object.keys(columns);
  const values = names.map((name) => `@${name}`);
  const insert = sql(`INSERT INTO ${table} (managed_client_id, ${names.join()}) VALUES (@mcId, ${values.join()})`);
  return Number(insert.run({ ...columns, mcId }).lastInsertRowid);
}

/** Changes nothing when the company has no such row. */
export function updateRow(table: Table, mcId: number, id: number, columns: Columns): void {
  const assignments = Object.keys(columns).map((name) => `${name} = @${name}`);
  const update = sql(`UPDATE ${table} SET ${assignments.join()} WHERE managed_client_id = @mcId AND id = @id`);
  update.run({ ...columns, mcId, id });
}

export function deleteRow(table: Table, mcId: number, id: number): void {
  sql(`DELETE FROM ${table} WHERE managed_client_id = ? AND id = ?`).run(mcId, id);
}

/** Whether one of the company's rows has that id in the column. */
export function isNamedIn(table: Table, column: `${string}_id`, mcId: number, id: number): boolean {
  return sql(`SELECT 1 FROM ${table} WHERE managed_client_id = ? AND ${column} = ?`).get(mcId, id) !== undefined;
}

/** Saves a form into a table that has `updated_at`: a new row without an id, else the row named. Answers the id. */
export function saveRow(table: Table, mcId: number, id: unknown, columns: Columns): number {
  if (!id) return insertRow(table, mcId, columns);
  updateRow(table, mcId, idOf(id), { ...columns, updated_at: databaseNow() });
  return idOf(id);
}
