/** Making bills of files on this Mac, and showing a bill's file. */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { extname } from 'node:path';
import { attempt } from '#core/base/background';
import { OWNER_ONLY, removePath, writeFileAtomic } from '#core/base/files';
import { isSha, sha256Hex } from '#core/base/hash';
import { log } from '#core/base/log';
import { putInInbox } from '#core/documents/inbox-watcher';
import { keptMeanwhile, leftUnfinished } from '#core/documents/unfinished';
import { canAct, denyReason } from '#core/identity/access';
import { networkTransport } from '#core/network/vault/transport';
import { primaryOf } from '#core/store/companies';
import { get, list } from '#core/store/managed-clients';
import type { BillMoved } from '#shared/bills/answers';
import { type BillState, MOST_FILES } from '#shared/bills/vocabulary';
import { errorText } from '#shared/errors';
import { plural } from '#shared/text';
import { ALREADY_IN_TO_PAY, addBill, getBill } from './client';
import { failed, type Result } from './client/transport';
import {
  billFilePath,
  type CheckedFile,
  extensionOf,
  FILE_NOT_SENT,
  type FileProblem,
  fileForBill,
  notFetched,
  PDF,
  putInVault,
  type ShownFile,
  shownFile,
} from './file-rules';

/**
 * Brings files into To Pay and gives them back for display. Going in, addFiles and addUnfinished
 * both pass through addEach, which checks a file, puts it into the vault, makes the bill and sorts
 * the outcome into added, duplicates or errors. Coming out, billDocument finds the file on its
 * bill by digest and takes it from the local copy or else from the vault. Bills and copies belong
 * to the primary company, so the ids are turned into it first.
 */
export interface AddOptions {
  channel?: string | null;
  note?: string | null;
}

export interface AddedFiles {
  /** No file failed. A duplicate is no failure. */
  ok: boolean;
  added: { bill: string; name: string; state: BillState }[];
  duplicates: { bill: string | null; name: string }[];
  /**
   * An entry with an empty name is about the whole call: the person may not add files, or there
   * were too many.
   */
  errors: FileProblem[];
  /**
   * To Pay is off for the company. The files it turned away are still listed in `errors`.
   */
  off?: true;
}

export type BillDocument = ({ ok: true; name: string | null } & ShownFile) | { ok: false; error: string };

/** Copies are only a cache, so one that cannot be written fails nothing. */
function keepCopy(path: string, bytes: Buffer): Promise<void> {
  return attempt('[bills] keeping a copy', () => writeFileAtomic(path, bytes, OWNER_ONLY));
}

async function addFile(mcId: number, file: CheckedFile, options: AddOptions): Promise<Result<{ moved: BillMoved }>> {
  try {
    // The bytes must arrive first, since addBill is given only the digest, name, type and size.
    await putInVault(mcId, file);
  } catch (error) {
    log.info(`[bills] mc=${mcId}: ${file.name} not put into the vault — ${errorText(error, 100)}`);
    // `offline` becomes `isUnsent` in addEach, and that is what makes addUnfinished keep the file
    // for another try.
    return { ...failed(FILE_NOT_SENT), offline: true };
  }
  const copy = billFilePath(mcId, file.sha256, extname(file.name).toLowerCase());
  // The company may have been removed from this Mac while the file was sent.
  if (get(mcId) && !existsSync(copy)) await keepCopy(copy, file.bytes);
  const { channel, note } = options;
  // An empty channel counts as none, so it too becomes 'upload'.
  return addBill(mcId, [{ ...file, bytes: file.bytes.length }], { channel: channel || 'upload', note });
}

async function addEach(mcId: number, paths: readonly string[], options: AddOptions): Promise<Omit<AddedFiles, 'ok'>> {
  const outcome: Omit<AddedFiles, 'ok'> = { added: [], duplicates: [], errors: [] };
  for (const path of paths) {
    const file = await fileForBill(path);
    const { name } = file;
    // A file that fails its check gets a failure without `offline`, so it is never taken for one
    // that is merely unsent.
    const answer = 'error' in file ? failed(file.error) : await addFile(mcId, file, options);
    if (answer.ok) {
      outcome.added.push({ bill: answer.moved.bill, name, state: answer.moved.state });
    } else if (answer.code === ALREADY_IN_TO_PAY) {
      outcome.duplicates.push({ bill: answer.bill ?? null, name });
    } else {
      outcome.errors.push({ name, error: answer.error, ...(answer.offline && { isUnsent: true }) });
      if (answer.off) outcome.off = true;
    }
  }
  return outcome;
}

/** Each file becomes a bill of its own. One that fails does not stop the others. */
export async function addFiles(mcId: number, paths: string[], options: AddOptions = {}): Promise<AddedFiles> {
  const primary = primaryOf(mcId);
  const denied = canAct(primary, 'docs.add') ? null : denyReason(primary, 'receipts.add');
  if (denied) return { ok: false, added: [], duplicates: [], errors: [{ name: '', error: denied }] };

  const taken = paths.slice(0, MOST_FILES);
  const outcome = await keptMeanwhile(primary, 'bills', taken, () => addEach(primary, taken, options));
  // Three files above the limit give one entry that speaks of 3 more files, and `ok` is then false
  // even if all the others were added. At or below the limit this is zero or negative and adds
  // nothing.
  const left = paths.length - MOST_FILES;
  if (left > 0) {
    const error = `${plural(left, 'more file was', 'more files were')} not added — add at most ${MOST_FILES} at a time`;
    outcome.errors.push({ name: '', error });
  }
  return { ok: outcome.errors.length === 0, ...outcome };
}

/**
 * Adds what was on its way when the app last ended or somebody signed out. What can't be sent yet waits for the next time, and
 * a file that To Pay does not take becomes a document.
 */
export async function addUnfinished(): Promise<void> {
  for (const { id } of list()) {
    const primary = primaryOf(id);
    for (const path of leftUnfinished(id, 'bills')) {
      // Whoever signs in next may.
      if (!canAct(primary, 'docs.add')) break;
      const { errors } = await addEach(primary, [path], {});
      // No error means that the file became a bill or was in To Pay already, so it can go. An
      // unsent one stays where it lies for the next run. Any other refusal moves it to the inbox
      // of `id`, the company it was left under, which need not be the primary.
      if (errors.length === 0) removePath(path);
      else if (!errors.some(({ isUnsent }) => isUnsent)) putInInbox(id, path);
    }
  }
}

async function copyOrFetch(mcId: number, sha256: string, mime: string): Promise<Buffer> {
  const path = billFilePath(mcId, sha256, extensionOf(mime));
  const copy = await readFile(path).catch(() => null);
  // A copy is used only if its bytes still give the digest. A missing, cut short or altered one is
  // fetched again and written over.
  if (copy && sha256Hex(copy) === sha256) return copy;
  const bytes = await networkTransport(mcId).get(sha256);
  await keepCopy(path, bytes);
  return bytes;
}

export async function billDocument(mcId: number, bill: string, sha256: string): Promise<BillDocument> {
  // The digest goes into a file name and a vault request further on, so anything of another shape
  // stops here.
  if (!isSha(sha256)) return { ok: false, error: 'No such file' };
  const primary = primaryOf(mcId);
  const read = await getBill(primary, bill);
  if (!read.ok) return { ok: false, error: read.error };
  // The digest must be among the bill's own files, so knowing one is not enough to open something
  // else in the vault.
  const doc = read.bill.docs.find((each) => each.sha256 === sha256);
  if (!doc) return { ok: false, error: 'This file is not on the bill' };
  // A file without a type is taken for a PDF, which settles both the ending of its copy and how it
  // is shown.
  const mime = doc.mime ?? PDF;
  try {
    return { ok: true, name: doc.name, ...shownFile(mime, await copyOrFetch(primary, sha256, mime)) };
  } catch (error) {
    return notFetched(error);
  }
}
