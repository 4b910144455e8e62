/** The periods of a fiscal year, their words, and the ways from one to its money. */
import type { Band } from '#pages/charts/geometry/budget';
import { windowOf } from '#pages/charts/windows';
import { bridge } from '#pages/kit/bridge';
import { listRow } from '#pages/kit/list';
import type { PeriodRow } from '#shared/budget/plan/records';
import { map0250 } from '#shared/budget/words/screen-formats';
import { compareText } from '#shared/text';
import { shortMonthName } from '#shared/written-days';
import { type BudgetContext, hasBegun, type YearContext } from '../frame/context';
import { openBand, yearWindow } from '../frame/windows';
import { nightsOf, spanOf } from '../words/days';
import { heldRead } from './held-read';

/** Those that are not cancelled, by their first day. */
export async function readPeriods({ mcId, report }: BudgetContext, fy: number): Promise<PeriodRow[]> {
  if (!report) return [];
  const { from, to } = yearWindow({ fiscal_year: fy, start_month: report.plan.start_month });
  const periods = await bridge.b0250Periods(mcId, from, to);
  return periods
    .filter(({ body }) => body.status !== 'cancelled')
    .sort((one, other) => compareText(one.body.starts_on, other.body.starts_on));
}

export const heldPeriods = heldRead(readPeriods);

/** Null while they are being read, and when they could not be. */
export function periodsOf(ctx: BudgetContext, fy: number): PeriodRow[] | null {
  return heldPeriods(ctx, fy).answer;
}

export function bandOf({ qzid, body }: PeriodRow): Band {
  const { kind, name, starts_on, ends_on, status } = body;
  return { period: qzid, kind, name, from: starts_on, to: ends_on, status };
}

export function ofKind(periods: readonly PeriodRow[], kind: string): PeriodRow[] {
  return periods.filter(({ body }) => body.kind === kind);
}

export function spansOf(periods: readonly PeriodRow[]): string {
  return periods.map(({ body }) => spanOf(body)).join(', ');
}

/** "3–10 Jul, 1–15 Aug (nights: Jul 7, Aug 14)" */
export function tripWords(trips: readonly PeriodRow[]): string {
  const nights = trips.map(({ body }) => `${shortMonthName(body.starts_on)} ${nightsOf(body)}`);
  return `${spansOf(trips)} (nights: ${nights.join(', ')})`;
}

/** "yard stay", for the middle of a sentence. */
export function kindInSentence(kind: string): string {
  return map0250('seasons.kinds_lower')[kind] ?? kind;
}

export function openCharter(ctx: BudgetContext, period: string, fy = ctx.fy): void {
  ctx.goTo('charters', { fy, memory: { charter: period } });
}

/** The Charters tab lists those that start in its year, which a charter of last year or over the new year does not. */
export function openCharterInItsYear(ctx: YearContext, { qzid, body }: PeriodRow): void {
  const { fy } = windowOf('year', body.starts_on, ctx.report.plan);
  openCharter(ctx, qzid, ctx.st.years.includes(fy) ? fy : ctx.fy);
}

/** A row that opens the period on the overview: its days, or its months in a year that has not begun. */
export function periodRow(ctx: YearContext, period: PeriodRow, words: string): HTMLElement {
  const { from, to, name } = bandOf(period);
  const open = () =>
    hasBegun(ctx)
      ? openBand(ctx, bandOf(period))
      : ctx.goTo('overview', { memory: { 'y.period': { from, to, name } } });
  return listRow({ title: words, key: period.qzid, onOpen: open });
}
