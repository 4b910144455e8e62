/** Brings a company's tables and files up to the latest version of its vault. */

import { log } from '#core/base/log';
import { syncLogEnabled } from '#core/network/registry';
import { type StoredManifest, versionFrom } from '#core/network/vault/manifest';
import {
  assertStillHere,
  isTransient,
  NO_UID,
  NOT_KEPT,
  notePull,
  noteUnsupported,
  notYet,
  once,
  passingWords,
  requireCtx,
  saveState,
  stateOf,
  type VaultContext,
  vaultCtx,
} from '#core/network/vault/state';
import { type Latest, networkTransport, type VaultTransport } from '#core/network/vault/transport';
import { markHistoryEmpty } from '#core/sharing/arrival';
import { primaryIdForUid } from '#core/store/companies';
import { nextTurn } from '#shared/async';
import { nowIso } from '#shared/clock';
import { chunk, unique } from '#shared/collections';
import { isThistlecomb } from '#shared/edition';
import { errorText } from '#shared/errors';
import { formatCount } from '#shared/written-money';
import { adoptRetiredConnectionIds, repairDuplicateBanks } from '../../merge-banks';
import { learnAliases } from '../aliases';
import { applyParts, type IncomingPart, rebankPart } from '../apply';
import { type ApplyReport, wroteRows } from '../apply/merge';
import { adoptPrimaryBank, type PartReader, placeBanks, unplacedBanks } from '../banks';
import { BLOBS_PER_FETCH } from '../batch-fetch';
import { expectFiles, fetchFirstFiles } from '../downloads';
import { endWaitsFor, filesOnTheirWay, queueFiles } from '../file-queue';
import { broadcast, fileCounts, hasProgress, progress, pullFailed, restProgress } from '../progress';
import { partDigests, saveMergedScope } from '../scope';
import { afterMerge, placeParked } from './follow-ups';
import { forgetParts, type PartStore, partStore } from './part-store';
import { coveredBy, needsMerge, type PlannedPart, planMerge, scopeOf } from './plan';

const FORCE = { force: true };

export interface PullResult {
  /** False when the service was not asked, or keeps no vault for the company; `reason` says which. */
  ran: boolean;
  reason?: string;
  /** Null while the service holds no version. */
  versionId?: string | null;
  /** How many parts were merged under their own bank. */
  applied?: number;
  report?: ApplyReport;
  filesFetched?: number;
  filesFailed?: number;
}

/** The version that is being pulled. */
interface Pull extends Pick<Latest, 'access'> {
  transport: VaultTransport;
  versionId: string;
  manifest: StoredManifest;
  source: { versionAt: string | null; versionFrom: string | null };
  /** The files that it holds for this person. */
  digests: string[];
  total: number;
}

/** The files are still to come. */
interface Merged {
  result: PullResult;
  /** Null while the service holds no version. */
  pull: Pull | null;
}

/** The company as it is now: its banks, and with them its primary, change in the course of a pull. */
function currentCtx({ uid }: VaultContext): VaultContext {
  return requireCtx(primaryIdForUid(uid));
}

async function settleBanks(ctx: VaultContext, manifest: StoredManifest, read: PartReader) {
  const unproven = await learnAliases(ctx, manifest, read);
  adoptRetiredConnectionIds(ctx.uid);
  adoptPrimaryBank(ctx, manifest);
  if (isThistlecomb()) await placeBanks(ctx, manifest, read);
  return { placed: currentCtx(ctx), unproven };
}

async function readParts(ctx: VaultContext, pull: Pull, planned: PlannedPart[], store: PartStore) {
  const counts = { partsDone: 0, partsTotal: planned.length, ...fileCounts(0, 0) };
  progress(ctx, { phase: 'ledger', ...pull.source, ...counts, message: null }, FORCE);
  const parts: IncomingPart[] = [];
  for (const batch of chunk(planned, BLOBS_PER_FETCH)) {
    await store.fetchAhead(batch.map(({ part }) => part));
    for (const { part, rebankTo, isHistory } of batch) {
      const body = await store.read(part);
      parts.push({ name: part.name, body: rebankTo ? rebankPart(body, rebankTo) : body, isHistory });
      progress(ctx, { partsDone: parts.length });
    }
  }
  return parts;
}

function showFilesLeft(ctx: VaultContext, { source, total }: Pull, left: number): void {
  const onTheirWay = `${formatCount(left)} documents still on their way — they keep arriving in the background`;
  const standing =
    left > 0 ? ({ phase: 'documents', message: onTheirWay } as const) : ({ phase: 'done', message: null } as const);
  progress(ctx, { ...standing, ...source, ...fileCounts(total, left) }, FORCE);
}

function missingWords(files: number): string | null {
  return files > 0 ? `${files} file(s) not downloaded yet` : null;
}

function logMerge({ uid }: VaultContext, versionId: string, report: ApplyReport): void {
  if (!wroteRows(report)) return;
  const rows = `+${report.inserted} ~${report.updated} -${report.deleted}`;
  log.info(`[vault] ${uid}: merged ${versionId} — ${rows} · ${report.conflicts} conflict(s)`);
}

async function mergeVersion(initial: VaultContext, pull: Pull): Promise<PullResult> {
  const { transport, versionId, manifest, total } = pull;
  const store = partStore(initial.uid, transport, manifest);
  const { placed, unproven } = await settleBanks(initial, manifest, store.read);
  const { logOwns, toRead, settled } = planMerge(placed, manifest);
  const scope = scopeOf(coveredBy(pull, placed));
  const applied = toRead.filter(({ rebankTo }) => !rebankTo).length;
  const parts = await readParts(placed, pull, toRead, store);
  // Once it is back, a company that has left needs every part, and not only those that were new before.
  assertStillHere(placed);

  const report = applyParts(currentCtx(placed), parts, { logOwns });
  forgetParts(placed.uid);
  if (logOwns) placeParked(placed);
  if (isThistlecomb()) repairDuplicateBanks(placed.uid);
  const ctx = currentCtx(placed);
  queueFiles(ctx.uid, report.filesWanted);
  endWaitsFor(ctx.uid, pull.digests);
  // The files can take long. Should the app end meanwhile, the next pull finds these rows unchanged, and reports none of them.
  afterMerge(ctx, report);
  saveMergedScope(ctx.uid, scope);
  saveState(ctx.uid, {
    merged_version_id: versionId,
    merged_at: nowIso(),
    merged_parts: partDigests(settled.filter(({ name }) => !unproven.has(name))),
    last_error: null,
  });
  logMerge(ctx, versionId, report);
  broadcast(ctx, report);
  progress(ctx, { phase: 'documents', partsDone: applied, ...fileCounts(total, filesOnTheirWay(ctx.uid)) }, FORCE);
  return { ran: true, versionId, applied, report };
}

/** Documents may have come through the log since the merge. */
export function placeWhatWaited(ctx: VaultContext): void {
  placeParked(ctx);
  const report = applyParts(ctx, []);
  if (!wroteRows(report)) return;
  afterMerge(ctx, report);
  broadcast(ctx, report);
}

/** Once the log is read, rather than with the next version. */
export async function placeWhatWaitsFor(uid: string): Promise<void> {
  // Reading the log has just held up the windows.
  await nextTurn();
  const primaryId = primaryIdForUid(uid);
  const ctx = primaryId === null ? null : vaultCtx(primaryId, false);
  if (ctx) await once(ctx.uid, async () => placeWhatWaited(ctx));
}

function continueVersion(ctx: VaultContext, { versionId, source, total }: Pull): PullResult {
  if (syncLogEnabled()) placeWhatWaited(ctx);
  const left = filesOnTheirWay(ctx.uid);
  if (left > 0) progress(ctx, { phase: 'documents', ...source, ...fileCounts(total, left) }, FORCE);
  return { ran: true, versionId, applied: 0 };
}

async function fetchFiles(merged: VaultContext, pull: Pull): Promise<Partial<PullResult>> {
  const { fetched, failed, left } = await fetchFirstFiles(currentCtx(merged), pull.transport);
  const ctx = currentCtx(merged);
  notePull(ctx.uid, missingWords(failed));
  showFilesLeft(ctx, pull, left);
  return { filesFetched: fetched, filesFailed: failed };
}

/** Merges the latest version, for a caller whose turn it already is. `known` spares asking for it again. */
export async function pullInner(mcId: number, transport: VaultTransport, known?: Latest | null): Promise<Merged> {
  const ctx = requireCtx(mcId, false);
  if (!hasProgress(ctx)) progress(ctx, { phase: 'checking' }, FORCE);
  const { version, manifest, access } = known ?? (await transport.latest());
  saveState(ctx.uid, { checked_at: nowIso() });
  if (!version || !manifest) {
    if (stateOf(ctx.uid).merged_version_id === null) markHistoryEmpty(ctx.uid);
    notePull(ctx.uid, null);
    restProgress(currentCtx(ctx));
    return { result: { ran: true, versionId: null, applied: 0 }, pull: null };
  }

  const digests = unique(manifest.files.filter(({ area }) => ctx.areas.has(area)).map(({ sha256 }) => sha256));
  const pull: Pull = {
    transport,
    manifest,
    access,
    versionId: version.version_id,
    source: { versionAt: version.created_at, versionFrom: versionFrom(manifest) },
    digests,
    total: digests.length,
  };
  // The service or the log may since have named a bank that the version lists.
  const hasNews = needsMerge(ctx, pull.versionId, manifest) || unplacedBanks(ctx, manifest).length > 0;
  const result = hasNews ? await mergeVersion(ctx, pull) : continueVersion(ctx, pull);
  expectFiles(ctx.uid, pull.total);
  return { result, pull };
}

/** A failure is recorded for the pages before it is thrown. */
export async function pullVault(
  mcId: number,
  transport?: VaultTransport | null,
  known?: Latest | null,
): Promise<PullResult> {
  const ctx = vaultCtx(mcId, false);
  if (!ctx) return { ran: false, reason: NO_UID };
  if (!transport && notYet(ctx.uid)) return { ran: false, reason: NOT_KEPT };
  try {
    const merge = () => pullInner(ctx.primaryId, transport ?? networkTransport(ctx.primaryId), known);
    const { result, pull } = await once(ctx.uid, merge);
    return pull ? { ...result, ...(await fetchFiles(ctx, pull)) } : result;
  } catch (error) {
    if (noteUnsupported(ctx.uid, error)) {
      markHistoryEmpty(ctx.uid);
      if (hasProgress(ctx)) restProgress(ctx);
      return { ran: false, reason: NOT_KEPT };
    }
    const willPass = isTransient(error);
    const message = willPass
      ? `${passingWords(error)} — the download carries on by itself in a few minutes`
      : errorText(error, 300);
    saveState(ctx.uid, { last_error: message });
    pullFailed(ctx, willPass ? 'waiting' : 'failed', message);
    throw error;
  }
}
