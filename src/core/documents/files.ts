/** The files behind documents and transaction links. */
import { existsSync, rmSync } from 'node:fs';
import { basename, extname, join } from 'node:path';
import { isInside, readUpTo, safeFileName, userDataPath } from '#core/base/files';
import { log } from '#core/base/log';
import { sql } from '#core/store/db';
import { clientFolder } from '#core/store/managed-clients';
import { now } from '#shared/clock';
import { errorText } from '#shared/errors';

export const UNKNOWN_MIME = 'application/octet-stream';

/** The network service takes no larger file, so colleagues would never hear of the document. */
export const MOST_BYTES = 25 * 1024 * 1024;

/** Of two endings for one type, the first is the usual one. */
export const MIME_BY_EXTENSION: ReadonlyMap<string, string> = new Map([
  ['.pdf', 'application/pdf'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.jfif', 'image/jpeg'],
  ['.png', 'image/png'],
  ['.webp', 'image/webp'],
  ['.heic', 'image/heic'],
  ['.heif', 'image/heic'],
  ['.gif', 'image/gif'],
]);

/** The content of a paper that a person adds. Throws a sentence for one that colleagues could not be sent. */
export async function readPaper(path: string): Promise<Buffer> {
  const bytes = await readUpTo(MOST_BYTES, path);
  if (!bytes) throw new Error('The file is too large (25 MB at most) — scan it at a lower resolution, or split it.');
  if (bytes.length === 0) throw new Error('The file is empty — save it again, and add that.');
  return bytes;
}

export function mimeFor(path: string, fallback = UNKNOWN_MIME): string {
  return MIME_BY_EXTENSION.get(extname(path).toLowerCase()) ?? fallback;
}

/** Where a copy of the file can lie. The name begins with the time; when that name is taken, with the next free millisecond. */
export function freeCopyPath(mcId: number, pickedPath: string): string {
  const name = safeFileName(basename(pickedPath));
  for (let stamp = now(); ; stamp++) {
    const path = join(clientFolder(mcId, 'invoices'), `${stamp}-${name}`);
    if (!existsSync(path)) return path;
  }
}

function isNamedByARow(path: string): boolean {
  const naming = sql(`
    SELECT 1 FROM parsed_invoices WHERE file_path = @path
    UNION ALL SELECT 1 FROM transaction_links WHERE file_path = @path
    UNION ALL SELECT 1 FROM lanternwick_uploads WHERE file_path = @path
  `);
  return naming.get({ path }) !== undefined;
}

/**
 * Deletes a kept copy after its row has gone. A file outside the user-data directory is the person's own, and one that
 * another row names is still needed: both stay.
 */
export function removeKeptFile(path: string | null): void {
  if (!path || !isInside(userDataPath(), path) || isNamedByARow(path)) return;
  try {
    rmSync(path, { force: true });
  } catch (error) {
    log.warn(`[documents] a kept file was not deleted — ${errorText(error, 200)}`);
  }
}
