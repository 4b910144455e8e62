/** What it would cost to have a company's AI work done again. */

import { isConfigured } from '#core/ai/credentials';
import { modelsFor } from '#core/ai/models';
import { type AiTask, priceOf } from '#core/ai/models/catalogue';
import { olderCounts } from '#core/ai/results';
import { TASK_WORDS } from '#core/ai/results/jobs';
import { hasFeature } from '#core/identity/features';
import { aiMerchantsOf } from '#core/ledger/categorize/recheck';
import { rulesFor } from '#core/ledger/company-rules';
import { profiledCounterparties } from '#core/ledger/counterparties/enrich';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { sumBy } from '#shared/collections';
import { round2 } from '#shared/money';
import { pluralWord } from '#shared/text';
import { rereadStatus } from '../reread/run';
import { monthSpendUsd, perDocumentUsd } from '../reread/spending';

/**
 * The one list that sets both the type and the order: the estimate's lines follow it, and a run
 * goes through the lines as they come.
 */
const ORDER = ['read.doc', 'check.doc', 'cat.merchant', 'intel.counterparty'] as const;
const WEB_SEARCH_USD = 0.01;

export type RecheckTask = (typeof ORDER)[number];

export interface EstimateLine {
  task: RecheckTask;
  words: string;
  count: number;
  usd: number;
  /** How many of the items an older version of the job made. */
  older: number;
}

export interface RecheckEstimate {
  mcId: number;
  /** In the order in which the jobs run. */
  lines: EstimateLine[];
  count: number;
  usd: number;
  /** The company's monthly cap, and what it has spent this month. */
  capUsd: number | null;
  spentUsd: number;
  overCap: boolean;
  setUp: boolean;
  /** Whether results are shared with the company's other devices. */
  sharing: boolean;
}

/**
 * Prices are per million tokens. At $1 in and $5 out, 3000 and 500 tokens come to (3000 + 2500) /
 * 1,000,000 = $0.0055. The first model listed for the task sets the price.
 */
function callUsd(task: AiTask, inputTokens: number, outputTokens: number): number {
  const price = priceOf(modelsFor(task)[0] ?? '');
  return (inputTokens * price.in + outputTokens * price.out) / 1_000_000;
}

/**
 * Reading takes its figure from the company's spending on documents; the others assume a fixed
 * number of tokens per call. A task added to `ORDER` needs a case here, or the function no longer
 * returns a number for each task.
 */
export function perItemUsd(task: RecheckTask, mcId: number): number {
  switch (task) {
    case 'read.doc':
      return perDocumentUsd(mcId);
    case 'check.doc':
      return callUsd('reader', 3000, 500);
    case 'cat.merchant':
      return callUsd('reader', 100, 25);
    case 'intel.counterparty':
      // The search is charged apart from the tokens, so it is added as a flat amount.
      return callUsd('profile', 4500, 900) + WEB_SEARCH_USD;
  }
}

function checkedDocuments(mcId: number): number {
  const scope = scopeSql(mcId);
  // Counting a column leaves out its nulls, so documents still waiting for a check are not
  // included.
  const query = sql<number>(`SELECT count(ai_check_status) FROM parsed_invoices WHERE ${scope.sql}`).pluck();
  return query.get(...scope.args) ?? 0;
}

/**
 * Reaching the cap exactly is allowed: $4.50 spent plus $0.50 against a cap of $5 does not pass
 * it. A null cap is never passed.
 */
export function passesCap({ capUsd, spentUsd }: Pick<RecheckEstimate, 'capUsd' | 'spentUsd'>, usd: number): boolean {
  return capUsd !== null && round2(spentUsd + usd) > capUsd;
}

export function recheckEstimate(mcId: number): RecheckEstimate {
  const documents = rereadStatus(mcId);
  // The document count of older results comes from the reread status and must be spread in last to
  // win over an entry of the same name.
  const older = { ...olderCounts(mcId), 'read.doc': documents.older };
  const counts: Record<RecheckTask, number> = {
    'read.doc': documents.total,
    'check.doc': checkedDocuments(mcId),
    'cat.merchant': aiMerchantsOf(mcId).size,
    'intel.counterparty': profiledCounterparties(mcId).length,
  };
  // Tasks with nothing to redo get no line. `older` is held to the count, because the two come
  // from different queries and a line should not claim more old items than it has.
  const lines = ORDER.filter((task) => counts[task] > 0).map((task) => ({
    task,
    words: pluralWord(counts[task], ...TASK_WORDS[task]),
    count: counts[task],
    usd: round2(counts[task] * perItemUsd(task, mcId)),
    older: Math.min(older[task] ?? 0, counts[task]),
  }));
  // Sums the amounts already rounded per line, so the total agrees with the lines that are shown.
  const usd = round2(sumBy(lines, (line) => line.usd));
  // A company without rules, or without a cap in them, gets null, which `passesCap` reads as no
  // limit.
  const month = { capUsd: rulesFor(mcId)?.reading?.monthlyCapUsd ?? null, spentUsd: round2(monthSpendUsd(mcId)) };
  return {
    mcId,
    lines,
    count: sumBy(lines, (line) => line.count),
    usd,
    ...month,
    overCap: passesCap(month, usd),
    setUp: isConfigured(mcId),
    sharing: hasFeature('ai_read'),
  };
}
