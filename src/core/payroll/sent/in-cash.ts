import { type LoggedMove, postedMoves } from '#core/cash/book/logged-moves';
import { expensesOf } from '#core/cash/book/spent';
import { everybodyOf } from '#core/provisioning/members';
import { untilWritten } from '#core/store/until-written';
import { sumBy } from '#shared/collections';
import { addDays, addMonths, endOfMonth, monthOf } from '#shared/days';
import { fromMinor } from '#shared/money';
import { isDeductionKind } from '#shared/payroll/pay-items';
import type { Payslip } from '#shared/payroll/records';
import { nameOnePerson, namesIn } from '#shared/person-names';
import { bareUid } from '#shared/provisioning/ids';
import { shortDayText } from '#shared/written-days';
import { money2FromUnits } from '#shared/written-money';
import { storedItems } from '../runs/stored-items';
import { isPartOfPay } from './wages';

const FIRST_DAYS = 10;

/** The first name and the last. The "van" of a Dutch name would also be in the words of a van that was hired. */
function calledIn(fullName: string): (string | undefined)[] {
  const names = namesIn(fullName);
  return [names[0], names.at(-1)];
}

/** Some have only one name, and either may shorten a middle name. */
function isNamed(one: string, other: string): boolean {
  return nameOnePerson(one, other) || calledIn(one).join() === calledIn(other).join();
}

/** The advances that people of the crew got from cash boxes, and what came back of them. */
const advancesOf = untilWritten((primary: number) => {
  const people = everybodyOf(primary);
  return [...postedMoves(primary)].flatMap((move) => {
    const name = people.get(bareUid(move.person))?.name;
    return name ? { ...move, name } : [];
  });
});

/**
 * What is left of somebody's advances in cash. Some are for the market and not for them, so a small rest says nothing of their
 * wages.
 */
function advanceLeft(
  mcId: number,
  payslip: Payslip,
  isNear: (move: LoggedMove) => boolean,
  takenOff: number,
): string[] {
  const { employeeName, currency, net } = payslip;
  const theirs = advancesOf(mcId).filter(
    (move) => isNear(move) && move.currency === currency && isNamed(move.name, employeeName),
  );
  const left = -sumBy(theirs, ({ amountMinor }) => fromMinor(amountMinor, currency)) - takenOff;
  if (!isPartOfPay(left, net)) return [];
  return [
    `${employeeName} still has ${money2FromUnits(left, currency)} of an advance in cash, which no payslip takes off`,
  ];
}

/**
 * What somebody got from a cash box between the payslip's month and the end of the next, and no payslip of theirs takes off.
 * Whoever pays wages in cash on board seldom runs payroll as well. What has a paper or a category of its own is no pay, and a small
 * sum was for a taxi.
 */
export function wagesInCash(mcId: number, payslip: Payslip): string[] {
  const { contractId, employeeName, period, net } = payslip;
  const until = endOfMonth(addMonths(`${period}-01`, 1));
  const isNear = ({ date }: LoggedMove) => period <= date && date <= until;
  const called = calledIn(employeeName);
  const items = storedItems(mcId).filter((item) => item.contractId === contractId && isDeductionKind(item.kind));
  const spent = expensesOf(mcId).flatMap((move) => {
    const { amountMinor, currency, date, what, doc, bill, order, category } = move;
    const amount = -fromMinor(amountMinor, currency);
    const isOther = doc || bill || order || (category && category !== 'Payroll & crew');
    const isTheirs = !isOther && namesIn(what).some((word) => word.length > 2 && called.includes(word));
    const isWages = isTheirs && isNear(move) && isPartOfPay(amount, net, what);
    // In the first days of a month people still get the pay of the month before, whose payslip may take it off.
    const since = monthOf(addDays(date, -FIRST_DAYS));
    if (!isWages || items.some((item) => item.period >= since && item.amount === amount)) return [];
    const had = `${employeeName} seems to have had ${money2FromUnits(amount, currency)} in cash on ${shortDayText(date)}`;
    return [`${had} (“${what}”), which no payslip takes off`];
  });
  const takenOff = sumBy(items, (item) => (item.period >= period ? item.amount : 0));
  return [...spent, ...advanceLeft(mcId, payslip, isNear, takenOff)];
}
