import type { ChartFacts } from '#shared/chart-facts';
import { dayRange } from '#shared/days';
import { roundMoney } from '#shared/money';
import { banksHolding } from './facts';

/** One value per point of a chart; null where it is not known, which is never drawn as zero. */
export type Values = readonly (number | null)[];

export type CashSeries = {
  days: string[];
  values: Values;
  byBank: { key: string; name: string; values: Values }[];
  /** The banks that the total leaves out because their history does not cover the range. */
  left: string[];
  firstKnown: string | null;
};

/** The closing balance of consecutive days that end today, found by undoing each day's net from today's balance. */
export function walkBack(
  days: readonly string[],
  todayBalance: number,
  net: ReadonlyMap<string, number>,
  historyFrom: string | null,
): Values {
  let balance = todayBalance;
  return days
    .toReversed()
    .map((day, daysAgo) => {
      const known = daysAgo === 0 || (historyFrom !== null && day >= historyFrom);
      const closing = known ? roundMoney(balance) : null;
      balance -= net.get(day) ?? 0;
      return closing;
    })
    .reverse();
}

/** Adds the lines that are known on every day, so that a bank joining midway does not look like money arriving. */
export function combineLines(lines: readonly { key: string; values: Values }[]): { values: Values; left: string[] } {
  const complete = lines.filter((line) => line.values.every((value) => value !== null));
  const used = complete.length > 0 ? complete : lines;
  const values = (used[0]?.values ?? []).map((_, day) => totalOf(used.map((line) => line.values[day] ?? null)));
  return { values, left: lines.filter((line) => !used.includes(line)).map((line) => line.key) };
}

function totalOf(parts: Values): number | null {
  let total = 0;
  for (const part of parts) {
    if (part === null) return null;
    total += part;
  }
  return roundMoney(total);
}

/** One bank's closing balance on each day of the range. */
export function bankLine(facts: ChartFacts, bankKey: string, currency: string, from: string, to: string): Values {
  const range = dayRange(from, to);
  const bank = facts.banks.find((candidate) => candidate.key === bankKey);
  if (!bank) return range.map(() => null);

  const net = new Map<string, number>();
  for (const row of facts.days) {
    if (row.b === bankKey && row.c === currency) net.set(row.d, (net.get(row.d) ?? 0) + row.net);
  }
  const walked = dayRange(from < facts.from ? from : facts.from, facts.today);
  // The facts hold no movements before their own first day, however old the bank's history is.
  const knownFrom = bank.historyFrom !== null && bank.historyFrom < facts.from ? facts.from : bank.historyFrom;
  const closing = walkBack(walked, bank.balances[currency] ?? 0, net, knownFrom);
  const byDay = new Map(walked.map((day, place) => [day, closing[place]]));
  return range.map((day) => byDay.get(day) ?? null);
}

/** The company's closing balance per day in one currency, in total and per bank. */
export function cashSeries(facts: ChartFacts, currency: string, from: string, to: string): CashSeries {
  const days = dayRange(from, to);
  const byBank = banksHolding(facts, currency).map(({ key, name }) => ({
    key,
    name,
    values: bankLine(facts, key, currency, from, to),
  }));
  const total = combineLines(byBank);
  const values = days.map((_, place) => total.values[place] ?? null);
  const firstKnown = days.find((_, place) => values[place] !== null) ?? null;
  return { days, values, byBank, left: total.left, firstKnown };
}
