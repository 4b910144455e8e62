/** What a home's companies hold together, as its cash card shows it. */
import type { HomeCash, HomeExtra } from '#core/homes/records';
import type { Balances } from '#shared/balances';
import { sumBy } from '#shared/collections';
import { localDay } from '#shared/days';
import { compareText, joinPresent } from '#shared/text';
import { isPresent } from '#shared/values';
import { nearDayText } from '#shared/written-days';
import { type CashState, cashState, cashTotals, leftNote, mainCurrency, mergeSeries } from './cash';
import { clockOf, dayOf, isToday, wholeSums } from './words';

/**
 * The same 30 days as the default window of `mergeSeries`, which checks histories over just that
 * stretch. A longer slice could reach days on which a company in the line has no value, and show
 * gaps.
 */
const LINE_DAYS = 30;

interface MoneyCompany {
  label: string;
  cash: HomeCash | null;
  extra?: HomeExtra;
}

export interface HomeMoney {
  totals: Balances;
  main: string | null;
  state: CashState;
  line: (number | null)[];
  lineDays: string[];
  flow: { in: number[]; out: number[] } | null;
  flowDays: string[];
  /** The companies that the line leaves out. */
  note: string | null;
  historyFrom: string | null;
}

/**
 * Totals come from `cash`, the line and flow from `extra`: with money but no series, the state is
 * `partial` and the line empty.
 */
export function homeMoney(companies: readonly MoneyCompany[]): HomeMoney {
  const totals = cashTotals(companies.map(({ cash }) => cash));
  const main = mainCurrency(totals);
  const merged = mergeSeries(companies.map(({ extra }) => extra?.series));
  const line = (main !== null && merged?.balance[main]?.slice(-LINE_DAYS)) || [];
  const flowDays = merged?.flowDays ?? [];
  // Stands in when the main currency has a balance but no flow, with one zero for each flow day.
  const still = flowDays.map(() => 0);
  // No company may be dropped or moved here, because `leftNote` finds them by the places that
  // `mergeSeries` took from the same list.
  const histories = companies.map(({ label, extra }) => ({ label, historyFrom: extra?.series.historyFrom ?? null }));
  return {
    totals,
    main,
    state: cashState(totals, line),
    line: [...line],
    lineDays: merged?.days.slice(-LINE_DAYS) ?? [],
    flow: main !== null && merged ? (merged.flow[main] ?? { in: still, out: still }) : null,
    flowDays,
    note: leftNote((main !== null && merged?.left[main]) || [], histories),
    historyFrom: merged?.historyFrom ?? null,
  };
}

/** When the banks answered; null when none ever has. `banks` is how the sentence calls them. */
export function answeredWords(times: readonly (string | null)[], banks: string, now: number): string | null {
  const known = times.filter(isPresent).sort(compareText);
  const [oldest] = known;
  const today = known.filter((time) => isToday(time, now));
  if (today[0]) {
    // Banks that never answered count too: with two of three read today and one null, one is not
    // read today, and the clock shows the earlier of the two.
    const stale = times.length - today.length;
    return joinPresent([`${banks} answered at ${clockOf(today[0])}`, stale > 0 && `${stale} not read today`]);
  }
  return oldest
    ? `${banks} answered at ${clockOf(oldest)} on ${nearDayText(dayOf(oldest) ?? '', localDay(now))}`
    : null;
}

/** How many payments went out, and their sums in every currency; null for none. */
export function paidThisWeek(extras: readonly HomeExtra[]): { count: number; sums: string | null } {
  const paid = cashTotals(extras.map(({ week }) => ({ byCurrency: week.paid })));
  return { count: sumBy(extras, ({ week }) => week.paidCount), sums: wholeSums(paid) || null };
}
