/** How an approval was given, in phrases that follow the approver's name. */
import type { ApprovalStamp } from '#shared/budget/plan/facts';
import type { ReportPlan } from '#shared/budget/report/records';
import { map0250, say0250 } from '#shared/budget/words/screen-formats';
import { joinPresent } from '#shared/text';
import type { TimeZone } from '#shared/zones';
import type { BudgetContext } from '../frame/context';
import { revisingVersion } from './sentences';

/** A decision that reached the service this much later had waited for a connection. */
const QUEUED_AFTER_MS = 60_000;

/** "with Face ID" */
export function proofWords({ proof }: Partial<Pick<ApprovalStamp, 'proof'>>): string | null {
  return (proof && map0250('synced.proof')[proof.kind]) ?? null;
}

/** "on iPhone" */
export function deviceWords({ device_app }: Partial<Pick<ApprovalStamp, 'device_app'>>): string | null {
  const device = device_app && map0250('synced.devices')[device_app.class];
  return device ? say0250('synced.on', { device }) : null;
}

/** "with Face ID on iPhone"; empty until the service has told. */
export function howOf({ facts }: Pick<BudgetContext, 'facts'>, version: number): string {
  const stamp = facts?.version_stamps?.[version] ?? {};
  return joinPresent([proofWords(stamp), deviceWords(stamp)], ' ');
}

/** "queued offline, synced 08:30", for a decision that was made without a connection. */
export function queuedWords(
  { at, received_at }: { at: string; received_at?: string | null },
  timeZone: TimeZone,
): string | null {
  if (!received_at || Date.parse(received_at) - Date.parse(at) < QUEUED_AFTER_MS) return null;
  return say0250('synced.queued', { received_at }, undefined, timeZone);
}

/** In curly quotes; nothing for nothing. */
export function quoted(words: string | null | undefined): string {
  return words ? `“${words}”` : '';
}

type Versioned = Pick<ReportPlan, 'status' | 'version' | 'approved_version'>;

export function versionInForce({ version, approved_version }: Versioned): number {
  return approved_version || version || 1;
}

/** The version that the plan is, or will be once approved. A revision keeps its predecessor's number until then. */
export function shownVersion(plan: Versioned): number {
  return (plan.status === 'approved' ? plan.version : revisingVersion(plan)) || 1;
}
