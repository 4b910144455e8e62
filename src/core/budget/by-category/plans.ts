/** The first budget's plans: an amount for each category and year, in cents whatever the currency. */
import { defer } from '#core/base/background';
import { isOnline } from '#core/network/installation';
import { enqueueBudget } from '#core/sharing/annotations';
import { markDirtyLazy } from '#core/sharing/changed';
import { savedFrom } from '#core/sharing/opened';
import { queueBudget, revToStore } from '#core/sharing/outbox/hooks';
import { budgetQzid } from '#core/sharing/program-ids';
import { scopeSql } from '#core/store/companies';
import { sql, transaction } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { NOTE_LENGTH } from '#shared/budget/by-category';
import { sum } from '#shared/collections';
import { integerOrNull, isRecord, type JsonRecord, list, numberOr, parseJson, record, text } from '#shared/values';
import { budgetChanged } from '../change-notice';

const CATEGORY_LENGTH = 60;

export interface CategoryLine {
  category: string;
  annualCents: number;
  /** From the start month on, adding up to the year. Null spreads the year evenly. */
  monthlyCents: number[] | null;
  note: string | null;
}

export interface CategoryPlan {
  managedClientId: number;
  fiscalYear: number;
  currency: string;
  startMonth: number;
  lines: CategoryLine[];
  /** Null for a plan that was never saved. */
  updatedAt: string | null;
}

type Content = Pick<CategoryPlan, 'fiscalYear' | 'currency' | 'startMonth' | 'lines'>;

/** A plan from another device, whose lines have not been checked yet. */
type ArrivedPlan = Omit<CategoryPlan, 'lines'> & { lines: unknown[] };

interface PlanRow {
  currency: string;
  start_month: number;
  plan_json: string;
  rev: number;
  updated_at: string | null;
}

function rowOf(mcId: number, fiscalYear: number): PlanRow | undefined {
  const find = sql<PlanRow>('SELECT * FROM budget_plans WHERE managed_client_id = ? AND fiscal_year = ?');
  return find.get(mcId, fiscalYear);
}

export function storedPlan(managedClientId: number, fiscalYear: number): CategoryPlan | null {
  const row = rowOf(managedClientId, fiscalYear);
  if (!row) return null;
  const lines = list(record(parseJson(row.plan_json)).lines) as CategoryLine[];
  const { currency, start_month: startMonth, updated_at: updatedAt } = row;
  return { managedClientId, fiscalYear, currency, startMonth, lines, updatedAt };
}

/** The currency of most of the company's payments. */
export function defaultCurrency(mcId: number): string {
  const scope = scopeSql(mcId);
  // Counted by bank first, as the index has them: otherwise SQLite would sort every payment.
  const commonest = sql<string>(`
    SELECT currency FROM (
      SELECT currency, count(*) AS payments FROM bank_transactions
      WHERE ${scope.sql} AND direction = 'out' AND currency <> '' GROUP BY managed_client_id, currency
    ) GROUP BY currency ORDER BY sum(payments) DESC LIMIT 1
  `);
  return commonest.pluck().get(...scope.args) ?? 'EUR';
}

/** As in the year before, or else in the next one that has a plan: the company's years leave no gap and share no month. */
function usualStartMonth(mcId: number, fiscalYear: number): number {
  const nearest = sql<number>(`
    SELECT start_month FROM budget_plans WHERE managed_client_id = ?
    ORDER BY fiscal_year > ?, abs(fiscal_year - ?) LIMIT 1
  `).pluck();
  return nearest.get(mcId, fiscalYear, fiscalYear) ?? 1;
}

/** A year without a plan answers an empty one. */
export function getPlan(managedClientId: number, fiscalYear: number): CategoryPlan {
  const stored = storedPlan(managedClientId, fiscalYear);
  if (stored) return stored;
  const currency = defaultCurrency(managedClientId);
  const startMonth = usualStartMonth(managedClientId, fiscalYear);
  return { managedClientId, fiscalYear, currency, startMonth, lines: [], updatedAt: null };
}

function isCents(value: unknown): value is number {
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= 0;
}

function cleanSplit(split: unknown, category: string, annualCents: number): number[] | null {
  if (!Array.isArray(split)) return null;
  if (split.length !== 12) throw new Error(`Monthly split for ${category} needs 12 figures`);
  const months: unknown[] = [...split];
  if (!months.every(isCents)) throw new Error(`Monthly split for ${category} must be whole non-negative amounts`);
  if (sum(months) !== annualCents) {
    throw new Error(`Monthly split for ${category} adds up to a different total than its annual budget`);
  }
  return months;
}

function cleanLine(sent: unknown): CategoryLine {
  const line = record(sent);
  const category = text(line.category).trim().slice(0, CATEGORY_LENGTH);
  if (!category) throw new Error('A budget line needs a category');
  const { annualCents } = line;
  if (!isCents(annualCents)) throw new Error(`Budget for ${category} must be a whole non-negative amount`);
  const monthlyCents = cleanSplit(line.monthlyCents, category, annualCents);
  return { category, annualCents, monthlyCents, note: text(line.note).trim().slice(0, NOTE_LENGTH) || null };
}

export function checkedYear(value: unknown): number {
  const year = integerOrNull(value);
  if (year === null || year < 2000 || year > 2100) throw new Error('Fiscal year out of range');
  return year;
}

function cleanPlan(plan: JsonRecord): Content {
  const fiscalYear = checkedYear(plan.fiscalYear);
  const startMonth = integerOrNull(plan.startMonth ?? 1) ?? 0;
  if (startMonth < 1 || startMonth > 12) throw new Error('Fiscal year start month must be 1–12');
  const currency = text(plan.currency).toUpperCase().trim();
  if (!/^[A-Z]{3}$/.test(currency)) throw new Error('Budget currency must be a 3-letter code');
  const lines = new Map<string, CategoryLine>();
  for (const sent of list(plan.lines)) {
    const line = cleanLine(sent);
    if (lines.has(line.category)) throw new Error(`Category ${line.category} appears twice`);
    lines.set(line.category, line);
  }
  return { fiscalYear, currency, startMonth, lines: [...lines.values()] };
}

function store(mcId: number, { fiscalYear, currency, startMonth, lines }: Content, rev: number): void {
  sql(`
    INSERT INTO budget_plans (managed_client_id, fiscal_year, currency, start_month, plan_json, rev, updated_at)
    VALUES (?, ?, ?, ?, ?, ?, CURRENT_TIMESTAMP)
    ON CONFLICT (managed_client_id, fiscal_year) DO UPDATE SET
      currency = excluded.currency, start_month = excluded.start_month, plan_json = excluded.plan_json,
      rev = excluded.rev, updated_at = excluded.updated_at
  `).run(mcId, fiscalYear, currency, startMonth, JSON.stringify({ lines }), rev);
  budgetChanged(mcId);
}

/** The plan as the log has it, whose rules join it. */
function loggedForm({ currency, startMonth, lines }: Content): JsonRecord {
  return { currency, start_month: startMonth, plan: { lines } };
}

/** What others have planned since the page was opened stays. */
function sinceOpened(mcId: number, object: string, typed: Content, opened: unknown): Content {
  const { fiscalYear } = typed;
  const now = storedPlan(mcId, fiscalYear);
  const saved = savedFrom(
    { companyUid: companyUidOf(mcId), kind: 'rec.budget', object },
    {
      opened: isRecord(opened) ? loggedForm(cleanPlan(opened)) : undefined,
      typed: loggedForm(typed),
      now: now ? loggedForm(now) : null,
    },
  );
  const { currency, start_month: startMonth, plan } = saved;
  return cleanPlan({ fiscalYear, currency, startMonth, lines: record(plan).lines });
}

/**
 * Throws a sentence for a plan that cannot be taken; nothing is then stored or shared. `opened` is the plan as the page
 * had it before the change.
 */
export function savePlan(mcId: number, sent: unknown): CategoryPlan {
  const { opened, ...typed } = record(sent);
  const given = cleanPlan(typed);
  const object = budgetQzid(companyUidOf(mcId) ?? '', given.fiscalYear);
  const { plan, rev } = transaction(() => {
    const plan = sinceOpened(mcId, object, given, opened);
    const rev = revToStore(mcId, object, rowOf(mcId, plan.fiscalYear)?.rev ?? 0);
    store(mcId, plan, rev);
    queueBudget(mcId, plan, rev, !isOnline());
    return { plan, rev };
  });
  defer('[budget] queueing the plan', () => enqueueBudget(mcId, plan, rev));
  markDirtyLazy(mcId, 'budget');
  return getPlan(mcId, plan.fiscalYear);
}

/** Null unless the body is a plan of the first format. */
export function betaPlanOfBody(body: unknown, managedClientId: number, updatedAt: string | null): ArrivedPlan | null {
  if (!isRecord(body) || (typeof body.v === 'number' && body.v >= 2)) return null;
  const fiscalYear = integerOrNull(body.fiscal_year);
  const { lines } = record(body.plan);
  if (fiscalYear === null || !Array.isArray(lines)) return null;
  const currency = text(body.currency) || 'EUR';
  return { managedClientId, fiscalYear, currency, startMonth: numberOr(body.start_month, 1) || 1, lines, updatedAt };
}

/** Stores another device's plan when it is newer than ours. An unsound line throws, and nothing is stored. */
export function applyNetworkPlan(mcId: number, plan: ArrivedPlan, rev: number): void {
  if ((rowOf(mcId, plan.fiscalYear)?.rev ?? 0) < rev) applyLoggedPlan(mcId, plan, rev);
}

/** The same for the log's plan, which replaces a change of ours that it has overtaken. */
export function applyLoggedPlan(mcId: number, plan: ArrivedPlan, rev: number): void {
  if ((rowOf(mcId, plan.fiscalYear)?.rev ?? 0) > rev) return;
  store(mcId, { ...plan, currency: plan.currency.toUpperCase(), lines: plan.lines.map(cleanLine) }, rev);
}
