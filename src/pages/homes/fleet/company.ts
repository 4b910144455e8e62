import type { FleetCompanyFacts } from '#core/homes/records';
import { wholeMoney } from '#pages/charts/words';
import { type Balances, byLargest, sumBalances } from '#shared/balances';
import type { InScope } from '../frame/reading';

export type FleetCompany = InScope<FleetCompanyFacts>;

/** The sum of the currency that holds the most, in whole units. */
export function largestSum(sums: readonly Balances[]): string {
  const [largest] = byLargest(sumBalances(sums));
  return largest ? wholeMoney(largest[1], largest[0]) : '—';
}
