/**
 * Two people can begin one year's budget before they hear of each other. The draft that reaches the log first stands, and the other
 * gives way whole: with some lines of each, the budget would be nobody's. Its lines wait until the service has answered its plan
 * (`sharing/outbox/batch.ts`), so none of them is in the log. Sync tells its person of each, and sends again what they choose.
 */
import { followLog } from '#core/budget/store/appliers';
import type { CompanyContext } from '#core/sharing/context';
import { tellLost } from '#core/sharing/lost-changes';
import { rowNow, takeBack } from '#core/sharing/outbox/overtaken';
import { sql } from '#core/store/db';
import { type JsonRecord, record } from '#shared/values';

/**
 * Call it once the first draft's `plan` is noted. `theirs` is its state. It can be this Mac's own, sent under an earlier sign-in
 * whose answer was lost.
 */
export function withdrawSecondDraft({ companyUid, primaryId }: CompanyContext, plan: string, theirs: JsonRecord): void {
  if (rowNow(companyUid, plan)?.begun === theirs.begun) return;
  const unsent = sql<string>(
    `SELECT object FROM entries_outbox INDEXED BY idx_entries_outbox_type
     WHERE company_uid = ? AND type = 'rec.budget_line' AND status = 'queued' AND evt IS NULL AND body ->> '$.plan' = ?
     ORDER BY id DESC`,
  );
  const lines = unsent.pluck().all(companyUid, plan);
  for (const object of lines) {
    tellLost({ companyUid, kind: 'rec.budget_line', object, stands: null, wished: takeBack(companyUid, object) });
  }
  // Sync lists the newest first, and this one says why the lines are there.
  const { begun, use } = record(takeBack(companyUid, plan));
  tellLost({ companyUid, kind: 'rec.budget', object: plan, stands: theirs, wished: { ...theirs, begun, use } });
  if (primaryId === null) return;
  followLog(primaryId, companyUid, 'rec.budget', plan);
  for (const object of lines) followLog(primaryId, companyUid, 'rec.budget_line', object);
}
