/** Reads the invoices and receipts that a person, a scanner or a mail rule drops into a company's inbox folder. */
import { existsSync, readdirSync, renameSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { emit } from '#bridge/events';
import { isConfigured } from '#core/ai/credentials';
import { AiWaiting, isUnasked } from '#core/ai/errors';
import { attempt, background, backgroundEvery } from '#core/base/background';
import { ensureDir } from '#core/base/files';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { isInactive } from '#core/identity/access';
import { isPrimary } from '#core/store/companies';
import * as managed from '#core/store/managed-clients';
import { now } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { parseAndStore } from './ingest';

const SCAN_INTERVAL_MS = 15 * SECOND_MS;
/** A file that is still being copied grows. */
const STABLE_MS = 4 * SECOND_MS;
/** While no model can be asked, the company's other files would fare no better. */
const REST_MS = 5 * MINUTE_MS;
const SUPPORTED = /\.(pdf|png|jpe?g|webp|gif)$/i;

const state = perRun(() => ({
  started: false,
  scanning: false,
  sizes: new Map<string, { size: number; since: number }>(),
  /** Files that have been dealt with but could not be moved away. */
  stuck: new Set<string>(),
  /** When each company's inbox is looked at again, after a file about which no model could be asked. */
  restsUntil: new Map<number, number>(),
}));

export function inboxDir(mcId: number): string {
  return managed.clientFolder(mcId, 'inbox');
}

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
  if (seen?.size === stats.size) return now() - seen.since >= STABLE_MS;
  sizes.set(path, { size: stats.size, since: now() });
  return false;
}

function moveAside(path: string, ...into: string[]): void {
  state().sizes.delete(path);
  try {
    const folder = ensureDir(join(dirname(path), ...into));
    let name = basename(path);
    for (let number = 1; existsSync(join(folder, name)); number++) name = `${number}-${basename(path)}`;
    renameSync(path, join(folder, name));
  } catch {
    if (existsSync(path)) state().stuck.add(path);
  }
}

async function take(mcId: number, path: string): Promise<void> {
  const what = `${basename(path)} (client ${mcId})`;
  try {
    const { id } = await parseAndStore(mcId, path, { origin: 'auto' });
    moveAside(path, 'processed');
    emit('focusInvoice', id);
    log.info(`auto-ingest: ${what} -> invoice ${id}`);
  } catch (error) {
    if (error instanceof AiWaiting) return;
    if (error instanceof Error && isUnasked(error.cause)) {
      state().restsUntil.set(mcId, now() + REST_MS);
      log.info(`auto-ingest: ${what} waits: ${errorText(error)}`);
      return;
    }
    moveAside(path, 'processed', 'failed');
    log.error(`auto-ingest: failed ${what}: ${errorText(error)}`);
  }
}

function isResting(mcId: number): boolean {
  return now() < (state().restsUntil.get(mcId) ?? 0);
}

async function scanInbox(mcId: number): Promise<void> {
  const inbox = inboxDir(mcId);
  ensureDir(join(inbox, 'processed'));
  for (const name of readdirSync(inbox)) {
    if (isResting(mcId)) return;
    const path = join(inbox, name);
    if (!SUPPORTED.test(name) || state().stuck.has(path)) continue;
    await attempt(`auto-ingest: ${name}`, () => isStable(path) && take(mcId, path));
  }
}

/** Files are read one at a time, across all companies. A call while a scan runs does nothing. */
export async function scanOnce(): Promise<void> {
  const run = state();
  if (run.scanning) return;
  run.scanning = true;
  try {
    for (const mcId of primaryIds()) {
      if (!isInactive(mcId) && isConfigured(mcId))
        await attempt(`auto-ingest: inbox of client ${mcId}`, () => scanInbox(mcId));
    }
  } finally {
    run.scanning = false;
  }
}

export function startInboxWatcher(): void {
  if (state().started) return;
  state().started = true;
  background('auto-ingest: inbox folders', () => primaryIds().map(inboxDir).forEach(ensureDir));
  background('auto-ingest: scan', scanOnce);
  backgroundEvery(SCAN_INTERVAL_MS, 'auto-ingest: scan', scanOnce);
}
