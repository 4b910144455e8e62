/** The rows of the budget's tables, written alike for this Mac's changes and for the log's entries. */
import { sql } from '#core/store/db';
import {
  readAlloc,
  readApa,
  readLine,
  readMove,
  readPeriod,
  readPlan,
  readReserve,
  readVersion,
} from '#shared/budget/plan/reading';
import type {
  AllocBody,
  ApaBody,
  LineBody,
  MoveBody,
  PeriodBody,
  PlanBody,
  ReserveBody,
  VersionBody,
} from '#shared/budget/plan/records';
import type { Reader } from '#shared/shapes';
import { record } from '#shared/values';
import { budgetChanged } from '../change-notice';

/**
 * Maps an entry's type to its table. The names are pasted into the SQL text, since a table name
 * cannot be a bound parameter, so they must stay constants.
 */
export const BUDGET_TABLES = {
  'rec.budget': 'budget_v2_plans',
  'rec.budget_line': 'budget_v2_lines',
  'rec.budget_version': 'budget_v2_versions',
  'rec.budget_move': 'budget_v2_moves',
  'rec.period': 'budget_v2_periods',
  'rec.alloc': 'budget_v2_allocs',
  'apa.charter': 'budget_v2_apa',
  'rec.reserve': 'budget_v2_reserve',
} as const;

export type BudgetType = keyof typeof BUDGET_TABLES;

/**
 * Pairs each type with its body. READERS is mapped over the same keys, so a table added above
 * without a body and a reader does not compile.
 */
interface Bodies {
  'rec.budget': PlanBody;
  'rec.budget_line': LineBody;
  'rec.budget_version': VersionBody;
  'rec.budget_move': MoveBody;
  'rec.period': PeriodBody;
  'rec.alloc': AllocBody;
  'apa.charter': ApaBody;
  'rec.reserve': ReserveBody;
}

/** Null for a body that makes no sense. */
export const READERS: { [Type in BudgetType]: Reader<Bodies[Type] | null> } = {
  'rec.budget': readPlan,
  'rec.budget_line': readLine,
  'rec.budget_version': readVersion,
  'rec.budget_move': readMove,
  'rec.period': readPeriod,
  'rec.alloc': readAlloc,
  'apa.charter': readApa,
  'rec.reserve': readReserve,
};

/**
 * The order of the parameters matters: most writers below take them as one tuple and find the body
 * at row[3].
 */
export type Upsert = (primary: number, qzid: string, rev: number, body: object) => void;

/**
 * Spread into the columns of a row that can be deleted, so that writing it again clears deleted_at
 * and brings it back. Moves and 'apa.charter' rows are written without it.
 */
const LIVE = { deleted_at: null };

/** Null when there is no such row. A deleted row keeps its revision. */
export function storedRev(type: BudgetType, qzid: string): number | null {
  // Looks up by id alone and does not filter on deleted_at. pluck gives the bare number, and a
  // missing row gives undefined, which becomes null.
  return sql<number>(`SELECT rev FROM ${BUDGET_TABLES[type]} WHERE qzid = ?`).pluck().get(qzid) ?? null;
}

/**
 * Sets the revision exactly as given, up or down, and leaves the body and updated_at alone. It
 * sends no change notice.
 */
export function setRev(type: BudgetType, primary: number, qzid: string, rev: number): void {
  sql(`UPDATE ${BUDGET_TABLES[type]} SET rev = ? WHERE qzid = ? AND managed_client_id = ?`).run(rev, qzid, primary);
}

/**
 * The row stays in the table and is only marked. With 5 stored, a delete at 3 leaves 5, and one at
 * 6 raises it to 6.
 */
export function markDeleted(type: BudgetType, primary: number, qzid: string, rev: number, at: string): void {
  sql(
    `UPDATE ${BUDGET_TABLES[type]} SET deleted_at = ?, rev = max(rev, ?), updated_at = CURRENT_TIMESTAMP
     WHERE qzid = ? AND managed_client_id = ?`,
  ).run(at, rev, qzid, primary);
  budgetChanged(primary);
}

/** `copies` are the columns beside the body. A row of another company is never taken over. */
function upsert(type: BudgetType, [primary, qzid, rev, body]: Parameters<Upsert>, copies: object, key = 'qzid'): void {
  // The keys of this object become the column list and the named parameters, so a key in `copies`
  // must be a real column name and never come from a body. Values are bound, not pasted.
  const row = { managed_client_id: primary, qzid, rev, body: JSON.stringify(body), ...copies };
  const columns = Object.keys(row);
  sql(
    `INSERT INTO ${BUDGET_TABLES[type]} (${columns.join(', ')}) VALUES (${columns.map((name) => `@${name}`).join(', ')})
     ON CONFLICT (${key}) DO UPDATE
       SET ${columns.map((name) => `${name} = excluded.${name}`).join(', ')}, updated_at = CURRENT_TIMESTAMP
       WHERE managed_client_id = excluded.managed_client_id`,
  ).run(row);
  budgetChanged(primary);
}

/** A company has one plan a year, so a plan under another id replaces it. */
export const upsertPlan: Upsert = (...row) => {
  const { fiscal_year, status } = record(row[3]);
  // The conflict is on company and year, so the id and revision are overwritten with the rest: a
  // plan 'first' at 7 becomes 'plan' at 1.
  upsert('rec.budget', row, { fiscal_year, status: status ?? 'draft', ...LIVE }, 'managed_client_id, fiscal_year');
};

export const upsertLine: Upsert = (...row) => {
  // Year, head and bucket fall back to null when the body lacks them; the plan has no fallback.
  const { plan, fiscal_year = null, head = null, bucket = null } = record(row[3]);
  upsert('rec.budget_line', row, { plan_qzid: plan, fiscal_year, head, bucket, ...LIVE });
};

export const upsertMove: Upsert = (...row) => {
  // No revision is compared here or in the other upserts. A caller that wants the newest to win
  // must check storedRev before it writes.
  const { plan, state } = record(row[3]);
  upsert('rec.budget_move', row, { plan_qzid: plan, state: state ?? 'asked' });
};

export const upsertPeriod: Upsert = (...row) => {
  const { kind, status, starts_on, ends_on } = record(row[3]);
  upsert('rec.period', row, { kind: String(kind), status: status ?? 'planned', starts_on, ends_on, ...LIVE });
};

export const upsertAlloc: Upsert = (...row) => upsert('rec.alloc', row, { target: record(row[3]).target, ...LIVE });

export const upsertApa: Upsert = (...row) => {
  const { period, state } = record(row[3]);
  upsert('apa.charter', row, { period_qzid: period, state: state ?? 'planned' });
};

export const upsertReserve: Upsert = (...row) => upsert('rec.reserve', row, LIVE);

/** The first body stored for a version stays for good. */
export const insertVersion: Upsert = (primary, qzid, rev, body) => {
  const { plan, version, kind } = record(body);
  sql(
    `INSERT INTO budget_v2_versions (qzid, managed_client_id, plan_qzid, version, kind, rev, body)
     VALUES (?, ?, ?, ?, ?, ?, ?) ON CONFLICT (qzid) DO NOTHING`,
  ).run(qzid, primary, plan, version, kind ?? 'approved', rev, JSON.stringify(body));
  // Sent even when the version was already there and nothing was inserted.
  budgetChanged(primary);
};
