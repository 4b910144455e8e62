/** How a migration step finds out whether it still has work to do. */
import type { Connection } from '../db';

/** Column names with their declarations, such as `attempts: 'INTEGER NOT NULL DEFAULT 0'`. */
export type Columns = Record<string, string>;

/** Empty when the table does not exist. */
function columnNames(connection: Connection, table: string): Set<string> {
  return new Set(connection.prepare<[string], string>('SELECT name FROM pragma_table_info(?)').pluck().all(table));
}

/**
 * Has the next pull read the table's part of the vault again: colleagues whose release had the columns first may have filled them.
 */
function readAgain(connection: Connection, table: string): void {
  if (columnNames(connection, 'vault_state').size === 0) return;
  connection
    .prepare(
      `UPDATE vault_state SET merged_parts =
         (SELECT json_group_object(key, value) FROM json_each(merged_parts) WHERE instr(key, ?) = 0)
       WHERE json_valid(merged_parts)`,
    )
    .run(`/${table}/`);
}

/**
 * Adds the columns that the table lacks. The table has to be there: a new computer would go through its first run without
 * them. `followUp` runs only in the launch that adds a column, and in the same transaction, since a later launch could not
 * tell that it was missed.
 */
export function addColumns(connection: Connection, table: string, columns: Columns, followUp?: string): void {
  const present = columnNames(connection, table);
  const missing = Object.entries(columns).filter(([name]) => !present.has(name));
  if (present.size === 0) throw new Error(`The table ${table} does not exist yet.`);
  if (missing.length === 0) return;
  connection.transaction(() => {
    for (const [name, declaration] of missing)
      connection.exec(`ALTER TABLE ${table} ADD COLUMN ${name} ${declaration}`);
    readAgain(connection, table);
    if (followUp) connection.exec(followUp);
  })();
}

/** Adds an index that earlier releases did not have. `settle` first clears the rows that repeat its key. */
export function addUniqueIndex(connection: Connection, name: string, on: string, settle: string): void {
  if (connection.prepare("SELECT 1 FROM sqlite_schema WHERE type = 'index' AND name = ?").get(name)) return;
  connection.transaction(() => {
    connection.exec(settle);
    connection.exec(`CREATE UNIQUE INDEX ${name} ON ${on}`);
  })();
}

/** Runs a data repair once in the life of a database, and marks it done in `app_meta`. */
export function repairOnce(connection: Connection, marker: string, repair: string): void {
  if (connection.prepare('SELECT 1 FROM app_meta WHERE key = ?').get(marker)) return;
  connection.transaction(() => {
    connection.exec(repair);
    connection.prepare("INSERT INTO app_meta (key, value) VALUES (?, '1')").run(marker);
  })();
}
