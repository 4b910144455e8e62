/** Money in several currencies, as words. */
import { fmtMoney } from '#pages/kit/format';
import { type Balances, walletBalances } from '#shared/balances';
import type { WalletAccount } from '#shared/bank-records';

/** The largest amount first, whichever its sign. */
export function bySize(totals: Balances): [currency: string, amount: number][] {
  return Object.entries(totals).sort(([, left], [, right]) => Math.abs(right) - Math.abs(left));
}

export function totalsText(totals: Balances): string {
  return bySize(totals)
    .map(([currency, amount]) => fmtMoney(amount, currency))
    .join(' · ');
}

export function accountTotals(accounts: readonly WalletAccount[]): string {
  return totalsText(walletBalances(accounts, []));
}
