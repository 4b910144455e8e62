/** A year's money as the charts take it: sorted onto the lines, and dated as paid or as committed. */
import { getOrCreate } from '#shared/collections';
import { eachInSteps, type Steps } from '#shared/steps';
import { type Basis, figures, isPayment, signedAmount } from '../engine/figures';
import { monthIndex } from '../plan/seasons';
import {
  belongsToYear,
  ITEMS_PER_STEP,
  netParts,
  type PlacedPart,
  type Placement,
  settledOf,
  unionOf,
} from '../report/placement';
import type { MoneyItem, ReportInput } from '../report/records';
import { committedOn, type DayAmount } from './plan-series';

export type PlacedEntry = { money: MoneyItem; part: PlacedPart };

export type PlacedMoney = {
  /** The owner's money, by line, in the order in which the lines were first met. */
  byLine: Map<string, PlacedEntry[]>;
  /** What is on no line or is not the owner's, in amounts that can simply be added up. */
  apart: PlacedEntry[];
};

export type LineDays = { paid: DayAmount[]; committed: DayAmount[] };

/** A line's payments, by the `target` that they pay. */
export type Settlers = ReadonlyMap<string | null | undefined, readonly PlacedEntry[]>;

export function* placedByLine(
  input: ReportInput,
  placements: readonly Placement[],
  mask: readonly boolean[],
): Steps<PlacedMoney> {
  const plan = input.plan.body;
  const settled = settledOf(input.money);
  const placed: PlacedMoney = { byLine: new Map(), apart: [] };
  yield* eachInSteps(placements, ITEMS_PER_STEP, (placement) => {
    const { m: money, parts } = placement;
    if (!mask[monthIndex(plan, money.date)] || !belongsToYear(plan, money)) return;
    for (const part of parts) {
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
  return Map.groupBy(settling, ({ money }) => money.settles);
}

/** On the basis "incurred", what is owed is charted as paid on its own day. */
export function moneyOfEntry(
  entry: PlacedEntry,
  settlers: Settlers,
  basis: Basis,
  asOf: string,
): { paid: number; committed: DayAmount | null } {
  const { money, part } = entry;
  if (isPayment(money)) return { paid: signedAmount(money, part.amount), committed: null };
  const objects = [entry, ...(settlers.get(money.target) ?? [])].map((each) => unionOf(each.money, each.part));
  const { incurred, ordered } = figures(objects, 'paid', asOf);
  const paid = basis === 'incurred' ? incurred : 0;
  const minor = incurred + ordered - paid;
  const on = committedOn(money, asOf);
  return { paid, committed: minor !== 0 && on ? { on, minor } : null };
}

export function moneyOfLine(entries: readonly PlacedEntry[], basis: Basis, asOf: string): LineDays {
  const settlers = settlersAmong(entries);
  const days: LineDays = { paid: [], committed: [] };
  for (const entry of entries) {
    const { paid, committed } = moneyOfEntry(entry, settlers, basis, asOf);
    if (paid !== 0) days.paid.push({ on: entry.money.date, minor: paid });
    if (committed) days.committed.push(committed);
  }
  return days;
}
