/** The forecast as a table, the twin of the balance chart. */

import { numWord } from '#pages/budget/words/days';
import { span0250 } from '#shared/budget/words/screen-formats';
import type { CashAnswer, CashItem, CashPeriod, CashZoom } from '#shared/cash/forecast';
import { sumBy } from '#shared/collections';
import { joinPresent, pluralWord } from '#shared/text';
import { dayIn, dayLong } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import { isoWeekOf, lastPeriod } from '../words';

/** With them a row adds up: the balance before it, what comes in and what goes out. */
export const MONEY_COLUMNS = [
  'Out, firm',
  'Out, planned',
  'Money in',
  'Balance without top-ups',
  'Balance with top-ups',
];

/** The last columns are money. */
export interface ForecastTable {
  title: string;
  cols: string[];
  /**
   * One row for each period, in the order of the periods, so that an index in `below` points
   * straight at its row.
   */
  rows: string[][];
  /**
   * Laid out like a row: the layout's own cells first, then the money columns. The two balances in
   * it are those of the last period and not sums.
   */
  total: string[];
  foot: string | null;
  /** The indexes of the rows whose balance without top-ups is under the floor. */
  below: number[];
}

/** What a zoom puts around the money columns. */
interface Layout extends Pick<ForecastTable, 'title' | 'cols' | 'total' | 'foot'> {
  /**
   * Must return as many cells as `cols` has headings, or the money columns slide out from under
   * theirs.
   */
  cells(period: CashPeriod, index: number): string[];
}

/** With the top-ups that are proposed, what is still to come of those asked for, and the charters' fees. */
function moneyIn({ topup_in_minor, in_firm_minor, in_option_minor }: CashPeriod): number {
  return topup_in_minor + in_firm_minor + in_option_minor;
}

/**
 * `moneyIn` already holds the top-ups, so adding `topUps` to it would count them twice. With 300
 * of top-ups, 200 firm and 50 optional, `moneyIn` is 550 and `topUps` is 300.
 */
export function totalsOf(periods: readonly CashPeriod[]) {
  return {
    moneyIn: sumBy(periods, moneyIn),
    firm: sumBy(periods, (period) => period.out_firm_minor),
    planned: sumBy(periods, (period) => period.out_plan_minor),
    topUps: sumBy(periods, (period) => period.topup_in_minor),
  };
}

export function firmItems(periods: readonly CashPeriod[], group: string): CashItem[] {
  return periods.flatMap(({ items }) => items.filter((item) => item.class === 'firm' && item.group === group));
}

function weekFoot(periods: readonly CashPeriod[]): string {
  // With no bill, false is passed in place of the number word, so that zero is not spelt out in
  // the sentence.
  const count = firmItems(periods, 'bills').length;
  const bills = joinPresent([count > 0 && numWord(count), pluralWord(count, 'bill')], ' ');
  return (
    `Out, firm: the payroll run, reserve transfers and the ${bills} in To Pay on their due dates. ` +
    'Out, planned: the plan’s remaining money on its pay days and orders waiting for approval. ' +
    'Money in: top-ups, what is still to come of those already asked for, and charter fees.'
  );
}

/**
 * The day and month layouts read the first period outright, so the answer must hold at least one.
 */
const LAYOUTS: Record<CashZoom, (answer: CashAnswer) => Layout> = {
  day: ({ periods }) => ({
    title: 'Day by day',
    cols: ['Day'],
    cells: ({ starts, today }) => [joinPresent([dayLong(starts), today && 'today'])],
    total: [`${isoWeekOf(periods[0].starts)} · ${periods.length} days`],
    foot: null,
  }),
  week: ({ periods }) => ({
    title: 'Week by week',
    cols: ['Wk', 'Week'],
    // A period without a week number takes its place in the table, counted from 1.
    cells: ({ week, starts, ends }, index) => [String(week ?? index + 1), span0250(starts, ends)],
    total: ['', `${periods.length} weeks`],
    foot: weekFoot(periods),
  }),
  month: (answer) => ({
    title: 'Month by month',
    cols: ['Month'],
    cells: ({ label }) => [label],
    total: [`${dayIn(answer.periods[0].starts)} – ${dayIn(lastPeriod(answer).ends)}`],
    foot: null,
  }),
};

/**
 * A row is under the floor when its balance without top-ups is strictly lower: with a floor of
 * 500, a balance of 499 is listed and one of 500 is not. Without a floor, `below` is empty.
 */
export function tableOf(answer: CashAnswer, zoom: CashZoom): ForecastTable {
  const { periods, currency, floor_minor: floor } = answer;
  const { title, cols, cells, total, foot } = LAYOUTS[zoom](answer);
  const money = (minor: number) => money2(minor, currency);
  const balances = (period: CashPeriod) => [period.balance_minor, period.balance_with_topups_minor].map(money);
  // Used for money in alone; an outflow of zero is still written as an amount.
  const orDash = (minor: number) => (minor === 0 ? '—' : money(minor));
  const totals = totalsOf(periods);
  return {
    title: `${title} · ${currency}`,
    cols: [...cols, ...MONEY_COLUMNS],
    rows: periods.map((period, index) => [
      ...cells(period, index),
      money(period.out_firm_minor),
      money(period.out_plan_minor),
      orDash(moneyIn(period)),
      ...balances(period),
    ]),
    total: [...total, ...[totals.firm, totals.planned, totals.moneyIn].map(money), ...balances(lastPeriod(answer))],
    foot,
    below: periods.flatMap(({ balance_minor }, index) => (floor !== null && balance_minor < floor ? index : [])),
  };
}
