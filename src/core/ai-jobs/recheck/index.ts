/** Does a company's AI work again, job after job, within a cap that the person chose. */
import { emit } from '#bridge/events';
import { isConfigured } from '#core/ai/credentials';
import { tokensUsed } from '#core/ai/messages';
import { perRun } from '#core/base/lifecycle';
import { recheckCategories } from '#core/ledger/categorize/recheck';
import { recheckProfiles } from '#core/ledger/counterparties/enrich';
import { runDocCheckAlone } from '#core/reconcile/document-check';
import { scopeIds, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { sleep } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { SECOND_MS } from '#shared/days';
import { round2 } from '#shared/money';
import { CompanyRuns } from '../reread/company-runs';
import { isRereading, rereadEverything, rereadStop } from '../reread/run';
import { type EstimateLine, passesCap, type RecheckTask, recheckEstimate } from './estimate';

/**
 * Keeps a nearly used-up budget from being handed on as almost nothing: $0.004 left becomes $0.01.
 */
const SMALLEST_READING_CAP_USD = 0.01;

export interface RecheckResult {
  lines: { task: RecheckTask; done: number; of: number }[];
  spentUsd: number;
  stopped: boolean;
  why: 'not-set-up' | 'busy' | 'over-cap' | 'done' | 'failures' | 'stopped' | 'cap';
}

/**
 * What `runJobs` hands to each job. `leftUsd` is fixed when the job starts, while `shouldStop`
 * looks at the stop signal and the spending anew at each call.
 */
interface Job {
  mcId: number;
  leftUsd: number;
  shouldStop(): boolean;
  report(done: number): void;
}

/** `why` is given by a job that may end early for a reason of its own. */
type JobResult = { done: number; why?: string };

/**
 * Keeps track of which companies have a recheck going, so that a second one is refused and a
 * running one can be stopped.
 */
const runs = perRun(() => new CompanyRuns());

async function readDocuments({ mcId, leftUsd, shouldStop }: Job): Promise<JobResult> {
  // The background reader may be at a batch of its own.
  while (isRereading(mcId) && !shouldStop()) await sleep(SECOND_MS);
  // The wait above may have ended because of a stop, and then no reading may begin.
  if (shouldStop()) return { done: 0 };
  const { read, why } = await rereadEverything(mcId, Math.max(SMALLEST_READING_CAP_USD, leftUsd));
  return { done: read, why };
}

async function checkDocuments({ mcId, shouldStop, report }: Job): Promise<JobResult> {
  const scope = scopeSql(mcId);
  // Clearing the findings makes these documents pending again, together with those that were never
  // checked. Each batch below then takes from what is pending.
  sql(`UPDATE parsed_invoices SET ai_check_status = NULL WHERE ${scope.sql} AND ai_check_status IS NOT NULL`).run(
    ...scope.args,
  );
  let done = 0;
  // A company's scope can hold several ids and the check takes one at a time. After a stop the
  // remaining ids are passed over without a call.
  for (const id of scopeIds(mcId)) {
    while (!shouldStop()) {
      const { ok, checked, remaining } = await runDocCheckAlone(id, { origin: 'user', force: true });
      // Added up over batches and ids, so the progress does not fall back when the next id begins.
      done += checked;
      report(done);
      // A document whose check fails stays pending, so what remains may never come to zero.
      if (!ok || checked === 0 || remaining === 0) break;
    }
  }
  return { done };
}

const JOBS: Record<RecheckTask, (job: Job) => Promise<JobResult>> = {
  'read.doc': readDocuments,
  'check.doc': checkDocuments,
  'cat.merchant': async ({ mcId, shouldStop }) => ({ done: (await recheckCategories(mcId, { shouldStop })).merchants }),
  'intel.counterparty': async ({ mcId, shouldStop }) => ({
    done: (await recheckProfiles(mcId, { shouldStop })).profiled,
  }),
};

/**
 * Also the starting value in `runJobs`, which fills in the lines as jobs end.
 */
function notRun(why: RecheckResult['why']): RecheckResult {
  return { lines: [], spentUsd: 0, stopped: false, why };
}

/** The cap is looked at between batches, so a run may pass it by one. */
async function runJobs(
  mcId: number,
  chosen: EstimateLine[],
  capUsd: number,
  stop: AbortSignal,
): Promise<RecheckResult> {
  // The counter goes on from earlier work, so this run's spending is the difference from here.
  const usdBefore = tokensUsed().usd;
  const spent = () => tokensUsed().usd - usdBefore;
  // Reaching the cap is enough to stop, so a cap of 0 ends the run before the first job.
  const shouldStop = () => stop.aborted || spent() >= capUsd;
  const result = notRun('done');
  for (const { task, count: of } of chosen) {
    if (shouldStop()) break;
    const report = (done: number) => emit('aiRecheckProgress', { mcId, task, done, of });
    // Announces the job with nothing done yet, as some jobs report no progress of their own.
    report(0);
    // Each job gets what the earlier ones left: with a cap of $5 and $3.20 spent it may use $1.80.
    const { done, why } = await JOBS[task]({ mcId, leftUsd: capUsd - spent(), shouldStop, report });
    // Failures in one job are remembered for the final answer but do not keep the next jobs from
    // running.
    if (why === 'failures') result.why = why;
    if (why === 'stopped') result.stopped = true;
    result.lines.push({ task, done, of });
    report(done);
  }
  result.spentUsd = round2(spent());
  // A stop by the person outweighs other reasons, failures included.
  if (stop.aborted) return { ...result, stopped: true, why: 'stopped' };
  // The cap is given as the reason only if no failures were noted. That holds too when the last
  // job is the one that reached it.
  return result.why === 'done' && spent() >= capUsd ? { ...result, why: 'cap' } : result;
}

/**
 * Refuses before anything is cleared or spent. Nothing is awaited between the check for a running
 * recheck and the start of this one, so two calls cannot both get through.
 */
export async function recheckRun(mcId: number, tasks: readonly string[], capUsd: number): Promise<RecheckResult> {
  if (!isConfigured(mcId)) return notRun('not-set-up');
  if (runs().has(mcId)) return notRun('busy');
  const estimate = recheckEstimate(mcId);
  // Filtering the estimate keeps its order whatever the order of `tasks`, and drops names that are
  // unknown or have nothing to redo.
  const chosen = estimate.lines.filter(({ task }) => tasks.includes(task));
  const usd = sumBy(chosen, (line) => line.usd);
  // This is the company's monthly cap against the estimate. The cap chosen for the run is applied
  // later, to what is really spent.
  if (passesCap(estimate, usd)) return notRun('over-cap');
  return runs().run(mcId, (stop) => runJobs(mcId, chosen, capUsd, stop));
}

/**
 * Both are needed: the stop signal is not passed on to the reading of documents, which has a stop
 * of its own.
 */
export function recheckStop(mcId: number): void {
  runs().stop(mcId);
  rereadStop(mcId);
}
