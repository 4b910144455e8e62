/** A company's regular round: its records, access register and keys, then the tables that only the vault carries. */
import { attempt, backgroundAfter } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { refreshSetupKeys } from '#core/identity/provided-keys';
import { isOnline } from '#core/network/installation';
import { syncLogEnabled } from '#core/network/registry';
import { vaultCtx } from '#core/network/vault/state';
import { networkTransport } from '#core/network/vault/transport';
import { historyState } from '#core/sharing/arrival';
import { primaryIds, shortVersion, tagOf } from '#core/sharing/pass/companies';
import { jobFailed, jobOk, noteJob } from '#core/sharing/pass/jobs';
import { COMPANION_POOL, SyncQueue } from '#core/sharing/pass/queue';
import { memory } from '#core/sharing/pass/state';
import { syncRecordsUnderLog } from '#core/sharing/records/sync';
import { isPrimary, primaryOf } from '#core/store/companies';
import { companyUidOf } from '#core/store/managed-clients';
import { updateRequired } from '#core/updater';
import { SERVICE_NAME } from '#shared/addresses';
import { ANSWER_CODES } from '#shared/answer-codes';
import { type Cancel, now, steadyNow } from '#shared/clock';
import { getOrCreate } from '#shared/collections';
import { HOUR_MS, MINUTE_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { pullVault } from '../../vault/pull';
import { needsMerge } from '../../vault/pull/plan';
import { pushVault } from '../../vault/push';
import { capabilities, takesPart, vaultEligible } from '../capabilities';
import { classifyFailure, isCutOff } from '../outcome';
import {
  DEBOUNCE_MS,
  doubledWait,
  MIN_GAP_MS,
  PERSON_PULL_TICK_MS,
  SHORTEST_WAIT_MS,
  VAULT_CHECK_EVERY_MS,
  wholeMinutes,
} from '../timing';
import { awaitsAccess, isUnsent, noteSent, noteUnsent, tablesWaiting } from '../unsent';
import { historyUnderWay, retryHistories } from './history';
import { drainAccessEvents } from './register';

export const AREAS_TICK_MS = PERSON_PULL_TICK_MS;
const AREAS_GAP_MS = MIN_GAP_MS;
/** The tick nearest to the due time, so that one just before it is not left out and the next ten minutes away. */
const AREAS_PULL_AFTER_MS = VAULT_CHECK_EVERY_MS - AREAS_TICK_MS / 2;
const AREAS_REFUSED_MS = 6 * HOUR_MS;
/** Whoever was removed may be added again at any time, and then has changes to share. */
const NOT_A_MEMBER_MS = 15 * MINUTE_MS;

interface Areas {
  /** Null while no round is waiting. */
  nextAt: number | null;
  endWait: Cancel | null;
  /** The vault's own tables changed here. */
  dirty: boolean;
  failures: number;
  /** These are by the steady clock. */
  lastPushAt: number;
  lastPullAt: number;
  refusedUntil: number;
  /** By then a colleague's Mac has sent the tables that go with its change. */
  awaitedUntil: number;
}

const companies = perRun(() => new Map<number, Areas>());

export const areasPool = perRun(() => new SyncQueue(areasRun, COMPANION_POOL));

function areasOf(primaryId: number): Areas {
  return getOrCreate(companies(), primaryId, () => ({
    nextAt: null,
    endWait: null,
    dirty: isUnsent(primaryId),
    lastPushAt: Number.NEGATIVE_INFINITY,
    lastPullAt: Number.NEGATIVE_INFINITY,
    failures: 0,
    refusedUntil: 0,
    awaitedUntil: 0,
  }));
}

export function areasSoon(mcId: number, delayMs = DEBOUNCE_MS, dirty = true): void {
  if (!syncLogEnabled()) return;
  const primaryId = primaryOf(mcId);
  const areas = areasOf(primaryId);
  if (dirty && !areas.dirty) {
    areas.dirty = true;
    noteUnsent(primaryId);
  }
  if (steadyNow() < areas.refusedUntil) return;
  const gapLeftMs = areas.dirty ? areas.lastPushAt + AREAS_GAP_MS - steadyNow() : 0;
  const waitMs = Math.max(delayMs, gapLeftMs, SHORTEST_WAIT_MS);
  const isSoonEnough = areas.nextAt !== null && areas.nextAt <= now() + waitMs;
  // After a failure the next try keeps its time.
  if (isSoonEnough || (areas.nextAt !== null && areas.failures > 0)) return;
  areas.endWait?.();
  areas.nextAt = now() + waitMs;
  areas.endWait = backgroundAfter(waitMs, "[netsync] the vault's own tables", () => {
    areas.nextAt = null;
    return areasPool().push(primaryId);
  });
}

/**
 * A colleague's change is in the log within seconds. The rest of it follows when their Mac sends these tables: mostly within
 * a minute, or after the gap that it keeps between two sendings.
 */
export function tablesAwaited(mcId: number): void {
  if (!memory().started) return;
  const areas = areasOf(primaryOf(mcId));
  areas.lastPullAt = Number.NEGATIVE_INFINITY;
  areas.awaitedUntil = steadyNow() + AREAS_GAP_MS + 2 * DEBOUNCE_MS;
  areasSoon(mcId, 2 * DEBOUNCE_MS, false);
}

/** For what can't wait: no round that is due later, as after a failure, holds it up. */
export async function sendTablesNow(mcId: number): Promise<void> {
  const primaryId = primaryOf(mcId);
  const areas = areasOf(primaryId);
  if (!memory().started || steadyNow() < areas.refusedUntil) return;
  areas.lastPullAt = Number.NEGATIVE_INFINITY;
  await areasPool().push(primaryId);
}

/**
 * For a person who waits for what colleagues have typed. A round would also send what was typed here, which takes many requests. One
 * that is under way is waited for only if the vault has news.
 */
export async function readTablesNow(mcId: number): Promise<void> {
  const primaryId = primaryOf(mcId);
  const areas = areasOf(primaryId);
  const ctx = vaultCtx(primaryId, false);
  if (!memory().started || !isOnline() || steadyNow() < areas.refusedUntil) return;
  if (!ctx || !takesTables(primaryId)) return;
  if (historyState(ctx.uid) === 'never') return sendTablesNow(primaryId);
  await attempt(`${tagOf(primaryId)} reading what colleagues typed`, async () => {
    const { version, manifest } = await networkTransport(primaryId).latest();
    if (version && needsMerge(ctx, version.version_id, manifest)) await pullTables(primaryId, areas);
  });
}

/** The companies whose vault lacks what people typed here, and would take it. */
export function unsentTables(): number[] {
  return primaryIds().filter((id) => tablesWaiting(id) > 0 && steadyNow() >= areasOf(id).refusedUntil);
}

/** For an app, or a sign-in, that is about to end. It settles when the vault has what it lacked, or could not be reached. */
export async function sendTables(): Promise<void> {
  await Promise.all(unsentTables().map((primaryId) => areasPool().push(primaryId)));
}

/**
 * The service may answer this person where it refused the last one, and with tables that the last one could not see. It may
 * also take from this one what somebody left here unsent, and the last one could not send.
 */
function startAnew(areas: Areas): void {
  areas.dirty = true;
  areas.lastPushAt = Number.NEGATIVE_INFINITY;
  areas.refusedUntil = 0;
  areas.failures = 0;
  areas.lastPullAt = Number.NEGATIVE_INFINITY;
}

export function startAreasAnew(): void {
  for (const areas of companies().values()) startAnew(areas);
}

/** The person has got access, perhaps once more. */
export function areasOpened(mcId: number): void {
  startAnew(areasOf(primaryOf(mcId)));
}

/** Varied, so that the Macs which failed together do not come back together. */
export function areasBackoffMs(failures: number): number {
  return Math.round(doubledWait(failures, 2 * MINUTE_MS, 60 * MINUTE_MS) * (0.8 + Math.random() * 0.4));
}

/** False when that failed. */
async function sendRecords(primaryId: number): Promise<boolean> {
  const tag = tagOf(primaryId);
  try {
    const { queued, sent, pending, error } = await syncRecordsUnderLog(primaryId);
    if (queued > 0 || sent > 0) {
      const rest = pending > 0 ? ` · ${pending} pending` : '';
      log.info(`${tag} records — ${queued} as entries · ${sent} on the records route${rest}`);
    }
    if (error) log.warn(`${tag} records route — ${error}`);
    return !error;
  } catch (error) {
    log.warn(`${tag} records not sent — ${errorText(error, 160)}`);
    return false;
  }
}

async function pushTables(primaryId: number, areas: Areas): Promise<void> {
  areas.lastPushAt = steadyNow();
  // A push first merges what is new.
  areas.lastPullAt = steadyNow();
  const { ran, unchanged, versionId, more, isCutOff } = await pushVault(primaryId, undefined, { vaultAreasOnly: true });
  if (!ran) {
    if (awaitsAccess(primaryId)) areasSoon(primaryId, AREAS_GAP_MS);
    // Whoever may change nothing still reads.
    return pullTables(primaryId, areas);
  }
  jobOk(primaryId, 'tables');
  if (versionId && !unchanged) {
    log.info(`${tagOf(primaryId)} the vault's own tables — version ${shortVersion(versionId)} committed`);
  }
  if (more) areasSoon(primaryId, AREAS_GAP_MS);
  // It counts as unsent until then, so that nobody removes the only copy unasked.
  else if (isCutOff) areasSoon(primaryId, HOUR_MS);
}

async function pullTables(primaryId: number, areas: Areas): Promise<void> {
  areas.lastPullAt = steadyNow();
  memory().vaultCheckedAt.set(primaryId, now());
  const { report } = await pullVault(primaryId);
  jobOk(primaryId, 'tables');
  if (!report) return;
  const { inserted, updated, deleted } = report;
  if (inserted + updated + deleted > 0) {
    log.info(`${tagOf(primaryId)} the vault's own tables merged (+${inserted} ~${updated} -${deleted})`);
  }
}

function tablesFailed(primaryId: number, areas: Areas, error: unknown): void {
  areas.dirty = true;
  const { status, code } = classifyFailure(error);
  // An answer that our clock is off has also corrected it, so that is no refusal that lasts.
  if ((status === 401 || status === 403) && code !== ANSWER_CODES.clockSkew) {
    const holdMs = code === ANSWER_CODES.notAMember ? NOT_A_MEMBER_MS : AREAS_REFUSED_MS;
    areas.refusedUntil = steadyNow() + holdMs;
    log.warn(
      `${tagOf(primaryId)} ${SERVICE_NAME} refused the vault (HTTP ${status}) — ` +
        `not asked again for ${wholeMinutes(holdMs)} min or until the next sign-in`,
    );
    jobFailed(primaryId, 'tables', now() + holdMs);
    return;
  }
  areas.failures = isCutOff(error) ? 1 : areas.failures + 1;
  const waitMs = areasBackoffMs(areas.failures);
  log.warn(
    `${tagOf(primaryId)} the vault's own tables not synced — ${errorText(error, 160)} ` +
      `(failure ${areas.failures}, next try in ${wholeMinutes(waitMs)} min)`,
  );
  areasSoon(primaryId, waitMs, false);
  jobFailed(primaryId, 'tables', areas.nextAt);
}

export async function setupKeys(mcId: number): Promise<void> {
  if (isPrimary(mcId)) await refreshSetupKeys(mcId);
}

async function syncTables(primaryId: number, areas: Areas): Promise<void> {
  try {
    if (areas.dirty) {
      areas.dirty = false;
      // Not left to the readers' copy, which may be ten minutes away: the owner is to see what waits for them.
      await pushTables(primaryId, areas);
      if (!areas.dirty) noteSent(primaryId);
    } else if (steadyNow() - areas.lastPullAt >= AREAS_PULL_AFTER_MS) {
      await pullTables(primaryId, areas);
    }
    areas.failures = 0;
    const awaitedMs = areas.awaitedUntil - steadyNow();
    if (awaitedMs > 0) {
      areas.lastPullAt = Number.NEGATIVE_INFINITY;
      areasSoon(primaryId, awaitedMs, false);
    }
  } catch (error) {
    tablesFailed(primaryId, areas, error);
  }
}

function takesTables(primaryId: number): boolean {
  const isMember = syncLogEnabled() && isPrimary(primaryId) && takesPart(capabilities(primaryId));
  return isMember && !updateRequired().required;
}

export async function areasRun(primaryId: number): Promise<void> {
  if (!takesTables(primaryId)) return;
  noteJob(primaryId, 'records', await sendRecords(primaryId), AREAS_TICK_MS);
  noteJob(primaryId, 'register', await drainAccessEvents(primaryId), AREAS_TICK_MS);
  await attempt(`${tagOf(primaryId)} the set-up keys`, () => setupKeys(primaryId));

  const uid = companyUidOf(primaryId);
  if (!uid || !vaultEligible(primaryId) || historyUnderWay(primaryId)) return;
  const areas = areasOf(primaryId);
  if (historyState(uid) === 'never') {
    await retryHistories([uid]);
    if (historyState(uid) === 'never') return;
    areas.lastPullAt = steadyNow();
  }
  await syncTables(primaryId, areas);
}
