/** How much of a company the AI has been through. */

import { companyKeyOf, olderCounts } from '#core/ai/results';
import { lastWaitingNote, mayAutoProcessDefault } from '#core/ai/results/once';
import { hasFeature } from '#core/identity/features';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { sum, sumBy } from '#shared/collections';
import { rereadStatus } from '../reread/run';

const USES_OTHERS_RESULTS =
  'This device uses the results other devices made — it reads by itself only where the bank is connected';

export interface AiStatus {
  mcId: number;
  processed: number;
  /** Made by an older version of their job. */
  older: number;
  sharing: boolean;
  note: string | null;
}

function settledDocuments(mcId: number): number {
  const scope = scopeSql(mcId);
  const query = sql<number>(`
    SELECT count(*) FROM parsed_invoices
    WHERE ${scope.sql} AND reader_version NOT LIKE '%:failed:1' AND reader_version NOT LIKE '%:no-file'
  `).pluck();
  return query.get(...scope.args) ?? 0;
}

/** Documents read before results were kept have only their mark, so the larger of the two counts is taken. */
function processedCount(mcId: number): number {
  const kept = sql<{ task: string; count: number }>(
    "SELECT task, count(*) AS count FROM ai_results WHERE company_uid = ? AND state IN ('ok', 'none') GROUP BY task",
  ).all(companyKeyOf(mcId));
  const readings = kept.find(({ task }) => task === 'read.doc')?.count ?? 0;
  return sumBy(kept, ({ count }) => count) - readings + Math.max(readings, settledDocuments(mcId));
}

export function aiStatusOf(mcId: number): AiStatus {
  const older = olderCounts(mcId);
  // An older reading shows both as a kept result and on its document, and is one item.
  older['read.doc'] = Math.max(older['read.doc'] ?? 0, rereadStatus(mcId).older);
  return {
    mcId,
    processed: processedCount(mcId),
    older: sum(Object.values(older)),
    sharing: hasFeature('ai_read'),
    note: lastWaitingNote() ?? (mayAutoProcessDefault(mcId) ? null : USES_OTHERS_RESULTS),
  };
}
