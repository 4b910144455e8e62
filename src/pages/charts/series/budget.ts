import { round2 } from '#shared/money';
import { clamp } from '#shared/values';

/** The sum of the first `months` monthly amounts. */
export function sumOfMonths(monthly: readonly number[], months: number): number {
  return monthly.slice(0, months).reduce((sum, amount) => sum + amount, 0);
}

/** Spend accumulated through a fiscal year: x counts months, and the last point is today while the year runs. */
export function budgetCumulative(monthly: readonly number[], elapsed: number): { x: number; y: number }[] {
  const gone = clamp(elapsed, 0, 1);
  // The tolerance keeps a share such as 5/12 from falling just short of its month.
  const fullMonths = Math.min(12, Math.floor(gone * 12 + 1e-9));
  const points = Array.from({ length: fullMonths + 1 }, (_, x) => ({ x, y: round2(sumOfMonths(monthly, x)) }));
  if (gone > 0 && gone < 1) points.push({ x: round2(gone * 12), y: round2(sumOfMonths(monthly, fullMonths + 1)) });
  return points;
}
