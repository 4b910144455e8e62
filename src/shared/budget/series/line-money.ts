/** A year's money as the charts take it: sorted onto the lines, and dated as paid or as committed. */
import { getOrCreate } from '#shared/collections';
import { eachInSteps, type Steps } from '#shared/steps';
import { COUNTED_BILLS, figures, isPayment, signedAmount } from '../engine/figures';
import { withinYear } from '../plan/seasons';
import { netParts, owedParts, settledBySpending, unionOf } from '../report/counting';
import { belongsToYear, isInSeason } from '../report/days';
import { ITEMS_PER_STEP, type PlacedPart, type Placement } from '../report/placement';
import type { MoneyItem, ReportInput, ReportPlan } from '../report/records';
import { committedOn, type DayAmount } from './plan-series';

export type PlacedEntry = { money: MoneyItem; part: PlacedPart };

export type PlacedMoney = {
  /** The owner's money, by line, in the order in which the lines were first met. */
  byLine: Map<string, PlacedEntry[]>;
  /** What is on no line or is not the owner's, in amounts that can simply be added up. */
  apart: PlacedEntry[];
};

export type LineDays = { paid: DayAmount[]; committed: DayAmount[] };

/** What takes the place of a line's commitments: payments, by the `target` that they pay, and the bills that count. */
export type Settlers = {
  payments: ReadonlyMap<string | null | undefined, readonly PlacedEntry[]>;
  bills: ReadonlySet<string | null | undefined>;
};

export function* placedByLine(
  input: ReportInput,
  placements: readonly Placement[],
  mask: readonly boolean[],
): Steps<PlacedMoney> {
  const plan = input.plan.body;
  const settled = settledBySpending(placements);
  const placed: PlacedMoney = { byLine: new Map(), apart: [] };
  yield* eachInSteps(placements, ITEMS_PER_STEP, (placement) => {
    const { m: money, parts } = placement;
    if (!belongsToYear(plan, money) || !isInSeason(input, mask, money)) return;
    for (const part of owedParts(placement, settled)) {
      if (!part.line) continue;
      const entries = getOrCreate(placed.byLine, part.line, () => []);
      if (!isApart(part)) entries.push({ money, part });
    }
    if (!parts.some(isApart)) return;
    for (const part of netParts(placement, settled).filter(isApart)) placed.apart.push({ money, part });
  });
  return placed;
}

function isApart({ line, funding }: PlacedPart): boolean {
  return !line || (funding ?? 'owner') !== 'owner';
}

export function settlersAmong(entries: readonly PlacedEntry[]): Settlers {
  const settling = entries.filter(({ money }) => money.settles && isPayment(money));
  const bills = entries.filter(({ money }) => money.kind === 'bill' && COUNTED_BILLS.has(money.state));
  return {
    payments: Map.groupBy(settling, ({ money }) => money.settles),
    bills: new Set(bills.map(({ money }) => money.target)),
  };
}

function amountOn(on: string, minor: number): DayAmount | null {
  return minor === 0 ? null : { on, minor };
}

/** On the basis "incurred", what is owed by today is charted as paid on its own day. */
export function moneyOfEntry(
  { money, part }: PlacedEntry,
  settlers: Settlers,
  plan: ReportPlan,
): Record<keyof LineDays, DayAmount | null> {
  if (isPayment(money)) {
    return { paid: amountOn(withinYear(money.date, plan), signedAmount(money, part.amount)), committed: null };
  }
  if (money.kind === 'order' && money.bill && settlers.bills.has(money.bill)) return { paid: null, committed: null };

  const { incurred, ordered } = figures([unionOf(money, part)], 'paid', plan.as_of);
  const paid = plan.basis === 'incurred' && money.date <= plan.as_of ? incurred : 0;
  return {
    paid: amountOn(withinYear(money.date, plan), paid),
    committed: amountOn(withinYear(committedOn(money, plan.as_of), plan), incurred + ordered - paid),
  };
}

export function moneyOfLine(entries: readonly PlacedEntry[], plan: ReportPlan): LineDays {
  const settlers = settlersAmong(entries);
  const days: LineDays = { paid: [], committed: [] };
  for (const entry of entries) {
    const { paid, committed } = moneyOfEntry(entry, settlers, plan);
    if (paid) days.paid.push(paid);
    if (committed) days.committed.push(committed);
  }
  return days;
}
