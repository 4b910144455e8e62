/**
 * The app can end, or the person sign out, while a file is still being added. Copies of such files wait here for the next
 * launch, or for whoever signs in next.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { attempt } from '#core/base/background';
import { removePath, writeFileAtomic } from '#core/base/files';
import { inThisRun, perRun } from '#core/base/lifecycle';
import { loadSession } from '#core/identity/session-store';
import { clientFolder } from '#core/store/managed-clients';
import { readPaper } from './files';

type Destination = 'documents' | 'bills' | 'payments';

/** The folders of the files that are being added. */
const current = perRun(() => new Set<string>());

const folderOf = (mcId: number, destination: Destination) => clientFolder(mcId, 'adding', destination);

/** Does the work, which ends with each file added or the person told why not. */
export async function keptMeanwhile<Result>(
  mcId: number,
  destination: Destination,
  paths: readonly string[],
  work: () => Promise<Result>,
): Promise<Result> {
  const id = randomUUID();
  const signedInAt = loadSession()?.signedInAt;
  const folder = join(folderOf(mcId, destination), id);
  current().add(id);
  for (const [index, path] of paths.entries()) {
    await attempt(`[documents] keeping ${basename(path)} while it is added`, async () => {
      const bytes = await readPaper(path);
      writeFileAtomic(join(folder, `${index}`, basename(path)), bytes);
    });
  }
  return inThisRun(work()).finally(async () => {
    const wasCutOff = loadSession()?.signedInAt !== signedInAt;
    if (!wasCutOff) await attempt('[documents] removing added copies', () => removePath(folder));
    current().delete(id);
  });
}

/** What was not finished. Whoever takes a file up moves or removes it. */
export function leftUnfinished(mcId: number, destination: Destination): string[] {
  const folder = folderOf(mcId, destination);
  if (!existsSync(folder)) return [];
  return readdirSync(folder)
    .filter((id) => !current().has(id))
    .flatMap((id) => readdirSync(join(folder, id), { recursive: true, withFileTypes: true }))
    .flatMap((entry) => (entry.isFile() ? join(entry.parentPath, entry.name) : []));
}
