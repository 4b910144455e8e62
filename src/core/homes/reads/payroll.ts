/** Where a company stands with its payroll. */
import { guarded } from '#core/company/overview/guarded';
import { placeholders, sql } from '#core/store/db';
import { countBy } from '#shared/collections';
import { addMonths, localDay, monthOf, startOfMonth } from '#shared/days';
import { isPresent } from '#shared/values';
import type { PayrollGlance } from '../records';

function payDaysOf(ids: readonly number[], today: string): (number | null)[] {
  const contracts = sql<number | null>(`
    SELECT pay_day FROM payroll_contracts
    WHERE managed_client_id IN (${placeholders(ids)}) AND status = 'active' AND (coalesce(end_date, '') = '' OR end_date >= ?)
  `);
  return contracts.pluck().all(...ids, today);
}

/** The most common one; of several, the latest. */
function commonPayDay(payDays: readonly (number | null)[]): number | null {
  const counts = [...countBy(payDays.filter(isPresent))];
  const [[payDay] = [null]] = counts.sort(([day, count], [otherDay, other]) => other - count || otherDay - day);
  return payDay;
}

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

/** This month's payroll or, once that is paid, the next one's. Null without a crew on the payroll. */
export function payrollOf(ids: readonly number[], time: number): PayrollGlance | null {
  const today = localDay(time);
  const payDays = guarded('the contracts', () => payDaysOf(ids, today)) ?? [];
  if (payDays.length === 0) return null;
  const thisMonth = monthOf(today);
  const nextMonth = monthOf(addMonths(startOfMonth(today), 1));
  const runState = (period: string) => guarded('the payroll', () => runOf(ids, period)) ?? 'none';
  const isDone = runState(thisMonth) === 'paid';
  const period = isDone ? nextMonth : thisMonth;
  return { period, payDay: commonPayDay(payDays), crew: payDays.length, run: runState(period) };
}
