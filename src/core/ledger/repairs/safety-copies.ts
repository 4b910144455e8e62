/** Reads transactions out of the whole copies of the database that were written before risky changes. */
import { constants, copyFileSync, existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { removePath, userDataPath } from '#core/base/files';
import { log } from '#core/base/log';
import { temporaryPath } from '#core/base/temporary-files';
import { COPIES_KEPT } from '#core/store/backups';
import { db } from '#core/store/db';
import { now } from '#shared/clock';
import { errorText } from '#shared/errors';
import type { TransactionRow } from '../transactions';

export interface SafetyCopy {
  name: string;
  path: string;
  /**
   * Milliseconds since the epoch, or 0 when neither the name nor the file tells, which sorts the
   * copy last.
   */
  writtenAt: number;
}

export type RowKey = Pick<TransactionRow, 'managed_client_id' | 'transfer_id'>;

/** A copy from before there were categories lacks those two columns. */
export type CopiedRow = Pick<TransactionRow, 'data' | 'amount' | 'currency' | 'direction'> &
  Partial<Pick<TransactionRow, 'category' | 'category_source'>>;

const SCHEMA = 'txn_repair_bk';
const TIME_IN_NAME = /(\d{4}-\d\d-\d\d)T(\d\d)-(\d\d)-(\d\d)-(\d{3})Z/;

function timeOf(name: string, path: string): number {
  // The name has hyphens where an ISO time has colons and a dot: "2024-05-01T10-20-30-123Z" is
  // parsed as "2024-05-01T10:20:30.123Z". A name without such a time parses to NaN, and the file's
  // modification time counts instead.
  const named = Date.parse(TIME_IN_NAME.exec(name)?.[0].replace(TIME_IN_NAME, '$1T$2:$3:$4.$5Z') ?? '');
  return named || (statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0);
}

/** Newest first. */
export function newestSafetyCopies(): SafetyCopy[] {
  const folder = userDataPath('backups');
  return (existsSync(folder) ? readdirSync(folder) : [])
    .filter((name) => name.endsWith('.db'))
    .map((name) => ({ name, path: join(folder, name), writtenAt: timeOf(name, join(folder, name)) }))
    .sort((one, other) => other.writtenAt - one.writtenAt)
    .slice(0, COPIES_KEPT);
}

function readAttached<Key extends RowKey>(keys: readonly Key[]): Map<Key, CopiedRow> {
  // Keyed by the caller's own key objects: a lookup needs the same object, an equal one finds
  // nothing.
  const found = new Map<Key, CopiedRow>();
  // Preparing the select below would throw for a copy without this table, so such a copy counts as
  // holding none of the rows.
  const hasTable = db().prepare(`SELECT 1 FROM ${SCHEMA}.sqlite_schema WHERE name = 'bank_transactions'`).get();
  if (!hasTable) return found;
  const select = db().prepare<unknown[], CopiedRow>(
    `SELECT * FROM ${SCHEMA}.bank_transactions WHERE managed_client_id = ? AND transfer_id = ?`,
  );
  for (const key of keys) {
    const row = select.get(key.managed_client_id, key.transfer_id);
    if (row) found.set(key, row);
  }
  return found;
}

/** The rows that the copy holds; none when it cannot be read. A clone is opened, so that the copy stays as it is. */
export function rowsInCopy<Key extends RowKey>(copy: SafetyCopy, keys: readonly Key[]): Map<Key, CopiedRow> {
  const clone = temporaryPath(`txn-repair-${now()}.db`);
  try {
    // Fails if the clone's path is already taken. Where the file system cannot clone, a plain copy
    // is made.
    copyFileSync(copy.path, clone, constants.COPYFILE_FICLONE | constants.COPYFILE_EXCL);
    db().prepare(`ATTACH ? AS ${SCHEMA}`).run(clone);
    try {
      return readAttached(keys);
    } finally {
      // Runs even when reading throws: the schema name is fixed, so a clone left attached would
      // block the next ATTACH. It also has to come before the outer finally deletes the file.
      db().exec(`DETACH ${SCHEMA}`);
    }
  } catch (error) {
    log.warn(`[txn-repair] ${copy.name} not read — ${errorText(error, 160)}`);
    return new Map();
  } finally {
    // The empty ending is the clone itself; the others are side files that SQLite may have put
    // beside it.
    for (const ending of ['', '-wal', '-shm', '-journal']) removePath(clone + ending);
  }
}
