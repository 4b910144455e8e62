/** What the crew costs: the pay that is approved and not yet paid, and a year of the roster. */
import { ledgerIdsOf } from '#core/payments/booked';
import { qzid } from '#core/sharing/program-ids';
import { scopeIds } from '#core/store/companies';
import { placeholders, sql } from '#core/store/db';
import { q, rhu } from '#shared/budget/engine/exact';
import type { MoneyItem } from '#shared/budget/report/records';
import { say } from '#shared/budget/words/fill';
import { sumBy } from '#shared/collections';
import { addMonths, dayParts, endOfMonth, isDay, localDay, monthOf } from '#shared/days';
import { numberOr } from '#shared/values';
import { inPlan } from '../network/rates';
import type { MoneyWindow } from './money';

/** Wages that are paid later than this count in the year in which they are paid. */
const PAID_WITHIN_MONTHS = 3;

/**
 * What will leave the bank: a payroll company is paid its settlement, with taxes and fees, and not its people's net pay.
 * What has been paid counts through its bank line instead. A month has one item for each currency that it pays in.
 */
export function payrollRunsOf(primary: number, { from, to, currency: planCurrency }: MoneyWindow): MoneyItem[] {
  const runs = sql<{ period: string; currency: string; owed: number }>(`
    SELECT run.period, upper(owed.currency) AS currency, sum(owed.cents) AS owed
    FROM payroll_runs AS run JOIN (
      SELECT run_id, net_cents AS cents, currency, status, transfer_id FROM payroll_payslips
      WHERE settlement_id ISNULL OR settlement_id NOT IN (SELECT id FROM payroll_settlements)
      UNION ALL SELECT run_id, total_cents, currency, status, transfer_id FROM payroll_settlements
    ) AS owed ON owed.run_id = run.id
    WHERE run.managed_client_id = ? AND run.status = 'approved' AND run.period BETWEEN ? AND ?
      AND owed.status <> 'paid' AND coalesce(owed.transfer_id, '') = ''
    GROUP BY run.id, upper(owed.currency) HAVING owed > 0 ORDER BY run.period, currency
  `).all(primary, monthOf(from), monthOf(to));
  return runs
    .filter(({ period }) => isDay(`${period}-01`))
    .map(({ period, currency, owed }) => {
      const date = endOfMonth(period);
      const { month, year } = dayParts(date);
      const ownMoney = currency === planCurrency.toUpperCase() ? [] : [currency];
      const item: MoneyItem = {
        kind: 'payroll_run',
        type: 'payroll',
        target: qzid('rec', [`payroll-run:${primary}`, period, ...ownMoney]),
        date,
        for_date: date,
        amount_minor: owed,
        category: 'Payroll & crew',
        what: say('movements.payroll', { month, year }),
        text: 'payroll run',
      };
      // The running month's last day has no rate yet.
      const converted = inPlan(item, currency, planCurrency, [date, localDay()].sort()[0]);
      return { ...converted, total: converted.amount_minor };
    });
}

/**
 * The payslip's or the settlement's number, with its month, stands in the payment's reference. So whoever may not see the
 * payroll counts its payments in the same year.
 */
function marked(primary: number, { from, to }: MoneyWindow): [string, string][] {
  const ids = scopeIds(primary);
  const rows = sql<{ transfer: string; data: string }>(`
    SELECT transfer_id AS transfer, data FROM bank_transactions
    WHERE managed_client_id IN (${placeholders(ids)}) AND date BETWEEN ? AND ? AND category = 'Payroll & crew'
      AND data LIKE '%QZ_-%'
  `).all(...ids, from, addMonths(to, PAID_WITHIN_MONTHS));
  return rows.flatMap(({ transfer, data }) => {
    const [, year, month] = /\bQZ[SY]-\w+-(\d{4})(\d{2})-/.exec(data) ?? [];
    const period = `${year}-${month}`;
    return isDay(`${period}-01`) ? [[transfer, endOfMonth(period)]] : [];
  });
}

/** The last day of the month for which each transfer paid wages, by the names that banks give the transfer. */
export function wageDays(primary: number, window: MoneyWindow): Map<string, string> {
  const paid = sql<{ transfer: string; period: string }>(`
    SELECT transfer_id AS transfer, period FROM payroll_payslips
    WHERE managed_client_id = @primary AND coalesce(transfer_id, '') <> ''
    UNION SELECT transfer_id, period FROM payroll_settlements
    WHERE managed_client_id = @primary AND coalesce(transfer_id, '') <> ''
  `).all({ primary });
  const days = paid.filter(({ period }) => isDay(`${period}-01`));
  return new Map([
    ...marked(primary, window),
    ...days.flatMap(({ transfer, period }) =>
      ledgerIdsOf(transfer).map((id): [string, string] => [id, endOfMonth(period)]),
    ),
  ]);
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
