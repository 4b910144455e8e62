/** What the person decides for each line. Nothing here writes a document: the commit carries the decisions out. */
import { promptly, type Steps } from '#core/base/steps';
import { sql, transaction } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { chunk } from '#shared/collections';
import type { ImportSummary, LineDecision } from '#shared/import/sessions';
import { isPresent } from '#shared/values';
import { LEAST_OF_CLEAR } from '../candidates/payments';
import { documentedKeys } from './company-records';
import { claimedKeys, surroundingsOf, viewOf } from './line-view';
import { type Ledger, ledgerFor, loadBills, memoOf } from './memo';
import { decisionFrom, typedFrom } from './page-input';
import { linesOf, openLine, openSession, type SessionRow } from './session';
import { summaryOf } from './summary';
import { decisionOf, lineRows, upsertLine } from './tables';

/** Lines accepted in one transaction, between which the windows have their turn. */
const LINES_AT_ONCE = 5;

/** Throws unless the payment is there for this line alone. */
function assertPaymentFree({ id, managed_client_id: mcId }: SessionRow, index: number, key: string | undefined): void {
  if (!key) throw new Error('Choose the payment first.');
  const claimedBy = claimedKeys(lineRows(id)).get(key) ?? index;
  if (claimedBy !== index) throw new Error(`That payment is chosen for line ${claimedBy + 1} already.`);
  if (documentedKeys(mcId).has(key)) throw new Error('That payment has an invoice or receipt already.');
}

function checkDecision(session: SessionRow, index: number, given: unknown): LineDecision {
  const decision = decisionFrom(given);
  if (!decision) throw new Error('Say what the line is.');
  const { action, invoiceId, transferKey } = decision;
  if ((action === 'enrich' || action === 'duplicate') && !invoiceId) throw new Error('Which document held is it?');
  if (action === 'match' || (action === 'enrich' && transferKey)) assertPaymentFree(session, index, transferKey);
  return { ...decision, at: nowIso() };
}

/** The undecided line after this one, going round to this one itself. */
function nextUndecided(session: SessionRow, from: number): number | null {
  const rows = lineRows(session.id);
  const lines = linesOf(session);
  const following = [...lines.slice(from + 1), ...lines.slice(0, from + 1)];
  return following.find(({ index }) => !decisionOf(rows.get(index)))?.index ?? null;
}

/** Null takes the line's decision back. */
export function decide(
  sessionId: string,
  lineIndex: number,
  decision: LineDecision | null,
): { next: number | null; summary: ImportSummary } {
  const { session, line } = openLine(sessionId, lineIndex);
  const checked = isPresent(decision) ? checkDecision(session, line.index, decision) : null;
  upsertLine(session.id, line.index, { decision: checked });
  return { next: nextUndecided(session, line.index), summary: summaryOf(session.id) };
}

/** Writes what the file lacks, or what of it could not be read. It stands in the place of what was written before. */
export function fillInLine(sessionId: string, lineIndex: number, given: unknown): void {
  const { session, line } = openLine(sessionId, lineIndex);
  const typed = typedFrom(given);
  if (Object.keys(typed).length === 0) throw new Error('Write the date or the amount first.');
  upsertLine(session.id, line.index, { typed: { ...line.typed, ...typed } });
  memoOf(session.id).lines = null;
}

/**
 * Accepts the lines that have one clear payment and nothing else that they could be. The decisions are read again for
 * every few lines, since the person may go on deciding.
 */
function* autoAccept(sessionId: string, ledger: Ledger): Steps<number> {
  const session = openSession(sessionId);
  const documented = documentedKeys(session.managed_client_id);
  let accepted = 0;
  for (const lines of chunk(linesOf(session), LINES_AT_ONCE)) {
    transaction(() => {
      const around = surroundingsOf(openSession(sessionId), ledger, documented);
      const claimed = new Map(around.options.claimed);
      const options = { ...around.options, claimed, minScore: LEAST_OF_CLEAR };
      for (const line of lines) {
        if (line.paidWith === 'cash' || decisionOf(around.rows.get(line.index))) continue;
        const { clear, candidates, duplicates, bills } = viewOf(line, { ...around, options });
        const payment = candidates.find(({ key }) => key === clear);
        if (!payment || bills.length > 0 || duplicates.some(({ strength }) => strength === 'same')) continue;
        const transferLabel = `${payment.date ?? ''} · ${payment.label}`;
        const decision = {
          action: 'match',
          transferKey: payment.key,
          transferLabel,
          auto: true,
          at: nowIso(),
        } as const;
        upsertLine(sessionId, line.index, { decision });
        claimed.set(payment.key, line.index);
        accepted++;
      }
    });
    yield;
  }
  return accepted;
}

/** Switching it on accepts the clear matches once; switching it off keeps them. */
export async function setAutoAccept(
  sessionId: string,
  on: boolean,
): Promise<{ accepted: number; summary: ImportSummary }> {
  const session = openSession(sessionId);
  sql('UPDATE import_sessions SET auto_accept = ? WHERE id = ?').run(on === true ? 1 : 0, session.id);
  if (on !== true) return { accepted: 0, summary: summaryOf(session.id) };
  // A line that is a bill must not pass for one that was paid.
  await loadBills(session);
  const accepted = await promptly(autoAccept(session.id, await ledgerFor(session)));
  return { accepted, summary: summaryOf(session.id) };
}

/** Whether the commit puts the unpaid invoices into To Pay. */
export function setUnpaidToPay(sessionId: string, yes: boolean): ImportSummary {
  const { id } = openSession(sessionId);
  const query = 'UPDATE import_sessions SET unpaid_to_pay = ?, updated_at = CURRENT_TIMESTAMP WHERE id = ?';
  sql(query).run(yes === true ? 1 : 0, id);
  return summaryOf(id);
}
