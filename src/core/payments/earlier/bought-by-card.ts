/**
 * Purchases by card that are billed together, as a month's fuel often is. The bill asks for nothing new then. The payments themselves have
 * no paper, or each its own slip.
 */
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

/**
 * Whether a bill of that day may hold the one purchase and leave out the next: its own day lies between them, or the end of a month. Banks
 * list some purchases late, so the first days of a month may belong to the last.
 */
function mayPart(issued: string, last: Purchase | undefined, next: Purchase | undefined): boolean {
  if (!last || !next) return true;
  const [day, nextDay] = [text(last.day), text(next.day)];
  return (day <= issued && issued < nextDay) || day < addDays(`${nextDay.slice(0, 7)}-01`, LISTED_WITHIN);
}

/**
 * All purchases of a month, or of the part of it that had passed, if they come to just what the bill asks. If several such rows do, the
 * last before the bill's day counts. Only whole rows are tried: where prices are round or fixed, some of the purchases would come to any
 * sum by chance. A single purchase is left to the other rules, like any payment.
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
