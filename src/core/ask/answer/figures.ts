/** Totals and charts. The model names a query, and the figures come from the records. */
import { unique } from '#shared/collections';
import { addMonths, dayParts, localDay, monthOf, startOfMonth } from '#shared/days';
import { roundMoney } from '#shared/money';
import { collapseSpaces, joinPresent, plural } from '#shared/text';
import { type JsonRecord, oneOf } from '#shared/values';
import { shortMonthName } from '#shared/written-days';
import { type AskContext, rowsFor } from '../records';
import { type AskFilter, currencyCode } from '../records/filter';
import { type AskRow, newestFirst, units } from '../records/row';
import { type AskGroup, centsGoing, type GroupDim, NO_DATE, Tally } from '../records/tally';
import type { AnswerBlock, Bar, ChartBlock, TotalBlock } from './record';
import { plain } from './words';

/**
 * A block on its way into an answer. `unsure` is not stored with the block: `withOwnQuestion`
 * gathers it from the blocks of an answer and turns it into the app's own question.
 */
export interface Built<Block extends AnswerBlock> {
  block: Block;
  /** The payments that it counts on a guess. */
  unsure?: AskRow[];
}

type Direction = 'in' | 'out';

const MAX_LABEL = 90;
const MAX_SUB = 120;
/**
 * Works in two ways: `monthBars` gives up on a span of more months than this, while `largestBars`
 * and the fallback in `barsByMonth` cut down to it.
 */
const MAX_BARS = 12;
const MAX_BAR_LABEL = 40;

/** One scan of a query's rows, added up by currency, by direction and by one more dimension. */
async function addUp(context: AskContext, query: AskFilter, dim: GroupDim) {
  const totals = new Tally([], query.category);
  const directions = new Tally(['direction'], query.category);
  const groups = new Tally([dim], query.category);
  const unsure: AskRow[] = [];
  await rowsFor(context, query, (row) => {
    // The three tallies are fed by the same pass, so the sum, the count of payments and the bars
    // of one card rest on the same rows.
    for (const tally of [totals, directions, groups]) tally.add(row);
    if (row.uncertain) unsure.push(row);
  });
  return { totals: totals.groups(), directions: directions.groups(), groups: groups.groups(), unsure };
}

function directionOf(query: AskFilter, total: AskGroup): Direction {
  // A direction in the query wins. Without one, any money going out makes the figure one of
  // spending, even if more came in: 5,000.00 in and 1.00 out gives 'out'.
  return query.direction ?? (total.outCents > 0 ? 'out' : 'in');
}

function monthsBetween(from: string, to: string): string[] {
  const months: string[] = [];
  const last = monthOf(to);
  // Stops at 13 months, one more than `MAX_BARS`. That extra month is how `monthBars` learns that
  // the span is too long, without walking through decades. A `from` later than `to` gives an empty
  // list.
  for (let day = startOfMonth(from); monthOf(day) <= last && months.length <= MAX_BARS; day = addMonths(day, 1)) {
    months.push(monthOf(day));
  }
  return months;
}

/** `byMonth` is of one currency, the latest first. */
function monthBars(byMonth: readonly AskGroup[], direction: Direction, { dateFrom, dateTo }: AskFilter): Bar[] {
  const centsIn = new Map(byMonth.map((group) => [group.values[0] ?? NO_DATE, centsGoing(direction, [group])]));
  // Months without money in this direction are left out here, but come back as zero bars when the
  // query names both its dates, because then the span sets the months.
  const withMoney = [...centsIn].flatMap(([month, cents]) => (month !== NO_DATE && cents > 0 ? month : []));
  // `byMonth` runs from the latest month back, so the list is turned round to draw the oldest
  // first. `monthsBetween` is in that order already.
  const asked = dateFrom && dateTo ? monthsBetween(dateFrom, dateTo) : withMoney.reverse();
  // A month that is still to come has no sum.
  const months = asked.filter((month) => month <= monthOf(localDay()) || centsIn.has(month));
  // One bar compares nothing, and too many do not fit. The empty list also tells `barsByMonth` to
  // use its fallback.
  if (months.length < 2 || months.length > MAX_BARS) return [];
  // The year is added only where months of two years meet: 2025-12 and 2026-01 carry "25" and "26"
  // after their names, while 2026-04 to 2026-06 stay bare.
  const spansYears = unique(months.map((month) => dayParts(month).year)).length > 1;
  return months.map((month) => ({
    label: joinPresent([shortMonthName(month), spansYears && month.slice(2, 4)], ' '),
    value: units(centsIn.get(month) ?? 0),
  }));
}

/** A sum that no query can express. The card says that it is the model's. */
function statedTotal({ amount, currency, sub }: JsonRecord, label: string): Built<TotalBlock> | null {
  const code = currencyCode(currency);
  // Null drops the block. `Number.isFinite` is needed beside the type check, because NaN and
  // Infinity are numbers too.
  if (typeof amount !== 'number' || !Number.isFinite(amount) || !code || !label) return null;
  const figure = { label, amount: roundMoney(amount, code), currency: code, sub: plain(sub, MAX_SUB) };
  return { block: { type: 'total', ...figure, bars: [], query: null, computed: false } };
}

/** Names those whose money the figures leave out; null when there are none. */
function otherCurrencies(totals: readonly AskGroup[], shown: AskGroup, direction: Direction): string | null {
  // Compared by identity, so `shown` must be an element of `totals` and not a copy. Money that
  // went the other way is not mentioned.
  const others = totals.filter((other) => other !== shown && centsGoing(direction, [other]) > 0);
  return others.length > 0 ? `also in ${others.map(({ currency }) => currency).join(', ')}` : null;
}

export async function buildTotal(
  context: AskContext,
  given: JsonRecord,
  query: AskFilter | null,
): Promise<Built<TotalBlock> | null> {
  const label = plain(given.label ?? given.title, MAX_LABEL);
  if (!query) return statedTotal(given, label);
  const { totals, directions, groups, unsure } = await addUp(context, query, 'month');
  const base = { type: 'total', label: label || 'Total', computed: true } as const;
  const asked = currencyCode(given.currency);
  // The currency that was asked for, if the query found payments in it, otherwise the first group.
  // The sub line names the currency that was taken.
  const total = totals.find(({ currency }) => currency === asked) ?? totals[0];
  // A query that finds nothing still gets a card with zero on it: that is an answer, unlike a
  // block that is dropped.
  if (!total) {
    const currency = asked ?? 'EUR';
    return { block: { ...base, amount: 0, currency, sub: `No payments · ${currency}`, bars: [], query } };
  }

  const { currency } = total;
  const direction = directionOf(query, total);
  // `total` holds both directions, so the number of payments and documents is taken from the group
  // of the one direction that the amount shows.
  const counted = directions.find((group) => group.currency === currency && group.values[0] === direction);
  const sub = joinPresent([
    `${plural(counted?.lines ?? 0, 'payment')}${direction === 'in' ? ' received' : ''}`,
    currency,
    plural(counted?.documented ?? 0, 'document'),
    otherCurrencies(totals, total, direction),
  ]);
  const bars = monthBars(inCurrency(groups, currency), direction, query);
  const amount = units(centsGoing(direction, [total]));
  // The chosen direction is written into the stored query, so that the query stands for the same
  // payments as the amount beside it.
  return {
    block: { ...base, amount, currency, sub, bars, query: { ...query, direction } },
    unsure: unsure.filter((row) => row.currency === currency && row.direction === direction).sort(newestFirst),
  };
}

function inCurrency(groups: readonly AskGroup[], currency: string): AskGroup[] {
  return groups.filter((group) => group.currency === currency);
}

function barOf({ values }: AskGroup, cents: number): Bar {
  return { label: collapseSpaces(values[0] ?? '').slice(0, MAX_BAR_LABEL), value: units(cents) };
}

function barsByMonth(groups: readonly AskGroup[], direction: Direction, query: AskFilter): Bar[] {
  const bars = monthBars(groups, direction, query);
  if (bars.length > 0) return bars;
  // The twelve latest groups, turned round to run from old to new. Used when `monthBars` gives
  // none, such as for a single month or a span of two years.
  const latest = groups.slice(0, MAX_BARS).reverse();
  return latest.map((group) => barOf(group, centsGoing(direction, [group])));
}

/** All of one direction: nothing would tell income from spending. */
function largestBars(groups: readonly AskGroup[], direction: Direction): Bar[] {
  // Sorted before the cut, so what falls away is the smallest. Groups of 400, 3000 and 600 come
  // out as 3000, 600, 400.
  return groups
    .map((group) => barOf(group, centsGoing(direction, [group])))
    .filter(({ value }) => value > 0)
    .sort((a, b) => b.value - a.value)
    .slice(0, MAX_BARS);
}

export async function buildChart(
  context: AskContext,
  given: JsonRecord,
  query: AskFilter | null,
): Promise<Built<ChartBlock> | null> {
  if (!query) return null;
  // Any other grouping that the model asks for becomes 'month'.
  const dim = oneOf(given.group, ['category', 'counterparty']) ?? 'month';
  const { totals, groups } = await addUp(context, query, dim);
  // Bars of different currencies cannot share one scale, so the chart shows the first currency and
  // its title names the others.
  const [total] = totals;
  if (!total) return null;
  const shown = inCurrency(groups, total.currency);
  const direction = directionOf(query, total);
  const bars = dim === 'month' ? barsByMonth(shown, direction, query) : largestBars(shown, direction);
  const others = otherCurrencies(totals, total, direction);
  const title = joinPresent([
    plain(given.title ?? given.label, MAX_LABEL) || 'By month',
    others && `${total.currency} only, ${others}`,
  ]);
  // `unsure` is left out, so a chart by itself leads to no question about guessed categories.
  return bars.length > 0 ? { block: { type: 'chart', title, currency: total.currency, bars } } : null;
}
