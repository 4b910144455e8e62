/** The files behind documents and transaction links. */
import { rmSync } from 'node:fs';
import { extname } from 'node:path';
import { isInside, userDataPath } from '#core/base/files';
import { log } from '#core/base/log';
import { sql } from '#core/store/db';
import { errorText } from '#shared/errors';

export const UNKNOWN_MIME = 'application/octet-stream';

/** Of two endings for one type, the first is the usual one. */
export const MIME_BY_EXTENSION: ReadonlyMap<string, string> = new Map([
  ['.pdf', 'application/pdf'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.png', 'image/png'],
  ['.webp', 'image/webp'],
  ['.heic', 'image/heic'],
  ['.gif', 'image/gif'],
]);

export function mimeFor(path: string, fallback = UNKNOWN_MIME): string {
  return MIME_BY_EXTENSION.get(extname(path).toLowerCase()) ?? fallback;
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
