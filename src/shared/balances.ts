/*
 * Adds up money by currency in two stages. Accounts and cards first become the raw totals of one
 * wallet, then the totals of several wallets are merged. Rounding waits for the second stage, so a
 * wallet's own totals can still carry float dust.
 */
import { roundMoney } from './money';

/** Totals in major units, by currency. */
export type Balances = Record<string, number>;

function addTo(totals: Balances, currency: string, amount: number): void {
  totals[currency] = (totals[currency] ?? 0) + amount;
}

export function walletBalances(
  accounts: readonly { currency?: string | null; amount?: number | null }[],
  cards: readonly { currency?: string | null; balance?: number | null }[],
): Balances {
  const totals: Balances = {};
  for (const { currency, amount } of accounts) {
    // An account without an amount still opens its currency at 0, whereas a card without a balance
    // adds no entry.
    if (currency) addTo(totals, currency, amount ?? 0);
  }
  for (const { currency, balance } of cards) {
    if (currency && typeof balance === 'number') addTo(totals, currency, balance);
  }
  return totals;
}

/** The balances of several banks together, each total with the decimals of its currency. */
export function sumBalances(lists: readonly (Balances | null | undefined)[]): Balances {
  const totals: Balances = {};
  for (const [currency, amount] of lists.flatMap((list) => Object.entries(list ?? {}))) addTo(totals, currency, amount);
  return Object.fromEntries(Object.entries(totals).map(([currency, sum]) => [currency, roundMoney(sum, currency)]));
}

/** The largest in size first. */
export function byLargest(totals: Readonly<Balances>): [currency: string, amount: number][] {
  // Sorts a fresh array, so the totals stay untouched; −50 comes before 20.
  return Object.entries(totals).sort(([, one], [, other]) => Math.abs(other) - Math.abs(one));
}
