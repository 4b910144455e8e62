/** One walk over a year's placed money, which sorts it onto the lines and sums what lies beside them. */
import { getOrCreate } from '#shared/collections';
import { monthOf } from '#shared/days';
import { eachInSteps, type Steps } from '#shared/steps';
import { compareText } from '#shared/text';
import { clamp } from '#shared/values';
import { COUNTED_BILLS, type Figures, figures, isPayment, type MoneyObject, signedAmount } from '../engine/figures';
import { addAt, twelve } from '../engine/spreads';
import { monthIndex } from '../plan/seasons';
import type { Settled } from './counting';
import { countsOf, netParts, owedParts, settledBySpending, unionOf, zeroPart } from './counting';
import { belongsToYear, isInSeason } from './days';
import { globalOf, ITEMS_PER_STEP, type PlacedPart, type Placement } from './placement';
import type { BudgetReport, ForeignAmount, MoneyItem, ReportInput, ReportLine } from './records';

/**
 * The two sources fill this differently. gatherMoney adds to the lists and sets no sums, while
 * moneyToldBy sets sums and leaves objects and commitments empty.
 */
export type LineMoney = {
  objects: MoneyObject[];
  /** What the objects come to, where only that is known. */
  sums?: Figures;
  /** The owner's bills, orders and payroll runs among the objects, with the month in which each is shown. */
  commitments: { object: MoneyObject; month: number }[];
  /**
   * Twelve sums whose index comes from monthIndex, so position 0 need not be January. When
   * gathered, they hold just the items of the season shown.
   */
  monthlyPaid: number[];
  /** What the owner paid by "YYYY-MM" in the whole year, whatever the season shown. */
  paidByMonth: Record<string, number>;
  /**
   * An item split over several parts counts once for each funding it has on the line, not once for
   * each part.
   */
  movements: number;
};

export type YearMoney = {
  byLine: Map<string, LineMoney>;
  unbudgeted: BudgetReport['unbudgeted'];
  unconverted: ForeignAmount[];
  unaccounted: number;
  /** The reserve is an account, so these two cover the whole year in any season. */
  reserveMoved: number;
  reserveSpent: number;
};

export function noMoney(): LineMoney {
  return { objects: [], commitments: [], monthlyPaid: twelve(0), paidByMonth: {}, movements: 0 };
}

/**
 * The past share of the commitments is derived, as the report tells just the total and the future:
 * incurred 300 and ordered 200 with 150 still to come leave 350. The last two figures are not read
 * from the line and are set to 0.
 */
function sumsOf(line: ReportLine): Figures {
  const { incurred_minor: incurred, ordered_minor: ordered } = line;
  const future = line.projection.committed_future_minor;
  return {
    paid: line.paid_minor,
    incurred,
    ordered,
    rni: line.rni_minor,
    apa: line.apa_minor,
    spent: line.spent_minor,
    committed: line.committed_minor,
    committed_future: future,
    committed_past: incurred + ordered - future,
    reserve_spent: 0,
    awaiting_approval: 0,
  };
}

/** The money behind a report, as far as it tells. */
export function moneyToldBy({ lines, months, totals, reserve, unbudgeted, unconverted }: BudgetReport): YearMoney {
  // The blanks of noMoney go in first so that the fields after them win. monthlyPaid is the
  // report's own array, not a copy, so adding to it here would also change the report.
  const moneyOn = (line: ReportLine): LineMoney => ({
    ...noMoney(),
    sums: sumsOf(line),
    monthlyPaid: line.monthly_paid_minor,
    paidByMonth: Object.fromEntries(months.map(({ month }, index) => [month, line.monthly_paid_minor[index] ?? 0])),
    movements: line.movements,
  });
  return {
    byLine: new Map(lines.map((line) => [line.qzid, moneyOn(line)])),
    unbudgeted,
    unconverted,
    unaccounted: totals.unaccounted_minor,
    reserveMoved: reserve?.moved_minor ?? 0,
    reserveSpent: reserve?.spent_minor ?? 0,
  };
}

/**
 * The walk yields between steps, and the year is handed over as the generator's return value once
 * all placements have been seen.
 */
export function* gatherMoney(
  input: ReportInput,
  placements: readonly Placement[],
  mask: readonly boolean[],
): Steps<YearMoney> {
  const plan = input.plan.body;
  const inSeason = (item: MoneyItem) => isInSeason(input, mask, item);
  // This needs the full list before the walk starts, because a payment may stand later in the list
  // than the bill it settles.
  const settled = settledBySpending(placements);
  const year: YearMoney = {
    byLine: new Map(),
    unbudgeted: [],
    unconverted: withoutRate(
      input.money.filter((item) => item.unconverted && belongsToYear(plan, item) && inSeason(item)),
    ),
    unaccounted: 0,
    reserveMoved: 0,
    reserveSpent: 0,
  };
  yield* eachInSteps(placements, ITEMS_PER_STEP, (placement) => {
    if (!belongsToYear(plan, placement.m)) return;
    const net = netParts(placement, settled);
    // This comes before the season test because the reserve and paidByMonth cover the whole year.
    // Moved below it, they would lose what lies outside the season.
    addToYear(year, placement, net);
    if (!inSeason(placement.m)) return;
    addBesideLines(year, placement, net);
    // A date outside the plan's twelve months is held to the nearest end, so an index of 12 is
    // booked in 11 and one of -1 in 0.
    addToLines(year, placement, clamp(monthIndex(plan, placement.m.date), 0, 11), settled);
  });
  return year;
}

/** By currency, what would count if there were a rate: no transfers, and of a bill only what no payment stands for. */
function withoutRate(foreign: readonly MoneyItem[]): ForeignAmount[] {
  // Payments are summed in a pass of their own, so a bill may come before or after them. Several
  // payments on one bill add up.
  const paid = new Map<string, number>();
  for (const item of foreign) {
    if (isPayment(item) && item.settles) paid.set(item.settles, (paid.get(item.settles) ?? 0) + item.amount_minor);
  }
  const sums = new Map<string, number>();
  for (const item of foreign) {
    const settled = paid.get(item.target);
    // A bill of 1,000 with 400 paid counts for 600 and the payment for its own 400, so the total
    // stays 1,000. An overpaid bill stops at 0 instead of going negative.
    const amount = settled === undefined ? item.amount_minor : Math.max(0, item.amount_minor - settled);
    if (amount === 0 || globalOf(item) === 'excluded') continue;
    // Items that do not tell their original currency are added together under this one code.
    const currency = item.original?.currency ?? 'XXX';
    sums.set(currency, (sums.get(currency) ?? 0) + signedAmount(item, amount));
  }
  return [...sums]
    .sort(([left], [right]) => compareText(left, right))
    .map(([currency, minor]) => ({ currency, minor }));
}

/**
 * Reserve parts are added up before the line is looked at, so they count even without a line.
 * Below that, just the owner's payments with a line go into paidByMonth, which may create a line
 * entry that has no objects.
 */
function addToYear(year: YearMoney, { m: item, global }: Placement, net: readonly PlacedPart[]): void {
  if (global === 'reserve_moved') year.reserveMoved += item.amount_minor;
  for (const { line, funding, amount } of net) {
    if (funding === 'reserve') year.reserveSpent += amount;
    if (!line || funding !== 'owner' || !isPayment(item)) continue;
    const { paidByMonth } = getOrCreate(year.byLine, line, noMoney);
    const month = monthOf(item.date);
    paidByMonth[month] = (paidByMonth[month] ?? 0) + amount;
  }
}

function addBesideLines(year: YearMoney, { m: item, global }: Placement, net: readonly PlacedPart[]): void {
  if (global === 'unaccounted') year.unaccounted += signedAmount(item, item.amount_minor);
  for (const { line, funding, amount } of net) {
    if (!line && funding === 'owner') year.unbudgeted.push({ what: item.what, minor: amount, on: item.date });
  }
}

/**
 * Uses the owed parts, where the two functions above take the net ones. The same object goes into
 * objects and commitments, so both lists refer to one record.
 */
function addToLines(year: YearMoney, placement: Placement, month: number, settled: Settled): void {
  const item = placement.m;
  const parts = owedParts(placement, settled);
  for (const part of parts) {
    if (!part.line) continue;
    const money = getOrCreate(year.byLine, part.line, noMoney);
    const object = unionOf(item, part);
    money.objects.push(object);

    const counts = countsOf(item, part.funding);
    if (counts === 'paid') addAt(money.monthlyPaid, month, signedAmount(item, part.amount));
    if (counts === 'incurred' || counts === 'ordered') money.commitments.push({ object, month });
    // True just for the first part with this line and funding. A bill with two owner parts and one
    // reserve part on the same line adds 2 movements, not 3.
    const opensRow = parts.find(({ line, funding }) => line === part.line && funding === part.funding) === part;
    if (opensRow && !zeroPart(item, settled)) money.movements += 1;
  }
}

/** What is still owed or ordered on a line, by the month of the bill, order or run. */
export function monthlyCommitted({ objects, commitments }: LineMoney, asOf: string): number[] {
  // An order whose counted bill is on this same line is skipped, or the money would be committed
  // twice: with an order of 500 and its bill of 450, the bill alone decides. Money told by a
  // report has no commitments, so it gives twelve zeros.
  const bills = new Set(
    objects.filter(({ kind, state }) => kind === 'bill' && COUNTED_BILLS.has(state)).map(({ id }) => id),
  );
  const months = twelve(0);
  for (const { object, month } of commitments) {
    if (object.kind === 'order' && object.bill && bills.has(object.bill)) continue;
    // Figures are taken for one object at a time, so that each amount lands in that object's own
    // month.
    addAt(months, month, figures([object], 'paid', asOf).committed);
  }
  return months;
}
