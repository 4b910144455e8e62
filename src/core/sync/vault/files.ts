/** The files that rows point to. They travel apart from their rows, under their SHA-256. */
import { existsSync } from 'node:fs';
import { extname } from 'node:path';
import { writeFileAtomic } from '#core/base/files';
import { isSha } from '#core/base/hash';
import { type FileHash, hashFile } from '#core/store/file-hash';
import { inferMime } from '#shared/mime';
import { isPresent, type JsonRecord, numberOr, record, text } from '#shared/values';
import type { TableSpec } from './tables/specs';

const LONGEST_EXTENSION = 8;

/** Beside PDFs and the usual photos. */
const FURTHER_MIME = new Map([
  ['.heic', 'image/heic'],
  ['.txt', 'text/plain'],
  ['.csv', 'text/csv'],
  ['.json', 'application/json'],
  ['.xlsx', 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'],
  ['.docx', 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'],
]);

/** What a portable row holds in place of a path. */
export interface FileRef extends FileHash {
  ext: string;
}

/** Null when there is no readable file at the path. */
export function fileRefOf(path: string): FileRef | null {
  const hash = hashFile(path);
  return hash && { ...hash, ext: extname(path).toLowerCase().slice(0, LONGEST_EXTENSION) };
}

/** The hashes under which a row knows its file. */
export function knownHashes({ hashes }: { hashes: readonly string[] }, row: JsonRecord): string[] {
  return hashes.map((column) => text(row[column]).toLowerCase()).filter(isSha);
}

/** The files that a portable row knows by their hash alone: whoever wrote it did not have them. */
export function filesByHash({ refs = {} }: Pick<TableSpec, 'refs'>, row: JsonRecord): Record<string, FileRef> {
  const files: Record<string, FileRef> = {};
  for (const [column, reference] of Object.entries(refs)) {
    const [sha256] = reference.kind === 'file' && !isPresent(row[column]) ? knownHashes(reference, row) : [];
    if (sha256) files[column] = { sha256, bytes: 0, ext: extname(text(row.file_name)).toLowerCase() };
  }
  return files;
}

export function readFileRef(value: unknown): FileRef | null {
  const { sha256, bytes, ext } = record(value);
  return isSha(sha256) ? { sha256, bytes: numberOr(bytes, 0), ext: text(ext) } : null;
}

export function mimeOf(ext: string): string | null {
  const mime = FURTHER_MIME.get(ext.toLowerCase()) ?? inferMime(ext);
  return mime === 'application/octet-stream' ? null : mime;
}

/** A file that exists is never replaced, so a half-written one must never come to exist. */
export function writeVaultFile(dest: string, bytes: Uint8Array): void {
  if (!existsSync(dest)) writeFileAtomic(dest, bytes);
}
