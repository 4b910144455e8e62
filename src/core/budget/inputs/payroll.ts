/** What the crew costs: the pay that is approved and not yet paid, and a year of the roster. */
import { qzid } from '#core/sharing/program-ids';
import { sql } from '#core/store/db';
import { q, rhu } from '#shared/budget/engine/exact';
import type { MoneyItem } from '#shared/budget/report/records';
import { say } from '#shared/budget/words/fill';
import { sumBy } from '#shared/collections';
import { dayParts, endOfMonth, isDay, localDay, monthOf } from '#shared/days';
import { numberOr } from '#shared/values';
import type { MoneyWindow } from './money';

/** A payslip that has been paid counts through its bank line instead. */
export function payrollRunsOf(primary: number, { from, to, currency }: MoneyWindow): MoneyItem[] {
  const runs = sql<{ period: string; owed: number }>(`
    SELECT run.period, sum(slip.net_cents) AS owed
    FROM payroll_runs AS run JOIN payroll_payslips AS slip ON slip.run_id = run.id
    WHERE run.managed_client_id = ? AND run.status = 'approved' AND run.period BETWEEN ? AND ?
      AND slip.status <> 'paid' AND coalesce(slip.transfer_id, '') = '' AND upper(slip.currency) = upper(?)
    GROUP BY run.id HAVING owed > 0 ORDER BY run.period
  `).all(primary, monthOf(from), monthOf(to), currency);
  return runs
    .filter(({ period }) => isDay(`${period}-01`))
    .map(({ period, owed }) => {
      const date = endOfMonth(period);
      const { month, year } = dayParts(date);
      return {
        kind: 'payroll_run',
        type: 'payroll',
        target: qzid('rec', [`payroll-run:${primary}`, period]),
        date,
        for_date: date,
        amount_minor: owed,
        total: owed,
        category: 'Payroll & crew',
        what: say('movements.payroll', { month, year }),
        text: 'payroll run',
      };
    });
}

/** Twelve months of the running gross contracts in euros, in cents; null without any. */
export function payrollYear(primary: number): number | null {
  const amounts = sql<unknown>(`
    SELECT monthly_amount FROM payroll_contracts
    WHERE managed_client_id = ? AND status = 'active' AND basis = 'gross' AND upper(currency) = 'EUR'
      AND (coalesce(end_date, '') = '' OR end_date >= ?)
  `)
    .pluck()
    .all(primary, localDay());
  const monthly = sumBy(amounts, (amount) => Math.max(0, rhu(q(numberOr(amount, 0)).mul(100))));
  return monthly > 0 ? monthly * 12 : null;
}
