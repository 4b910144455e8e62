/** The span of days on screen, and the ways to a narrower one. */
import type { Band } from '#pages/charts/geometry/budget';
import { type TimeWindow, windowOf, zoomIn } from '#pages/charts/windows';
import { leaving } from '#pages/kit/unsaved';
import type { ReportPlan } from '#shared/budget/report/records';
import { makeDay } from '#shared/days';
import type { BudgetContext, BudgetView, SeriesView, YearContext } from './context';
import { closeAside, leavingAside } from './side-panel';

export function yearWindow(plan: Pick<ReportPlan, 'fiscal_year' | 'start_month'>): TimeWindow {
  return windowOf('year', makeDay(plan.fiscal_year, plan.start_month, 1), plan);
}

export function windowNow(ctx: YearContext): TimeWindow {
  return ctx.win ?? yearWindow(ctx.report.plan);
}

export function isZoomed({ win }: Pick<BudgetContext, 'win'>): boolean {
  return win !== null && win.kind !== 'year';
}

const WHOLE_YEAR_VIEWS: readonly BudgetView[] = ['planned', 'operational', 'lines', 'versions', 'approval'];

/** The season filter stands over the overview. Where a budget is worked out and decided, its lines are the whole year's. */
export function seasonOnScreen({ view, season }: Pick<BudgetContext, 'view' | 'season'>): string {
  return WHOLE_YEAR_VIEWS.includes(view) ? 'all' : season;
}

/**
 * Takes a step to another view or year, unless the person wants to stay with what they have typed. The side panel stays open, but what
 * it asks belongs to its year.
 */
export function leavingView(ctx: BudgetContext, step: () => void, fy = ctx.fy): void {
  leaving(ctx.page, () => (fy === ctx.fy ? step() : leavingAside(ctx, step)));
}

/** Paints the year that is on screen; any other is read first. */
export function showYear(ctx: BudgetContext, fy: number): void {
  const isRead = fy === ctx.fy;
  // What the side panel asks, and the draft that it previews, belong to the year that is being left.
  if (!isRead) closeAside(ctx);
  ctx.fy = fy;
  if (isRead) ctx.paint();
  else void ctx.reload();
}

/** Shows a window with its own bar unit. One that lies in another fiscal year opens that year. */
export function showWindow(ctx: BudgetContext, window: TimeWindow): void {
  ctx.win = window.kind === 'year' ? null : window;
  ctx.unit = null;
  showYear(ctx, window.fy);
}

/** Zooms into one bucket of a chart. */
export function zoomTo(ctx: YearContext, view: Pick<SeriesView, 'buckets'>, index: number): void {
  const bucket = view.buckets[index];
  const narrower = bucket && zoomIn(windowNow(ctx), bucket, ctx.report.plan);
  // A week that straddles the new year is opened in the year of the bar that was picked.
  if (narrower) showWindow(ctx, { ...narrower, fy: bucket.plan_fy ?? ctx.fy });
}

/** Opens the overview on the days of a calendar band. */
export function openBand(ctx: YearContext, { from, to, name }: Band): void {
  ctx.period = { from, to, name };
  ctx.unit = null;
  const window = windowOf('period', from, ctx.report.plan, { period: ctx.period });
  ctx.goTo('overview', { win: { ...window, fy: ctx.fy } });
}
