/** What a pass came to, when a failed one is tried again, and how its problem is put to the person. */

import { isTimeout, STORAGE_FULL_CODE, STORAGE_FULL_STATUS } from '#core/network/vault/errors';
import { isTransient } from '#core/network/vault/state';
import { SERVICE_NAME } from '#shared/addresses';
import { MINUTE_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { collapseSpaces } from '#shared/text';
import { record } from '#shared/values';
import { doubledWait } from './timing';

/** Gravest first. */
const FAILURE_KINDS = ['vault_full', 'server', 'other'] as const;
export type FailureKind = (typeof FAILURE_KINDS)[number];

export interface Failure {
  kind: FailureKind;
  reason: string;
  status: number | null;
  code: number | null;
}

export interface StepRecord {
  name: string;
  ok: boolean;
  /** Its failure does not fail the pass. */
  soft: boolean;
  error: string | null;
  status: number | null;
  code: number | null;
  at: string;
}

export type PassOutcome =
  | { ok: true; error: null; failure: null; failedSteps: [] }
  | { ok: false; error: string; failure: Failure; failedSteps: string[] };

function kindOf(status: number | null, code: number | null): FailureKind {
  if (status === STORAGE_FULL_STATUS || code === STORAGE_FULL_CODE) return 'vault_full';
  return status !== null && status >= 500 ? 'server' : 'other';
}

export function classifyFailure(error: unknown): Failure {
  const carried = record(error);
  const status = typeof carried.status === 'number' ? carried.status : null;
  const code = typeof carried.code === 'number' ? carried.code : null;
  return { kind: kindOf(status, code), reason: errorText(error ?? '', 300) || 'unknown error', status, code };
}

/** There is no connection. In the next harbour it may be back for half an hour only. */
export function isCutOff(error: unknown): boolean {
  return classifyFailure(error).status === null && isTransient(error) && !isTimeout(error);
}

export function passOutcome(steps: readonly StepRecord[]): PassOutcome {
  const failed = steps.filter((step) => !step.ok && !step.soft);
  const rank = (step: StepRecord) => FAILURE_KINDS.indexOf(kindOf(step.status, step.code));
  const [gravest] = failed.toSorted((a, b) => rank(a) - rank(b));
  if (!gravest) return { ok: true, error: null, failure: null, failedSteps: [] };
  return {
    ok: false,
    error: `${gravest.name}: ${gravest.error || 'failed'}`,
    failure: classifyFailure({ message: gravest.error ?? '', status: gravest.status, code: gravest.code }),
    failedSteps: failed.map((step) => step.name),
  };
}

/** Trouble at the service tends to pass sooner than any other. */
export function backoffMs(failures: number, kind: FailureKind): number {
  if (kind === 'other') return doubledWait(failures, 5 * MINUTE_MS, 60 * MINUTE_MS);
  return doubledWait(failures, MINUTE_MS, 30 * MINUTE_MS);
}

export function plainReason(reason: string): string {
  const rest = reason.replace(/^[a-z ]+: HTTP \d+\s*/i, '');
  return collapseSpaces(rest).trim().slice(0, 90) || 'something went wrong';
}

/** `kept` is how many changes wait on this Mac. */
export function problemWords({ kind, status, reason }: Failure, kept: number): string {
  if (kind === 'vault_full') return `${SERVICE_NAME} is not accepting changes — ${kept} kept on this Mac`;
  if (kind === 'server') return `Sync problem — ${SERVICE_NAME} answered ${status ?? 'an error'}`;
  return `Sync problem — ${plainReason(reason)}`;
}
