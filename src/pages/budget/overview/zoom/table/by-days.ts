/** A month's table by days: a row for each payment and commitment and, where nothing has moved today, one that says so. */
import { compareText } from '#shared/text';
import type { DayRow } from '../../../frame/context';
import { screenMoney2 } from '../../../words/money';
import { figuresOver, isAwaiting, isTodayStill, movedBy, type Zoom } from '../model';
import { windowName } from '../window';
import { dayCell, figureCells, figureColumns, titleOf, totalCells, type ZoomTable } from './parts';

export function tableByDays(zoom: Zoom): ZoomTable {
  const { window, days, today } = zoom;
  const rows = (days ?? []).map((row) => ({ on: row.on, cells: cellsOf(zoom, row) }));
  const isQuiet = days !== null && isTodayStill(zoom) && days.every(({ on }) => on !== today);
  if (isQuiet) rows.push({ on: today, cells: quietCells(zoom) });
  return {
    title: titleOf('Days with money', zoom),
    head: ['Day', 'What', ...figureColumns(zoom)],
    rows: rows.sort((one, other) => compareText(one.on, other.on)).map(({ cells }) => cells),
    total: [windowName(window), `${window.days} days`, ...totalCells(zoom)],
  };
}

/** Beside the plan of its day, a row has its own amounts. Of a day to come, only the projection of the whole day is known. */
function cellsOf(zoom: Zoom, row: DayRow): string[] {
  const { view, today, ccy } = zoom;
  const { on, what, paid_minor, committed_minor: committed } = row;
  const day = dayCell(zoom, on);
  const { plan, projected } = figuresOver(view, on);
  if (isAwaiting(row)) {
    const waits = `${what} · awaiting approval, not committed`;
    return [day, waits, screenMoney2(plan, ccy), screenMoney2(0, ccy), '—', '—'];
  }
  const isToCome = on > today;
  const own = isToCome ? { paid: null, projected } : { paid: paid_minor, projected: movedBy(row) };
  return [day, what, ...figureCells({ plan, committed, ...own }, ccy)];
}

function quietCells(zoom: Zoom): string[] {
  const { view, today, asOfTime, ccy } = zoom;
  const { plan } = figuresOver(view, today);
  const figures = figureCells({ plan, paid: 0, committed: 0, projected: 0 }, ccy);
  return [dayCell(zoom, today), `Nothing moved as of ${asOfTime}`, ...figures];
}
