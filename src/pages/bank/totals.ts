/** Money in several currencies, as words. */
import { fmtMoney } from '#pages/kit/format';
import { type Balances, byLargest, walletBalances } from '#shared/balances';
import type { WalletAccount } from '#shared/bank-records';

/**
 * Writes one amount per entry and joins them with dots, so this step adds nothing up across
 * currencies.
 */
export function totalsText(totals: Balances): string {
  return byLargest(totals)
    .map(([currency, amount]) => fmtMoney(amount, currency))
    .join(' · ');
}

export function accountTotals(accounts: readonly WalletAccount[]): string {
  return totalsText(walletBalances(accounts, []));
}
