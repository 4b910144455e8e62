/** Undoes an import: its decisions while it is open, and what it wrote on this Mac alone once it is committed. */
import { deleteInvoice } from '#core/documents/ingest';
import { sql } from '#core/store/db';
import type { ImportSummary } from '#shared/import/sessions';
import { memoOf } from '../sessions/memo';
import { assertNotCommitting, type SessionRow, sessionRow } from '../sessions/session';
import { summaryOf } from '../sessions/summary';
import { recordOutcome, touch } from '../sessions/tables';
import { takeBackable } from './takeable';

interface TakenBack {
  summary: ImportSummary;
  /** Lines. */
  takenBack: number;
  /** The lines of which what was written stays. */
  alreadySent: number;
}

function forgetDecisions({ id }: SessionRow): void {
  sql('UPDATE import_session_lines SET decision_json = NULL WHERE session_id = ?').run(id);
  sql('UPDATE import_sessions SET cursor = 0, auto_accept = 0, unpaid_to_pay = NULL WHERE id = ?').run(id);
  touch(id);
}

/** The lines of which something was written, by an interrupted commit too. */
export function writtenLines({ id }: Pick<SessionRow, 'id'>): number {
  const query = `
    SELECT count(*) FROM import_session_lines
    WHERE session_id = ? AND ((created = 1 AND invoice_id IS NOT NULL)
      OR coalesce(bill_uid, receipt_id, enriched) IS NOT NULL)`;
  return sql<number>(query).pluck().get(id) ?? 0;
}

function takeBack(session: SessionRow): Omit<TakenBack, 'summary'> {
  const written = writtenLines(session);
  const lines = takeBackable(session.id);
  for (const { line_index, ids } of lines) {
    for (const id of ids) deleteInvoice(id);
    recordOutcome(session.id, line_index, { invoice_id: null, created: 0, linked_transfer: null, extra_ids: null });
  }
  memoOf(session.id).held = null;
  const alreadySent = written - lines.length;
  if (alreadySent === 0) {
    sql("UPDATE import_sessions SET status = 'undone', updated_at = CURRENT_TIMESTAMP WHERE id = ?").run(session.id);
  }
  return { takenBack: lines.length, alreadySent };
}

export function undoSession(sessionId: string): TakenBack {
  const session = sessionRow(sessionId);
  assertNotCommitting(session.id);
  if (session.status === 'open') forgetDecisions(session);
  const counts = session.status === 'committed' ? takeBack(session) : { takenBack: 0, alreadySent: 0 };
  return { summary: summaryOf(session.id), ...counts };
}
