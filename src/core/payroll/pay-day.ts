/** On which day of the month a company pays its crew. */
import { placeholders, sql } from '#core/store/db';
import { countBy } from '#shared/collections';
import { payDate } from '#shared/payroll/periods';
import { isPresent } from '#shared/values';

/** Where no contract names a day. */
const USUAL_PAY_DAY = 28;

/** Of each contract that is in force on the day or later. One that was ended is so until its last day. */
export function payDaysOf(ids: readonly number[], day: string): (number | null)[] {
  const contracts = sql<number | null>(`
    SELECT pay_day FROM payroll_contracts
    WHERE managed_client_id IN (${placeholders(ids)})
      AND iif(coalesce(end_date, '') = '', status = 'active', status <> 'draft' AND end_date >= ?)
  `);
  return contracts.pluck().all(...ids, day);
}

/** The most common one; of several, the latest. */
export function commonPayDay(payDays: readonly (number | null)[]): number | null {
  const counts = [...countBy(payDays.filter(isPresent))];
  const [[payDay] = [null]] = counts.sort(([day, count], [otherDay, other]) => other - count || otherDay - day);
  return payDay;
}

export function payrollDueOn(ids: readonly number[], period: string): string {
  return payDate(period, commonPayDay(payDaysOf(ids, `${period}-01`)) ?? USUAL_PAY_DAY);
}
