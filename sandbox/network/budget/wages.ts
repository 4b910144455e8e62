/** The crew's pay that is approved and not yet paid, as the payroll's records tell it. */
import type { MoneyItem } from '#shared/budget/report/records';
import { say } from '#shared/budget/words/fill';
import { groupsOf, sumBy } from '#shared/collections';
import { addMonths, dayParts, endOfMonth } from '#shared/days';
import { toCents } from '#shared/money';
import { compareText } from '#shared/text';
import { isOneOf, type JsonRecord, numberOr, record, text } from '#shared/values';
import { recordsOf } from '../records';
import { type Budgets, derivedId } from './budgets';

/**
 * Used both to find the bank's salary lines and to label what is still owed, so the two stay in
 * step.
 */
export const PAY = 'Payroll & crew';

interface Pay {
  period: string;
  cents: number;
  currency: string;
  isPaid: boolean;
}

/** Of a payroll company's people, its settlement is paid. */
function approvedPay({ network }: Budgets, companyUid: string): Pay[] {
  // Only periods with an approved run count. A payslip that belongs to a settlement is left out,
  // so the same pay is not counted twice. Records of other kinds, and those with no amount, fall
  // away. The oldest period comes first, which decides who gets a bank line first.
  const runs = [...network.log.states(companyUid, 'rec.payroll_run').values()].map(({ body }) => record(body));
  const approved = runs.filter(({ status }) => status === 'approved').map(({ period }) => period);
  return recordsOf(network, companyUid)
    .values()
    .filter(({ deleted_at, body }) => !deleted_at && isOneOf(body.period, approved) && !body.settlement_id)
    .flatMap(({ kind, body }): Pay[] => {
      const cents = { payroll_payslip: body.net_cents, payroll_settlement: body.total_cents }[kind];
      const [period, currency] = [text(body.period), text(body.currency)];
      return cents ? [{ period, currency, cents: numberOr(cents, 0), isPaid: body.status === 'paid' }] : [];
    })
    .toArray()
    .sort((one, other) => compareText(one.period, other.period));
}

/** What was sent by hand is known by its sum. Each of the bank's lines pays one salary. */
function owedPay(budgets: Budgets, companyUid: string): Pay[] {
  const pay = approvedPay(budgets, companyUid);
  // Also true of an empty list, and saves reading the bank's lines.
  if (pay.every(({ isPaid }) => isPaid)) return [];
  const lines = [...budgets.network.log.states(companyUid, 'txn').values()]
    .filter(({ category }) => category === PAY)
    .map(({ data }) => record(data));
  // The payment may come from the first of the pay's month to the end of the next: for 2026-03,
  // from 2026-03-01 to 2026-04-30.
  const pays = ({ period, cents, currency }: Pay, { direction, date, amount, ...line }: JsonRecord) =>
    direction === 'out' &&
    line.currency === currency &&
    toCents(Math.abs(numberOr(amount, 0))) === cents &&
    text(date) >= `${period}-01` &&
    text(date) <= endOfMonth(addMonths(`${period}-01`, 1));
  // Each match uses up its line. Paid pay takes one too: if it comes first among two equal sums
  // and the bank shows one line, the second stays owed.
  return pay.filter((each) => {
    const index = lines.findIndex((line) => pays(each, line));
    if (index >= 0) lines.splice(index, 1);
    return index < 0 && !each.isPaid;
  });
}

/** In their own currencies, a piece for each month. */
export function owedWages(budgets: Budgets, companyUid: string): (MoneyItem & { currency: string })[] {
  // Pay of 150000 and 120000 cents in one month and currency becomes one piece of 270000, dated
  // the month's last day. Its id rests on company, period and currency, so it stays the same when
  // the sum changes.
  return groupsOf(owedPay(budgets, companyUid), ({ period, currency }) => [period, currency]).map((pay) => {
    const [{ period, currency }] = pay;
    const date = endOfMonth(period);
    const { month, year } = dayParts(date);
    const amount_minor = sumBy(pay, ({ cents }) => cents);
    return {
      kind: 'payroll_run',
      type: 'payroll',
      target: derivedId('payroll-run', companyUid, period, currency),
      date,
      for_date: date,
      amount_minor,
      currency,
      category: PAY,
      what: say('movements.payroll', { month, year }),
      text: 'payroll run',
    };
  });
}
