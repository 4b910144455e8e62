/** Where a company stands with its payroll. */

import { mayRead } from '#core/identity/access';
import { commonPayDay, payDaysOf } from '#core/payroll/pay-day';
import { placeholders, sql } from '#core/store/db';
import { guarded } from '#core/store/guarded';
import { range } from '#shared/collections';
import { addMonths, dayParts, localDay, monthOf, startOfMonth } from '#shared/days';
import { isOneOf } from '#shared/values';
import type { PayrollGlance } from '../records';

const NEAR_DAYS = 7;
/** For so long homes remind of pay that is still owed, and of a month that was passed over. */
const OWED_MONTHS = 3;

function runOf(ids: readonly number[], period: string): PayrollGlance['run'] {
  const run = sql<{ status: string; payslips: number; unpaid: number }>(`
    SELECT run.status, count(slip.id) AS payslips, total(slip.status IS NOT 'paid') AS unpaid
    FROM payroll_runs AS run LEFT JOIN payroll_payslips AS slip ON slip.run_id = run.id
    WHERE run.managed_client_id IN (${placeholders(ids)}) AND run.period = ?
    GROUP BY run.id ORDER BY run.id DESC LIMIT 1
  `).get(...ids, period);
  if (!run) return 'none';
  if (run.status !== 'approved') return 'draft';
  return run.payslips > 0 && run.unpaid === 0 ? 'paid' : 'approved';
}

function runState(ids: readonly number[], period: string): PayrollGlance['run'] {
  return guarded('the payroll', () => runOf(ids, period)) ?? 'none';
}

/**
 * Only a payment that was made from here, or matched to it, marks a payslip as paid: elsewhere "not paid" says nothing. So
 * some pay of the month, or of the one before, must have been.
 */
function paysFromHere(ids: readonly number[], period: string): boolean {
  const paid = sql(
    `SELECT 1 FROM payroll_payslips WHERE managed_client_id IN (${placeholders(ids)}) AND status = 'paid'
       AND period BETWEEN ? AND ? AND coalesce(payment_id, transfer_id) NOTNULL`,
  );
  const before = monthOf(addMonths(`${period}-01`, -1));
  return guarded('the paid payslips', () => paid.get(...ids, before, period)) != null;
}

/** How many payslips of an approved run are still to be paid from here. */
export function payslipsToPay(ids: readonly number[], period: string): number {
  if (!paysFromHere(ids, period)) return 0;
  const count = sql<number>(`
    SELECT count(*) FROM payroll_payslips WHERE managed_client_id IN (${placeholders(ids)}) AND period = ? AND status <> 'paid'
  `);
  return guarded('the unpaid payslips', () => count.pluck().get(...ids, period)) ?? 0;
}

/** Whether somebody who had a payslip for the month before, or one of several, was still employed in this one. */
function hadPayrollDue(ids: readonly number[], period: string, months = 1): boolean {
  const first = `${period}-01`;
  const employed = sql(`
    SELECT 1 FROM payroll_payslips AS slip JOIN payroll_contracts AS contract ON contract.id = slip.contract_id
    WHERE slip.managed_client_id IN (${placeholders(ids)}) AND slip.period >= ? AND slip.period < ?
      AND (coalesce(contract.end_date, '') = '' OR contract.end_date >= ?)
  `);
  const since = monthOf(addMonths(first, -months));
  return guarded('the last payslips', () => employed.get(...ids, since, period, first)) != null;
}

/** Whether somebody was forgotten, or had their pay come back. */
function isOwed(ids: readonly number[], period: string): boolean {
  return runState(ids, period) === 'approved' && paysFromHere(ids, period);
}

function isUnprepared(ids: readonly number[], period: string): boolean {
  const run = runState(ids, period);
  return run === 'draft' || (run === 'none' && hadPayrollDue(ids, period));
}

/** Whether months before and after have their pay. Otherwise the company may just not have begun here, or have left off. */
function wasPassedOver(ids: readonly number[], period: string): boolean {
  const later = sql(
    `SELECT 1 FROM payroll_runs WHERE managed_client_id IN (${placeholders(ids)}) AND period > ? AND status = 'approved'`,
  );
  const isOpen = isOneOf(runState(ids, period), ['none', 'draft']);
  const isFollowed = isOpen && guarded('the later payrolls', () => later.get(...ids, period)) != null;
  return isFollowed && hadPayrollDue(ids, period, OWED_MONTHS);
}

/**
 * This month or, once its payroll is paid, the next. A month of which somebody is still to be paid goes first, except while
 * this month's pay day is near.
 */
function periodOf(ids: readonly number[], payDay: number | null, today: string): string {
  const monthFromNow = (count: number) => monthOf(addMonths(startOfMonth(today), count));
  const isNear = payDay === null || payDay - dayParts(today).date <= NEAR_DAYS;
  const isPaid = runState(ids, monthFromNow(0)) === 'paid';
  if (isNear && !isPaid) return monthFromNow(0);
  if (!isNear && isUnprepared(ids, monthFromNow(-1))) return monthFromNow(-1);
  const owed = range(OWED_MONTHS)
    .map((ago) => monthFromNow(-1 - ago))
    .find((period) => isOwed(ids, period) || wasPassedOver(ids, period));
  return owed ?? monthFromNow(isPaid ? 1 : 0);
}

/** Once everybody has left, only their last wages are still to be seen to. */
function lastPeriodOf(ids: readonly number[], today: string): string | null {
  const months = range(OWED_MONTHS + 1).map((ago) => monthOf(addMonths(startOfMonth(today), -ago)));
  const isToPrepare = (period: string) =>
    isUnprepared(ids, period) && (runState(ids, period) === 'none' || payslipsOf(ids, period) > 0);
  return months.find((period, ago) => isOwed(ids, period) || (ago < 2 && isToPrepare(period))) ?? null;
}

/** Whoever left during the month is still paid for it. */
function payslipsOf(ids: readonly number[], period: string): number {
  const count = sql<number>(
    `SELECT count(*) FROM payroll_payslips WHERE managed_client_id IN (${placeholders(ids)}) AND period = ?`,
  );
  return guarded('the payslips', () => count.pluck().get(...ids, period)) ?? 0;
}

/** Null without a crew on the payroll, and for whoever may not see it. */
export function payrollOf(ids: readonly number[], time: number): PayrollGlance | null {
  if (!ids.every((id) => mayRead(id, 'payroll.read'))) return null;
  const today = localDay(time);
  const payDaysSince = (day: string) => guarded('the contracts', () => payDaysOf(ids, day)) ?? [];
  const employed = payDaysSince(today);
  const payDays = employed.length > 0 ? employed : payDaysSince(addMonths(startOfMonth(today), -OWED_MONTHS));
  const payDay = commonPayDay(payDays);
  const period = employed.length > 0 ? periodOf(ids, payDay, today) : payDays.length > 0 && lastPeriodOf(ids, today);
  if (!period) return null;
  const run = runState(ids, period);
  const crew = payslipsOf(ids, period) || payDays.length;
  return { period, payDay, crew, run, toPay: run === 'approved' ? payslipsToPay(ids, period) : 0 };
}
