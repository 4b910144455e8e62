/** Writing a company's row of a payroll table. The keys of `columns` become SQL: never spread a record from outside. */
import { randomUUID } from 'node:crypto';
import { savedFrom } from '#core/sharing/opened';
import { databaseNow, sql } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { idOf, text, textOrNull } from '#shared/values';

type Table = `payroll_${string}`;
export type Columns = Record<string, string | number | null>;

/** Answers the new row's id. Other devices give rows other ids, and know them by their uid; a run by its month. */
export function insertRow(table: Table, mcId: number, given: Columns): number {
  const columns = table === 'payroll_runs' ? given : { vault_uid: randomUUID(), ...given };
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

/** Other devices know the payroll company by its uid. One that does not exist stays as it is named, and is refused. */
function portable(columns: Columns): Columns {
  if (!columns.provider_id) return columns;
  const uid = sql<string>('SELECT vault_uid FROM payroll_providers WHERE id = ?').pluck().get(columns.provider_id);
  return { ...columns, provider_id: uid ?? columns.provider_id };
}

function local(columns: Columns): Columns {
  if (!columns.provider_id) return columns;
  const id = sql<number>('SELECT id FROM payroll_providers WHERE vault_uid = ?').pluck().get(columns.provider_id);
  return { ...columns, provider_id: id ?? columns.provider_id };
}

interface Form<Input> {
  input: Input & { id?: unknown; opened?: Input | null };
  /** The row that the form names, as forms are given it. */
  stored: Input | null;
  columnsOf(input: Input): Columns;
}

/** What a form is to write. Others may have changed the row while it was open, and what it left as it was stays theirs. */
export function formColumns<Input>(table: Table, mcId: number, { input, stored, columnsOf }: Form<Input>): Columns {
  const typed = columnsOf(input);
  if (!stored || !input.opened) return typed;
  const uid = sql<string>(`SELECT vault_uid FROM ${table} WHERE id = ?`).pluck().get(idOf(input.id));
  const [opened, now] = [input.opened, stored].map((row) => portable(columnsOf(row)));
  const thing = { companyUid: companyUidOf(mcId), kind: table, object: text(uid) };
  const saved = savedFrom(thing, { opened, typed: portable(typed), now });
  const asStored = (value: unknown) => (typeof value === 'number' ? value : textOrNull(value));
  return local(Object.fromEntries(Object.keys(typed).map((column) => [column, asStored(saved[column])])));
}

/** Saves a whole form. One whose row others have deleted meanwhile makes it again. Answers the row's id. */
export function saveForm<Input>(table: Table, mcId: number, form: Form<Input>): number {
  const { id, opened } = form.input;
  return saveRow(table, mcId, opened && !form.stored ? null : id, formColumns(table, mcId, form));
}

/** Saves into a table that has `updated_at`: a new row without an id, else the row named. Answers the id. */
export function saveRow(table: Table, mcId: number, id: unknown, columns: Columns): number {
  if (!id) return insertRow(table, mcId, columns);
  updateRow(table, mcId, idOf(id), { ...columns, updated_at: databaseNow() });
  return idOf(id);
}
