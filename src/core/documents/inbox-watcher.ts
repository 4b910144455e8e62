/** Reads the invoices and receipts that a person, a scanner or a mail rule drops into a company's inbox folder. */
import { existsSync, readdirSync, renameSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { emit } from '#bridge/events';
import { isConfigured } from '#core/ai/credentials';
import { aiFailureWords, isClosedToRole, isUnasked } from '#core/ai/errors';
import { attempt, background, backgroundEvery } from '#core/base/background';
import { ensureDir, isInside, writeFileAtomic } from '#core/base/files';
import { host } from '#core/base/host';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { hasRole, isInactive, roleRefusal } from '#core/identity/access';
import { isPrimary, primaryOf } from '#core/store/companies';
import { dropFolderOf, dropFolders } from '#core/store/drop-folders';
import * as managed from '#core/store/managed-clients';
import { steadyNow } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { errorCode, errorText } from '#shared/errors';
import { isDocumentFile } from '#shared/mime';
import { readPaper } from './files';
import { parseAndStore } from './ingest';
import { leftUnfinished } from './unfinished';

const SCAN_INTERVAL_MS = 15 * SECOND_MS;
/** A file that is still being copied grows. */
const STABLE_MS = 4 * SECOND_MS;
/** While no model can be asked, or nothing can be stored, the company's other files would fare no better. */
const REST_MS = 5 * MINUTE_MS;
/** The file is sound, and this computer could not keep it. */
const NOT_KEPT = /^(ENOSPC|EDQUOT|EIO|EROFS|EMFILE|ENFILE|SQLITE_(FULL|IOERR|READONLY|CANTOPEN|BUSY|CORRUPT).*)$/;
/** The status with which a model refuses whoever has no key. */
const NO_ACCESS = 401;
const PROCESSED = 'processed';
const FAILED = join(PROCESSED, 'failed');

const state = perRun(() => ({
  started: false,
  scanning: false,
  sizes: new Map<string, { size: number; since: number }>(),
  /** Files that have been dealt with but could not be moved away. */
  stuck: new Set<string>(),
  /** Since when each company's inbox rests, after a file that had to wait, and why it had to. */
  rests: new Map<number, { since: number; why: string }>(),
  /** The file of each company that was tried last. */
  tried: new Map<number, string>(),
  /** Files of which the person knows that they wait. */
  told: new Set<string>(),
  /** Why the files that were moved aside could not be read. */
  failures: new Map<string, string>(),
}));

function primaryIds(): number[] {
  return managed
    .list()
    .map((client) => client.id)
    .filter(isPrimary);
}

function isStable(path: string): boolean {
  const stats = statSync(path, { throwIfNoEntry: false });
  // A scanner makes the file first, and fills it when the last page is through.
  if (!stats?.isFile() || stats.size === 0) return false;
  const { sizes } = state();
  const seen = sizes.get(path);
  if (seen?.size === stats.size) return steadyNow() - seen.since >= STABLE_MS;
  sizes.set(path, { size: stats.size, since: steadyNow() });
  return false;
}

function freePlaceIn(folder: string, path: string): string {
  ensureDir(folder);
  let name = basename(path);
  for (let number = 1; existsSync(join(folder, name)); number++) name = `${number}-${basename(path)}`;
  return join(folder, name);
}

/** Answers its new path; null when it could not be moved. */
function moveInto(folder: string, path: string): string | null {
  state().sizes.delete(path);
  try {
    const place = freePlaceIn(folder, path);
    renameSync(path, place);
    return place;
  } catch {
    if (existsSync(path)) state().stuck.add(path);
    return null;
  }
}

function rest(mcId: number, what: string, error: unknown): void {
  state().rests.set(mcId, { since: steadyNow(), why: errorText(error) });
  log.info(`auto-ingest: ${what} waits: ${errorText(error)}`);
}

function tell(body: string): void {
  const { notifications } = host();
  if (notifications.isSupported()) notifications.show({ title: 'A document could not be filed', body });
}

function tellOnce(path: string, error: unknown): void {
  if (state().told.has(path)) return;
  state().told.add(path);
  tell(`${basename(path)} stays in the inbox folder until it can be stored. ${errorText(error, 100)}`);
}

async function take(mcId: number, path: string): Promise<void> {
  const what = `${basename(path)} (client ${mcId})`;
  state().rests.delete(mcId);
  state().tried.set(mcId, path);
  try {
    // A person put it here, and no other device has it to read.
    const { id } = await parseAndStore(mcId, path);
    moveInto(join(dirname(path), PROCESSED), path);
    emit('focusInvoice', id);
    log.info(`auto-ingest: ${what} -> invoice ${id}`);
  } catch (error) {
    // Merged into another meanwhile, the bank leaves the file to that one.
    if (!managed.get(mcId)) return;
    if (error instanceof Error && isUnasked(error.cause)) return rest(mcId, what, error);
    if (NOT_KEPT.test(errorCode(error) ?? '')) {
      tellOnce(path, error);
      return rest(mcId, what, error);
    }
    const failed = moveInto(join(dirname(path), FAILED), path);
    if (failed) state().failures.set(failed, errorText(error));
    // Who only sends receipts has no documents to open.
    const where = hasRole(mcId, 'docs.add')
      ? 'listed above the company’s documents'
      : `in the folder’s “${FAILED}” now`;
    tell(`${basename(path)} from the inbox folder could not be read. It is ${where}.`);
    log.error(`auto-ingest: failed ${what}: ${errorText(error)}`);
  } finally {
    // An open list has one more document, or names the file above them.
    emit('reconcileChanged', mcId);
  }
}

/**
 * Makes a document of a file that a person gave. While no model can be asked, a copy waits in the inbox folder instead, and so
 * does all that was given before that was known. Answers why it waits.
 */
export async function takeGiven(mcId: number, path: string, givenAt: number): Promise<{ waitsFor: string | null }> {
  const inbox = primaryOf(mcId);
  const known = state().rests.get(inbox);
  let waitsFor = known && known.since >= givenAt ? known.why : null;
  try {
    if (!waitsFor) await parseAndStore(mcId, path);
  } catch (error) {
    const willBeAsked = error instanceof Error && isUnasked(error.cause) && !isClosedToRole(error.cause);
    // After a sign-out it is kept for whoever signs in next.
    if (!willBeAsked || whyUnread(inbox)) throw error;
    rest(inbox, basename(path), error);
    waitsFor = errorText(error);
  }
  // Whoever has signed out meanwhile may have taken the company with them.
  if (waitsFor && managed.get(mcId)) {
    const bytes = await readPaper(path);
    writeFileAtomic(freePlaceIn(dropFolderOf(inbox), path), bytes);
  }
  return { waitsFor };
}

function isResting(mcId: number): boolean {
  return steadyNow() - (state().rests.get(mcId)?.since ?? Number.NEGATIVE_INFINITY) < REST_MS;
}

/** Those after the last that was tried come first: one that never gets through a poor line must not hold up the others. */
function inTurn(mcId: number, paths: string[]): string[] {
  const next = paths.indexOf(state().tried.get(mcId) ?? '') + 1;
  return [...paths.slice(next), ...paths.slice(0, next)];
}

async function scanInbox(mcId: number): Promise<void> {
  ensureDir(join(dropFolderOf(mcId), PROCESSED));
  for (const path of inTurn(mcId, dropFolders(mcId).flatMap(filesIn))) {
    if (isResting(mcId) || !managed.get(mcId)) return;
    if (!isDocumentFile(path) || state().stuck.has(path)) continue;
    await attempt(`auto-ingest: ${basename(path)}`, () => isStable(path) && take(mcId, path));
  }
}

/** Null while the company's files can be read. */
function whyUnread(mcId: number): string | null {
  const refusal = roleRefusal(mcId, 'receipts.add');
  return refusal ?? (isConfigured(mcId) ? null : aiFailureWords(NO_ACCESS));
}

function takeUnfinished(): void {
  for (const { id } of managed.list()) for (const path of leftUnfinished(id, 'documents')) putInInbox(id, path);
}

/** Files are read one at a time, across all companies. A call while a scan runs does nothing. */
export async function scanOnce(): Promise<void> {
  const run = state();
  if (run.scanning) return;
  run.scanning = true;
  try {
    takeUnfinished();
    for (const mcId of primaryIds()) {
      if (isInactive(mcId) || whyUnread(mcId)) continue;
      await attempt(`auto-ingest: inbox of client ${mcId}`, () => scanInbox(mcId));
    }
  } finally {
    run.scanning = false;
  }
}

interface LeftFile {
  name: string;
  path: string;
  why: string;
}

function filesIn(folder: string): string[] {
  if (!existsSync(folder)) return [];
  const entries = readdirSync(folder, { withFileTypes: true });
  return entries.flatMap((entry) =>
    entry.isDirectory() || entry.name.startsWith('.') ? [] : join(folder, entry.name),
  );
}

const failedIn = (inbox: string) => filesIn(join(inbox, FAILED));

/** The dropped files that could not be read, until a person has dealt with them. */
export function leftInInbox(mcId: number): LeftFile[] {
  const { failures } = state();
  return dropFolders(mcId)
    .flatMap(failedIn)
    .map((path) => ({ name: basename(path), path, why: failures.get(path) ?? aiFailureWords(null) }));
}

/** How many files lie in the company's inbox folders alone: those that were not read yet, and those that became no document. */
export function countInInbox(mcId: number): number {
  return dropFolders(mcId).flatMap((inbox) => [...filesIn(inbox), ...failedIn(inbox)]).length;
}

/** Puts a file that is listed so with those that are done. */
export function settleInInbox(mcId: number, path: string): void {
  const inbox = dropFolders(mcId).find((folder) => isInside(folder, path));
  if (inbox && leftInInbox(mcId).some((file) => file.path === path)) moveInto(join(inbox, PROCESSED), path);
}

export function putInInbox(mcId: number, path: string): void {
  moveInto(dropFolderOf(primaryOf(mcId)), path);
}

export function startInboxWatcher(): void {
  if (state().started) return;
  state().started = true;
  background('auto-ingest: inbox folders', () => primaryIds().map(dropFolderOf).forEach(ensureDir));
  background('auto-ingest: scan', scanOnce);
  backgroundEvery(SCAN_INTERVAL_MS, 'auto-ingest: scan', scanOnce);
}
