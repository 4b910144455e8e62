/** What the drawer says of the payments, bills and orders on a line. */

import type { FiscalYear } from '#shared/budget/engine/calendar';
import { categoryOfHead } from '#shared/budget/heads';
import type { LineBody } from '#shared/budget/plan/records';
import type { MovementRow, MovementSums } from '#shared/budget/report/movements';
import { sumBy } from '#shared/collections';
import { joinPresent } from '#shared/text';
import { isKeyOf, isOneOf } from '#shared/values';
import { dayOnLine } from '../../words/days';
import { mx, screenMoney2 } from '../../words/money';

/** An older service leaves out how a movement stands and where it came from. */
export type Movement = Omit<MovementRow, 'state' | 'source' | 'original'> &
  Partial<Pick<MovementRow, 'state' | 'source'>> & {
    /**
     * An older report may hold the rate as text or as a number, so `movementDetail` writes it out
     * with `toString`.
     */
    original: { minor: number; currency: string; rate?: number | string } | null;
  };

/** The names of the year's charter weeks, by period. */
export type CharterWeeks = ReadonlyMap<string | null, string>;

/**
 * The keys do double duty: they make up `MovementKind`, and `sourceOf` accepts a movement's own
 * `source` only if it is one of them. A key added here is at once a valid source.
 */
export const SOURCE_LABELS = {
  bank: 'Bank',
  card: 'Card',
  cash: 'Cash',
  bill: 'Bill',
  payroll: 'Payroll',
  order: 'Order',
  other: 'Record',
};

export type MovementKind = keyof typeof SOURCE_LABELS;

/**
 * Used for a movement whose source is missing or unknown. `txn` is left out because its type alone
 * does not tell a card from a bank payment; `sourceOf` settles that by `via`.
 */
const KIND_OF_TYPE: Partial<Record<string, MovementKind>> = {
  'cash.move': 'cash',
  bill: 'bill',
  'rec.expense': 'bill',
  payroll: 'payroll',
  'prov.order': 'order',
};

/**
 * These words serve movements that come without a state. Only `awaiting` is also used for those
 * that have one.
 */
const COUNTS: Partial<Record<string, string>> = {
  paid: 'paid',
  incurred: 'committed',
  ordered: 'ordered',
  awaiting: 'waiting for approval',
  apa: 'from the APA',
  reserve: 'from the reserve',
  excluded: 'not spend',
};

/**
 * This limit is for the owner's movements. The next one holds for each fund by itself, so the
 * drawer lists at most 4 + 2 + 2 = 8.
 */
const MOST_LISTED = 4;
const MOST_LISTED_APART = 2;

/**
 * Goes from the surest sign to the weakest: the movement's own source, then its type. A receipt is
 * taken first since it has no label of its own and counts as a bill. A `txn` without `via` is a
 * bank payment, and a type that is not in the table becomes `other`.
 */
export function sourceOf({ source, type, via }: Movement): MovementKind {
  if (source === 'receipt') return 'bill';
  if (isKeyOf(source, SOURCE_LABELS)) return source;
  if (type === 'txn') return via === 'card' ? 'card' : 'bank';
  return KIND_OF_TYPE[type] ?? 'other';
}

/** "paid · card" */
function countingWords(movement: Movement): string {
  const { state, counts, source, paid_by } = movement;
  const kind = sourceOf(movement);
  // A bill is not one of the means of payment tested below, so without this line a bill paid by
  // card would read just "paid" and lose the card.
  if (state === 'paid' && source === 'bill' && paid_by) return `paid · ${paid_by}`;
  // The state goes before `counts`, and is shown as it stands except for `awaiting`. Without a
  // state, `incurred` becomes "committed", and a value that the table lacks is shown unchanged.
  const counting = state ? (state === 'awaiting' ? COUNTS.awaiting : state) : (COUNTS[counts] ?? counts);
  const via = counting === 'paid' && isOneOf(kind, ['bank', 'card', 'cash']) && kind;
  // `via` is false for anything but a paid bank, card or cash movement, and `joinPresent` drops
  // it. If there is no counting word at all, the kind speaks instead, as in "bill".
  return joinPresent([counting || SOURCE_LABELS[kind].toLowerCase(), via]);
}

/** Many name a charter "Azure Coast charter". */
function charterWeekWords(name: string): string {
  // Keeps the word from coming twice: "Azure charter" gives "the Azure charter week", while "Cole"
  // gives "the Cole charter week".
  return /\bcharter$/i.test(name) ? `the ${name} week` : `the ${name} charter week`;
}

export function movementDetail(movement: Movement, weeks: CharterWeeks, plan: FiscalYear): string {
  const { on, by, funding, parts, period, original } = movement;
  // A movement split in parts gets no week here, since `partsWords` tells of its weeks.
  const week = !parts && weeks.get(period);
  // Each piece is either words or something empty that `joinPresent` leaves out, so the order here
  // is the order on screen. The owner's money goes unmentioned as the usual case. An original of
  // 70_000 in GBP with a rate of 1.17 reads "£700.00 at 1.17", and without a rate just "£700.00".
  return joinPresent([
    dayOnLine(on, plan),
    countingWords(movement),
    by === 'person' && 'placed by hand',
    funding !== 'owner' && `from the ${funding === 'apa' ? 'APA' : funding}`,
    week && charterWeekWords(week),
    original && joinPresent([screenMoney2(original.minor, original.currency), original.rate?.toString()], ' at '),
  ]);
}

type Parts = NonNullable<Movement['parts']>;

/**
 * Null when no part falls in a charter week, so that the caller can drop the piece.
 */
function weekPartsWords(parts: Parts, ccy: string, weeks: CharterWeeks): string | null {
  const [first] = parts;
  if (!first) return null;
  // Equal shares are told once: 600 and 600 give "€600 in each of 2 charter weeks". A single part
  // is equal to itself, so it comes this way too and is named by its week.
  if (parts.every((part) => part.amount_minor === first.amount_minor)) {
    const where =
      parts.length === 1 ? charterWeekWords(weeks.get(first.period) ?? '') : `each of ${parts.length} charter weeks`;
    return `${mx(first.amount_minor, ccy)} in ${where}`;
  }
  // Unequal shares are named one by one, but only the first two: €1, €2 and €3 end in "and 1
  // more".
  const named = parts.slice(0, 2).map((part) => `${weeks.get(part.period)} ${mx(part.amount_minor, ccy)}`);
  return `${named.join(', ')}${parts.length > 2 ? ` and ${parts.length - 2} more` : ''}`;
}

export function partsWords(parts: Parts, ccy: string, weeks: CharterWeeks): string {
  // `Object.groupBy` leaves out a group that has no members. Only `inWeeks` gets a default, as
  // `others` must stay undefined when every part is in a charter week.
  const { inWeeks = [], others } = Object.groupBy(parts, ({ period }) => (weeks.has(period) ? 'inWeeks' : 'others'));
  const rest = others && sumBy(others, (part) => part.amount_minor);
  // Tested against undefined, so a rest that adds up to zero is still told.
  const pieces = [weekPartsWords(inWeeks, ccy, weeks), rest !== undefined && `the rest ${mx(rest, ccy)}`];
  return `Split in ${parts.length}: ${joinPresent(pieces)}`;
}

/** The few movements that the drawer lists, and what it says of the others: a line may hold many thousands. */
export function movementsDigest({ movements, sums }: { movements: readonly Movement[]; sums: MovementSums }) {
  const owners = movements.filter(({ apart }) => !apart);
  const listed = owners.slice(0, MOST_LISTED);
  // The sums may count more movements than were sent along, so the larger number is the one shown.
  const count = Math.max(owners.length, sums.owner.count);
  // An empty array from `flatMap` drops the fund, so one without movements at hand has no heading.
  const funds = (['apa', 'reserve'] as const).flatMap((fund) => {
    const all = movements.filter(({ apart, funding }) => apart && funding === fund);
    if (all.length === 0) return [];
    const first = all.slice(0, MOST_LISTED_APART);
    const { count: served, amount_minor: total } = sums[fund];
    // `more` counts only what is left of the movements at hand, while `count` may be larger. Five
    // of the APA's give a count of 5, two listed and 3 more.
    return { fund, count: Math.max(all.length, served), total, listed: first, more: all.length - first.length };
  });
  return {
    title: count > listed.length ? `Movements · ${listed.length} of ${count}` : `Movements · ${count}`,
    listed,
    funds,
    inBanking: owners.some(({ open }) => open?.transferId),
  };
}

/** The payments among which a line's are, since Banking knows no budget lines. */
export function placeInBanking(
  head: string | null,
  body: Pick<LineBody, 'category' | 'match'> | null,
): { category?: string; search?: string } {
  // The steps run from the line's own category to its matching rule, then to the first payee, and
  // last to what its head stands for. `||` also passes over an empty category. Only the first
  // category or payee of a rule is used, and a head without a category leaves the search open.
  const category = body?.category || body?.match?.categories?.[0];
  if (category) return { category };
  const [payee] = body?.match?.counterparties ?? [];
  return payee ? { search: payee } : { category: categoryOfHead(head) ?? undefined };
}

/**
 * The first test that fits wins, and what the order counts as goes before its state. Only what
 * counts as none of the three reaches the state, where an order that is billed or closed points to
 * its bill.
 */
export function orderCountingWords({ counts, funding, state }: Record<'counts' | 'funding' | 'state', string>): string {
  if (counts === 'ordered') return funding === 'apa' ? 'ordered · the APA’s money, apart' : 'committed · ordered';
  if (counts === 'incurred') return 'committed · received, not invoiced';
  if (counts === 'paid') return 'its bill or payment counts instead';
  if (state === 'submitted') return 'waits for approval · counts nothing yet';
  return isOrderOpen({ state }) ? 'counts nothing' : 'its bill counts instead';
}

/**
 * Any state but these two is open, one that is not known here included.
 */
export function isOrderOpen({ state }: { state: string }): boolean {
  return state !== 'billed' && state !== 'closed';
}
