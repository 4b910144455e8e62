/** What a company did before it had a log lies in its vault, and is merged once, before the log is first read. */
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { syncLogEnabled } from '#core/network/registry';
import { forgetHistoryEmpty, historyState } from '#core/sharing/arrival';
import { shortUids } from '#core/sharing/context';
import { shortVersion, tagOfUid } from '#core/sharing/pass/companies';
import { memory } from '#core/sharing/pass/state';
import { primaryIdForUid } from '#core/store/companies';
import { companyUidOf } from '#core/store/managed-clients';
import { SERVICE_NAME } from '#shared/addresses';
import { mapConcurrently, withTimeout } from '#shared/async';
import { now } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { HistoryRetry, logReadBefore } from '../../reread';
import { type PullResult, pullVault } from '../../vault/pull';
import { vaultEligible } from '../capabilities';
import { isCutOff } from '../outcome';

const HISTORY_WORKERS = 3;
const HISTORY_TIMEOUT_MS = 90 * SECOND_MS;

const state = perRun(() => ({ asked: new Set<string>(), pending: new Set<string>(), retry: new HistoryRetry() }));

export function historyUnderWay(mcId: number): boolean {
  return state().pending.has(companyUidOf(mcId) ?? '');
}

/** The company has left this Mac. When it is back, its history comes first again. */
export function forgetHistory(uid: string): void {
  state().asked.delete(uid);
  state().retry.ok(uid);
  forgetHistoryEmpty(uid);
}

function pullWords({ ran, reason, versionId, applied }: PullResult): string {
  if (!ran) return `history not asked (${reason ?? `not on ${SERVICE_NAME} yet`}) — asked again later`;
  if (!versionId) return 'no vault version yet — the log is the whole history';
  return `the history before the log merged from the vault (version ${shortVersion(versionId)}, ${applied ?? 0} rows)`;
}

function askAgainLater(uid: string): void {
  state().asked.delete(uid);
  state().retry.fail(uid);
}

/** The person asks, or has signed in. */
export function endHistoryWaits(): void {
  const { retry } = state();
  for (const uid of retry.failed.keys()) retry.cut(uid);
}

async function historyOne(uid: string, primaryId: number): Promise<void> {
  const { pending, retry } = state();
  memory().vaultCheckedAt.set(primaryId, now());
  try {
    const result = await withTimeout(pullVault(primaryId), HISTORY_TIMEOUT_MS, () => {
      throw new Error('the vault did not answer in 90 s');
    });
    log.info(`${tagOfUid(uid)} ${pullWords(result)}`);
    if (result.ran) retry.ok(uid);
    else askAgainLater(uid);
  } catch (error) {
    askAgainLater(uid);
    if (isCutOff(error)) retry.cut(uid);
    const nextAt = retry.nextAt(uid);
    const again = !nextAt ? '' : ` (asked again after ${new Date(nextAt).toISOString().slice(11, 16)} UTC)`;
    log.warn(`${tagOfUid(uid)} history from the vault not merged — ${errorText(error, 160)}${again}`);
  } finally {
    pending.delete(uid);
  }
}

/** Marks the company as asked, and answers its primary when its history must be fetched. */
function claim(uid: string): number | null {
  const { asked } = state();
  if (!syncLogEnabled() || !memory().started || asked.has(uid)) return null;
  asked.add(uid);
  if (historyState(uid) !== 'never') return null;
  const primaryId = primaryIdForUid(uid);
  if (primaryId !== null && vaultEligible(primaryId)) return primaryId;
  // Nobody is signed in who may fetch it. Whoever signs in next may.
  askAgainLater(uid);
  return null;
}

/** `done` hears of each company as soon as its history is in, has failed to come, or is not needed. */
export async function historyFirst(uids: readonly string[], done?: (uid: string) => void): Promise<void> {
  const wanted: { uid: string; primaryId: number }[] = [];
  for (const uid of uids) {
    const primaryId = claim(uid);
    if (primaryId === null) {
      done?.(uid);
    } else {
      state().pending.add(uid);
      wanted.push({ uid, primaryId });
    }
  }
  await mapConcurrently(wanted, HISTORY_WORKERS, async ({ uid, primaryId }) => {
    await historyOne(uid, primaryId);
    done?.(uid);
  });
}

/** The first ask is the engine's. This one follows where that failed, or where the log was read without it. */
export async function retryHistories(uids: readonly string[]): Promise<void> {
  const { asked, retry } = state();
  const missing = uids.filter(
    (uid) =>
      !asked.has(uid) &&
      (retry.failedBefore(uid) || logReadBefore(uid)) &&
      retry.due(uid) &&
      historyState(uid) === 'never',
  );
  if (missing.length === 0) return;
  log.info(`[netsync] the history before the log is not in yet for ${shortUids(missing)} — asked again`);
  await historyFirst(missing);
}
