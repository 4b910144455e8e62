/** The files of an import's lines, which wait in the session's folder until the commit takes them over. */
import { existsSync } from 'node:fs';
import { basename, extname, join } from 'node:path';
import { readUpTo, writeFileAtomic } from '#core/base/files';
import { sha256Hex } from '#core/base/hash';
import { MOST_BYTES } from '#core/documents/files';
import type { ImportFilePreview, StagedFile } from '#shared/import/sessions';
import { integerOrNull, text } from '#shared/values';
import { memoOf } from '../sessions/memo';
import { openLine, openSession, type SessionRow, sessionRow, stagingDir } from '../sessions/session';
import { filesOf, lineRows, type StoredFile, storedFiles, upsertLine } from '../sessions/tables';
import { filePreview } from './previews';

/** Of two endings for one type, the first is the usual one. */
const DOC_EXT = new Map([
  ['.pdf', 'application/pdf'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.png', 'image/png'],
  ['.heic', 'image/heic'],
  ['.webp', 'image/webp'],
]);

/** The folder within a session's own that the commit empties. */
const FILES = 'files';
const DIGITS_IN_NAME = 12;

type NewFile = Pick<StagedFile, 'name' | 'mime' | 'origin' | 'why'> & { bytes: Uint8Array };

export function isDocumentFile(path: string): boolean {
  return DOC_EXT.has(extname(path).toLowerCase());
}

export function extOfMime(mime: string): string {
  return [...DOC_EXT].find(([, type]) => type === mime)?.[0] ?? '.pdf';
}

export function stagedFolder(session: Pick<SessionRow, 'id'>): string {
  return join(stagingDir(session), FILES);
}

export function stagedFiles(sessionId: string, index: number): StagedFile[] {
  return filesOf(lineRows(sessionId).get(index));
}

/** Gives the line a file, once for the same bytes. Whether the session may still change is the caller's to ask. */
export function stageFile(
  session: Pick<SessionRow, 'id'>,
  index: number,
  { bytes, name, mime, origin, why }: NewFile,
): StagedFile {
  const sha256 = sha256Hex(bytes);
  const extension = (extname(name) || extOfMime(mime)).toLowerCase();
  const path = join(stagedFolder(session), `${index}-${sha256.slice(0, DIGITS_IN_NAME)}${extension}`);
  if (!existsSync(path)) writeFileAtomic(path, bytes);

  const files = storedFiles(lineRows(session.id).get(index));
  const listed = files.find((file) => file.sha256 === sha256 && !file.removed);
  const staged = listed ?? { path, name, sha256, mime, bytes: bytes.length, origin, why };
  if (!listed) upsertLine(session.id, index, { files: [...files, staged] });
  memoOf(session.id).fetchErrors.delete(index);
  return staged;
}

/** Adds a file of this computer to a line. */
export async function attachFile(
  sessionId: string,
  lineIndex: number,
  sourcePath: string,
  origin: 'drop' | 'folder' = 'drop',
  why: string | null = null,
): Promise<StagedFile> {
  openSession(sessionId);
  const path = text(sourcePath);
  const mime = DOC_EXT.get(extname(path).toLowerCase());
  if (!mime) throw new Error('A receipt or invoice is a PDF or a photo (JPEG, PNG, HEIC, WebP).');
  const bytes = await readUpTo(MOST_BYTES, path);
  if (!bytes) throw new Error('That file is too large (25 MB at most).');
  if (bytes.length === 0) throw new Error('That file is empty.');
  // The import may have been written while the file was read.
  const { session, line } = openLine(sessionId, lineIndex);
  return stageFile(session, line.index, { bytes, name: basename(path), mime, origin, why });
}

/** Takes one file from a line, or all of them. */
export function detachFile(sessionId: string, lineIndex: number, sha256: string | null = null): void {
  const { session, line } = openLine(sessionId, lineIndex);
  const kept = storedFiles(lineRows(session.id).get(line.index)).flatMap((file): StoredFile[] => {
    if (sha256 && file.sha256 !== sha256) return [file];
    return file.origin === 'link' ? [{ ...file, removed: true }] : [];
  });
  upsertLine(session.id, line.index, { files: kept.length > 0 ? kept : null });
}

/** The line's first file, or the one at that place. */
export async function lineFilePreview(
  sessionId: string,
  lineIndex: number,
  place = 0,
): Promise<ImportFilePreview | null> {
  const files = stagedFiles(sessionRow(sessionId).id, integerOrNull(lineIndex) ?? -1);
  const file = files[integerOrNull(place) ?? 0];
  return file ? filePreview(file.path, file.mime) : null;
}
