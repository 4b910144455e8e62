/** What was bought by card and is billed together, as a month's fuel often is. The payments have no other paper, or each its own slip. */
import { range, sumBy } from '#shared/collections';
import { addDays } from '#shared/days';
import { toCents } from '#shared/money';
import { compareText } from '#shared/text';
import { text } from '#shared/values';
import { LISTED_WITHIN } from './rest';
import type { Paying } from './same-invoice';
import type { Sent } from './sent';

/** Days. A month's bill may come in the middle of the next. */
export const MONTH_BILLED_WITHIN = 46;

type Purchase = Pick<Sent, 'day' | 'left' | 'currency' | 'isAtTill'>;

/** Whether a bill of that day may end between the two: on its own day, or at a month's end. Banks list some purchases late. */
function mayPart(issued: string, last: Purchase | undefined, next: Purchase | undefined): boolean {
  if (!last || !next) return true;
  const [day, nextDay] = [text(last.day), text(next.day)];
  return (day <= issued && issued < nextDay) || day < addDays(`${nextDay.slice(0, 7)}-01`, LISTED_WITHIN);
}

/**
 * All purchases of a month, or of what had passed of it, if they come to just what the bill asks: of several such rows the last before
 * its day. Of fewer, some may do so by chance, where prices are round or fixed. A single one is a payment like any other.
 */
export function billedTogether<Bought extends Purchase>(
  { amount, currency }: Pick<Paying, 'amount' | 'currency'>,
  issued: string,
  paid: readonly Bought[],
): Bought[] {
  const [from, to] = [addDays(issued, -MONTH_BILLED_WITHIN), addDays(issued, LISTED_WITHIN)];
  const bought = paid
    .filter((each) => each.isAtTill && each.left > 0 && each.currency === currency && text(each.day) <= to)
    .sort((one, other) => compareText(text(one.day), text(other.day)));
  const partings = range(bought.length + 1).filter((place) => mayPart(issued, bought[place - 1], bought[place]));
  const starts = partings.filter((place) => text(bought[place]?.day) >= from);
  const rows = partings
    .flatMap((end) => starts.filter((start) => end - start > 1).map((start) => bought.slice(start, end)))
    .filter((row) => sumBy(row, ({ left }) => toCents(left)) === toCents(amount));
  return rows.findLast((row) => text(row.at(-1)?.day) <= issued) ?? rows[0] ?? [];
}
