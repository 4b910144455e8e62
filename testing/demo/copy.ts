/** Moves a prepared computer into a folder of its own. */
import { createHash } from 'node:crypto';
import { cpSync, existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import { keychainFile } from '#sandbox/addon/env';

/** The database names its files by their whole paths. */
function repointFiles(userData: string, earlier: string): void {
  const database = new Database(join(userData, 'quendrill.db'));
  const columns = database.prepare<[], { owner: string; name: string }>(`
    SELECT tables.name AS owner, columns.name FROM sqlite_schema AS tables, pragma_table_info(tables.name) AS columns
    WHERE tables.type = 'table' AND (columns.name LIKE '%path%' OR columns.name = 'value')
  `);
  database.transaction(() => {
    for (const { owner, name } of columns.all()) {
      database
        .prepare(
          `UPDATE "${owner}" SET "${name}" = replace("${name}", @earlier, @userData) WHERE instr("${name}", @earlier)`,
        )
        .run({ earlier, userData });
    }
  })();
  database.close();
}

/** The key under which the test host sealed that computer's secrets, in base64. */
export function storageKeyOf(computer: string): string {
  return createHash('sha256').update(computer).digest('base64');
}

export function copyComputer(computer: string, userData: string): void {
  const earlier = join(computer, 'userData');
  cpSync(earlier, userData, { recursive: true });
  if (existsSync(keychainFile(computer))) cpSync(keychainFile(computer), keychainFile(dirname(userData)));
  repointFiles(userData, earlier);
}
