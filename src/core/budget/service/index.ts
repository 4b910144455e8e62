/** What the budget's screens read of a company: its state, a year's plan and report, and what lies behind a line. */

import { randomUUID } from 'node:crypto';
import { oldestBankAnswered } from '#core/bank/entity/answered';
import { background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { refusal } from '#core/base/refusal';
import { promptly } from '#core/base/steps';
import { accessOf, hasRole, mayStillRead } from '#core/identity/access';
import { budgetParts } from '#core/identity/features';
import { currentPersonUid } from '#core/identity/session-store';
import { isYetToArrive } from '#core/sharing/arrival';
import { scopeIds, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { fetchedAt } from '#core/store/exchange-rates';
import { companyUidOf } from '#core/store/managed-clients';
import type { PlanBody } from '#shared/budget/plan/records';
import { lineMovements, movementSums } from '#shared/budget/report/movements';
import { getOrCreate, sumBy } from '#shared/collections';
import { mayReadBudget, passesThrough } from '../access';
import { approvedVersionOf, inputOf } from '../inputs';
import { dayOfCompany } from '../inputs/money';
import { placementsOf } from '../inputs/placements';
import { comment, knownCommentCounts, serverReport } from '../network/client';
import { askPilot, pilotOn, pilotStale } from '../network/pilot';
import { refresh } from '../network/rates';
import { BUDGET_CODES } from '../network/refusals';
import { syncInBackground } from '../network/transport';
import { runningYear } from '../running-year';
import { currentYear, kindOf, movesOf, planForView, versionsOf, yearsOf } from '../store';
import { yearAsItStands } from './report';

export { report } from './report';

const COMMENT_LENGTH = 2000;

/** The ids of the comments that the service has not answered yet. */
const unanswered = perRun(() => new Map<string, string>());

/** Whether what was spent is known only from what people say of it. Not in doubt, as before a new Mac has the company's books. */
function isWithoutBank(mcId: number): boolean {
  if (!mayStillRead(mcId, 'txn.read') || isYetToArrive(mcId)) return false;
  const scope = scopeSql(mcId);
  const payment = sql(`SELECT 1 FROM bank_transactions WHERE ${scope.sql} LIMIT 1`).get(...scope.args);
  return payment === undefined && oldestBankAnswered(scopeIds(mcId)) === null;
}

function state(mcId: number) {
  const godmode = passesThrough(mcId);
  const [, today] = dayOfCompany(mcId);
  return {
    on: pilotOn(mcId),
    kind: kindOf(mcId),
    uid: companyUidOf(mcId),
    years: yearsOf(mcId),
    withoutBank: isWithoutBank(mcId),
    currentFy: runningYear(mcId, today),
    can: {
      read: mayReadBudget(mcId),
      edit: hasRole(mcId, 'budget.edit'),
      approve: hasRole(mcId, 'budget.approve') && !godmode,
      txn: mayStillRead(mcId, 'txn.read'),
    },
    role: accessOf(mcId)?.role ?? null,
    godmode,
    today,
    me: currentPersonUid(),
  };
}

/** The state, once an old answer about the pilot has been asked for again. */
export async function stateNow(mcId: number) {
  if (budgetParts().budgetV2 && pilotStale(mcId)) await askPilot(mcId, currentYear());
  if (pilotOn(mcId) && fetchedAt() === null) background('[budget] FX rates', () => refresh(mcId));
  return state(mcId);
}

/** The figures of all lines of a head together, since the ids of lines differ from year to year; else those of the line. */
function byHead(figures: readonly { id: string; head: string | null; minor: number }[]): Record<string, number> {
  const groups = Map.groupBy(figures, ({ id, head }) => head ?? id);
  return Object.fromEntries([...groups].map(([key, group]) => [key, sumBy(group, ({ minor }) => minor)]));
}

/** Null also for a year in another currency, whose amounts cannot be compared with this one's. */
async function previousYear(mcId: number, { fiscal_year, currency }: PlanBody) {
  const fy = fiscal_year - 1;
  const year = await yearAsItStands(mcId, fy);
  if (year?.input.plan.body.currency !== currency) return null;
  const { plan, lines, carried = false } = year.input;
  const { totals, lines: figures } = year.report;
  const approved = approvedVersionOf(mcId, { plan, lines, carried });
  return {
    fy,
    lines,
    projected: byHead(figures.map(({ qzid: id, head, projected_minor: minor }) => ({ id, head, minor }))),
    budget_minor: totals.budget_minor,
    projected_minor: totals.projected_minor,
    approved:
      approved && byHead(approved.lines.map(({ line: id, head, annual_minor: minor }) => ({ id, head, minor }))),
    status: plan.body.status,
    version: plan.body.version ?? 0,
  };
}

export async function planDetail(mcId: number, fiscalYear: number) {
  const view = planForView(mcId, fiscalYear);
  if (!view) return null;
  const { plan, carried } = view;
  return {
    ...view,
    versions: carried ? [] : versionsOf(mcId, plan.qzid),
    moves: carried ? [] : movesOf(mcId, plan.qzid).map(({ qzid, body }) => ({ ...body, qzid })),
    previous: await previousYear(mcId, plan.body),
  };
}

export async function movements(mcId: number, fiscalYear: number, line: string) {
  const input = await inputOf(mcId, fiscalYear);
  const rows = input ? lineMovements(input, line, await promptly(placementsOf(input))) : [];
  return { movements: rows, next: null, sums: movementSums(rows) };
}

/** By line. Without a connection, the counts last heard. */
export async function commentCounts(mcId: number, fiscalYear: number): Promise<Record<string, number>> {
  if (pilotOn(mcId)) await serverReport(mcId, fiscalYear);
  return Object.fromEntries(knownCommentCounts(mcId));
}

export async function addComment(mcId: number, fiscalYear: number, line: string, text: string) {
  const words = text.trim().slice(0, COMMENT_LENGTH);
  if (!words) return refusal('Write the comment first', BUDGET_CODES.reasonMissing);
  // The answer may have been lost, and not the comment: sent again, it is the same one.
  const written = JSON.stringify([mcId, fiscalYear, line, words]);
  const answer = await comment(mcId, fiscalYear, line, words, getOrCreate(unanswered(), written, randomUUID));
  if (answer.ok || answer.code !== null) unanswered().delete(written);
  return answer;
}

/** Reading a year of the first format makes the service convert it. The new plan then arrives through the log. */
export async function migrateCarried(
  mcId: number,
  fiscalYear: number,
): Promise<{ ok: true } | { ok: false; error: string }> {
  const answer = await serverReport(mcId, fiscalYear);
  if (!answer.ok) return { ok: false, error: answer.error };
  syncInBackground(mcId);
  return { ok: true };
}
