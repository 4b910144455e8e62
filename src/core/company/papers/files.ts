/** The copies of a company's papers on this device. A paper can be large, so nothing here holds the event loop. */
import { createHash } from 'node:crypto';
import { createReadStream, existsSync } from 'node:fs';
import { copyFile, mkdir, rename, stat } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import type { Sender } from '#bridge/operations';
import { idSegment, isInside, safeFileName, unreadableWords, userDataPath } from '#core/base/files';
import { randomHex } from '#core/base/hash';
import { host } from '#core/base/host';
import { log } from '#core/base/log';
import { errorText } from '#shared/errors';

export const LONGEST_DOC_NAME = 160;

const PAPER_FILTER = { name: 'Documents', extensions: ['pdf', 'png', 'jpg', 'jpeg', 'webp', 'heic'] };

/** Null when the person cancels. */
export async function choosePaper(parent: Sender, title: string, filter = PAPER_FILTER): Promise<string | null> {
  const [path] = await host().dialogs.openFiles({ parent, title, filters: [filter] });
  return path || null;
}

export async function hashFile(path: string): Promise<string> {
  try {
    // A device or a pipe would be read for ever.
    if (!(await stat(path)).isFile()) throw new Error('Not a regular file');
    const hash = createHash('sha256');
    for await (const piece of createReadStream(path)) hash.update(piece);
    return hash.digest('hex');
  } catch (error) {
    throw new Error(unreadableWords(error), { cause: error });
  }
}

export function docRefFor(mcId: number, sha256: string): string {
  return `qd-company-${mcId}-${sha256.slice(0, 32)}`;
}

/** The name that the file was given, without what `keptName` puts before it. */
export function givenName(path: string): string {
  return basename(path).replace(/^[0-9a-f]{12}-/, '');
}

export function defaultDocName(path: string): string {
  const stem = givenName(path).replace(/\.[a-z0-9]+$/i, '');
  return stem.slice(0, LONGEST_DOC_NAME) || 'Company document';
}

export function isOnThisMac(path: string | null): path is string {
  return !!path && existsSync(path);
}

function keptName(path: string, sha256: string): string {
  const extension = extname(path);
  const stem = safeFileName(basename(path, extension), 'document');
  return `${sha256.slice(0, 12)}-${stem}${extension.toLowerCase().slice(0, 8)}`;
}

/** Copies the file into the company's folder and answers the copy's path; where that fails, the file's own. */
export async function keepCompanyFile(mcId: number, path: string, sha256: string): Promise<string> {
  const folder = userDataPath('managed-clients', idSegment(mcId), 'company');
  if (isInside(folder, path)) return path;
  const kept = join(folder, keptName(path, sha256));
  if (existsSync(kept)) return kept;
  try {
    await mkdir(folder, { recursive: true });
    // A copy under its final name is trusted from then on, so it gets that name only when it is whole.
    const partial = `${kept}.${randomHex(4)}.part`;
    await copyFile(path, partial);
    await rename(partial, kept);
    return kept;
  } catch (error) {
    log.warn(`[company] mc=${mcId}: a paper was not copied — ${errorText(error, 160)}`);
    return path;
  }
}
