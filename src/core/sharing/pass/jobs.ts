/** The companion jobs that keep failing, for the sync status to show. */
import { perRun } from '#core/base/lifecycle';
import { now } from '#shared/clock';

export type CompanionJob = 'copy' | 'tables' | 'records' | 'register' | 'keys';

export interface FailingJob {
  mcId: number;
  job: CompanionJob;
  /** In a row. */
  failures: number;
  retryAt: number | null;
}

/** A key keeps its place when it is set again, so the entries stand in the order of their first failure. */
const failing = perRun(() => new Map<`${number}|${CompanionJob}`, FailingJob>());

export function jobOk(mcId: number, job: CompanionJob): void {
  failing().delete(`${mcId}|${job}`);
}

export function jobFailed(mcId: number, job: CompanionJob, retryAt: number | null): void {
  const failures = (failing().get(`${mcId}|${job}`)?.failures ?? 0) + 1;
  failing().set(`${mcId}|${job}`, { mcId, job, failures, retryAt });
}

export function noteJob(mcId: number, job: CompanionJob, ok: boolean, retryInMs: number): void {
  if (ok) jobOk(mcId, job);
  else jobFailed(mcId, job, now() + retryInMs);
}

/** Oldest first. */
export function jobsFailedTwice(): FailingJob[] {
  return [...failing().values()].filter(({ failures }) => failures >= 2);
}

export function forgetJobs(mcId?: number): void {
  for (const [key, entry] of failing()) {
    if (mcId === undefined || entry.mcId === mcId) failing().delete(key);
  }
}
