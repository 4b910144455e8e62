import { expensesOf } from '#core/cash/book/spent';
import { moneyWords } from '#core/payments/earlier/words';
import { addMonths, endOfMonth } from '#shared/days';
import { fromMinor } from '#shared/money';
import { isDeductionKind } from '#shared/payroll/pay-items';
import type { Payslip } from '#shared/payroll/records';
import { folded } from '#shared/text';
import { shortDayText } from '#shared/written-days';
import { storedItems } from '../runs/stored-items';
import { LEAST_PART } from './by-likeness';

const namesIn = (words: string): string[] => folded(words).match(/\p{L}{3,}/gu) ?? [];

/**
 * What was paid from a cash box in somebody's name, from the payslip's month to the end of the next, and no payslip of theirs takes
 * off. Whoever pays cash on board seldom runs payroll. What has a paper or a category of its own is for that, and less is for a
 * taxi.
 */
export function wagesInCash(mcId: number, { contractId, employeeName, period, net }: Payslip): string[] {
  const until = endOfMonth(addMonths(`${period}-01`, 1));
  const names = namesIn(employeeName);
  // A "van" may be hired.
  const called = [names[0], names.at(-1)];
  const items = storedItems(mcId).filter((item) => item.contractId === contractId && isDeductionKind(item.kind));
  return expensesOf(mcId).flatMap(({ amountMinor, currency, date, what, doc, bill, order, category }) => {
    const amount = -fromMinor(amountMinor, currency);
    const isOther = doc || bill || order || (category && category !== 'Payroll & crew');
    const isTheirs = !isOther && namesIn(what).some((name) => called.includes(name));
    const isNear = period <= date && date <= until;
    if (!isTheirs || !isNear || amount <= net * LEAST_PART || items.some((item) => item.amount === amount)) return [];
    const had = `${employeeName} seems to have had ${moneyWords(amount, currency)} in cash on ${shortDayText(date)}`;
    return [`${had} (“${what}”), which no payslip takes off`];
  });
}
