import { open } from 'node:fs/promises';
import { db } from './db';

/**
 * Resolves when all that has been committed would outlive a power cut. A commit alone does not wait for the disk: the last
 * ones before a power cut can be lost. Call it where the outside world is about to act on what was written.
 */
export async function bringToDisk(): Promise<void> {
  // The database makes the log with its first read, and syncs its own file before the log begins anew.
  const log = await open(`${db().name}-wal`, 'r+');
  try {
    await log.datasync();
  } finally {
    await log.close();
  }
}
