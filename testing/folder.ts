import { mkdtempSync, rmSync, statfsSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { readTextFile } from '#core/base/files';

const IN_MEMORY = '/dev/shm';
const ROOM_NEEDED = 2 ** 30;

/** In memory where the system has room there: a core waits for the disk at every durable write. */
function parentFolder(): string {
  const mount = readTextFile('/proc/mounts')
    ?.split('\n')
    .findLast((line) => line.includes(` ${IN_MEMORY} `));
  if (!mount || mount.includes('noexec')) return tmpdir();
  const { bavail, bsize } = statfsSync(IN_MEMORY);
  return bavail * bsize > ROOM_NEEDED ? IN_MEMORY : tmpdir();
}

/** A folder that is removed when the test ends. */
export function temporaryFolder(): string {
  const folder = mkdtempSync(join(parentFolder(), 'thistlecomb-test-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 3 }));
  return folder;
}
