import type { ChartFacts } from '#shared/chart-facts';
import { type CategoryRow, foldCategories } from '#shared/chart-series/categories';
import { historyStart } from '#shared/chart-series/facts';
import { sum, sumBy } from '#shared/collections';
import { roundMoney } from '#shared/money';
import { periodBefore } from './periods';

export type CategorySeries = {
  rows: CategoryRow[];
  prevFrom: string;
  prevTo: string;
  prevKnown: boolean;
  /** What was spent in the period before, in whatever categories; null when that period is not known. */
  before: number | null;
  total: number;
};

/** Spending per category in one currency, beside that of the same length of time before. */
export function categorySeries(facts: ChartFacts, currency: string, from: string, to: string): CategorySeries {
  const { prevFrom, prevTo } = periodBefore(from, to);
  const start = historyStart(facts);
  const prevKnown = start !== null && start <= prevFrom && facts.from <= prevFrom;

  const current = new Map<string, { a: number; n: number }>();
  const previous = new Map<string, number>();
  for (const row of facts.spend) {
    if (row.c !== currency || row.d < prevFrom || row.d > to) continue;
    if (row.d <= prevTo) {
      previous.set(row.k, (previous.get(row.k) ?? 0) + row.a);
    } else {
      const soFar = current.get(row.k) ?? { a: 0, n: 0 };
      current.set(row.k, { a: soFar.a + row.a, n: soFar.n + row.n });
    }
  }
  const rows = foldCategories(current, prevKnown ? previous : null);
  const before = prevKnown ? roundMoney(sum(previous.values())) : null;
  return { rows, prevFrom, prevTo, prevKnown, before, total: roundMoney(sumBy(rows, ({ value }) => value)) };
}
