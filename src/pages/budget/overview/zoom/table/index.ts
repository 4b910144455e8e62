/** The table under a window's chart: a row for each bar or, for a month by days, one for each thing that cost money. */
import { bucketHead } from '#pages/charts/budget/words';
import { UNIT_WORDS } from '#pages/charts/window-words';
import type { SeriesBucket } from '#shared/budget/series/buckets';
import { span0250 } from '#shared/budget/words/screen-formats';
import { capitalize } from '#shared/text';
import { shortMonthText } from '#shared/written-days';
import type { Zoom } from '../model';
import { windowName } from '../window';
import { tableByDays } from './by-days';
import { dayCell, figureCells, figureColumns, titleOf, totalCells, type ZoomTable } from './parts';

/**
 * Both conditions must hold. A month by weeks or a week by days keeps one row for each bar,
 * because only this pairing lists payments one by one.
 */
export function isMonthByDays({ window, unit }: Zoom): boolean {
  return window.kind === 'month' && unit === 'day';
}

export function zoomTable(zoom: Zoom): ZoomTable {
  return isMonthByDays(zoom) ? tableByDays(zoom) : tableByBars(zoom);
}

/**
 * Row `index` joins the name of bar `index` to the same place in each array of `view.total`, so
 * the buckets and those arrays must keep one order. Head, rows and total must also be equally
 * wide: six cells by weeks, five otherwise.
 */
function tableByBars(zoom: Zoom): ZoomTable {
  const { window, unit, view } = zoom;
  // A week's row also says which days it has.
  const isByWeeks = unit === 'week';
  // The title of a period by days leaves out the names of the columns, which `titleOf` would add.
  const isPeriodByDays = window.kind === 'period' && unit === 'day';
  return {
    title: isPeriodByDays ? 'By day' : titleOf(UNIT_WORDS[unit], zoom),
    head: [capitalize(unit), ...(isByWeeks ? ['Days'] : []), ...figureColumns(zoom)],
    rows: view.buckets.map((bucket, index) => [...barNames(zoom, bucket), ...barCells(zoom, index)]),
    total: [totalName(zoom), ...(isByWeeks ? [span0250(window.from, window.to)] : []), ...totalCells(zoom)],
  };
}

/**
 * Gives two cells for a week and one for any other unit. A change here needs the same change in
 * `head` and `total` of `tableByBars`.
 */
function barNames(zoom: Zoom, bucket: SeriesBucket): string[] {
  switch (zoom.unit) {
    case 'day':
      return [dayCell(zoom, bucket.from)];
    case 'week': {
      const { head, days } = bucketHead(bucket);
      return [head, days];
    }
    // Units other than day and week are named by the month of the bar's first day.
    default:
      return [shortMonthText(bucket.from)];
  }
}

/**
 * A null in `paid_minor` goes through as it is, and `figureCells` turns it into words. Absent
 * values of the other three are shown as zero.
 */
export function barCells({ view: { total }, ccy }: Zoom, index: number): string[] {
  const figures = {
    plan: total.plan_minor[index],
    paid: total.paid_minor[index],
    committed: total.committed_minor[index],
    projected: total.projected_minor[index],
  };
  return figureCells(figures, ccy);
}

/**
 * A period gives its length alone and a week adds it to its name, as in "W43 · 7 days".
 */
function totalName({ window }: Zoom): string {
  const [name, length] = [windowName(window), `${window.days} days`];
  if (window.kind === 'period') return length;
  return window.kind === 'week' ? `${name} · ${length}` : name;
}
