/** What one company still needs from its people. */
import { approvedWaitingToSend } from '#core/payments/approval/decisions';
import { personalTabsOfMc } from '#core/payments/personal/state';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import type { Balances } from '#shared/balances';
import { now } from '#shared/clock';
import { hasVatRun } from '#shared/company-kind';
import { addDays, addMonths, dayParts, localDay, makeDay } from '#shared/days';
import { roundMoney } from '#shared/money';
import { accountProfile } from '../account-profile';
import { guarded } from './guarded';

export interface Quarter {
  /** "Q2 2026". */
  label: string;
  from: string;
  to: string;
}

export interface OverviewNeeds {
  paymentsWaiting: number;
  paymentsAmount: Balances;
  documentsToCheck: number;
  documentsNotRead: number;
  /** Last quarter's; null for a company that makes no VAT returns, or that holds nothing yet to make one of. */
  vatRun: { period: string; from: string; to: string; kept: boolean; ended: boolean; toCheck: number } | null;
}

export function quarterOf(day: string): Quarter {
  const { year, month } = dayParts(day);
  const number = Math.ceil(month / 3);
  const from = makeDay(year, number * 3 - 2, 1);
  return { label: `Q${number} ${year}`, from, to: addDays(addMonths(from, 3), -1) };
}

export function lastQuarter(time = now()): Quarter {
  return quarterOf(addDays(quarterOf(localDay(time)).from, -1));
}

/** Whether the company makes VAT returns. In doubt it does. */
export function vatRunOf(mcId: number): boolean {
  return guarded('the company kind', () => hasVatRun(accountProfile(mcId).entityType, personalTabsOfMc(mcId))) ?? true;
}

/** Counts a company's rows. The table and the condition come from our own code, never from outside. */
export function countRows(mcId: number, table: string, condition = 'TRUE', ...values: string[]): number {
  const scope = scopeSql(mcId);
  return (
    sql<number>(`SELECT count(*) FROM ${table} WHERE ${scope.sql} AND (${condition})`)
      .pluck()
      .get(...scope.args, ...values) ?? 0
  );
}

function waitingPayments(mcId: number): Pick<OverviewNeeds, 'paymentsWaiting' | 'paymentsAmount'> {
  const scope = scopeSql(mcId);
  const payments = sql<{ amount: number; currency: string }>(
    `SELECT amount, currency FROM outgoing_payments WHERE ${scope.sql} AND status IN ('draft', 'pending')`,
  ).all(...scope.args);
  payments.push(...approvedWaitingToSend(scope.args));
  const paymentsAmount: Balances = {};
  for (const { amount, currency } of payments)
    paymentsAmount[currency] = roundMoney((paymentsAmount[currency] ?? 0) + amount, currency);
  return { paymentsWaiting: payments.length, paymentsAmount };
}

function hasBooks(mcId: number): boolean {
  const { sql: inScope, args } = scopeSql(mcId);
  const anyRow = (table: string) => `EXISTS (SELECT 1 FROM ${table} WHERE ${inScope})`;
  const query = `SELECT ${anyRow('bank_transactions')} OR ${anyRow('parsed_invoices')}`;
  return (
    sql<number>(query)
      .pluck()
      .get(...args, ...args) === 1
  );
}

function lastVatRun(mcId: number, time: number): OverviewNeeds['vatRun'] {
  const { label, from, to } = lastQuarter(time);
  const kept = countRows(mcId, 'vat_runs', 'period_from = ? AND period_to = ?', from, to) > 0;
  const isOfQuarter = `status IN ('review', 'not-read') AND json_valid(body) AND body ->> 'date' BETWEEN ? AND ?`;
  const toCheck = countRows(mcId, 'vat_determinations', isOfQuarter, from, to);
  return { period: label, from, to, kept, ended: to < localDay(time), toCheck };
}

/** Null when any of its reads fails. */
export function overviewNeeds(mcId: number, time = now(), runsVat = vatRunOf(mcId)): OverviewNeeds | null {
  return guarded('the needs', () => ({
    ...waitingPayments(mcId),
    documentsToCheck: countRows(mcId, 'vat_determinations', 'status = ?', 'review'),
    documentsNotRead: countRows(mcId, 'vat_determinations', 'status = ?', 'not-read'),
    vatRun: runsVat && hasBooks(mcId) ? lastVatRun(mcId, time) : null,
  }));
}
