/** What is kept of a scan that may meet every line of a ledger: sums, and the few rows that will be shown. */
import { getOrCreate, sumBy } from '#shared/collections';
import { dayParts } from '#shared/days';
import { compareText } from '#shared/text';
import { type AskRow, type CategoryPart, countedParts, newestFirst } from './row';

const DOCUMENT_WORDS = { present: 'has a document', missing: 'no document', not_needed: 'not needed' };
export const NO_DATE = 'no date';

const DIMENSIONS = {
  month: ({ date }) => date?.slice(0, 7) || NO_DATE,
  quarter: ({ date }) => (date ? `${date.slice(0, 4)}-Q${Math.ceil(dayParts(date).month / 3)}` : NO_DATE),
  year: ({ date }) => date?.slice(0, 4) || NO_DATE,
  category: (_row, part) => part.category,
  counterparty: ({ name }) => name,
  currency: ({ currency }) => currency,
  direction: ({ direction }) => direction,
  document: ({ docState }) => DOCUMENT_WORDS[docState],
  card: ({ card }) => (card ? `card ${card}` : 'not a card'),
  bank: ({ bank }) => bank,
} satisfies Record<string, (row: AskRow, part: CategoryPart) => string>;

export type GroupDim = keyof typeof DIMENSIONS;
export const GROUP_DIMS = Object.keys(DIMENSIONS) as GroupDim[];
const TIME_DIMS: GroupDim[] = ['month', 'quarter', 'year'];

export interface AskGroup {
  /** One for each dimension, in their order. */
  values: string[];
  currency: string;
  inCents: number;
  outCents: number;
  lines: number;
  /** How many of the lines have a document. */
  documented: number;
  newest: AskRow;
}

/** Sums for each currency and each value of the dimensions. Without dimensions, these are the totals. */
export class Tally {
  readonly #groups = new Map<string, AskGroup>();
  readonly #dims: readonly GroupDim[];
  readonly #category: string | undefined;

  constructor(dims: readonly GroupDim[], category?: string) {
    this.#dims = dims;
    this.#category = category;
  }

  add(row: AskRow): void {
    const reached: AskGroup[] = [];
    for (const part of countedParts(row, this.#category)) {
      const group = this.#groupOf(row, part);
      if (row.direction === 'in') group.inCents += part.cents;
      if (row.direction === 'out') group.outCents += part.cents;
      if (reached.includes(group)) continue;
      reached.push(group);
      group.lines += 1;
      if (row.docState === 'present') group.documented += 1;
      if (newestFirst(row, group.newest) < 0) group.newest = row;
    }
  }

  /** The latest first when grouped by time, else the largest first. */
  groups(): AskGroup[] {
    const byTime = this.#dims.some((dim) => TIME_DIMS.includes(dim));
    return [...this.#groups.values()].sort(
      (a, b) =>
        (byTime ? compareText(b.values.join('|'), a.values.join('|')) : 0) ||
        b.inCents + b.outCents - (a.inCents + a.outCents) ||
        newestFirst(a.newest, b.newest),
    );
  }

  #groupOf(row: AskRow, part: CategoryPart): AskGroup {
    const values = this.#dims.map((dim) => DIMENSIONS[dim](row, part));
    const { currency } = row;
    return getOrCreate(this.#groups, `${values.join('\n')}\n${currency}`, () => {
      return { values, currency, inCents: 0, outCents: 0, lines: 0, documented: 0, newest: row };
    });
  }
}

export function centsGoing(direction: 'in' | 'out', groups: readonly AskGroup[]): number {
  return sumBy(groups, (group) => (direction === 'in' ? group.inCents : group.outCents));
}

const ROWS_BETWEEN_SORTS = 1000;

/** The first rows of an order, among rows that come in any. */
export class FirstRows {
  count = 0;
  #rows: AskRow[] = [];
  readonly #limit: number;
  readonly #order: (a: AskRow, b: AskRow) => number;

  constructor(limit: number, order = newestFirst) {
    this.#limit = limit;
    this.#order = order;
  }

  add(row: AskRow): void {
    this.count += 1;
    if (this.#rows.push(row) > this.#limit + ROWS_BETWEEN_SORTS) this.#rows = this.rows();
  }

  rows(): AskRow[] {
    return this.#rows.sort(this.#order).slice(0, this.#limit);
  }
}
