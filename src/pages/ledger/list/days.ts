/** The ledger's days and its closing line. Days are the bank's own, so every viewer sees the same groups. */

import { fmtMoney } from '#pages/kit/format';
import { isUnfunded, type StoredTransaction } from '#shared/bank-records';
import { sumBy } from '#shared/collections';
import { isDay } from '#shared/days';
import { compareText, joinPresent, plural } from '#shared/text';
import { nearWeekdayText } from '#shared/written-days';
import { formatCount } from '#shared/written-money';

/** The ledger stops paging at this many rows. */
export const MAX_RENDERED = 2000;

const UNKNOWN_DAY = '0000-00-00';

export function dayOf(txn: StoredTransaction): string {
  return txn.date || UNKNOWN_DAY;
}

/** Newest first, days and rows alike. */
export function groupByDay(rows: readonly StoredTransaction[]): [day: string, rows: StoredTransaction[]][] {
  const ordered = rows.toSorted(
    (left, right) => compareText(dayOf(right), dayOf(left)) || compareText(right.time ?? '', left.time ?? ''),
  );
  return [...Map.groupBy(ordered, dayOf)];
}

export function dayLabel(day: string): string {
  return isDay(day) ? nearWeekdayText(day) : 'Unknown date';
}

/** How many lines a day has, and what came in and went out in each currency. */
export function daySummary(rows: readonly StoredTransaction[]): string {
  const moved = rows.filter(({ state }) => !isUnfunded(state));
  const currencies = [...Map.groupBy(moved, (txn) => txn.currency)].sort(([left], [right]) => compareText(left, right));
  const sums = currencies.flatMap(([currency, own]) => {
    const moneyIn = sumBy(own, ({ amount }) => Math.max(amount, 0));
    const moneyOut = sumBy(own, ({ amount }) => Math.min(amount, 0));
    return [moneyIn > 0 && `+${fmtMoney(moneyIn, currency)}`, moneyOut < 0 && fmtMoney(moneyOut, currency)];
  });
  return joinPresent([plural(rows.length, 'line'), ...sums]);
}

export function footOf(loaded: number, total: number, shown: number): { text: string; loadsMore: boolean } {
  if (loaded >= total) {
    const text = `${plural(loaded, 'transaction')} loaded · ${plural(shown, 'match', 'matches')} filter`;
    return { text, loadsMore: false };
  }
  if (loaded < MAX_RENDERED) return { text: `Loading more… (${loaded} of ${total})`, loadsMore: true };
  const counts = `${formatCount(loaded)} of ${formatCount(total)}`;
  const text = `Showing the most recent ${counts} — search or set a date range to find older transactions.`;
  return { text, loadsMore: false };
}
