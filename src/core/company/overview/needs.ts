/** What one company still needs from its people. */
import { atOnce } from '#core/base/steps';
import { hasRole } from '#core/identity/access';
import { paymentsToDecide } from '#core/payments/approval';
import { approvedWaitingToSend } from '#core/payments/approval/decisions';
import { personalTabsOfMc } from '#core/payments/personal/state';
import { primaryOf, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { guarded } from '#core/store/guarded';
import { IS_RETURN_OF } from '#core/vat/frozen-runs';
import { filesNothing, profileConfirmed } from '#core/vat/law/activities';
import { getVatProfile } from '#core/vat/profile';
import { countUndecided } from '#core/vat/runs/period';
import type { Balances } from '#shared/balances';
import { now } from '#shared/clock';
import { hasVatRun } from '#shared/company-kind';
import { addDays, addMonths, dayParts, localDay, makeDay } from '#shared/days';
import { roundMoney } from '#shared/money';
import { accountProfile } from '../account-profile';

/**
 * Both days belong to the quarter.
 */
export interface Quarter {
  /** "Q2 2026". */
  label: string;
  from: string;
  to: string;
}

export interface OverviewNeeds {
  paymentsWaiting: number;
  /**
   * One sum for each currency; amounts in different currencies are not added together.
   */
  paymentsAmount: Balances;
  documentsToCheck: number;
  /** The first and the last day of those to check. */
  toCheckWithin: { from: string; to: string } | null;
  documentsNotRead: number;
  /** Last quarter's; null for a company that makes no VAT returns, or whose books begin after it. */
  vatRun: {
    period: string;
    from: string;
    to: string;
    kept: boolean;
    /**
     * Whether the quarter's last day lies before today.
     */
    ended: boolean;
    toCheck: number;
    /** The VAT profile waits for a person. */
    toConfirm: boolean;
  } | null;
}

/**
 * For 2026-06-15, month 6 gives quarter 2, which starts in month 2 × 3 − 2 = 4. The end is the day
 * before the start three months on: 2026-07-01 less one day is 2026-06-30, so month lengths need
 * no table.
 */
export function quarterOf(day: string): Quarter {
  const { year, month } = dayParts(day);
  const number = Math.ceil(month / 3);
  const from = makeDay(year, number * 3 - 2, 1);
  return { label: `Q${number} ${year}`, from, to: addDays(addMonths(from, 3), -1) };
}

/**
 * The day before the current quarter began lies in the last one. From 2025-02-10 that goes over
 * 2025-01-01 to 2024-12-31, and so to Q4 2024.
 */
export function lastQuarter(time = now()): Quarter {
  return quarterOf(addDays(quarterOf(localDay(time)).from, -1));
}

/** Whether the company makes VAT returns. In doubt it does. */
export function vatRunOf(mcId: number): boolean {
  // Kept as a function so that its reads run inside the guard; a failed one gives null, which the
  // fallback turns into true.
  const makesReturns = () =>
    hasVatRun(accountProfile(mcId).entityType, personalTabsOfMc(mcId)) && !filesNothing(getVatProfile(mcId));
  return guarded('the company kind', makesReturns) ?? true;
}

/** Counts a company's rows. The table and the condition come from our own code, never from outside. */
export function countRows(mcId: number, table: string, condition = 'TRUE', ...values: string[]): number {
  // The values are bound, while the table and the condition become part of the SQL text. The
  // brackets keep an OR in a condition from reaching past the company's scope. The scope's
  // arguments come first, as its placeholders do.
  const scope = scopeSql(mcId);
  return (
    sql<number>(`SELECT count(*) FROM ${table} WHERE ${scope.sql} AND (${condition})`)
      .pluck()
      .get(...scope.args, ...values) ?? 0
  );
}

/** Those that wait for the signed-in person: an owner decides, and neither prepares nor sends. */
function paymentsFor(mcId: number): { amount: number; currency: string }[] {
  const scope = scopeSql(mcId);
  // Someone with neither role sees only what awaits a decision. Either role is enough for the
  // other list: drafts and pending payments, and those approved but not yet sent.
  if (!hasRole(mcId, 'payments.draft') && !hasRole(mcId, 'payments.execute')) return paymentsToDecide(scope.args);
  const unsent = sql<{ amount: number; currency: string }>(
    `SELECT amount, currency FROM outgoing_payments WHERE ${scope.sql} AND status IN ('draft', 'pending')`,
  );
  return [...unsent.all(...scope.args), ...approvedWaitingToSend(scope.args)];
}

function waitingPayments(mcId: number): Pick<OverviewNeeds, 'paymentsWaiting' | 'paymentsAmount'> {
  const payments = paymentsFor(mcId);
  const paymentsAmount: Balances = {};
  // Rounded after each addition, since three times 0.1 would otherwise come to
  // 0.30000000000000004.
  for (const { amount, currency } of payments)
    paymentsAmount[currency] = roundMoney((paymentsAmount[currency] ?? 0) + amount, currency);
  return { paymentsWaiting: payments.length, paymentsAmount };
}

/**
 * One bank transaction or one invoice dated on or before the day is enough.
 */
export function hasBooksBy(mcId: number, day: string): boolean {
  const { sql: inScope, args } = scopeSql(mcId);
  const anyRow = (table: string, date: string) => `EXISTS (SELECT 1 FROM ${table} WHERE ${inScope} AND ${date} <= ?)`;
  const query = `SELECT ${anyRow('bank_transactions', 'date')} OR ${anyRow('parsed_invoices', 'issue_date')}`;
  // The scope and the day stand in both EXISTS parts, so their arguments are passed twice, in the
  // same order. SQLite answers an OR with 1 or 0.
  return (
    sql<number>(query)
      .pluck()
      .get(...args, day, ...args, day) === 1
  );
}

function lastVatRun(mcId: number, time: number): OverviewNeeds['vatRun'] {
  const { label, from, to } = lastQuarter(time);
  // Leave before the counts: a company whose books begin after the quarter has no run to prepare
  // for it.
  if (!hasBooksBy(mcId, to)) return null;
  const kept = countRows(mcId, 'vat_runs', IS_RETURN_OF, from, to) > 0;
  // Runs the counting steps through without a pause, as this function is not a generator and has
  // to return the number itself.
  const toCheck = atOnce(countUndecided(primaryOf(mcId), { from, to }));
  const toConfirm = !profileConfirmed(getVatProfile(mcId));
  return { period: label, from, to, kept, ended: to < localDay(time), toCheck, toConfirm };
}

function toCheckWithin(mcId: number): OverviewNeeds['toCheckWithin'] {
  const scope = scopeSql(mcId);
  // A body that is not valid JSON gives NULL, which min and max pass over, so one damaged row does
  // not spoil the range.
  const day = `iif(json_valid(body), nullif(body ->> '$.date', ''), NULL)`;
  const days = sql<{ from: string | null; to: string | null }>(
    `SELECT min(${day}) AS "from", max(${day}) AS "to" FROM vat_determinations WHERE ${scope.sql} AND status = 'review'`,
  ).get(...scope.args);
  // The aggregate returns a row even when nothing is to be checked, with both days null; that
  // becomes null for the whole range.
  return days?.from && days.to ? { from: days.from, to: days.to } : null;
}

/** Null when any of its reads fails. */
export function overviewNeeds(mcId: number, time = now(), runsVat = vatRunOf(mcId)): OverviewNeeds | null {
  // One guard covers all these reads, so a failed count also takes the payments with it. The VAT
  // run is looked up only for a company that makes returns.
  return guarded('the needs', () => ({
    ...waitingPayments(mcId),
    documentsToCheck: countRows(mcId, 'vat_determinations', 'status = ?', 'review'),
    toCheckWithin: toCheckWithin(mcId),
    documentsNotRead: countRows(mcId, 'vat_determinations', 'status = ?', 'not-read'),
    vatRun: runsVat ? lastVatRun(mcId, time) : null,
  }));
}
