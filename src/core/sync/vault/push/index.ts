/** Writes the next version of a company's vault, on top of the latest one. */

import { hostPending } from '#core/archive/hosting/after-push';
import { assignCompanyDocAddresses } from '#core/archive/hosting/company-papers';
import { log } from '#core/base/log';
import { isStorageFull, VaultError } from '#core/network/vault/errors';
import { fingerprint, type Manifest, type ManifestContents, type ManifestPart } from '#core/network/vault/manifest';
import {
  assertStillHere,
  isTransient,
  mayWriteAnyArea,
  mergedParts,
  NO_UID,
  NOT_KEPT,
  notePush,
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
import { type CommitResult, type Latest, networkTransport, type VaultTransport } from '#core/network/vault/transport';
import { primaryIdForUid } from '#core/store/companies';
import { transaction } from '#core/store/db';
import { bringToDisk } from '#core/store/on-disk';
import { SERVICE_NAME } from '#shared/addresses';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import { isPresent, numberOr } from '#shared/values';
import { aliasPart, isAliasPart, retiredBanks } from '../aliases';
import { type BuiltVersion, buildVersion, withoutFilesAbove } from '../build';
import { noteViewKept, noteViewUnsent, VIEW_AREA, viewPart } from '../owner-view';
import type { PartRecord } from '../parts';
import { broadcast, hasProgress, restProgress } from '../progress';
import { placeWhatWaited, pullInner } from '../pull';
import { statementsInVault } from '../pull/follow-ups';
import { coveredBy, needsMerge, planMerge, scopeOf } from '../pull/plan';
import { readingsToSend } from '../readings';
import { partDigests, saveMergedScope } from '../scope';
import { recordShadow } from '../shadow';
import { specOf, vaultCarries } from '../tables';
import { forgetSent, noteSent } from '../unanswered';
import { hasUnfiled, LINKS } from '../unfiled';
import { manifestFor, type TableTest } from './manifest-for';
import { type Upload, upload } from './upload';

const NOTHING_TO_CHANGE_CODE = 2103;
const STALE_BASE_STATUS = 409;
const STALE_BASE_CODE = 2104;
const NOT_ALLOWED = 'nothing this person may change';

export interface PushOptions {
  /** Builds only what the log does not carry, and no owner view. */
  vaultAreasOnly?: boolean;
}

export interface PushResult {
  /** False when nothing was written; `reason` says why. */
  ran: boolean;
  reason?: string;
  /** The latest version already held the same. */
  unchanged?: boolean;
  versionId?: string;
  uploaded?: Upload['uploaded'];
  /** Files are still to be uploaded: push again. */
  more?: boolean;
  /** A file that only the vault carries has to wait for a better line. */
  isCutOff?: boolean;
}

type Committed = Extract<CommitResult, { ok: true }>;

interface Draft {
  built: BuiltVersion;
  base: ManifestContents | null;
  manifest: Manifest;
  /** The areas that this person may read and not write, of which the service keeps the base's parts. */
  readOnly: string[];
}

async function tablesToBuild(ctx: VaultContext, { vaultAreasOnly }: PushOptions): Promise<TableTest> {
  if (!vaultAreasOnly) return () => true;
  const readings = await readingsToSend(ctx);
  const withLinks = hasUnfiled(ctx);
  return (table) => vaultCarries(table) || readings.has(table) || (table === LINKS && withLinks);
}

async function viewPartIfAny(ctx: VaultContext, latest: Latest): Promise<PartRecord | null> {
  try {
    return await viewPart(ctx, latest);
  } catch (error) {
    log.warn(`[vault] ${ctx.uid}: the company view was not built — ${errorText(error, 160)}`);
    return null;
  }
}

async function draftVersion(ctx: VaultContext, latest: Latest, options: PushOptions): Promise<Draft> {
  const tables = await tablesToBuild(ctx, options);
  assignCompanyDocAddresses(ctx);
  // It comes first, since what it keeps of the bank's answers lies in the tables.
  const view = options.vaultAreasOnly ? null : await viewPartIfAny(ctx, latest);
  // The log may have brought a document since the merge. Sent under an id of its own, it would be two to everybody.
  placeWhatWaited(ctx);
  const ofTables = await buildVersion(ctx, { tables });
  const retired = retiredBanks(ctx);
  const further = [aliasPart(ctx), view];
  const fileLimit = numberOr(latest.limits.file_bytes, 0);
  const built = withoutFilesAbove(fileLimit > 0 ? fileLimit : Infinity, {
    ...ofTables,
    parts: [...ofTables.parts.filter(({ bank }) => !retired.has(bank)), ...further.filter(isPresent)],
    shadow: ofTables.shadow.filter(({ bank }) => !retired.has(bank)),
  });
  const { manifest: base, access } = latest;
  const readOnly = access ? [...ctx.areas].filter((area) => !access.write.includes(area)) : [];
  return { built, base, manifest: manifestFor(ctx, built, latest, tables), readOnly };
}

function holdTheSame(base: ManifestContents, manifest: Manifest, areas = manifest.areas): boolean {
  const isCovered = ({ area }: { area: string }) => areas.includes(area);
  const [before, after] = [base, manifest].map(({ parts, files }) =>
    fingerprint({ areas, parts: parts.filter(isCovered), files: files.filter(isCovered) }),
  );
  return before === after;
}

/** Something on the way can answer with what the service said of an earlier version. It has then never seen this one. */
function isAnswerTo(manifest: Manifest, base: ManifestContents | null, answer: Committed): boolean {
  const { version_id, unchanged, carried, view_kept } = answer;
  if (!unchanged) return version_id === manifest.version_id;
  const taken = manifest.areas.filter((area) => !carried.includes(area) && !(view_kept && area === VIEW_AREA));
  return version_id === manifest.base_version_id && base !== null && holdTheSame(base, manifest, taken);
}

/** What this device committed is now agreed, but for the areas in which the service kept the base's parts instead. */
async function recordCommit(ctx: VaultContext, draft: Draft, versionId: string, carried: string[]): Promise<void> {
  const at = nowIso();
  const wasTaken = (area = '') => !carried.includes(area);
  const { shadow } = draft.built;
  const agreed =
    carried.length === 0 ? shadow : shadow.filter(({ tbl }) => wasTaken(specOf(tbl.replace(/#.*/, ''))?.area));
  const parts = [
    ...draft.manifest.parts.filter(({ area }) => wasTaken(area)),
    ...(draft.base?.parts ?? []).filter(({ area }) => !wasTaken(area)),
  ];
  // An alias part that was merely carried over may hold what this device has not borne out yet.
  const isDealtWith = ({ name, sha256 }: ManifestPart) =>
    !isAliasPart(name) ||
    mergedParts(ctx.uid).get(name) === sha256 ||
    draft.built.parts.some((part) => part.name === name);
  const { settled } = planMerge(ctx, { ...draft.manifest, parts });
  await recordShadow(ctx, agreed);
  assertStillHere(ctx);
  transaction(() => {
    forgetSent(ctx.uid);
    saveMergedScope(ctx.uid, scopeOf(ctx));
    saveState(ctx.uid, {
      merged_version_id: versionId,
      merged_at: at,
      merged_parts: partDigests(settled.filter(isDealtWith)),
      pushed_version_id: versionId,
      pushed_at: at,
      pushed_fingerprint: fingerprint(draft.manifest),
    });
  });
}

function logCommit({ uid }: VaultContext, versionId: string, { manifest, uploaded, pending }: Upload): void {
  const holds = `${manifest.parts.length} part(s), ${manifest.files.length} file(s)`;
  const sent = `${uploaded.parts} part(s), ${uploaded.files} file(s)${pending > 0 ? `, ${pending} to go` : ''}`;
  log.info(`[vault] ${uid}: version ${versionId} — ${holds}; uploaded ${sent}`);
}

async function commitDraft(ctx: VaultContext, transport: VaultTransport, draft: Draft): Promise<PushResult> {
  const sent = await upload(transport, draft.built, draft.manifest);
  assertStillHere(ctx);
  noteSent(ctx.uid, draft.built.shadow);
  await bringToDisk();
  const answer = await transport.commit(sent.manifest);
  if (!answer.ok) {
    if (answer.code === NOTHING_TO_CHANGE_CODE) return { ran: false, reason: NOT_ALLOWED };
    throw new VaultError(answer.error, answer.status, answer.code);
  }
  if (!isAnswerTo(sent.manifest, draft.base, answer)) {
    throw new VaultError('vault commit: answered for another version', STALE_BASE_STATUS, STALE_BASE_CODE);
  }
  if (sent.manifest.areas.includes(VIEW_AREA) && (answer.view_kept || answer.carried.includes(VIEW_AREA))) {
    noteViewKept(ctx.uid);
    log.info(`[vault] ${ctx.uid}: ${SERVICE_NAME} kept the published company view — another device writes it`);
  }
  const versionId = answer.version_id;
  // The answer may be to a commit that was sent again, and then names no areas.
  await recordCommit(ctx, draft, versionId, [...answer.carried, ...draft.readOnly]);
  logCommit(ctx, versionId, sent);
  statementsInVault(ctx);
  await hostPending(ctx, transport, sent.manifest);
  broadcast(ctx);
  const { uploaded, pending, isCutOff } = sent;
  return { ran: true, versionId, uploaded, more: pending > 0, isCutOff, ...(answer.unchanged && { unchanged: true }) };
}

async function pushInner(uid: string, transport: VaultTransport, options: PushOptions): Promise<PushResult> {
  const ctxNow = (mint: boolean) => requireCtx(primaryIdForUid(uid), mint);
  if (!mayWriteAnyArea(ctxNow(false))) return { ran: false, reason: NOT_ALLOWED };

  const latest = await transport.latest();
  const { version, manifest: base } = latest;
  const unminted = ctxNow(false);
  if (version && needsMerge(unminted, version.version_id, base)) await pullInner(unminted.primaryId, transport, latest);
  const ctx = coveredBy(latest, ctxNow(true));
  const isMerged = version ? !needsMerge(ctx, version.version_id, base) : stateOf(uid).merged_version_id === null;
  if (!isMerged) throw new Error('the latest version is not merged yet');

  const draft = await draftVersion(ctx, latest, options);
  if (!version || !base || !holdTheSame(base, draft.manifest)) return commitDraft(ctx, transport, draft);
  await recordShadow(ctx, draft.built.shadow);
  saveState(uid, { pushed_fingerprint: fingerprint(draft.manifest) });
  statementsInVault(ctx);
  await hostPending(ctx, transport, base);
  return { ran: true, unchanged: true, versionId: version.version_id };
}

/** When another device committed meanwhile, or may have, its version is merged and the push is made once more. */
async function pushOnLatest(uid: string, transport: VaultTransport, options: PushOptions): Promise<PushResult> {
  try {
    return await pushInner(uid, transport, options);
  } catch (error) {
    noteViewUnsent(uid);
    if (error instanceof VaultError && error.code === STALE_BASE_CODE) return pushInner(uid, transport, options);
    throw error;
  }
}

function failureWords(error: unknown): string {
  if (isStorageFull(error)) {
    return `${SERVICE_NAME} is not accepting changes right now — its storage is full; kept on this Mac`;
  }
  if (isTransient(error)) return `${passingWords(error)} — sending carries on by itself in a few minutes`;
  return errorText(error, 300);
}

function failureDetail(error: unknown): string {
  if (!(error instanceof VaultError)) return errorText(error, 120);
  return `HTTP ${error.status}${error.code === null ? '' : ` code ${error.code}`}`;
}

/** A failure is recorded before it is thrown. The shadow stays as it was, so the next push sends the same changes. */
export async function pushVault(
  mcId: number,
  transport?: VaultTransport | null,
  options: PushOptions = {},
): Promise<PushResult> {
  const ctx = vaultCtx(mcId, false);
  if (!ctx) return { ran: false, reason: NO_UID };
  const { uid, primaryId } = ctx;
  if (!transport && notYet(uid)) return { ran: false, reason: NOT_KEPT };
  try {
    const result = await once(uid, () => pushOnLatest(uid, transport ?? networkTransport(primaryId), options));
    notePush(uid, null);
    return result;
  } catch (error) {
    if (noteUnsupported(uid, error)) {
      if (hasProgress(ctx)) restProgress(ctx);
      return { ran: false, reason: NOT_KEPT };
    }
    notePush(uid, failureWords(error));
    log.warn(`[vault] ${uid}: push failed — ${failureDetail(error)}`);
    throw error;
  }
}
