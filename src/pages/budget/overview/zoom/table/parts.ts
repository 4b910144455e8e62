/** What the zoom's tables share: their columns of figures, and how a day is named. */
import { windowTotals } from '#pages/charts/budget/words';
import { seriesWord } from '#shared/budget/words/screen-formats';
import { dayLong } from '#shared/written-days';
import { screenMoney2 } from '../../../words/money';
import type { Zoom } from '../model';

/** The last four columns are the figures. */
export type ZoomTable = { title: string; head: string[]; rows: string[][]; total: string[] };

/** Of what is paid, null says that it isn't known yet. */
type Shown = Record<'plan' | 'paid' | 'committed' | 'projected', number | null | undefined>;

export function figureColumns({ spent }: Pick<Zoom, 'spent'>): string[] {
  return [seriesWord('plan'), spent, seriesWord('committed'), seriesWord('projected')];
}

export function figureCells({ plan, paid, committed, projected }: Shown, ccy: string): string[] {
  const money = (minor: number | null | undefined) => screenMoney2(minor ?? 0, ccy);
  return [money(plan), paid === null ? seriesWord('not_known') : money(paid), money(committed), money(projected)];
}

export function totalCells({ view, ccy }: Zoom): string[] {
  return figureCells(windowTotals(view), ccy);
}

export function titleOf(rows: string, { spent }: Zoom): string {
  return `${rows} · ${spent}, Committed and Projected`;
}

export function dayCell({ today }: Zoom, day: string): string {
  return day === today ? `${dayLong(day)} · today` : dayLong(day);
}
