import type { ChartBank, ChartFacts } from '#shared/chart-facts';

/** The first day that any of the company's banks knows of. */
export function historyStart(facts: ChartFacts): string | null {
  return facts.banks.flatMap((bank) => bank.historyFrom ?? []).sort()[0] ?? null;
}

/** The banks that have a balance in the currency or have moved it. */
export function banksHolding(facts: ChartFacts, currency: string): ChartBank[] {
  const moved = new Set(facts.days.filter((row) => row.c === currency).map((row) => row.b));
  return facts.banks.filter((bank) => Object.hasOwn(bank.balances, currency) || moved.has(bank.key));
}

/** The company's currencies: the one it holds most of first, then the one that moved most. */
export function currenciesOf(facts: ChartFacts): string[] {
  const weights = new Map<string, { held: number; moved: number }>();
  const weightOf = (currency: string) => {
    const weight = weights.get(currency) ?? { held: 0, moved: 0 };
    weights.set(currency, weight);
    return weight;
  };
  for (const bank of facts.banks) {
    for (const [currency, balance] of Object.entries(bank.balances)) weightOf(currency).held += Math.abs(balance);
  }
  for (const row of facts.days) weightOf(row.c).moved += row.in + row.out;
  return [...weights]
    .sort(([codeA, a], [codeB, b]) => b.held - a.held || b.moved - a.moved || codeA.localeCompare(codeB))
    .map(([code]) => code);
}
