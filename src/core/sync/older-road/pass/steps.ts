/** The work of a pass, step by step. */

import { flushDocHost } from '#core/archive/hosting';
import { publishLanternwickSnapshot } from '#core/archive/owner-view/publish';
import { pollLanternwickUploads } from '#core/archive/owner-view/uploads';
import { flushAccessEvents } from '#core/bank/access-events';
import { log } from '#core/base/log';
import { refreshCompanyProfile } from '#core/company/profile/refresh';
import { verifyHostedDocuments } from '#core/documents/hosted-check';
import { canAct } from '#core/identity/access';
import { syncCrew } from '#core/payroll/crew/pull';
import { memory, noteVaultMore } from '#core/sharing/pass/state';
import { syncLocalRecords } from '#core/sharing/records/local/sync';
import { isRecordsFailure } from '#core/sharing/records/route';
import { syncRecords } from '#core/sharing/records/sync';
import { isPrimary } from '#core/store/companies';
import { companyUidOf } from '#core/store/managed-clients';
import { SERVICE_NAME } from '#shared/addresses';
import { now, nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import { repairDuplicateBanks } from '../../merge-banks';
import { type Capabilities, vaultEligible } from '../../pass/capabilities';
import { setupKeys } from '../../pass/companions/areas';
import { fingerprint } from '../../pass/local-data';
import { classifyFailure, passOutcome, type StepRecord } from '../../pass/outcome';
import { pullVault } from '../../vault/pull';
import { pushVault } from '../../vault/push';
import { runReconcileSync } from '../ledger-push';
import { pullNetworkDelta, restoreOnFirstRun } from '../restore';

/**
 * Spreads the check of a large archive over several passes.
 */
const HOSTED_CHECKS_PER_PASS = 40;
const PULL_STEP = `pull from ${SERVICE_NAME}`;
const KEYS_STEP = 'keys Tolvik set up';
const SOFT = { soft: true };

/** A pass under way. */
export interface Pass {
  mcId: number;
  caps: Capabilities;
  steps: StepRecord[];
  reasons: string[];
}

/**
 * Which parts are due, as worked out by the caller. At least one is true when a quick pass gets as
 * far as its steps.
 */
export interface QuickWork {
  vaultPull: boolean;
  personPull: boolean;
  vaultPush: boolean;
}

/** Never throws: the pass goes on to its next step whatever happened. */
async function step(pass: Pass, name: string, work: (mcId: number) => unknown, { soft = false } = {}): Promise<void> {
  // The outcome goes into `pass.steps` in the order of the calls, and `passOutcome` later judges
  // the whole pass from that list. Work that reports failure in its result must therefore throw,
  // or it is recorded as good.
  try {
    await work(pass.mcId);
    pass.steps.push({ name, ok: true, soft, error: null, status: null, code: null, at: nowIso() });
  } catch (error) {
    const { reason, status, code } = classifyFailure(error);
    pass.steps.push({ name, ok: false, soft, error: reason, status, code, at: nowIso() });
  }
}

async function vaultPull(mcId: number): Promise<void> {
  // Stamped before the pull, so a failed pull also counts as a check, and the clock does not make
  // the vault due again right away.
  memory().vaultCheckedAt.set(mcId, now());
  try {
    await pullVault(mcId);
  } catch (error) {
    log.warn(`[vault] mc=${mcId}: pull — ${errorText(error, 160)}`);
    // Thrown on after logging, so that `step` records the failure.
    throw error;
  }
}

async function vaultPush(mcId: number): Promise<void> {
  try {
    // What is noted here makes `finishGood` schedule another pass and `vaultPushWanted` answer
    // yes, until a push reports that nothing is left.
    noteVaultMore(mcId, (await pushVault(mcId)).more);
  } catch (error) {
    log.warn(`[vault] mc=${mcId}: push — ${errorText(error, 160)}`);
    throw error;
  }
}

async function checkArchive(mcId: number): Promise<void> {
  const { checked, requeued, lost } = await verifyHostedDocuments({ mcId, max: HOSTED_CHECKS_PER_PASS });
  if (requeued > 0 || lost > 0) {
    log.info(`[docIntegrity] mc=${mcId}: ${checked} checked · ${requeued} re-uploaded · ${lost} lost`);
  }
}

/** Answers what the pull brought, as reasons for the pass's log line. */
async function pullLedger(mcId: number): Promise<string[]> {
  const restore = await restoreOnFirstRun(mcId);
  // A first restore takes the place of the delta, which is left to the next pass.
  if (restore.ran) return [`restored from ${SERVICE_NAME}`];
  const delta = await pullNetworkDelta(mcId);
  return delta.ran && delta.added > 0 ? [`+${delta.added} from ${SERVICE_NAME}`] : [];
}

/**
 * The pull of a quick pass. What it brought is not added to the reasons, and banks that appear
 * twice in the company are repaired straight after, which needs the company's uid.
 */
async function pullAndRepair(mcId: number): Promise<void> {
  await pullLedger(mcId);
  const uid = companyUidOf(mcId);
  if (uid) await repairDuplicateBanks(uid);
}

async function pushLedger(mcId: number): Promise<void> {
  // Leaves duplicates as they are, since nobody is there to ask for their removal.
  const result = await runReconcileSync(mcId, { applyDedupe: false, background: true });
  // The push answers a failure instead of throwing it, so it is turned into an error for `step`.
  if (!result.ok) throw new Error(result.error || 'backend push failed');
}

async function sendRecords(mcId: number): Promise<void> {
  const { sent, stale, pending, error } = await syncRecords(mcId);
  if (sent > 0 || stale > 0) {
    log.info(`[recordSync] mc=${mcId}: ${sent} sent · ${stale} newer on the network · ${pending} pending`);
  }
  // Only errors that count as a records failure fail the step; others are passed over here. The
  // account records below are stricter and throw on any error.
  if (error !== null && isRecordsFailure(error)) throw new Error(error);
}

async function exchangeAccountRecords(mcId: number): Promise<void> {
  const { error } = await syncLocalRecords(mcId);
  if (error !== null) throw new Error(error);
}

/** A poll that fails is simply made again by the next pass. */
async function pollUploads(mcId: number): Promise<void> {
  // Only the primary company polls, and only when the person may add documents there; otherwise
  // the step ends as good without a request.
  if (!isPrimary(mcId) || !canAct(mcId, 'docs.add')) return;
  const { ingested, skipped } = await pollLanternwickUploads(mcId);
  if (ingested + skipped > 0) log.info(`[uploads] mc=${mcId}: ${ingested} received · ${skipped} refused`);
}

async function publishOwnerView(mcId: number): Promise<void> {
  const result = await publishLanternwickSnapshot(mcId, { silent: true });
  if (!result.ok) throw new Error(result.error || 'Lanternwick publish failed');
}

/**
 * Shared by quick and full passes. Both steps are soft.
 */
async function memberSteps(pass: Pass): Promise<void> {
  await step(pass, 'uploads from the apps', pollUploads, SOFT);
  await step(pass, KEYS_STEP, setupKeys, SOFT);
}

/** Nothing changed here, so only what is due by the clock is done. */
export async function quickSteps(pass: Pass, due: QuickWork): Promise<void> {
  // The vault is pushed once in either case. With only the pull due, the push follows it at once;
  // with both due, it waits until the person's pull is done, so that it comes last.
  if (due.vaultPull) {
    await step(pass, 'vault pull', vaultPull);
    if (!due.vaultPush) await step(pass, 'vault push', vaultPush);
  }
  if (due.personPull) {
    await step(pass, PULL_STEP, pullAndRepair);
    await memberSteps(pass);
  }
  if (due.vaultPush) await step(pass, 'vault push', vaultPush);
}

/** Answers the fingerprint between the pulls and the pushes: what changes after it needs another pass. */
export async function fullSteps(pass: Pass): Promise<string> {
  const { mcId, caps } = pass;
  const primary = isPrimary(mcId);
  const hasVault = vaultEligible(mcId, caps);

  // The order matters: pulls come before the fingerprint, pushes after it. Each step runs even if
  // the one before it failed, apart from the owner view.
  await step(pass, 'documents', flushDocHost);
  await step(pass, 'archive check', checkArchive, SOFT);
  if (hasVault) await step(pass, 'vault pull', vaultPull);
  // A member's other bank connections are skipped, as the primary one pulls for them. What the
  // pull brought is added to the pass's reasons, which end up in the log line, or back in the
  // state if the pass fails.
  if (primary || !caps.member) await step(pass, PULL_STEP, async () => pass.reasons.push(...(await pullLedger(mcId))));
  // Taken before the pulls, it would make the rows that they bring look like a change made here,
  // and the next pass would be a full one for nothing.
  const carried = fingerprint(mcId);

  if (caps.push) await step(pass, `push to ${SERVICE_NAME}`, pushLedger);
  if (caps.push && primary) await step(pass, 'company card', refreshCompanyProfile, SOFT);
  await step(pass, 'records', sendRecords);
  if (primary) await step(pass, 'account records', exchangeAccountRecords);
  if (primary) await step(pass, 'crew', syncCrew);
  await step(pass, 'access register', flushAccessEvents);
  if (caps.member) await memberSteps(pass);
  // Judges the steps recorded so far, so the owner view is not published from a pass that has
  // already failed. The vault push comes later and has no say in this.
  if (caps.publish && primary && passOutcome(pass.steps).ok) await step(pass, 'owner view', publishOwnerView);
  if (hasVault) await step(pass, 'vault push', vaultPush);
  return carried;
}
