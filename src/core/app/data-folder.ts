/** The user-data folder belongs to one running copy of the app, and must be fit for use before anything starts. */
import { accessSync, constants } from 'node:fs';
import Database from 'better-sqlite3';
import { userDataPath } from '#core/base/files';
import { LONGEST_QUIT_MS, onStop } from '#core/base/lifecycle';
import { assertDatabaseOpens } from '#core/store/db';
import { errorCode } from '#shared/errors';

const LOCK_FILE = 'running.lock';

/** A copy that is quitting, or making way for its update, sends what it has and then needs a moment to let go. */
const LOCK_WAIT_MS = LONGEST_QUIT_MS + 1000;

/** Node cannot lock a file, but SQLite can, and the system lifts that lock however the process ends. */
function takeLock(): boolean {
  const lock = new Database(userDataPath(LOCK_FILE), { timeout: LOCK_WAIT_MS });
  onStop(() => lock.close());
  try {
    lock.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE');
    return true;
  } catch (error) {
    if (errorCode(error) === 'SQLITE_BUSY') return false;
    throw error;
  }
}

/** False while another copy has the folder. Throws when it cannot be written, or its database does not open. */
export function claimDataFolder(): boolean {
  accessSync(userDataPath(), constants.W_OK);
  if (!takeLock()) return false;
  assertDatabaseOpens();
  return true;
}
