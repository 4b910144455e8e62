import { existsSync, readdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { ensureDir, removePath, userDataPath } from '#core/base/files';
import { log } from '#core/base/log';
import { temporaryPath } from '#core/base/temporary-files';
import { nextTurn } from '#shared/async';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import type { Connection } from './db';

/** As many as are ever read again. Each is as large as the database, and each launch may write one. */
export const COPIES_KEPT = 12;

function pathOfCopy(occasion: string): string {
  const time = nowIso().replace(/[:.]/g, '-');
  return join(ensureDir(userDataPath('backups')), `${startOf(occasion)}${time}.db`);
}

const startOf = (occasion: string) => `quendrill-before-${occasion}-`;

function removeOldCopies(occasion: string): void {
  const folder = userDataPath('backups');
  const copies = readdirSync(folder).filter((name) => name.startsWith(startOf(occasion)));
  for (const name of copies.sort().slice(0, -COPIES_KEPT)) removePath(join(folder, name));
}

/**
 * Copies the whole database to `backups/quendrill-before-<occasion>-<time>.db` and answers the path. Of each occasion the
 * newest copies stay. It cannot run inside a transaction, and everything waits for it.
 */
export function writeBackup(connection: Connection, occasion: string): string {
  const path = pathOfCopy(occasion);
  try {
    connection.prepare('VACUUM INTO ?').run(path);
  } catch (error) {
    removePath(path);
    throw error;
  }
  removeOldCopies(occasion);
  return path;
}

/** The same in short steps, for when people are at work. */
export async function writeBackupInSteps(connection: Connection, occasion: string): Promise<string> {
  const path = pathOfCopy(occasion);
  try {
    await connection.backup(path);
  } catch (error) {
    removePath(path);
    throw error;
  }
  removeOldCopies(occasion);
  return path;
}

/** All that is ever read of a copy, for the managed clients that stay. */
function reduceCopy(path: string, staying: readonly number[]): void {
  const reduced = temporaryPath('reduced-copy.db');
  removePath(reduced);
  const connection = new Database(reduced);
  try {
    connection.prepare('ATTACH ? AS whole').run(path);
    connection.exec(`
      CREATE TABLE bank_transactions AS
        SELECT * FROM whole.bank_transactions WHERE managed_client_id IN (${staying.join(', ')});
      CREATE INDEX idx_bank_transactions_key ON bank_transactions (managed_client_id, transfer_id);
    `);
  } finally {
    connection.close();
  }
  renameSync(reduced, path);
}

/** For when a company has left this computer. A copy that cannot be reduced goes too: the company's data was to be removed. */
export async function leaveOnlyInCopies(staying: readonly number[]): Promise<void> {
  const folder = userDataPath('backups');
  if (staying.length === 0) removePath(folder);
  for (const name of existsSync(folder) ? readdirSync(folder) : []) {
    await nextTurn();
    try {
      reduceCopy(join(folder, name), staying);
    } catch (error) {
      log.warn(`[db] ${name} removed, as it could not be reduced — ${errorText(error, 160)}`);
      removePath(join(folder, name));
    }
  }
}
