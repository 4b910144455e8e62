/** Migrating an empty database takes longer than most tests do, so a process does it once and hands out copies. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { migrate } from '#core/store/migrations';

let migrated: Buffer | undefined;

function migrateEmpty(): Buffer {
  const connection = new Database(':memory:');
  migrate(connection);
  const bytes = connection.serialize();
  connection.close();
  return bytes;
}

/** Gives a new computer the database that its first launch would make. The core still runs every step on it. */
export function layEmptyDatabase(computer: string): void {
  migrated ??= migrateEmpty();
  const userData = join(computer, 'userData');
  mkdirSync(userData, { recursive: true });
  writeFileSync(join(userData, 'quendrill.db'), migrated);
}
