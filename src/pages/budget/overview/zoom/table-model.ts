/** The rows of the table under a window's chart. */

import { bucketHead, windowTotals } from '#pages/charts/budget/words';
import { UNIT_WORDS } from '#pages/charts/window-words';
import type { SeriesBucket } from '#shared/budget/series/buckets';
import { seriesWord, span0250 } from '#shared/budget/words/screen-formats';
import { capitalize, compareText } from '#shared/text';
import { dayLong, shortMonthText } from '#shared/written-days';
import type { DayRow } from '../../frame/context';
import { screenMoney2 } from '../../words/money';
import { figuresOver, isAwaiting, isTodayStill, movedBy, type Zoom } from './model';
import { windowName } from './window';

/** The last four columns are the figures. */
export type ZoomTable = { title: string; head: string[]; rows: string[][]; total: string[] };

export function figureColumns({ spent }: Pick<Zoom, 'spent'>): string[] {
  return [seriesWord('plan'), spent, seriesWord('committed'), seriesWord('projected')];
}

function titleEnd({ spent }: Zoom): string {
  return `${spent}, Committed and Projected`;
}

export function isMonthByDays({ window, unit }: Zoom): boolean {
  return window.kind === 'month' && unit === 'day';
}

function figureCells(ccy: string, ...figures: (number | null | undefined)[]): string[] {
  const [, paid] = figures;
  return figures.map((minor, column) =>
    column === 1 && paid === null ? seriesWord('not_known') : screenMoney2(minor ?? 0, ccy),
  );
}

export function bucketCells({ view: { total }, ccy }: Zoom, index: number): string[] {
  const columns = [total.plan_minor, total.paid_minor, total.committed_minor, total.projected_minor];
  return figureCells(ccy, ...columns.map((column) => column[index]));
}

function totalCells({ view, ccy }: Zoom): string[] {
  const { plan, paid, committed, projected } = windowTotals(view);
  return figureCells(ccy, plan, paid, committed, projected);
}

function dayCell({ today }: Zoom, day: string): string {
  return day === today ? `${dayLong(day)} · today` : dayLong(day);
}

function rowsOfDay(zoom: Zoom, day: string, ofTheDay: readonly DayRow[]): string[][] {
  const { today, ccy } = zoom;
  const { plan, projected } = figuresOver(zoom.view, day);
  const cell = dayCell(zoom, day);
  return ofTheDay.map((row) => {
    if (isAwaiting(row)) {
      return [cell, `${row.what} · awaiting approval, not committed`, ...figureCells(ccy, plan, 0), '—', '—'];
    }
    const figures =
      day > today ? [null, row.committed_minor, projected] : [row.paid_minor, row.committed_minor, movedBy(row)];
    return [cell, row.what, ...figureCells(ccy, plan, ...figures)];
  });
}

function daysTable(zoom: Zoom): ZoomTable {
  const { window, view, days, today, asOfTime, ccy } = zoom;
  const byDay = Map.groupBy(days ?? [], ({ on }) => on);
  if (days && !byDay.has(today) && isTodayStill(zoom)) byDay.set(today, []);
  const stillness = [`Nothing moved as of ${asOfTime}`, ...figureCells(ccy, figuresOver(view, today).plan, 0, 0, 0)];
  return {
    title: `Days with money · ${titleEnd(zoom)}`,
    head: ['Day', 'What', ...figureColumns(zoom)],
    rows: [...byDay]
      .sort(([one], [other]) => compareText(one, other))
      .flatMap(([day, rows]) => (rows.length > 0 ? rowsOfDay(zoom, day, rows) : [[dayCell(zoom, day), ...stillness]])),
    total: [windowName(window), `${window.days} days`, ...totalCells(zoom)],
  };
}

function bucketNames(zoom: Zoom, bucket: SeriesBucket): string[] {
  const { head, days } = bucketHead(bucket);
  if (zoom.unit === 'week') return [head, days];
  return [zoom.unit === 'day' ? dayCell(zoom, bucket.from) : shortMonthText(bucket.from)];
}

export function zoomTable(zoom: Zoom): ZoomTable {
  if (isMonthByDays(zoom)) return daysTable(zoom);
  const { window, unit, view } = zoom;
  const [name, length] = [windowName(window), `${window.days} days`];
  const totalNames: Partial<Record<typeof window.kind, string>> = { period: length, week: `${name} · ${length}` };
  const byWeeks = unit === 'week';
  return {
    title: window.kind === 'period' && unit === 'day' ? 'By day' : `${UNIT_WORDS[unit]} · ${titleEnd(zoom)}`,
    head: [capitalize(unit), ...(byWeeks ? ['Days'] : []), ...figureColumns(zoom)],
    rows: view.buckets.map((bucket, index) => [...bucketNames(zoom, bucket), ...bucketCells(zoom, index)]),
    total: [
      totalNames[window.kind] ?? name,
      ...(byWeeks ? [span0250(window.from, window.to)] : []),
      ...totalCells(zoom),
    ],
  };
}
