import { join } from 'node:path';
import { ensureDir, userDataPath } from '#core/base/files';
import { nowIso } from '#shared/clock';
import type { Connection } from './db';

/**
 * Copies the whole database to `backups/quendrill-before-<occasion>-<time>.db` and answers the path.
 * It cannot run inside a transaction.
 */
export function writeBackup(connection: Connection, occasion: string): string {
  const folder = ensureDir(userDataPath('backups'));
  const path = join(folder, `quendrill-before-${occasion}-${nowIso().replace(/[:.]/g, '-')}.db`);
  connection.prepare('VACUUM INTO ?').run(path);
  return path;
}
