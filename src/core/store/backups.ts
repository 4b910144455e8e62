import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { ensureDir, removePath, userDataPath } from '#core/base/files';
import { nowIso } from '#shared/clock';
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
  connection.prepare('VACUUM INTO ?').run(path);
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
