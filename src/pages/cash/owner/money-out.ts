/** The bills paid from To Pay since the operating balance was read, and those still in it. */

import type { CashAnswer } from '#shared/cash/forecast';
import { sumBy, unique } from '#shared/collections';
import { hasDayShape } from '#shared/days';
import { compareText, joinPresent, plural } from '#shared/text';
import { dayLong } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import { when } from '../words';

interface OpenBill {
  payee: string | null;
  number: string | null;
  due: string | null;
  amount_minor: number;
  currency: string;
}

interface PaidBill extends OpenBill {
  bill: string;
  paid_on: string | null;
  state: string;
}

export interface MoneyOut {
  paid: readonly PaidBill[];
  still: readonly OpenBill[];
}

type PaidTimes = ReadonlyMap<string | null, string>;
type Forecast = Pick<CashAnswer, 'opening' | 'as_of_at' | 'as_of' | 'time_zone' | 'operating_now'>;

function billPaidTimes({ operating_now }: Forecast): PaidTimes {
  const bills = operating_now?.movements.filter(({ kind }) => kind === 'bill') ?? [];
  // Keyed by the movement's `object`, which is looked up with the bill's own id. If a bill has
  // several movements, the last one in the list gives the time.
  return new Map(bills.map(({ object, at }) => [object, at]));
}

function paidWhen({ bill, paid_on, due }: PaidBill, times: PaidTimes, tz: string): string {
  // The movement's time is the most exact; the paid day and then the due date stand in for it.
  // With none of them the cell stays empty.
  const [at, day] = [times.get(bill), paid_on ?? due];
  if (at) return when(at, tz);
  return day ? dayLong(day) : '';
}

/** Each currency is added up by itself. */
function totalRow(bills: readonly OpenBill[]): string[] {
  const totals = unique(bills.map(({ currency }) => currency)).map((currency) => {
    const minor = sumBy(bills, (bill) => (bill.currency === currency ? bill.amount_minor : 0));
    return money2(minor, currency);
  });
  // The count takes in the bills of all currencies, while the sums stay apart: two bills could
  // read "€100.00 + US$50.00".
  return [plural(bills.length, 'bill'), '', totals.join(' + ')];
}

/** Nothing when a bill was paid late or has no due date. */
function paidNote(bills: readonly PaidBill[], times: PaidTimes, tz: string): string | null {
  const timing = ({ paid_on, due }: PaidBill) => (paid_on && due ? compareText(paid_on, due) : null);
  // A missing date counts as late here (null becomes 1), so one bill of unknown timing silences
  // the whole note. Past this line each bill was paid on or before its due date.
  if (bills.length === 0 || bills.some((bill) => (timing(bill) ?? 1) > 0)) return null;
  const early = bills
    .filter((bill) => (timing(bill) ?? 0) < 0)
    .map((bill) => `${bill.number ?? bill.payee ?? 'one bill'} on ${paidWhen(bill, times, tz)}`);
  if (early.length === 0) return 'Each bill was paid on its due date.';
  if (early.length === bills.length) return 'Each bill was paid before its due date.';
  return `Each other bill was paid on its due date; ${early.join(', ')}, before ${early.length === 1 ? 'its' : 'their'} due date.`;
}

export function moneyOutView({ paid, still }: MoneyOut, answer: Forecast) {
  // The first ten characters of a timestamp are its day, and `as_of` is there for when no time is
  // known. The shape is checked before the day goes into the title.
  const since = (answer.opening.at ?? answer.as_of_at ?? answer.as_of).slice(0, 10);
  if (!hasDayShape(since) || paid.length + still.length === 0) return null;
  const times = billPaidTimes(answer);
  // A bill without a movement has only a day, so it is placed at the end of that day: one paid on
  // 2026-10-09 comes after one with a time of 14:00 on the same date.
  const paidAt = ({ bill, paid_on, due }: PaidBill) => times.get(bill) ?? `${paid_on ?? due}T23:59:59Z`;
  const inOrder = paid.toSorted((first, second) => compareText(paidAt(first), paidAt(second)));
  // The rows follow the payment order found above, and `paidNote` gets that same order, so the
  // bills it names run in the order of the table.
  const paidRows = inOrder.map((bill) => [
    joinPresent([bill.payee, bill.number], ' '),
    joinPresent([paidWhen(bill, times, answer.time_zone), bill.state === 'paying' && 'being paid']),
    money2(bill.amount_minor, bill.currency),
  ]);
  const stillRows = still.map(({ payee, number, due, amount_minor, currency }) => [
    joinPresent([payee, number]),
    due ? dayLong(due) : '',
    money2(amount_minor, currency),
  ]);
  // An empty list gives null instead of a table that holds only a total of no bills.
  return {
    title: `Money out from To Pay · since ${dayLong(since)}`,
    paid: paid.length > 0 ? { head: ['Paid', '', 'Amount'], rows: [...paidRows, totalRow(paid)] } : null,
    note: paidNote(inOrder, times, answer.time_zone),
    still: still.length > 0 ? { head: ['', 'Due', 'Amount'], rows: [...stillRows, totalRow(still)] } : null,
  };
}
