/** A month laid out in ISO weeks, and what there is to say of its days. */

import { span0250 } from '#shared/budget/words/screen-formats';
import { addDays, dayParts, dayRange, isoWeek, mondayOf } from '#shared/days';
import { joinPresent } from '#shared/text';
import { dayIn, dayLong, monthName } from '#shared/written-days';
import { screenMoney0, screenMoney2 } from '../../words/money';
import { committedOf, committedRows, type Figures, figuresOver, spanOfRows, type Zoom } from '../zoom/model';

export interface Week {
  n: number;
  /** Monday to Sunday. */
  days: string[];
  /** The first of them inside the span. */
  first: string;
  /** The Sunday, even when it lies after the span. */
  last: string;
}

/** The month of the as-of day, with its series up to the Sunday of its last week. */
export type GridMonth = Pick<Zoom, 'view' | 'days' | 'today' | 'ccy' | 'spent'> & {
  from: string;
  to: string;
  weeks: Week[];
};

export function weeksOf(from: string, to: string): Week[] {
  const weeks: Week[] = [];
  for (let monday = mondayOf(from); monday <= to; monday = addDays(monday, 7)) {
    const last = addDays(monday, 6);
    weeks.push({ n: isoWeek(monday).week, days: dayRange(monday, last), first: monday < from ? from : monday, last });
  }
  return weeks;
}

/** "W44 · 26 Oct – 1 Nov", without years even over the new year. */
export function weekHead({ n, first, last }: Week): string {
  const isOneYear = dayParts(first).year === dayParts(last).year;
  return `W${n} · ${isOneYear ? span0250(first, last) : `${dayIn(first)} – ${dayIn(last)}`}`;
}

/** "paid + committed", or the one of them that there is. */
function kindsOf({ paid, committed }: Figures, spent: string): string {
  return joinPresent([paid !== 0 && spent.toLowerCase(), (committed !== 0 || paid === 0) && 'committed'], ' + ');
}

/** What a day's cell says of its money. */
export function dayMoneyWords({ view, today, ccy, spent }: GridMonth, day: string): string {
  const figures = figuresOver(view, day);
  const together = screenMoney2(figures.paid + figures.committed, ccy);
  if (day === today) return together;
  if (figures.committed !== 0) return `${kindsOf(figures, spent)} ${together}`;
  return day > today ? `${spent.toLowerCase()} not known yet` : together;
}

/** A week's money inside the month, and the words that follow it. */
export function weekSums({ view, to, ccy, spent }: GridMonth, { first, last }: Week): [money: string, words: string] {
  const figures = figuresOver(view, first, last < to ? last : to);
  const { plan } = figuresOver(view, first, last);
  const planWords = last > to ? `${screenMoney2(plan, ccy)} to ${dayLong(last)}` : screenMoney0(plan, ccy);
  return [screenMoney2(figures.paid + figures.committed, ccy), ` ${kindsOf(figures, spent)} · plan ${planWords}`];
}

function partWeekWords({ view, from, to, weeks, ccy }: GridMonth): string {
  const [opening, closing] = [weeks[0], weeks.at(-1)];
  const runsOn = ({ n, first, last }: Week) => {
    const { date } = dayParts(last);
    const plan = screenMoney2(figuresOver(view, first, last).plan, ccy);
    return `W${n} runs to ${dayLong(last)}, plan ${plan} with ${monthName(last)}’s first ${date === 1 ? 'day' : `${date} days`}`;
  };
  const parts = [
    opening && mondayOf(from) < from && `W${opening.n} is a part week (${dayLong(from)} – ${dayLong(opening.last)})`,
    closing && closing.last > to && runsOn(closing),
  ];
  const words = joinPresent(parts, '; ');
  return words && `${words}.`;
}

export function monthNotes(month: GridMonth): string {
  const { view, from, to, today, ccy } = month;
  const name = monthName(from);
  const { runs, others } = committedRows({ days: month.days?.filter(({ on }) => on <= to) ?? null });
  const committed = (rows: typeof runs) => screenMoney2(committedOf(rows), ccy);
  const plans = dayRange(from, to).map((day) => figuresOver(view, day).plan);
  const planRange = [...new Set([Math.min(...plans), Math.max(...plans)])]
    .map((plan) => screenMoney2(plan, ccy))
    .join('–');
  const sentences = [
    `${month.spent} in ${name}: ${screenMoney2(figuresOver(view, from, today).paid, ccy)} so far.`,
    others.length > 0 &&
      `Committed ${spanOfRows(others)}: ${committed(others)} (hatched, approved bills and orders under their dates).`,
    ...[...Map.groupBy(runs, ({ on }) => on)].map(
      ([day, rows]) => `${dayLong(day)}: the ${name} payroll run, ${committed(rows)} (committed).`,
    ),
    `Each day’s plan in ${name} is ${planRange}.`,
    partWeekWords(month),
  ];
  return joinPresent(sentences, ' ');
}
