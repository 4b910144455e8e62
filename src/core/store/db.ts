import Database from 'better-sqlite3';
import { userDataPath } from '#core/app/files';
import { onStop } from '#core/app/lifecycle';
import { log } from '#core/app/log';
import { now } from '#shared/clock';
import { errorText } from '#shared/errors';
import { migrate } from './migrations';

export type Connection = Database.Database;
export type Statement<Row> = Database.Statement<unknown[], Row>;

const DATABASE_FILE = 'quendrill.db';

/** Queries built at run time (filters, id lists) would otherwise grow the cache without end. */
const MAX_CACHED_STATEMENTS = 2000;

let connection: Connection | null = null;
const statements = new Map<string, Statement<unknown>>();

/**
 * The one connection, opened and migrated on first use. When a migration fails the first caller gets the error and
 * later ones get the database as the failed step left it; the next launch tries again.
 */
export function db(): Connection {
  if (connection) return connection;
  connection = new Database(userDataPath(DATABASE_FILE));
  onStop(closeDb);
  try {
    // The database stamps rows itself, and must do so by the same clock as everything else.
    connection.function('current_timestamp', databaseNow);
    connection.pragma('journal_mode = WAL');
    connection.pragma('foreign_keys = ON');
    // A nested transaction journals every page that it changes, and the sync log opens one for each entry.
    connection.pragma('temp_store = MEMORY');
    // A long log writes all over its indexes. With the defaults each page is read and checkpointed again and again.
    connection.pragma('cache_size = -49152');
    connection.pragma('wal_autocheckpoint = 16000');
    migrate(connection);
  } catch (error) {
    log.error(`[db] migration failed — ${errorText(error)}`);
    throw error;
  }
  return connection;
}

/** The next `db()` opens the file again. */
export function closeDb(): void {
  statements.clear();
  connection?.close();
  connection = null;
}

/** The current time as `CURRENT_TIMESTAMP` writes it: UTC, "YYYY-MM-DD HH:MM:SS". */
export function databaseNow(): string {
  return databaseTime(now());
}

/** A time as the database writes it. */
export function databaseTime(ms: number): string {
  return new Date(ms).toISOString().slice(0, 19).replace('T', ' ');
}

/** The statement for this text, prepared once. Call it where it is used; a kept statement dies with its connection. */
export function sql<Row = unknown>(text: string): Statement<Row> {
  let statement = statements.get(text);
  // A statement that is being iterated cannot run a second time.
  if (!statement || statement.busy) {
    if (statements.size >= MAX_CACHED_STATEMENTS) statements.clear();
    statement = db().prepare(text);
    statements.set(text, statement);
  } else if (statement.reader) {
    // `pluck()` sticks to a statement, and the last caller's choice is not this one's.
    statement.pluck(false);
  }
  return statement as Statement<Row>;
}

/** Runs synchronous work as one transaction: all of its writes or, when it throws, none. Transactions nest. */
export function transaction<Result>(work: () => Result): Result {
  return db().transaction(work)();
}

/** "?, ?, ?" for a short list of values. Bind a long list as one JSON text: `IN (SELECT value FROM json_each(?))`. */
export function placeholders(values: readonly unknown[]): string {
  return values.map(() => '?').join(', ');
}
