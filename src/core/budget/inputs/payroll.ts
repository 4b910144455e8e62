/** What the crew costs: the pay that is approved and not yet paid, and a year of the roster. */
import { ledgerIdsOf } from '#core/payments/earlier/ledger';
import { qzid } from '#core/sharing/program-ids';
import { sql } from '#core/store/db';
import { q, rhu } from '#shared/budget/engine/exact';
import type { MoneyItem } from '#shared/budget/report/records';
import { say } from '#shared/budget/words/fill';
import { sumBy } from '#shared/collections';
import { dayParts, endOfMonth, isDay, localDay, monthOf } from '#shared/days';
import { numberOr } from '#shared/values';
import type { MoneyWindow } from './money';

/**
 * What will leave the bank: a payroll company is paid its settlement, with taxes and fees, and not its people's net pay.
 * What has been paid counts through its bank line instead.
 */
export function payrollRunsOf(primary: number, { from, to, currency }: MoneyWindow): MoneyItem[] {
  const runs = sql<{ period: string; owed: number }>(`
    SELECT run.period, sum(owed.cents) AS owed
    FROM payroll_runs AS run JOIN (
      SELECT run_id, net_cents AS cents, currency, status, transfer_id FROM payroll_payslips
      WHERE settlement_id ISNULL OR settlement_id NOT IN (SELECT id FROM payroll_settlements)
      UNION ALL SELECT run_id, total_cents, currency, status, transfer_id FROM payroll_settlements
    ) AS owed ON owed.run_id = run.id
    WHERE run.managed_client_id = ? AND run.status = 'approved' AND run.period BETWEEN ? AND ?
      AND owed.status <> 'paid' AND coalesce(owed.transfer_id, '') = '' AND upper(owed.currency) = upper(?)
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

/** The last day of the month for which each transfer paid wages, by the names that banks give the transfer. */
export function wageDays(primary: number): Map<string, string> {
  const paid = sql<{ transfer: string; period: string }>(`
    SELECT transfer_id AS transfer, period FROM payroll_payslips
    WHERE managed_client_id = @primary AND coalesce(transfer_id, '') <> ''
    UNION SELECT transfer_id, period FROM payroll_settlements
    WHERE managed_client_id = @primary AND coalesce(transfer_id, '') <> ''
  `).all({ primary });
  const days = paid.filter(({ period }) => isDay(`${period}-01`));
  return new Map(days.flatMap(({ transfer, period }) => ledgerIdsOf(transfer).map((id) => [id, endOfMonth(period)])));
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
