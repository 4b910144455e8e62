/**
 * Fetches queued files: a first batch after each pull, and the rest in the background, one company at a time. Nothing else that a
 * company's vault has to do waits for them. Over a yacht's line one file can take an hour, and what people type goes out meanwhile.
 */
import { background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { BrokenOff } from '#core/network/vault/errors';
import { isTransient, NOT_KEPT, type VaultContext, vaultCtx } from '#core/network/vault/state';
import { networkTransport, type VaultTransport } from '#core/network/vault/transport';
import { primaryIdForUid } from '#core/store/companies';
import { SERVICE_NAME } from '#shared/addresses';
import { SingleFlights, withTimeout } from '#shared/async';
import { after, now, sleep } from '#shared/clock';
import { DAY_MS, HOUR_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { clamp } from '#shared/values';
import { BLOBS_PER_FETCH, fetchBatch } from './batch-fetch';
import {
  companiesWithDueFiles,
  type DueFile,
  deliverFile,
  dueFiles,
  endWaits,
  filesOnTheirWay,
  nextDueAt,
  postponeCompany,
  postponeFile,
  putBack,
  SHORT_PAUSE_MS,
} from './file-queue';
import { fileCounts, progress } from './progress';

const PULL_FETCH_MS = 20 * SECOND_MS;
const TURN: Limits = { limit: 100_000, maxMs: MINUTE_MS };
const BUSY_WAIT_MS = 30 * SECOND_MS;
const SOONEST_WAKE_MS = 30 * SECOND_MS;

export interface DrainResult {
  fetched: number;
  failed: number;
  /** Still on their way, due or not. */
  left: number;
  /** The service was busy, and the drain stopped early. */
  busy: boolean;
}

interface Limits {
  limit: number;
  maxMs: number;
}

interface Drain {
  uid: string;
  transport: VaultTransport;
  result: DrainResult;
}

const downloader = perRun(() => ({
  isOn: false,
  isRunning: false,
  hasWakeUp: false,
  focused: '',
  /** The focused company's last turn was in vain, and the next one is another's. */
  focusYields: false,
  /** Apart from the focused company. */
  lastServed: '',
  filesPerPass: 150,
  /** By the company's primary, so that one which left and came back does not wait for what its last stay asked for. */
  drains: new SingleFlights<number, DrainResult>(),
  /** For each company, how many files its last pulled version holds. */
  wanted: new Map<string, number>(),
}));

/** The most files that one pull fetches and one push uploads. */
export function filesPerPass(): number {
  return downloader().filesPerPass;
}

export function setFilesPerPass(count: number): void {
  downloader().filesPerPass = count;
}

function deliver({ uid, result }: Drain, { sha256 }: DueFile, bytes: Uint8Array): void {
  deliverFile(uid, sha256, bytes);
  result.fetched += 1;
}

function postpone({ uid, result }: Drain, file: DueFile, reason: string): void {
  postponeFile(uid, file, reason);
  result.failed += 1;
}

async function fetchOneByOne(drain: Drain, files: DueFile[]): Promise<void> {
  for (const file of files) {
    try {
      deliver(drain, file, await drain.transport.get(file.sha256));
    } catch (error) {
      if (isTransient(error)) throw error;
      postpone(drain, file, errorText(error, 160));
    }
  }
}

async function fetchFiles(drain: Drain, files: DueFile[]): Promise<void> {
  const shas = files.map(({ sha256 }) => sha256);
  const batch = await fetchBatch(drain.transport, shas);
  if (!batch) return fetchOneByOne(drain, files);
  for (const file of files) {
    const bytes = batch.got.get(file.sha256);
    if (bytes) deliver(drain, file, bytes);
    else if (batch.missing.has(file.sha256)) postpone(drain, file, NOT_KEPT);
  }
}

/** Throws the failures that are neither passing nor a single file's. */
async function drainFiles(
  ctx: VaultContext,
  transport: VaultTransport,
  { limit, maxMs }: Limits,
): Promise<DrainResult> {
  const { uid } = ctx;
  const result: DrainResult = { fetched: 0, failed: 0, left: 0, busy: false };
  const settled = () => result.fetched + result.failed;
  const deadline = now() + maxMs;
  const total = downloader().wanted.get(uid);

  while (settled() < limit && now() < deadline && !result.busy) {
    const before = settled();
    const files = dueFiles(uid, Math.min(BLOBS_PER_FETCH, limit - before));
    if (files.length === 0) break;
    try {
      await fetchFiles({ uid, transport, result }, files);
    } catch (error) {
      if (error instanceof BrokenOff) putBack(uid, error.sha256, errorText(error, 160));
      else if (!isTransient(error)) throw error;
      result.busy = true;
    }
    if (settled() === before) break;
    if (total) progress(ctx, { phase: 'documents', ...fileCounts(total, filesOnTheirWay(uid)) });
  }

  result.left = filesOnTheirWay(uid);
  const toGo = result.left > 0 ? `, ${result.left} to go` : '';
  if (result.fetched > 0) log.info(`[vault] ${uid}: ${result.fetched} document(s) downloaded${toGo}`);
  return result;
}

/** Where the company's files are being fetched already, as by a pull, the caller waits for that. */
function drainCompany(ctx: VaultContext, transport: VaultTransport, limits: Limits): Promise<DrainResult> {
  return downloader().drains.run(ctx.primaryId, () => drainFiles(ctx, transport, limits));
}

/** A version was merged that holds so many files. Those that are missing here are queued. */
export function expectFiles(uid: string, total: number): void {
  if (total > 0) downloader().wanted.set(uid, total);
  kickDownloads();
}

/** What a pull waits for. A file that takes longer goes on coming. */
export function fetchFirstFiles(ctx: VaultContext, transport: VaultTransport): Promise<DrainResult> {
  const first = drainCompany(ctx, transport, { limit: filesPerPass(), maxMs: PULL_FETCH_MS });
  const soFar = () => ({ fetched: 0, failed: 0, left: filesOnTheirWay(ctx.uid), busy: false });
  return withTimeout(first, PULL_FETCH_MS, soFar);
}

function nextCompany(): string | undefined {
  const { focused, focusYields, lastServed } = downloader();
  const due = companiesWithDueFiles();
  if (due.includes(focused) && !focusYields) return focused;
  const others = due.filter((uid) => uid !== focused);
  return others.find((uid) => uid > lastServed) ?? others[0] ?? due[0];
}

function showTurn(ctx: VaultContext, { left, busy }: DrainResult): void {
  const message = busy ? `${SERVICE_NAME} is busy right now — the documents carry on by themselves in a moment` : null;
  const counts = fileCounts(downloader().wanted.get(ctx.uid) ?? left, left);
  progress(ctx, { phase: left === 0 ? 'done' : 'documents', message, ...counts }, { force: true });
}

async function serveCompany(uid: string): Promise<void> {
  const primaryId = primaryIdForUid(uid);
  const ctx = primaryId === null ? null : vaultCtx(primaryId, false);
  if (!ctx) return postponeCompany(uid, DAY_MS);
  try {
    const result = await drainCompany(ctx, networkTransport(ctx.primaryId), TURN);
    showTurn(ctx, result);
    downloader().focusYields = result.busy && uid === downloader().focused;
    if (result.busy) await sleep(BUSY_WAIT_MS);
    // A file that keeps arriving damaged stays due, and would be asked for without end.
    else if (result.fetched + result.failed === 0 && dueFiles(uid, 1).length > 0) postponeCompany(uid, SHORT_PAUSE_MS);
  } catch (error) {
    log.warn(`[vault] ${uid}: downloads paused — ${errorText(error, 140)}`);
    postponeCompany(uid, SHORT_PAUSE_MS);
  }
}

function setWakeUp(): void {
  const state = downloader();
  const dueAt = nextDueAt();
  if (dueAt === null || state.hasWakeUp) return;
  state.hasWakeUp = true;
  after(clamp(dueAt - now(), SOONEST_WAKE_MS, HOUR_MS), () => {
    state.hasWakeUp = false;
    kickDownloads();
  });
}

async function downloadLoop(): Promise<void> {
  const state = downloader();
  state.isRunning = true;
  try {
    for (let uid = nextCompany(); uid; uid = nextCompany()) {
      if (uid !== state.focused) state.lastServed = uid;
      await serveCompany(uid);
    }
  } finally {
    state.isRunning = false;
  }
  setWakeUp();
}

function kickDownloads(): void {
  const { isOn, isRunning } = downloader();
  if (isOn && !isRunning) background('[vault] downloads', downloadLoop);
}

/** Until this is called, only pulls fetch files. */
export function startDownloader(): void {
  downloader().isOn = true;
  kickDownloads();
}

/** Someone has signed in. */
export function retryDownloads(): void {
  endWaits();
  kickDownloads();
}

/** The company on screen is served first. */
export function vaultFocus(mcId: number): void {
  const ctx = vaultCtx(mcId, false);
  if (!ctx) return;
  downloader().focused = ctx.uid;
  kickDownloads();
}
