/** The tables that tell a plan's story: what Set the total did, the bridge from last year, and the months. */
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { stack } from '#pages/kit/layout';
import type { ReportLine } from '#shared/budget/report/records';
import { range, sumBy } from '#shared/collections';
import { capitalize, joinPresent, joinWords, plural, pluralWord } from '#shared/text';
import { nearTime } from '#shared/written-days';
import type { YearContext } from '../frame/context';
import { bodyOf, bucketLines, versionChanges } from '../frame/plan-lines';
import { lineName, lineTable } from '../parts/line-table';
import { note } from '../parts/text';
import { fiscalMonthName, numWord } from '../words/days';
import { ownLines } from '../words/lines';
import { mx, screenMoney2, sgn } from '../words/money';
import { beforeSet, lockedCount, setLines, setTotalHow } from './set-total';
import { lifeOf } from './story';

const FUEL_HEAD = 'O01';

/** The line whose band is worked out from the yacht's use. */
export function usesFuel({ head }: { head: string | null }): boolean {
  // The match is exact, so a line with a null head never counts as the fuel line.
  return head === FUEL_HEAD;
}

/** Whether a line's months were shaped from the calendar. */
export function shaped(ctx: Pick<YearContext, 'detail'>, { qzid }: { qzid: string }): boolean {
  // A line for which no body is found counts as not shaped, because the optional chain then yields
  // undefined.
  return Boolean(bodyOf(ctx, qzid)?.shape);
}

/** To the cent, with a plus even before nothing. */
export function signed2(minor: number, ccy: string): string {
  // Just the plus is added here. A negative amount goes to screenMoney2 unchanged, and zero counts
  // as positive, so it gets the plus.
  return `${minor >= 0 ? '+' : ''}${screenMoney2(minor, ccy)}`;
}

/**
 * Gives null when no line was set by Set the total, so a caller must be ready for no table at all.
 */
export function setTotalTable(ctx: YearContext, word: string): HTMLElement | null {
  const lines = setLines(ctx);
  if (lines.length === 0) return null;
  const ccy = ctx.report.plan.currency;
  // A single line and the whole list go through the same arithmetic, so the total row is the sum
  // of the rows above it. A line that went from 1,500,000 to 2,000,000 minor units yields both
  // amounts and a difference of 500,000.
  const figures = (some: readonly ReportLine[]) => {
    const [before, now] = [sumBy(some, (line) => beforeSet(ctx, line)), sumBy(some, (line) => line.budget_minor)];
    return [mx(before, ccy), mx(now, ccy), sgn(now - before, ccy)];
  };
  const locked = lockedCount(ctx);
  const unchanged = `${capitalize(numWord(locked))} locked ${pluralWord(locked, 'line')} unchanged`;
  const rows = lines.map((line) => [lineName(line.name, line.head), ...figures([line]), setTotalHow(ctx, line)]);
  return card(
    { title: 'Original → Current', flush: true },
    lineTable(
      ['Line', 'Original (proposal)', `Current (${word})`, 'Δ', 'Why'],
      [...rows, { total: [plural(lines.length, 'line'), ...figures(lines), unchanged] }],
      { words: true },
    ),
  );
}

/**
 * The bridge needs no more of the context than these two parts, so it can be built without the
 * plan's detail.
 */
type Bridged = Pick<YearContext, 'report' | 'facts'>;

/**
 * Giving `why` adds a fifth column, `total` replaces the line count in the last row, and `title`
 * receives the signed total change already formatted. `notes` replaces the standard footer note
 * and does not add to it.
 */
interface BridgeOptions {
  why?: (line: string) => string | undefined;
  total?: string;
  title?: (change: string) => string;
  notes?: readonly string[];
}

/** The reasons that the service gives for the lines of the version in force; nothing when it gives none. */
export function whyWords(ctx: Bridged): BridgeOptions['why'] {
  // When there are no version changes the Map is built from undefined, which makes an empty one.
  const reasons = new Map(versionChanges(ctx)?.lines.map(({ line, reason }) => [line, reason.text]));
  // Undefined, not a function that finds nothing, is what makes bridgeTable leave out the Why
  // column.
  return reasons.size > 0 ? (line) => reasons.get(line) : undefined;
}

/** From last year's outturn to the approved budget. A bridge with a line missing would not add up, so there is none. */
export function bridgeTable({ report, facts }: Bridged, options: BridgeOptions = {}): HTMLElement | null {
  const { status, fiscal_year: fy, currency: ccy } = report.plan;
  const own = bucketLines(report.lines);
  // A line without an outturn is dropped here and noticed by the length check below. An outturn of
  // 0 is a real figure and stays, since the test is against undefined. With null facts every line
  // drops out.
  const lines = own.flatMap((line) => {
    const outturn = facts?.suggest[line.qzid]?.outturn?.minor;
    return outturn === undefined ? [] : { ...line, outturn, change: line.budget_minor - outturn };
  });
  if (status !== 'approved' || lines.length === 0 || lines.length < own.length) return null;

  const { why, notes = ['The bridge ends at the approved budget, never the proposal.'] } = options;
  // Kept apart from the other figures because the title callback needs the same formatted change
  // as the total row.
  const change = (some: typeof lines) =>
    signed2(
      sumBy(some, (line) => line.change),
      ccy,
    );
  const figures = (some: typeof lines) => [
    screenMoney2(
      sumBy(some, (line) => line.outturn),
      ccy,
    ),
    screenMoney2(
      sumBy(some, (line) => line.budget_minor),
      ccy,
    ),
    change(some),
  ];
  // The order goes by the size of the change whatever its sign, so a fall of 900 stands above a
  // rise of 500. toSorted works on a copy, and the totals below do not depend on the order.
  const rows = lines
    .toSorted((one, other) => Math.abs(other.change) - Math.abs(one.change))
    .map((line) => [lineName(line.name, line.head), ...figures([line]), why?.(line.qzid)]);
  // A version of 0 is shown as v1. For fiscal year 2027 at version 2 the two headings read "2026
  // outturn" and "2027 approved v2".
  const [from, to] = [`${fy - 1} outturn`, `${fy} approved v${report.plan.version || 1}`];
  return card(
    {
      title: options.title?.(change(lines)) ?? `From the ${from} to the ${to} · ${ccy}`,
      flush: true,
      footer: stack(
        { gap: 1 },
        notes.map((words) => note(words)),
      ),
    },
    lineTable(
      ['Line', from, to, 'Δ', ...(why ? ['Why'] : [])],
      [...rows, { total: [options.total ?? plural(lines.length, 'line'), ...figures(lines)] }],
      { words: Boolean(why) },
    ),
  );
}

/** What the fuel line's months follow. */
export function fuelNote(ctx: Pick<YearContext, 'report' | 'detail'>): string | null {
  const { start_month, currency, time_zone } = ctx.report.plan;
  const fuel = ctx.report.lines.find(usesFuel);
  // Covers two cases at once: no fuel line, where the length is undefined, and a line that does
  // not hold exactly twelve months.
  if (fuel?.monthly_minor.length !== 12) return null;
  const name = joinPresent([fuel.head, fuel.name], ' ');
  // Index 0 is the first month of the fiscal year, not January: with a start month of 10 it is
  // October and index 11 is September.
  const months = fuel.monthly_minor.map((minor, index) => ({ minor, month: fiscalMonthName(start_month, index) }));
  // The check below allows one percent above this: months of 83,333 and 83,334 count as even,
  // since the limit is about 84,166. Twelve months of zero are even too.
  const lowest = Math.min(...fuel.monthly_minor);
  // Equal months still differ by what the cents leave over.
  if (Math.max(...fuel.monthly_minor) <= lowest * 1.01) return `${name} is spread evenly over the year.`;
  if (!shaped(ctx, fuel)) {
    const first = `${screenMoney2(fuel.monthly_minor[0] ?? 0, currency)} in ${fiscalMonthName(start_month, 0)}`;
    // Lists each month tied at the lowest amount, by exact equality, so several months may share
    // the one figure.
    const quiet = joinWords(months.filter(({ minor }) => minor === lowest).map(({ month }) => month));
    return `${name} follows its plan curve over the year (${first}, ${screenMoney2(lowest, currency)} in ${quiet}).`;
  }
  // Busy means strictly more than twice the lowest month: with a lowest of 100, a month of 200 is
  // not named and one of 300 is. When the lowest is 0, any month with a positive amount is named.
  const busy = months
    .filter(({ minor }) => minor > 2 * lowest)
    .map(({ month, minor }) => `${month} ${screenMoney2(minor, currency)}`);
  const { totalSet } = lifeOf(ctx);
  // Added just for a shaped fuel line whose plan records that the total was set; the two branches
  // above return before this point.
  const afterSet = totalSet
    ? ` Months after Set the total (${nearTime(totalSet.at, time_zone)}): each changed line keeps its month curve at the new year.`
    : '';
  return `${joinPresent([`${name} keeps the calendar shape`, busy.join(', ')], ': ')}.${afterSet}`;
}

/** Twelve columns of cents do not fit, so the year stands in two halves. */
export function monthsTables(ctx: YearContext, options: { title?: string; note?: string } = {}): HTMLElement {
  const { start_month, currency, fiscal_year } = ctx.report.plan;
  const lines = ownLines(ctx.report.lines);
  const count = plural(lines.length, 'line');
  // `from` is 0 or 6, an offset into the fiscal year. Each half adds up its own six months, so
  // neither total row shows the whole year.
  const half = (from: number) => {
    const months = range(6).map((index) => from + index);
    const figures = (some: readonly ReportLine[]) =>
      months.map((month) =>
        screenMoney2(
          sumBy(some, (line) => line.monthly_minor[month] ?? 0),
          currency,
        ),
      );
    // The chip is tied to the first half so that a shaped line is marked once and not again in the
    // second table.
    const rows = lines.map((line) => [
      [lineName(line.name, line.head), from === 0 && shaped(ctx, line) && [' ', chip('shaped')]].flat(),
      ...figures([line]),
    ]);
    const names = months.map((month) => fiscalMonthName(start_month, month).slice(0, 3));
    return lineTable(['Line', ...names], [...rows, { total: [`All ${count}`, ...figures(lines)] }]);
  };
  // An empty note from the caller holds back the fuel note, as ?? replaces just null and
  // undefined. With no words the card gets no footer note.
  const words = options.note ?? fuelNote(ctx);
  const title = options.title ?? `Lines by month · ${fiscal_year} · ${count}`;
  return card({ title, flush: true, footer: words && note(words) }, stack({ gap: 4 }, half(0), half(6)));
}
