/** The money behind a line's figures, row by row, and what a charter has spent of its advance. */
import { chunk, sumBy } from '#shared/collections';
import type { Steps } from '#shared/steps';
import { compareText } from '#shared/text';
import { figures, signedAmount, WAITING_BILLS } from '../engine/figures';
import type { Funding } from '../plan/records';
import type { Settled } from './counting';
import { type Counts, countsOf, owedParts, settledBySpending, unionOf, zeroPart } from './counting';
import { belongsToYear } from './days';
import { ITEMS_PER_STEP, type PlacedPart, type Placement, placeMoney } from './placement';
import type { ForeignAmount, MoneyItem, ReportInput } from './records';

/**
 * `source` tells what the money was for or came through, and `paid_by` how it was paid, which is
 * null until a payment is made.
 */
export type MovementState = {
  state: 'paid' | 'awaiting' | 'committed';
  source: 'bill' | 'card' | 'bank' | 'cash' | 'payroll' | 'order' | 'receipt';
  paid_by: 'card' | 'bank' | 'cash' | null;
};

export type MovementRow = MovementState & {
  target: string;
  type: string;
  on: string;
  what: string;
  amount_minor: number;
  original: ForeignAmount | null;
  /** The number of its first part among the item's, from 1. */
  part: number;
  /**
   * Rows never mix fundings: parts of one item on one line but with different funding become
   * separate rows.
   */
  funding: Funding;
  /** Not the owner's money. */
  apart: boolean;
  period: string | null;
  /** Only where the row joins several. */
  parts: { part: number; amount_minor: number; period: string | null }[] | null;
  by: PlacedPart['by'];
  rule: string;
  counts: Counts;
  open: NonNullable<MoneyItem['open']> | null;
  via?: 'card' | 'bank';
};

export type MovementSums = Record<Funding, { count: number; amount_minor: number }>;

export type LatestMovement = MovementRow & { line: string; head: string | null };

type RowOnLine = [line: string, row: MovementRow];
type NumberedPart = PlacedPart & { number: number };

/**
 * A payment that settles something shows as a bill, and only paid_by still tells the means: a card
 * payment of a bill has source "bill" and paid_by "card". A txn that did not go by card counts as
 * paid through the bank.
 */
export function movementState(item: Pick<MoneyItem, 'kind' | 'settles' | 'via' | 'state'>): MovementState {
  const paid = (by: 'card' | 'bank' | 'cash'): MovementState => ({
    state: 'paid',
    source: item.settles ? 'bill' : by,
    paid_by: by,
  });
  const committed = (source: MovementState['source']): MovementState => ({ state: 'committed', source, paid_by: null });
  switch (item.kind) {
    case 'txn':
      return paid(item.via === 'card' ? 'card' : 'bank');
    case 'cash_move':
      return paid('cash');
    case 'bill':
      return WAITING_BILLS.has(item.state) ? { state: 'awaiting', source: 'bill', paid_by: null } : committed('bill');
    case 'payroll_run':
      return committed('payroll');
    case 'order':
      return committed('order');
    default:
      return committed('receipt');
  }
}

/** The owner's money first, then the latest first. A bill that is paid in full shows through its payments. */
export function lineMovements(
  input: ReportInput,
  line: string,
  placements: readonly Placement[] = placeMoney(input),
): MovementRow[] {
  return movementsByLine(input, [line], placements).get(line) ?? [];
}

/** `lineMovements` of several lines in one pass. */
export function movementsByLine(
  input: ReportInput,
  lines: readonly string[],
  placements: readonly Placement[] = placeMoney(input),
): Map<string, MovementRow[]> {
  // Taken from all placements and not just those on the asked lines, since a bill's payment may
  // lie on another line.
  const settled = settledBySpending(placements);
  // Each asked line starts with an empty list, so a line without movements is still in the result.
  // The keys also tell rowsOn which lines are wanted.
  const byLine = new Map(lines.map((line): [string, MovementRow[]] => [line, []]));
  for (const placement of placements) {
    for (const [line, row] of rowsOn(byLine, input, placement, settled)) byLine.get(line)?.push(row);
  }
  for (const rows of byLine.values()) rows.sort(inListOrder);
  return byLine;
}

/** The newest of what the owner or a charterer's advance paid on some lines, and how much of it there is. */
export function* latestMovements(
  input: ReportInput,
  lines: readonly string[],
  limit: number,
  placements: readonly Placement[],
): Steps<{ rows: LatestMovement[]; total: number }> {
  const settled = settledBySpending(placements);
  // The position of a line in the caller's list decides between rows of the same day and amount.
  const places = new Map(lines.map((line, index) => [line, index]));
  const heads = new Map(input.lines.map(({ qzid, body }) => [qzid, body.head]));
  const newestFirst = ([oneLine, one]: RowOnLine, [otherLine, other]: RowOnLine) =>
    compareText(other.on, one.on) ||
    other.amount_minor - one.amount_minor ||
    (places.get(oneLine) ?? 0) - (places.get(otherLine) ?? 0) ||
    inListOrder(one, other);

  let latest: RowOnLine[] = [];
  let total = 0;
  // The work is cut into batches with a pause after each, so that a long list does not hold up
  // everything else. The result comes only as the generator's return value.
  for (const batch of chunk(placements, ITEMS_PER_STEP)) {
    const found = batch
      .flatMap((placement) => rowsOn(places, input, placement, settled))
      .filter(([, { funding }]) => funding !== 'reserve');
    // Counts rows before the cut to the limit, and rows rather than items: one bill on two of the
    // lines adds 2.
    total += found.length;
    // Only the best rows so far are carried into the next batch. That loses nothing, as a row that
    // is beaten by enough others now stays beaten. At least one row is kept, even for a limit of
    // 0.
    latest = [...latest, ...found].sort(newestFirst).slice(0, Math.max(1, limit));
    yield;
  }
  return { rows: latest.map(([line, row]) => ({ ...row, line, head: heads.get(line) ?? null })), total };
}

/** The amounts are those that the line's figures count: a bill less what its payments carry, and a refund negative. */
function rowsOn(
  lines: ReadonlyMap<string, unknown>,
  input: ReportInput,
  placement: Placement,
  settled: Settled,
): RowOnLine[] {
  const { m: item, parts } = placement;
  const isAsked = ({ line }: PlacedPart) => line !== null && lines.has(line);
  // An item is skipped when none of its parts is on an asked line, when it belongs to another
  // year, or when its payments already show all of it.
  if (!parts.some(isAsked) || !belongsToYear(input.plan.body, item) || zeroPart(item, settled)) return [];
  // Numbers are given before the filter, so they refer to the whole item: if only the second of
  // three parts is on an asked line, its number is 2. Filtering first would make it 1.
  const numbered = owedParts(placement, settled)
    .map((part, index) => ({ ...part, amount: signedAmount(item, part.amount), number: index + 1 }))
    .filter(isAsked);
  // Parts on the same line with the same funding join into one row. A single part needs no
  // grouping.
  const groups =
    numbered.length === 1 ? [numbered] : [...Map.groupBy(numbered, (part) => `${part.line} ${part.funding}`).values()];
  return groups.flatMap(([first, ...others]): RowOnLine[] =>
    first?.line ? [[first.line, rowOf(item, first, others)]] : [],
  );
}

/**
 * The target comes last as a tie-break, so rows of one day keep a fixed order.
 */
function inListOrder(left: MovementRow, right: MovementRow): number {
  return (
    Number(left.apart) - Number(right.apart) || compareText(right.on, left.on) || compareText(right.target, left.target)
  );
}

/**
 * The amounts are added up, while number, rule and funding come from the first part. Parts 1 and 3
 * of 300 and 200 for two different periods give one row of 500 with part 1, a null period and both
 * listed in `parts`.
 */
function rowOf(item: MoneyItem, first: NumberedPart, others: readonly NumberedPart[]): MovementRow {
  const all = [first, ...others];
  const listed = all.map((part) => ({ part: part.number, amount_minor: part.amount, period: part.period }));
  return {
    target: item.target,
    type: item.type,
    on: item.date,
    what: item.what,
    amount_minor: sumBy(all, (part) => part.amount),
    original: item.original ?? null,
    part: first.number,
    funding: first.funding,
    apart: first.funding !== 'owner',
    period: others.every((part) => part.period === first.period) ? first.period : null,
    parts: others.length > 0 ? listed : null,
    by: first.by,
    rule: first.why,
    counts: countsOf(item, first.funding),
    open: item.open ?? null,
    ...(item.via ? { via: item.via } : {}),
    ...movementState(item),
  };
}

/**
 * Each funding needs its own copy of `none`, because the loop adds to these objects in place. A
 * shared one would mix the three sums.
 */
export function movementSums(rows: readonly Pick<MovementRow, 'funding' | 'amount_minor'>[]): MovementSums {
  const none = { count: 0, amount_minor: 0 };
  const sums = { owner: { ...none }, apa: { ...none }, reserve: { ...none } };
  for (const { funding, amount_minor } of rows) {
    const total = sums[funding === 'apa' || funding === 'reserve' ? funding : 'owner'];
    total.count += 1;
    total.amount_minor += amount_minor;
  }
  return sums;
}

/** `except` is an order that is being checked, and must not be counted against itself. */
export function apaSpend(
  input: ReportInput,
  period: string,
  except: string | null,
  placements: readonly Placement[] = placeMoney(input),
): { spent_minor: number; committed_minor: number } {
  // An order's target may carry a suffix after "#", so excepting "a" also leaves out "a#2", but
  // not "ab".
  const isExcepted = ({ target }: MoneyItem) =>
    except !== null && (target === except || target.startsWith(`${except}#`));
  // The charter's period alone decides here. Unlike the rows of a line, nothing is filtered by the
  // plan's year.
  const isOfCharter = (part: PlacedPart) => part.period === period && part.funding === 'apa';
  const settled = settledBySpending(placements);
  // As the owner's, because `figures` tells paid from committed only for the owner's money.
  const objects = placements
    .filter(({ m: item }) => !isExcepted(item))
    .flatMap((placement) => {
      // What is owed is worked out over all parts of the item before those of the charter are
      // picked, so a part payment is shared out among all of them.
      const own = owedParts(placement, settled).filter(isOfCharter);
      return own.map(({ amount }) => unionOf(placement.m, { amount, funding: 'owner' }));
    });
  const { paid, committed } = figures(objects, 'paid', input.as_of);
  return { spent_minor: paid, committed_minor: committed };
}
