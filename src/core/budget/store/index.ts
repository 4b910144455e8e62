/** Reads the budget's tables. Their rows lie under the company's primary; each reader takes any of its managed clients. */
import { accountProfile } from '#core/company/account-profile';
import { cursorOf } from '#core/sharing/cursors';
import { waitsForItsWriter } from '#core/sharing/outbox/batch';
import type { OutboxRow } from '#core/sharing/outbox/rows';
import { budgetLineQzid, budgetQzid } from '#core/sharing/program-ids';
import { primaryOf } from '#core/store/companies';
import { placeholders, sql } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { betaAsV2 } from '#shared/budget/plan/migration';
import type {
  AllocBody,
  ApaBody,
  BudgetKind,
  LineRow,
  MoveBody,
  PeriodRow,
  PlanRow,
  ReserveBody,
  Row,
  VersionBody,
} from '#shared/budget/plan/records';
import { asKind } from '#shared/company-kind';
import { dayParts, localDay } from '#shared/days';
import { parseJson } from '#shared/values';
import { storedPlan } from '../by-category/plans';
import { BUDGET_TABLES, type BudgetType, READERS } from './tables';

export interface PlanView {
  plan: PlanRow;
  lines: LineRow[];
  /** A plan of the first format, shown in this shape. It is stored nowhere as such. */
  carried: boolean;
}

/** `rest` continues the condition, or orders. A body that cannot be read is passed over. */
function rowsOf<Type extends BudgetType>(type: Type, mcId: number, rest: string, ...values: unknown[]) {
  const read = READERS[type];
  return sql<Row<string>>(`SELECT qzid, rev, body FROM ${BUDGET_TABLES[type]} WHERE managed_client_id = ? ${rest}`)
    .all(primaryOf(mcId), ...values)
    .flatMap((row) => {
      const body = read(parseJson(row.body));
      return body ? [{ ...row, body }] : [];
    });
}

/** The year that counts as the current one: the calendar year of this Mac's day. */
export function currentYear(): number {
  return dayParts(localDay()).year;
}

export function kindOf(mcId: number): BudgetKind {
  return asKind(accountProfile(primaryOf(mcId)).entityType) ?? 'shore';
}

export function planOf(mcId: number, fiscalYear: number): PlanRow | null {
  const [plan] = rowsOf('rec.budget', mcId, 'AND fiscal_year = ? AND deleted_at IS NULL', fiscalYear);
  return plan?.body.v === 2 ? plan : null;
}

export function lineOf(mcId: number, lineQzid: string): LineRow | null {
  return rowsOf('rec.budget_line', mcId, 'AND qzid = ? AND deleted_at IS NULL', lineQzid)[0] ?? null;
}

/** The heads of the lines of all years, by line. */
export function lineHeads(mcId: number): Map<string, string | null> {
  const lines = rowsOf('rec.budget_line', mcId, 'AND deleted_at IS NULL');
  return new Map(lines.map(({ qzid, body }) => [qzid, body.head]));
}

/** In the order in which they were first stored. */
export function linesOf(mcId: number, planQzid: string): LineRow[] {
  return rowsOf('rec.budget_line', mcId, 'AND plan_qzid = ? AND deleted_at IS NULL ORDER BY rowid', planQzid);
}

/** With those deleted since, which an earlier version still names, after the live ones. */
export function linesEverOf(mcId: number, planQzid: string): LineRow[] {
  return rowsOf('rec.budget_line', mcId, 'AND plan_qzid = ? ORDER BY deleted_at IS NOT NULL, rowid', planQzid);
}

/** The plan under which a line is or was kept, in whichever company. */
export function planOfLine(lineQzid: string): string | null {
  return sql<string>('SELECT plan_qzid FROM budget_v2_lines WHERE qzid = ?').pluck().get(lineQzid) ?? null;
}

/** The year's plan to which a line belongs. */
export function planWithLine(mcId: number, lineQzid: string): PlanRow | null {
  return rowsOf('rec.budget', mcId, 'AND qzid = ? AND deleted_at IS NULL', planOfLine(lineQzid))[0] ?? null;
}

export function versionsOf(mcId: number, planQzid: string): Row<VersionBody>[] {
  return rowsOf('rec.budget_version', mcId, 'AND plan_qzid = ? ORDER BY version', planQzid);
}

/** The most recently changed first. */
export function movesOf(mcId: number, planQzid: string): Row<MoveBody>[] {
  return rowsOf('rec.budget_move', mcId, 'AND plan_qzid = ? ORDER BY updated_at DESC, rowid DESC', planQzid);
}

/** Money of a day that several hold goes with the first of them, which has to be the same on every computer. */
export function periodsOf(mcId: number): PeriodRow[] {
  return rowsOf('rec.period', mcId, 'AND deleted_at IS NULL ORDER BY starts_on, qzid');
}

/** By target. */
export function allocsOf(mcId: number): Record<string, AllocBody> {
  const live = rowsOf('rec.alloc', mcId, 'AND deleted_at IS NULL');
  return Object.fromEntries(live.map(({ body }) => [body.target, body]));
}

export function apaOf(mcId: number): Row<ApaBody>[] {
  return rowsOf('apa.charter', mcId, '');
}

export function reserveOf(mcId: number): Row<ReserveBody> | null {
  return rowsOf('rec.reserve', mcId, 'AND deleted_at IS NULL')[0] ?? null;
}

/** The years with a plan of either format, rising. */
export function yearsOf(mcId: number): number[] {
  return sql<number>(`
    SELECT fiscal_year FROM budget_v2_plans WHERE managed_client_id = @primary AND deleted_at IS NULL
    UNION SELECT fiscal_year FROM budget_plans WHERE managed_client_id = @primary
    ORDER BY fiscal_year
  `)
    .pluck()
    .all({ primary: primaryOf(mcId) });
}

export function planForView(
  mcId: number,
  fiscalYear: number,
  companyUid = companyUidOf(primaryOf(mcId)),
  currentFiscalYear = currentYear(),
): PlanView | null {
  const plan = planOf(mcId, fiscalYear);
  if (plan) return { plan, lines: linesOf(mcId, plan.qzid), carried: false };
  const first = storedPlan(primaryOf(mcId), fiscalYear);
  if (!companyUid || !first?.lines.length) return null;
  const ids = {
    plan: budgetQzid(companyUid, fiscalYear),
    line: (category: string) => budgetLineQzid(companyUid, fiscalYear, category),
  };
  return { ...betaAsV2(first, ids, kindOf(mcId), currentFiscalYear), carried: true };
}

function waitingEntries(mcId: number) {
  const types = Object.keys(BUDGET_TABLES);
  return sql<Pick<OutboxRow, 'actor' | 'company_uid' | 'type'>>(
    `SELECT actor, company_uid, type FROM entries_outbox
     WHERE status = 'queued' AND company_uid = ? AND type IN (${placeholders(types)})`,
  ).all(companyUidOf(primaryOf(mcId)), ...types);
}

/** How many of the company's budget entries still wait in the outbox. */
export function pendingEntries(mcId: number): number {
  return waitingEntries(mcId).length;
}

/** Whether a sync would send any of them. What a colleague left behind on this Mac may have to wait for the colleague. */
export function hasEntriesToSend(mcId: number): boolean {
  const isLeft = waitsForItsWriter();
  return waitingEntries(mcId).some((entry) => !isLeft(entry));
}

/** How far this Mac has read the company's log. */
export function logSeq(mcId: number): number {
  const uid = companyUidOf(primaryOf(mcId));
  return uid ? cursorOf(uid).seq : 0;
}
