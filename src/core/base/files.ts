import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, extname, isAbsolute, join, relative, sep } from 'node:path';
import { errorCode } from '#shared/errors';
import { isPositiveInteger, parseJson } from '#shared/values';
import { host } from './host';

/** The mode of a file that only its owner may read and write. */
export const OWNER_ONLY = 0o600;

/** A path in the user-data directory. A segment from outside goes through `idSegment` or `safeFileName` first. */
export function userDataPath(...segments: string[]): string {
  return join(host().app.path('userData'), ...segments);
}

/** Makes the folder and its parents where they are missing, and answers it. */
export function ensureDir(folder: string): string {
  mkdirSync(folder, { recursive: true });
  return folder;
}

/** Where a file is written before it takes its place. */
const temporaryBeside = (path: string) => `${path}.${randomUUID()}.tmp`;

/** A reader, or the next launch after a power cut, finds the old content or the new and never a part. */
export function writeFileAtomic(path: string, content: string | Uint8Array, mode?: number): void {
  ensureDir(dirname(path));
  const temporary = temporaryBeside(path);
  try {
    writeFileSync(temporary, content, { mode, flush: true });
    renameSync(temporary, path);
  } finally {
    rmSync(temporary, { force: true });
  }
}

/** The file's text; null when there is no such file. Any other failure is thrown. */
export function readTextFile(path: string): string | null {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null;
    throw error;
  }
}

const UNREADABLE_WORDS: Record<string, string> = {
  ENOENT: 'The file is no longer there.',
  EISDIR: 'That is a folder, not a file.',
  EACCES: 'The file may not be read by this app.',
};

/** The sentence for a failure to read a file that the person named. */
export function unreadableWords(error: unknown): string {
  return UNREADABLE_WORDS[errorCode(error) ?? ''] ?? 'The file could not be read.';
}

/**
 * The content of a file from outside. Null for a larger one, which is not read at all. Throws a sentence for one that cannot be
 * read.
 */
export async function readUpTo(maxBytes: number, path: string): Promise<Buffer | null> {
  try {
    const facts = await stat(path);
    // A device or a pipe would be read for ever. A folder is let through, since reading it fails with a reason of its own.
    if (!facts.isFile() && !facts.isDirectory()) throw new Error('Not a regular file');
    return facts.size > maxBytes ? null : await readFile(path);
  } catch (error) {
    throw new Error(unreadableWords(error), { cause: error });
  }
}

const FOLDER_GONE = 'that folder is no longer there. Choose another one.';
const NOT_ALLOWED = 'this app may not write to that folder. Choose another one.';

const UNWRITABLE_WORDS: Record<string, string> = {
  ENOENT: FOLDER_GONE,
  ENOTDIR: FOLDER_GONE,
  EACCES: NOT_ALLOWED,
  EPERM: NOT_ALLOWED,
  EROFS: NOT_ALLOWED,
  EISDIR: 'a folder has that name. Choose another one.',
  ENAMETOOLONG: 'its name is too long.',
  EBUSY: 'it is open in another program. Close it there and try again.',
  ENOSPC: 'the disk is full.',
};

function notSaved(cause: unknown): Error {
  const why = UNWRITABLE_WORDS[errorCode(cause) ?? ''] ?? 'try again, or choose another folder.';
  return new Error(`The file could not be saved — ${why}`, { cause });
}

/** Writes to a place that the person chose. A failure is thrown as a sentence for them, and leaves the old file there. */
export async function saveChosenFile(path: string, content: string | Uint8Array): Promise<void> {
  const temporary = temporaryBeside(path);
  try {
    await writeFile(temporary, content, { flush: true });
    await rename(temporary, path);
  } catch (error) {
    throw notSaved(error);
  } finally {
    await rm(temporary, { force: true }).catch(() => {});
  }
}

/** The same for work that writes synchronously, such as making a folder there. */
export function inChosenFolder<Result>(write: () => Result): Result {
  try {
    return write();
  } catch (error) {
    throw notSaved(error);
  }
}

/** The value in a JSON file; null when the file is missing, unreadable or not JSON. */
export function readJsonFile(path: string): unknown {
  try {
    return parseJson(readTextFile(path));
  } catch {
    return null;
  }
}

/** Deletes a file, or a folder with all it holds. One that is not there is no failure. */
export function removePath(path: string): void {
  rmSync(path, { recursive: true, force: true });
}

/** Whether the path lies below the folder, judged by its text alone: links are not followed. */
export function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way !== '' && way.split(sep)[0] !== '..' && !isAbsolute(way);
}

/** A row id as a piece of a path. Anything else is refused, since it could lead out of the folder. */
export function idSegment(id: number): string {
  if (!isPositiveInteger(id)) throw new Error(`Not a valid id: ${id}`);
  return String(id);
}

/** In bytes. File systems take 255, of which a Greek letter needs two. */
const LONGEST_STEM = 120;
const LONGEST_EXTENSION = 12;

/** A name from outside made fit to be one file's name on any system. It keeps its extension. */
export function safeFileName(name: string, fallback = 'file'): string {
  const cleaned = name.replace(/[\p{Cc}/\\:*?"<>|]+/gu, '_').replace(/^[\s.]+|[\s.]+$/g, '');
  const extension = extname(cleaned).length <= LONGEST_EXTENSION ? extname(cleaned) : '';
  const stem = cleaned.slice(0, cleaned.length - extension.length);
  // In stream mode half a letter at the end is left out.
  const cut = new TextDecoder().decode(Buffer.from(stem).subarray(0, LONGEST_STEM), { stream: true });
  return cut + extension || fallback;
}
