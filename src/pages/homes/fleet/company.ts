import type { FleetCompanyFacts, VatGlance } from '#core/homes/records';
import { wholeMoney } from '#pages/charts/words';
import { type Balances, sumBalances } from '#shared/balances';
import { byLargest } from '../rules/words';

/** A company of the manager's home; without VAT when its quarter lies before the bank's history. */
export type FleetCompany = Omit<FleetCompanyFacts, 'vat'> & { vat: VatGlance | null };

/** The sum of the currency that holds the most, in whole units. */
export function largestSum(sums: readonly Balances[]): string {
  const [largest] = byLargest(sumBalances(sums));
  return largest ? wholeMoney(largest[1], largest[0]) : '—';
}
