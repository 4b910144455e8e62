/** Undoes an import: its decisions while it is open, and what it wrote on this Mac alone once it is committed. */
import { background } from '#core/base/background';
import { deleteInvoice } from '#core/documents/ingest';
import { sql } from '#core/store/db';
import type { ImportSummary } from '#shared/import/sessions';
import { memoOf } from '../sessions/memo';
import { assertNotCommitting, committedSession, type SessionRow, sessionRow } from '../sessions/session';
import { resultOf, summaryOf } from '../sessions/summary';
import { recordOutcome, storeResult, touch } from '../sessions/tables';
import { emptyStaging } from './run';
import { IS_WRITTEN, linkedBefore, takeBackable, writtenLines } from './takeable';

interface TakenBack {
  summary: ImportSummary;
  /** Lines. */
  takenBack: number;
  /** The lines of which what was written stays. */
  alreadySent: number;
}

function forgetDecisions({ id }: SessionRow): void {
  sql(`UPDATE import_session_lines SET decision_json = NULL WHERE session_id = ? AND NOT ${IS_WRITTEN}`).run(id);
  sql('UPDATE import_sessions SET cursor = 0, auto_accept = 0, unpaid_to_pay = NULL WHERE id = ?').run(id);
  touch(id);
}

/** The receipts of these lines are not sent any more. */
function forgetReceipts(session: SessionRow, isForgotten: (index: number) => boolean): void {
  const result = resultOf(session.result_json);
  if (!result?.unsent?.length) return;
  result.unsent = result.unsent.filter(({ index }) => !isForgotten(index));
  storeResult(session.id, result);
  background('[import] emptying the staging folder', () => emptyStaging(session, result));
}

function takeBack(session: SessionRow): Omit<TakenBack, 'summary'> {
  const written = writtenLines(session.id).size;
  const lines = takeBackable(session.id);
  for (const { line_index, ids } of lines) {
    for (const id of ids) deleteInvoice(id);
    recordOutcome(session.id, line_index, { invoice_id: null, created: 0, linked_transfer: null, extra_ids: null });
  }
  memoOf(session.id).held = null;
  const alreadySent = written - lines.length - linkedBefore(session.id);
  forgetReceipts(session, (index) => alreadySent === 0 || lines.some((line) => line.line_index === index));
  if (alreadySent === 0) {
    sql("UPDATE import_sessions SET status = 'undone', updated_at = CURRENT_TIMESTAMP WHERE id = ?").run(session.id);
  }
  return { takenBack: lines.length, alreadySent };
}

/** For receipts whose spending the person has typed into the cash book meanwhile. Their documents stay. */
export function dropReceipts(sessionId: string): ImportSummary {
  const session = committedSession(sessionId);
  forgetReceipts(session, () => true);
  return summaryOf(session.id);
}

export function undoSession(sessionId: string): TakenBack {
  const session = sessionRow(sessionId);
  assertNotCommitting(session.id);
  if (session.status === 'open') forgetDecisions(session);
  const counts = session.status === 'committed' ? takeBack(session) : { takenBack: 0, alreadySent: 0 };
  return { summary: summaryOf(session.id), ...counts };
}
