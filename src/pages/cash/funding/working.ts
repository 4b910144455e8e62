/** Why a funding request is for that amount: the working, and the money out that it covers. */

import { span0250 } from '#shared/budget/words/screen-formats';
import type { BreakdownRow, CashCall, NextYearBasis, TopUpCovers, TopUpWorking } from '#shared/cash/forecast';
import { sumBy } from '#shared/collections';
import { joinPresent } from '#shared/text';
import { isKeyOf } from '#shared/values';
import { dayLong, monthName } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import { type KeyValue, present } from '../records';

/** In the order in which they are listed: the firm money first. */
const ROW_WORDS = {
  payroll: 'Payroll',
  reserve: 'Reserve transfers',
  bills: 'Bills in To Pay',
  ordered: 'Approved orders',
  waiting: 'Orders waiting for approval',
  planned: 'The plan’s remaining money',
};

/** The service rounds each top-up up, in the plan's own currency. */
export function roundingStep(currency: string): string {
  // The digits are grouped so that the cents stand last: 1,000,000 minor units, which reads as
  // 10,000 in euros or dollars. Only the wording is made here. The amounts arrive already rounded,
  // so this figure has to match the step that the service uses.
  return money0(10_000_00, currency);
}

export interface Working {
  title: string;
  kvs: KeyValue[];
  rounded: string;
  breakdownTitle: string;
  rows: KeyValue[];
  total: KeyValue;
}

/**
 * The cautious amount is optional, so a plain CashCall fits this type too. When it is absent, null
 * or 0, `roundedWords` leaves out the sentence on the cautious case.
 */
type Worked = Pick<CashCall, 'amount_minor' | 'working' | 'breakdown' | 'covers' | 'next_year'> & {
  cautious_amount_minor?: number | null;
};

interface WorkingOptions {
  /** It is the forecast's first top-up, so it starts from today's balance. */
  first: boolean;
  /** A draft of today, an older draft, or a sent request as it was drafted. */
  style: 'draft' | 'drafted' | 'asdrafted';
  /**
   * Used only for the first top-up in the 'draft' style, and only when the working carries no
   * `as_of` of its own.
   */
  asOf?: string | null;
}

function periodsWords({ unit, first, last }: TopUpCovers): string {
  const word = unit === 'month' ? 'month' : 'week';
  return first === last ? `${word} ${first}` : `${word}s ${first}–${last}`;
}

export function coversFact(covers: TopUpCovers | null): KeyValue | null {
  return covers && { k: 'Covers', v: `${periodsWords(covers)} · ${span0250(covers.from, covers.to)}` };
}

/**
 * Rank is the position in ROW_WORDS, so reordering that object reorders every breakdown. A kind
 * that is not listed there, such as 'next_year', gets rank 6 and comes after the six known ones.
 * `toSorted` copies and is stable: the caller's rows stay as they are, and rows of one kind keep
 * their order.
 */
export function breakdownOrder(rows: readonly BreakdownRow[]): BreakdownRow[] {
  const kinds = Object.keys(ROW_WORDS);
  const rank = ({ what }: BreakdownRow) => (kinds.includes(what) ? kinds.indexOf(what) : kinds.length);
  return rows.toSorted((one, other) => rank(one) - rank(other));
}

/**
 * A kind without an entry in ROW_WORDS is shown by its raw name rather than dropped. The `names`
 * switch works on ordinary rows only: a 'next_year' row shows its names whatever the caller asks.
 */
export function rowWords(row: BreakdownRow, nextYear: NextYearBasis | null, names = true): string {
  const named = row.names.length > 0 && `(${row.names.join(', ')})`;
  if (row.what !== 'next_year')
    return joinPresent([isKeyOf(row.what, ROW_WORDS) ? ROW_WORDS[row.what] : row.what, names && named], ' ');
  const month = monthName(nextYear?.months[0] ?? '') || 'Next year';
  // Without a basis for next year the row still gets words: the status falls back to 'proposed'
  // and the fiscal year is left out.
  const status = nextYear?.status ?? 'proposed';
  return joinPresent([month, 'from the', status, nextYear && String(nextYear.fiscal_year), 'budget', named], ' ');
}

function balanceRows(working: TopUpWorking, covers: TopUpCovers, currency: string, options: WorkingOptions) {
  // Null means unknown and drops the row, while 0 is a real figure and is shown.
  const row = (k: string, minor: number | null) => minor !== null && { k, v: money2(minor, currency) };
  const { before_on, floor_minor: floor } = working;
  // Only the first top-up of a draft of today starts from a known balance. In the other cases this
  // is false or empty, and the row with the opening balance is left out.
  const asOf = options.first && options.style === 'draft' && (working.as_of ?? options.asOf);
  return present<KeyValue>(
    asOf && row(`Balance on ${dayLong(asOf)}`, working.opening_minor),
    before_on && row(`Balance before ${dayLong(before_on)}`, working.balance_before_minor),
    row(`Money out, ${span0250(covers.from, covers.to)}`, working.money_out_minor),
    // Such as the rest of an earlier request, without which the figures would not add up.
    row('Money in, the same days', working.money_in_minor || null),
    row(options.style === 'asdrafted' ? 'Lowest without it' : 'Lowest without this top-up', working.lowest_minor),
    floor !== null && row(`Needed to stay at the ${money0(floor, currency)} floor`, working.needed_minor),
  );
}

function roundedWords(worked: Worked, currency: string, style: WorkingOptions['style']): string {
  const { amount_minor, cautious_amount_minor: cautious } = worked;
  const step = roundingStep(currency);
  // The three styles differ in how exact the cautious figure is and in what follows it, so both
  // are passed in. The 'asdrafted' list has no sentence on rounding, because `workingView` gives
  // that style a row of its own for it.
  const cautiousCase = (money: typeof money0, tail: string) =>
    cautious ? `Cautious case: ${money(cautious, currency)}${tail}.` : '';
  const sentences = {
    asdrafted: [cautiousCase(money2, ', the same weeks')],
    drafted: [`Rounded up to the next ${step}: ${money2(amount_minor, currency)}.`, cautiousCase(money2, '')],
    draft: [`Rounded up to the next ${step}.`, cautiousCase(money0, ', the same week')],
  };
  return joinPresent(sentences[style], ' ');
}

/**
 * Both the working and the covered periods are needed, so a request that lacks either gets null
 * instead of a half-filled view.
 */
export function workingView(worked: Worked, currency: string, options: WorkingOptions): Working | null {
  const { amount_minor, working, covers, breakdown, next_year } = worked;
  if (!working || !covers) return null;
  const { style } = options;
  const isSent = style === 'asdrafted';
  // Added up from the breakdown itself and not taken from `money_out_minor`, so the total agrees
  // with the rows listed above it.
  const totalOut = sumBy(breakdown, ({ minor }) => minor);
  return {
    title: `${isSent ? 'As drafted · why' : 'Why'} ${money0(amount_minor, currency)}`,
    kvs: present(
      ...balanceRows(working, covers, currency, options),
      isSent && { k: `Rounded up to ${roundingStep(currency)} steps`, v: money2(amount_minor, currency) },
    ),
    rounded: roundedWords(worked, currency, style),
    breakdownTitle: `Breakdown, ${periodsWords(covers)}`,
    rows: breakdownOrder(breakdown).map((row) => ({
      k: rowWords(row, next_year, style !== 'drafted' || row.what === 'planned'),
      v: money2(row.minor, currency),
    })),
    total: { k: 'Total out', v: money2(totalOut, currency) },
  };
}
