import { accessSync, constants, existsSync } from 'node:fs';
import Database from 'better-sqlite3';
import { defer } from '#core/base/background';
import { userDataPath } from '#core/base/files';
import { onStop } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { abandon, type Steps } from '#core/base/steps';
import { now } from '#shared/clock';
import { chunk } from '#shared/collections';
import { errorText, isOfDisk } from '#shared/errors';
import { supplierKey } from '#shared/supplier-names';
import { folded } from '#shared/text';
import { textOrNull } from '#shared/values';
import { migrate } from './migrations';
import { logCarrier } from './write-ahead-log';

export type Connection = Database.Database;
export type Statement<Row> = Database.Statement<unknown[], Row>;

type Statements = Map<string, Statement<unknown>>;

const DATABASE_FILE = 'quendrill.db';

/** Queries built at run time (filters, id lists) would otherwise grow the cache without end. */
const MAX_CACHED_STATEMENTS = 2000;

let connection: Connection | null = null;
/** Runs its argument as a transaction. It is made once, since making one costs as much as a small write. */
let transact: ((work: () => unknown) => unknown) | null = null;
let carryLog: (() => void) | null = null;
const statements: Statements = new Map();

/** The rows that were written `uncounted`. */
let uncountedRows = 0;
/** The transactions that failed: what was worked out within one holds no longer. */
let undone = 0;

/** The snapshot whose step is running, if one is. */
let reading: { connection: Connection; statements: Statements; version: number } | null = null;
/** The oldest first: what was written since it began cannot be carried over before its end. */
const openSnapshots = new Set<object>();

function addFunctions(connection: Connection): void {
  // The database stamps rows itself, and must do so by the same clock as everything else.
  connection.function('current_timestamp', databaseNow);
  // `LIKE` takes "é", "É" and "E" for three letters, and banks write a name with any of them.
  connection.function('folded', { deterministic: true }, (value) =>
    typeof value === 'string' ? folded(value) : value,
  );
  connection.function('supplier_key', { deterministic: true }, (value) => supplierKey(textOrNull(value)) || null);
}

/**
 * The one connection, opened and migrated on first use. When a migration fails the first caller gets the error and
 * later ones get the database as the failed step left it; the next launch tries again. On a full disk nobody gets it: the
 * person can make room, and until then nothing may work with half of a release's columns.
 */
export function db(): Connection {
  if (connection) return connection;
  connection = new Database(userDataPath(DATABASE_FILE));
  onStop(closeDb);
  try {
    addFunctions(connection);
    connection.pragma('journal_mode = WAL');
    connection.pragma('foreign_keys = ON');
    // A nested transaction journals every page that it changes, and the sync log opens one for each entry.
    connection.pragma('temp_store = MEMORY');
    // A long sync log writes all over its indexes. With the default each page is read again and again.
    connection.pragma('cache_size = -32768');
    carryLog = logCarrier(connection);
    migrate(connection);
  } catch (error) {
    const reason = errorText(error);
    log.error(`[db] migration failed — ${reason}`);
    if (isOfDisk(reason)) closeDb();
    throw error;
  }
  return connection;
}

/** Throws when the stored database is damaged or may not be written. It changes nothing, and makes none. */
export function assertDatabaseOpens(): void {
  const path = userDataPath(DATABASE_FILE);
  if (!existsSync(path)) return;
  accessSync(path, constants.W_OK);
  const trial = new Database(path);
  try {
    trial.exec('SELECT count(*) FROM sqlite_schema');
  } finally {
    trial.close();
  }
}

/** The next `db()` opens the file again. */
export function closeDb(): void {
  statements.clear();
  connection?.close();
  connection = null;
  transact = null;
  carryLog = null;
  uncountedRows = 0;
  undone = 0;
}

/** The current time as `CURRENT_TIMESTAMP` writes it: UTC, "YYYY-MM-DD HH:MM:SS". */
export function databaseNow(): string {
  return databaseTime(now());
}

/** A time as the database writes it. */
export function databaseTime(ms: number): string {
  return new Date(ms).toISOString().slice(0, 19).replace('T', ' ');
}

function prepared(on: Connection, cache: Statements, text: string): Statement<unknown> {
  let statement = cache.get(text);
  // A statement that is being iterated cannot run a second time.
  if (!statement || statement.busy) {
    if (cache.size >= MAX_CACHED_STATEMENTS) cache.clear();
    statement = on.prepare(text);
    cache.set(text, statement);
  } else if (statement.reader) {
    // `pluck()` sticks to a statement, and the last caller's choice is not this one's.
    statement.pluck(false);
  }
  return statement;
}

/** The statement for this text, prepared once. Call it where it is used; a kept statement dies with its connection. */
export function sql<Row = unknown>(text: string): Statement<Row> {
  const live = prepared(db(), statements, text);
  const statement = reading && live.readonly ? prepared(reading.connection, reading.statements, text) : live;
  return statement as Statement<Row>;
}

function rowsWritten(): number {
  return Number(prepared(db(), statements, 'SELECT total_changes()').pluck().get());
}

const liveVersion = () => rowsWritten() - uncountedRows + undone;

/**
 * Grows with every row that is written, whoever writes it. While it stands still, so does what was worked out. In a snapshot it
 * is that of the snapshot's data.
 */
export function dataVersion(): number {
  return reading?.version ?? liveVersion();
}

/** For rows from which no figure is worked out, such as the settings. The data's version stays as it is. */
export function uncounted(write: () => void): void {
  const before = rowsWritten();
  try {
    write();
  } finally {
    uncountedRows += rowsWritten() - before;
  }
}

/**
 * For steps that read much while other work goes on writing. All their queries see the database as it was at the first
 * step, and may be iterated across pauses. What they write goes to the live database, so they do not see it;
 * each step's writes are one transaction there.
 */
export function* fromSnapshot<Result>(steps: Steps<Result>): Steps<Result> {
  const snapshot = {
    connection: new Database(db().name, { readonly: true }),
    statements: new Map(),
    version: liveVersion(),
  };
  openSnapshots.add(snapshot);
  try {
    addFunctions(snapshot.connection);
    // It reads most pages once, and several snapshots are open at a time.
    snapshot.connection.pragma('cache_size = -2048');
    // A transaction takes its view of the database with its first read.
    snapshot.connection.exec('BEGIN; SELECT 1 FROM sqlite_schema LIMIT 1');
    for (;;) {
      const outer = reading;
      reading = snapshot;
      let step: IteratorResult<void, Result>;
      try {
        step = transaction(() => steps.next());
      } finally {
        reading = outer;
      }
      if (step.done) return step.value;
      yield;
    }
  } finally {
    abandon(steps);
    snapshot.connection.close();
    const [oldest] = openSnapshots;
    openSnapshots.delete(snapshot);
    if (snapshot === oldest) defer('[db] looking at the log after a snapshot', () => carryLog?.());
  }
}

/** Runs synchronous work as one transaction: all of its writes or, when it throws, none. Transactions nest. */
export function transaction<Result>(work: () => Result): Result {
  transact ??= db().transaction((inner: () => unknown) => inner());
  try {
    const result = transact(work) as Result;
    if (openSnapshots.size === 0) carryLog?.();
    return result;
  } catch (error) {
    undone += 1;
    throw error;
  }
}

/** Works on the items with one transaction for each `size` of them, and pauses between the transactions. */
export function* writeInSteps<Item>(items: readonly Item[], size: number, work: (item: Item) => void): Steps {
  for (const [index, slice] of chunk(items, size).entries()) {
    if (index > 0) yield;
    transaction(() => {
      for (const item of slice) work(item);
    });
  }
}

/** "?, ?, ?" for a short list of values. Bind a long list as one JSON text: `IN (SELECT value FROM json_each(?))`. */
export function placeholders(values: readonly unknown[]): string {
  return values.map(() => '?').join(', ');
}
