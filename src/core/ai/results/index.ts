/** The table `ai_results`: which AI work has been done for each company, and what came of it. */
import { entityOf } from '#core/store/companies';
import { sql } from '#core/store/db';
import { isPresent, isUuid, parseJson } from '#shared/values';
import { isOlderVersion, isOnceTask, type OnceTask, TASK_VERSION } from './jobs';
import { legacyHas, legacyVersion } from './legacy';

/** `none`: the job ran and had nothing to give. */
export type ResultState = 'ok' | 'none' | 'failed:1' | 'failed:2';

export interface AiResultRow {
  /** The company key. */
  company_uid: string;
  task: OnceTask;
  subject: string;
  /** The fingerprint of the input that the job saw. */
  fp: string | null;
  version: string | null;
  /** 1 for the first successful run, one more for each later one. */
  gen: number;
  state: ResultState;
  model: string | null;
  usd: number;
  at: string;
  by_device: string | null;
  /** JSON text. */
  out: string | null;
}

export interface NewResult {
  companyKey: string;
  task: OnceTask;
  subject: string;
  fp?: string | null;
  version?: string | null;
  gen: number;
  state: ResultState;
  model?: string | null;
  usd?: number | null;
  at?: string | null;
  byDevice?: string | null;
  out?: unknown;
}

/** Null for a company that is kept only on this Mac. */
export function networkUidOf(mcId: number): string | null {
  const { uid } = entityOf(mcId);
  return isUuid(uid) ? uid : null;
}

/** All the banks of a company share its results. */
export function companyKeyOf(mcId: number): string {
  const { uid, primaryId } = entityOf(mcId);
  return isUuid(uid) ? uid : `mc:${primaryId}`;
}

export function isSuccess(state: ResultState | undefined): boolean {
  return state === 'ok' || state === 'none';
}

/** A settled item runs again only when it is forced. */
export function settles(state: ResultState): boolean {
  return isSuccess(state) || state === 'failed:2';
}

export function getResult(companyKey: string, task: OnceTask, subject: string): AiResultRow | null {
  const query = 'SELECT * FROM ai_results WHERE company_uid = ? AND task = ? AND subject = ?';
  return sql<AiResultRow>(query).get(companyKey, task, subject) ?? null;
}

export function putResult(result: NewResult): void {
  sql(
    `INSERT OR REPLACE INTO ai_results (company_uid, task, subject, fp, version, gen, state, model, usd, at, by_device, out)
     VALUES (@companyKey, @task, @subject, @fp, @version, @gen, @state, @model, @usd,
             coalesce(@at, CURRENT_TIMESTAMP), @byDevice, @out)`,
  ).run({
    ...result,
    fp: result.fp ?? null,
    version: result.version ?? TASK_VERSION[result.task],
    gen: Math.max(1, Math.trunc(result.gen) || 1),
    model: result.model ?? null,
    usd: result.usd ?? 0,
    at: result.at ?? null,
    byDevice: result.byDevice ?? null,
    out: isPresent(result.out) ? JSON.stringify(result.out) : null,
  });
}

/** For a company that leaves this device. They hold what its papers say, and come back with its log. */
export function forgetResults(companyKey: string): void {
  sql('DELETE FROM ai_results WHERE company_uid = ?').run(companyKey);
}

/** `legacy` is asked only when there is no row. With a strict `fp`, a result for another input does not count. */
export function hasResult(
  mcId: number,
  task: OnceTask,
  subject: string,
  legacy?: () => boolean,
  fp?: { value?: string | null; strict?: boolean },
): boolean {
  const row = getResult(companyKeyOf(mcId), task, subject);
  if (row) return settles(row.state) && (!fp?.strict || row.fp === (fp.value ?? null));
  return legacy ? legacy() : legacyHas(mcId, task, subject) === true;
}

export function storedOf(
  mcId: number,
  task: OnceTask,
  subject: string,
): { row: AiResultRow | null; older: boolean; out: unknown } {
  const row = getResult(companyKeyOf(mcId), task, subject);
  const version = row ? row.version : legacyVersion(mcId, task, subject);
  return { row, older: isOlderVersion(task, version), out: parseJson(row?.out) };
}

/** How many of the company's results each job made under an older version. Jobs without any are absent. */
export function olderCounts(mcId: number): Partial<Record<OnceTask, number>> {
  const groups = sql<{ task: string; version: string | null; count: number }>(
    `SELECT task, version, count(*) AS count FROM ai_results
     WHERE company_uid = ? AND state IN ('ok', 'none') GROUP BY task, version`,
  ).all(companyKeyOf(mcId));
  const counts: Partial<Record<OnceTask, number>> = {};
  for (const { task, version, count } of groups) {
    if (isOnceTask(task) && isOlderVersion(task, version)) counts[task] = (counts[task] ?? 0) + count;
  }
  return counts;
}
