/** What the companies of a home hold together, and how it changed. Currencies are never added to one another. */
import type { HomeCash, HomeSeries } from '#core/homes/records';
import { wholeMoney } from '#pages/charts/words';
import { type Balances, byLargest, sumBalances } from '#shared/balances';
import type { Values } from '#shared/chart-series/cash';
import { sumBy, unique } from '#shared/collections';
import { roundMoney } from '#shared/money';
import { compareText, plural } from '#shared/text';
import { isPresent } from '#shared/values';

import { dayAndMonth } from '#shared/written-days';

const LINE_DAYS = 30;
const WEEKS = 12;

/** `none`: no bank money at all. `partial`: money, but no line of at least two days yet. */
export type CashState = 'none' | 'partial' | 'full';

export interface MergedSeries extends HomeSeries {
  /** By currency, the places of the companies whose balance is not in the line yet. */
  left: Record<string, number[]>;
}

export interface Change {
  /** "↑ €1,200 in 29 days", or "unchanged in 29 days". */
  text: string;
  trend: 'up' | 'down' | null;
}

export function cashTotals(cash: readonly (Pick<HomeCash, 'byCurrency'> | null)[]): Balances {
  return sumBalances(cash.map((one) => one?.byCurrency));
}

/** Less than half a cent counts as no money. */
export function isNothing(amount: number): boolean {
  return !Number.isFinite(amount) || Math.abs(amount) < 0.005;
}

/** Euros where there are any, else the currency that holds the most. */
export function mainCurrency(totals: Balances): string | null {
  const held = byLargest(totals).filter(([, amount]) => !isNothing(amount));
  const codes = (held.length > 0 ? held : Object.entries(totals).sort(([a], [b]) => compareText(a, b))).map(
    ([code]) => code,
  );
  return codes.includes('EUR') ? 'EUR' : (codes[0] ?? null);
}

/** The other currencies that hold money, the largest first. */
export function keptApart(totals: Balances, main: string | null): string[] {
  return byLargest(totals).flatMap(([code, amount]) => (code === main || isNothing(amount) ? [] : [code]));
}

/** How many other currencies are empty. */
export function zerosLeftOut(totals: Balances, main: string | null): number {
  return Object.entries(totals).filter(([code, amount]) => code !== main && isNothing(amount)).length;
}

export function cashState(totals: Balances, line: Values): CashState {
  if (Object.keys(totals).length === 0) return 'none';
  return line.filter(isPresent).length >= 2 ? 'full' : 'partial';
}

/**
 * The companies' balances as one line for each currency. A company whose history does not reach back over the last
 * `window` days would cut the line short, so it is left out while another's does.
 */
export function mergeSeries(list: readonly (HomeSeries | null | undefined)[], window = LINE_DAYS): MergedSeries | null {
  const kept = list.flatMap((series, place) => (series?.days.length ? [{ series, place }] : []));
  const [first] = kept;
  if (!first) return null;
  const { days, flowDays } = first.series;
  const start = Math.max(0, days.length - window);
  const merged: MergedSeries = { days, flowDays, balance: {}, flow: {}, left: {}, historyFrom: null };

  for (const currency of unique(kept.flatMap(({ series }) => Object.keys(series.balance)))) {
    const holders = kept.flatMap(({ series, place }) => {
      const values = series.balance[currency];
      return values ? [{ values, place }] : [];
    });
    const isComplete = (values: Values) => days.every((_, day) => day < start || isPresent(values[day]));
    const complete = holders.filter(({ values }) => isComplete(values));
    const added = complete.length > 0 ? complete : holders;
    merged.balance[currency] = days.map((_, day) => sumOfKnown(added.map(({ values }) => values[day])));
    merged.left[currency] = holders.filter((holder) => !added.includes(holder)).map(({ place }) => place);
  }
  for (const currency of unique(kept.flatMap(({ series }) => Object.keys(series.flow)))) {
    const daily = (direction: 'in' | 'out') =>
      flowDays.map((_, day) => roundMoney(sumBy(kept, ({ series }) => series.flow[currency]?.[direction][day] ?? 0)));
    merged.flow[currency] = { in: daily('in'), out: daily('out') };
  }
  const starts = kept.flatMap(({ series }) => series.historyFrom ?? []);
  merged.historyFrom = starts.sort(compareText)[0] ?? null;
  return merged;
}

/** Null when a part of the sum is not known. */
function sumOfKnown(values: readonly (number | null | undefined)[]): number | null {
  const known = values.filter(isPresent);
  return known.length === values.length ? roundMoney(sumBy(known, (value) => value)) : null;
}

/** Every seventh value back from the last, at most twelve, the oldest first. */
export function weekly(values: Values): (number | null)[] {
  return values
    .toReversed()
    .filter((_, daysAgo) => daysAgo % 7 === 0)
    .slice(0, WEEKS)
    .reverse();
}

/** Null for a line of fewer than two known days. */
export function changeWords(line: Values, currency: string): Change | null {
  const known = line.flatMap((value, day) => (isPresent(value) ? [{ value, day }] : []));
  const [first] = known;
  const last = known.at(-1);
  if (!first || !last || first === last) return null;
  const change = last.value - first.value;
  const span = plural(last.day - first.day, 'day');
  // Less would read as a change of nothing.
  if (Math.abs(change) < 0.5) return { text: `unchanged in ${span}`, trend: null };
  const size = wholeMoney(Math.abs(change), currency);
  return change > 0 ? { text: `↑ ${size} in ${span}`, trend: 'up' } : { text: `↓ ${size} in ${span}`, trend: 'down' };
}

/** The companies whose money is in the total but not in the line yet; null when there are none. */
export function leftNote(
  left: readonly number[],
  companies: readonly { label: string; historyFrom: string | null }[],
): string | null {
  const names = left.flatMap((place) => {
    const company = companies[place];
    if (!company) return [];
    const { label, historyFrom } = company;
    return `${label} (${historyFrom ? `its ledger starts ${dayAndMonth(historyFrom)}` : 'no history yet'})`;
  });
  if (names.length === 0) return null;
  return `Not in the line yet: ${names.join(', ')} — the total above counts ${names.length === 1 ? 'it' : 'them'}.`;
}
