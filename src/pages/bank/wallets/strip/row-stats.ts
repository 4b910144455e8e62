/*
 * Turns transactions into sums for this month, sums for the last 90 days and a net figure per day.
 * Unfunded rows and rows without a proper day are dropped first, and the rest are narrowed to the
 * window and then to the month. Only historyFrom looks at all the dated rows, so it can lie before
 * the window.
 */
import type { AccountStats } from '#core/ledger/figures';
import { type BankTransaction, isUnfunded } from '#shared/bank-records';
import { sumBy } from '#shared/collections';
import { addDays, dayRange, hasDayShape, startOfMonth } from '#shared/days';
import { roundMoney } from '#shared/money';

const WINDOW_DAYS = 90;

type Row = Pick<BankTransaction, 'date' | 'amount'> & Partial<Pick<BankTransaction, 'direction' | 'state'>>;

/** An account's figures from the rows at hand, by the rules that the core follows for all its stored rows. */
export function statsFromRows(scope: string, rows: readonly Row[], today: string): AccountStats {
  // Today is itself one of the 90 days, so the window starts 89 days back.
  const firstDay = addDays(today, 1 - WINDOW_DAYS);
  const dated = rows.flatMap(({ date, amount, direction, state }) => {
    if (isUnfunded(state)) return [];
    const day = date?.slice(0, 10);
    // A given direction outranks the sign. An amount of -50 marked as in counts as 50 received.
    const isIn = direction ? direction === 'in' : amount > 0;
    return hasDayShape(day) ? [{ day, isIn, size: Math.abs(amount) }] : [];
  });
  const recent = dated.filter(({ day }) => day >= firstDay && day <= today);
  const thisMonth = recent.filter(({ day }) => day >= startOfMonth(today));
  const total = (moves: typeof dated, isIn: boolean) =>
    roundMoney(sumBy(moves, (move) => (move.isIn === isIn ? move.size : 0)));
  const byDay = Map.groupBy(recent, ({ day }) => day);
  // The default covers days without rows, which get a net of 0.
  const netOf = (moves: typeof dated = []) => roundMoney(total(moves, true) - total(moves, false));
  return {
    scope,
    inMonth: total(thisMonth, true),
    outMonth: total(thisMonth, false),
    countMonth: thisMonth.length,
    in90: total(recent, true),
    out90: total(recent, false),
    count90: recent.length,
    daily: dayRange(firstDay, today).map((date) => ({ date, net: netOf(byDay.get(date)) })),
    historyFrom: dated.map(({ day }) => day).sort()[0] ?? null,
  };
}
