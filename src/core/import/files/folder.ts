/** Finds the files of a folder that belong to the lines: by their names, or else by what they say. */
import { existsSync, statSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { emit } from '#bridge/events';
import type { ParsedDocument } from '#core/ai/reading/record';
import { promptly, type Steps } from '#core/base/steps';
import { readDocumentOnce } from '#core/documents/ingest';
import { dayGap } from '#core/reconcile/receipt-match';
import { sql } from '#core/store/db';
import { hashFile } from '#core/store/file-hash';
import type { ImportLine } from '#shared/import/lines';
import { type FolderAnswer, type ImportProgress, MOST_FOLDER_FILES } from '#shared/import/sessions';
import { mayBeOneSupplier } from '#shared/supplier-names';
import { compareText } from '#shared/text';
import { parseJson, record, text, texts } from '#shared/values';
import { currenciesAgree, isSameAmount } from '../candidates/amounts';
import { areYearsApart } from '../candidates/duplicates';
import { matchFilesToLines } from '../candidates/files';
import { normNumber } from '../candidates/numbers';
import { linesOf, openSession, type SessionRow, sessionRow } from '../sessions/session';
import { filesOf, lineRows } from '../sessions/tables';
import { attachFile, isDocumentFile } from './staging';

/**
 * A walk starts with 2 levels left and enters a folder only while some remain: in the chosen
 * folder, a/b/x.pdf is found and a/b/c/x.pdf is not.
 */
const DEPTH = 2;
/**
 * An invoice number that normalises to fewer characters than this is too weak to name a line, so
 * lineOf goes straight to amount and date.
 */
const LEAST_NUMBER = 2;
/**
 * Inclusive: a gap of 3 days still fits, one of 4 does not.
 */
const DAYS_APART = 3;

/**
 * Kept as JSON in the session's folder_json, so that folderMatch can leave work for a later
 * readFolderFiles or folderLeft.
 */
interface SessionFolder {
  folder: string;
  /** The paths of the files that no line has taken. */
  unmatched: string[];
}

/** The document files of a folder and of what lies in it, at most two levels down. What cannot be read is passed over. */
export async function listDocFiles(folder: string): Promise<string[]> {
  // Shared by all levels of the walk, so MOST_FOLDER_FILES limits the whole tree and not each
  // folder.
  const files: string[] = [];
  async function walk(path: string, levels: number): Promise<void> {
    const entries = await readdir(path, { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      if (files.length >= MOST_FOLDER_FILES) return;
      if (entry.name.startsWith('.')) continue;
      const inside = join(path, entry.name);
      // An entry that is a symbolic link is neither directory nor file here, so links are not
      // followed and cannot lead the walk in circles.
      if (entry.isDirectory() && levels > 0) await walk(inside, levels - 1);
      else if (entry.isFile() && isDocumentFile(inside)) files.push(inside);
    }
  }
  await walk(folder, DEPTH);
  return files.sort(compareText);
}

/**
 * Reads the rows anew on each call, so a line that was given a file a moment ago is no longer
 * offered to the next one.
 */
function linesWithoutFile(session: SessionRow): ImportLine[] {
  const rows = lineRows(session.id);
  return linesOf(session).filter(({ index }) => filesOf(rows.get(index)).length === 0);
}

function folderOf({ folder_json }: SessionRow): SessionFolder {
  const { folder, unmatched } = record(parseJson(folder_json));
  return { folder: text(folder), unmatched: texts(unmatched) };
}

/**
 * Replaces the whole stored value, so callers must pass the complete list of files still without a
 * line.
 */
function storeFolder({ id }: SessionRow, folder: SessionFolder): void {
  const query = 'UPDATE import_sessions SET folder_json = ?, updated_at = CURRENT_TIMESTAMP WHERE id = ?';
  sql(query).run(JSON.stringify(folder), id);
}

const namesOf = (paths: readonly string[]) => paths.map((path) => basename(path));

/** The files whose content no line has. Only one as large as a staged file can be the same, so few are read. */
function* withoutStaged(session: SessionRow, paths: readonly string[]): Steps<string[]> {
  // With staged files of 1000 and 2000 bytes, a file of 1500 is kept without being hashed, and one
  // of 2000 is hashed and dropped only if the content agrees.
  const staged = [...lineRows(session.id).values()].flatMap(filesOf);
  const sizes = new Set(staged.map(({ bytes }) => bytes));
  const hashes = new Set(staged.map(({ sha256 }) => sha256));
  const left: string[] = [];
  for (const path of paths) {
    // A file that has vanished counts as size -1, which no staged file has, so it stays in the
    // list.
    const mayBeStaged = sizes.has(statSync(path, { throwIfNoEntry: false })?.size ?? -1);
    if (!mayBeStaged || !hashes.has(hashFile(path)?.sha256 ?? '')) left.push(path);
    yield;
  }
  return left;
}

/** Gives the folder's files to the lines that their names point to. */
export async function folderMatch(sessionId: string, chosenFolder: string): Promise<FolderAnswer> {
  const session = openSession(sessionId);
  const folder = text(chosenFolder);
  const paths = await listDocFiles(folder);
  const matches = await promptly(matchFilesToLines(paths, linesWithoutFile(session)));
  const matched: FolderAnswer['matched'] = [];
  const taken = new Set<string>();
  for (const { index, path, why } of matches) {
    // A file that cannot be attached does not stop the others. It is not marked as taken, so it
    // stays among those left over for reading.
    const staged = await attachFile(session.id, index, path, 'folder', why).catch(() => null);
    if (!staged) continue;
    taken.add(path);
    matched.push({ index, name: basename(path), why });
  }
  const left = paths.filter((path) => !taken.has(path));
  // Runs after the attaching, so a second copy of a file just given to a line is dropped too. That
  // is why matched and unmatched together can be fewer than the files counted.
  const unmatched = await promptly(withoutStaged(session, left));
  storeFolder(session, { folder, unmatched });
  return { folder, files: paths.length, matched, unmatched: namesOf(unmatched) };
}

/** The one line that the reading names, and by what. */
function lineOf(
  { invoiceNumber, vendor, total, currency, issueDate }: ParsedDocument,
  lines: readonly ImportLine[],
): { index: number; why: string } | null {
  const number = normNumber(invoiceNumber);
  // A supplier missing on either side does not speak against the line; only two names that differ
  // do.
  const isParty = ({ supplier }: ImportLine) => !supplier || !vendor.name || mayBeOneSupplier(supplier, vendor.name);
  const isNamed = (line: ImportLine) =>
    normNumber(line.number) === number && isParty(line) && !areYearsApart(line.date, issueDate);
  const byNumber = number.length < LEAST_NUMBER ? [] : lines.filter(isNamed);
  // Taking the first two is enough to tell one match from several. When two lines share the
  // number, neither is chosen by it and the amount and date decide.
  const [named, another] = byNumber;
  if (named && !another) return { index: named.index, why: `read: its number ${invoiceNumber}` };

  // Searches all the lines again, not only those with the same number. Amount, currency and date
  // must all fit.
  const [fitting, rival] = lines.filter(
    (line) =>
      isSameAmount(line.total, total) &&
      currenciesAgree(line.currency, currency) &&
      dayGap(line.date, issueDate) <= DAYS_APART,
  );
  return fitting && !rival ? { index: fitting.index, why: 'read: its amount and date' } : null;
}

/** Has the folder's remaining files read, and gives them to the lines that they name. */
export async function readFolderFiles(sessionId: string): Promise<FolderAnswer & { read: number; failed: number }> {
  const session = openSession(sessionId);
  const { folder, unmatched: waiting } = folderOf(session);
  const answer = { folder, files: waiting.length, matched: [] as FolderAnswer['matched'], read: 0, failed: 0 };
  if (waiting.length === 0) return { ...answer, unmatched: [] };

  const total = waiting.length;
  function announce(phase: ImportProgress['phase'], done: number, message: string): void {
    emit('importProgress', { sessionId: session.id, phase, done, total, message });
  }
  const unmatched: string[] = [];
  for (const [done, path] of waiting.entries()) {
    // Reading costs money, and is for nothing once the import is written.
    openSession(session.id);
    const name = basename(path);
    announce('reading', done, `Reading ${name}`);
    // A file that is gone counts as neither read nor failed, and drops out of the stored list at
    // the next store.
    if (!existsSync(path)) continue;
    const reading = await readDocumentOnce(session.managed_client_id, path).catch(() => null);
    if (reading) answer.read++;
    else answer.failed++;
    // The lines are looked up again for each file, since an earlier turn may have filled one.
    const found = reading && lineOf(reading, linesWithoutFile(session));
    const staged = found && (await attachFile(session.id, found.index, path, 'folder', found.why).catch(() => null));
    if (found && staged) answer.matched.push({ ...found, name });
    else unmatched.push(path);
    // Stored after each file, so an interrupted run goes on where it stopped. Of a, b and c, with
    // a unmatched and b attached, a and c are stored, and the next call does not take b again.
    storeFolder(session, { folder, unmatched: [...unmatched, ...waiting.slice(done + 1)] });
  }
  // Needed besides the store in the loop, which is skipped when the last files are gone from the
  // disk.
  storeFolder(session, { folder, unmatched });
  announce('done', total, 'Read');
  return { ...answer, unmatched: namesOf(unmatched) };
}

/**
 * Leaves out files that no longer exist, but does not change the stored list.
 */
export function folderLeft(sessionId: string): { path: string; name: string }[] {
  const { unmatched } = folderOf(sessionRow(sessionId));
  return unmatched.filter((path) => existsSync(path)).map((path) => ({ path, name: basename(path) }));
}
