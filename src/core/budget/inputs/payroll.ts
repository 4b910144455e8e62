/** What the crew costs: the pay that is approved and not yet paid, and a year of the roster. */
import { type SentPay, sentPay } from '#core/payroll/sent';
import { qzid } from '#core/sharing/program-ids';
import { scopeIds } from '#core/store/companies';
import { placeholders, sql } from '#core/store/db';
import { exchange } from '#core/store/exchange-rates';
import { q, rhu } from '#shared/budget/engine/exact';
import type { MoneyItem } from '#shared/budget/report/records';
import { say } from '#shared/budget/words/fill';
import { sumBy } from '#shared/collections';
import { addMonths, dayParts, endOfMonth, localDay, monthOf } from '#shared/days';
import { paidPeriod } from '#shared/payroll/periods';
import { isPresent, numberOr } from '#shared/values';
import { inPlan } from './in-plan';
import type { MoneyWindow } from './money';

const PAY = 'Payroll & crew';

/** Wages that are paid later than this count in the year in which they are paid. */
const PAID_WITHIN_MONTHS = 3;

interface MonthsPart {
  /** The month's last day. */
  for_date: string;
  cents: number;
  /** What pays a salary is pay, whatever it is filed under. */
  category: string;
}

/** By the names that the banks give a transfer. */
export type PaidWages = Map<string, MonthsPart[]>;

/**
 * What will leave the bank. What has been paid counts through its bank line instead. A month has one item for each
 * currency that it pays in.
 */
export function payrollRunsOf(
  primary: number,
  { from, to, currency: planCurrency }: MoneyWindow,
  sent: readonly SentPay[] = sentPay(primary),
): MoneyItem[] {
  const ofWindow = sent.filter(
    ({ isApproved, period, owed }) => isApproved && monthOf(from) <= period && period <= monthOf(to) && owed > 0,
  );
  const runs = Map.groupBy(ofWindow, ({ period, currency }) => `${period} ${currency}`);
  return [...runs].map(([run, pay]) => {
    const [period = '', currency = ''] = run.split(' ');
    const date = endOfMonth(period);
    const { month, year } = dayParts(date);
    const ownMoney = currency === planCurrency.toUpperCase() ? [] : [currency];
    const item: MoneyItem = {
      kind: 'payroll_run',
      type: 'payroll',
      target: qzid('rec', [`payroll-run:${primary}`, period, ...ownMoney]),
      date,
      for_date: date,
      amount_minor: sumBy(pay, ({ owed }) => owed),
      category: PAY,
      what: say('movements.payroll', { month, year }),
      text: 'payroll run',
    };
    // The running month's last day has no rate yet.
    const converted = inPlan(item, currency, planCurrency, [date, localDay()].sort()[0]);
    return { ...converted, total: converted.amount_minor };
  });
}

/** A payment's reference names its month, so whoever may not see the payroll counts it in the same year. */
function paidByReference(primary: number, { from, to }: MoneyWindow): [string, MonthsPart[]][] {
  const ids = scopeIds(primary);
  const rows = sql<{ transfer: string; data: string }>(`
    SELECT transfer_id AS transfer, data FROM bank_transactions
    WHERE managed_client_id IN (${placeholders(ids)}) AND date BETWEEN ? AND ? AND category = 'Payroll & crew'
      AND data LIKE '%QZ_-%'
  `).all(...ids, from, addMonths(to, PAID_WITHIN_MONTHS));
  return rows.flatMap(({ transfer, data }) => {
    const period = paidPeriod(data);
    return period ? [[transfer, [{ for_date: endOfMonth(period), cents: 1, category: PAY }]]] : [];
  });
}

/** What each transfer paid of each month's wages, as far as anybody knows. */
export function paidWages(primary: number, window: MoneyWindow, sent: readonly SentPay[]): PaidWages {
  const known = sent.flatMap(({ period, lines, advances }) => {
    // What was an advance paid nothing else, so any sum stands for all of it.
    const paid = [...lines, ...advances.map((transfer) => ({ transfer, cents: 1 }))];
    return paid.map((each) => ({ ...each, for_date: endOfMonth(period), category: PAY }));
  });
  return new Map([...paidByReference(primary, window), ...Map.groupBy(known, ({ transfer }) => transfer)]);
}

/**
 * Twelve months of the running contracts' gross pay in hundredths, at the day's rates. One that is renewed already counts as its
 * renewal. Null without any, and while one of them has no rate or names only its net: the others alone would pass for the whole crew.
 */
export function payrollYear(primary: number, planCurrency: string): number | null {
  const contracts = sql<{ amount: unknown; currency: string; basis: string }>(`
    SELECT monthly_amount AS amount, currency, basis FROM payroll_contracts AS contract
    WHERE managed_client_id = ? AND status = 'active' AND (coalesce(end_date, '') = '' OR end_date >= ?)
      AND NOT EXISTS (
        SELECT 1 FROM payroll_contracts AS renewed
        WHERE renewed.managed_client_id = contract.managed_client_id AND renewed.employee_id = contract.employee_id
          AND renewed.status = 'active' AND contract.end_date <> '' AND renewed.start_date > contract.end_date
      )
  `).all(primary, localDay());
  const monthly = contracts.map(({ amount, currency, basis }) =>
    basis === 'net'
      ? null
      : exchange(Math.max(0, rhu(q(numberOr(amount, 0)).mul(100))), currency, planCurrency, localDay()),
  );
  return monthly.every(isPresent) ? sumBy(monthly, (cents) => cents) * 12 || null : null;
}
