/** Draws the whole screen from the context. */
import { sizedTogether } from '#pages/charts/sizing';
import { banner } from '#pages/kit/banner';
import { button } from '#pages/kit/button';
import type { Content } from '#pages/kit/el';
import { scrollPlace } from '#pages/kit/redraw/places';
import { redraw } from '#pages/kit/redraw/redraw';
import { emptyState } from '#pages/kit/states';
import { approvedTodayBanner } from './approval/previous-year';
import { carriedBanner, nextYearBanner, withoutBankBanner } from './banners';
import { firstDay } from './draft/first-day';
import { footer } from './footer';
import { type BudgetContext, type BudgetView, hasReport } from './frame/context';
import { isSetAside } from './frame/set-aside';
import { NOT_IN_THIS_BUILD, paintAside } from './frame/side-panel';
import { header } from './header';
import { type Tab, tabBar, tabsFor, toolbar } from './toolbar';
import { hasPage, noteOf, type Page, pageFor } from './views';

/**
 * Each paint settles which view can stand, fills the header and footer, redraws the body and then
 * the side panel, all from one shared context. Settling may overwrite the context's view, so it
 * has to run before the page, the tabs and the content are chosen from it. A failed read, an empty
 * year and a preview each change what the body holds.
 */
const LINE_VIEWS: readonly BudgetView[] = ['planned', 'operational', 'lines'];
/** The views that say nothing of a plan that was carried over. */
const APART_VIEWS: readonly BudgetView[] = ['dept', 'calendar', 'cash', 'versions'];
/** The views that say themselves what could not be read. */
const OWN_READS: readonly BudgetView[] = ['dept', 'cash'];

/** They scroll sideways by themselves. */
export const WIDE_TABLES = '.b2-rows, .b2-line-table, .b2-draft-lines > *';

export function paint(ctx: BudgetContext): void {
  if (ctx.s.signal.aborted || isSetAside(ctx)) return;
  settleView(ctx);
  const page = pageFor(ctx);
  const head = page?.head?.(ctx) ?? {};
  header(ctx, head);
  footer(ctx, noteOf(ctx, page), head.source);
  // The place is taken before the redraw and given back after it, because the tables named in
  // `WIDE_TABLES` keep a sideways scroll that new elements would start without.
  const returnToPlace = scrollPlace(ctx.s.root, WIDE_TABLES);
  sizedTogether(() => redraw(ctx.page, () => [ctx.deptSeat ? [] : top(ctx), content(ctx, page)].flat()));
  returnToPlace();
  paintAside(ctx);
}

/**
 * The failure is not looked at here, so a year that could not be read counts as empty too. Callers
 * to whom that matters, such as `top`, test it themselves.
 */
function isEmptyYear({ report, preview, view }: BudgetContext): boolean {
  return !report && !preview && (view === 'overview' || LINE_VIEWS.includes(view));
}

function settleView(ctx: BudgetContext): void {
  if (isEmptyYear(ctx)) ctx.view = 'overview';
  // A preview has only lines to show. A vessel on 'cash' is moved to 'planned' and any other kind
  // to 'lines', while a line view stays as it is.
  if (ctx.preview && !LINE_VIEWS.includes(ctx.view)) ctx.view = ctx.st.kind === 'vessel' ? 'planned' : 'lines';
}

function tabsOf(ctx: BudgetContext): Tab[] {
  if (isEmptyYear(ctx)) return ['overview'];
  const { report, st, flavor } = ctx;
  // Both halves must hold: with 2026 as the current year, an untouched 2027 has not started, but
  // 2026 on its first day has.
  const notStarted = (report ? report.plan.elapsed_bp === 0 : ctx.preview !== null) && ctx.fy > st.currentFy;
  return tabsFor(st.kind, flavor, { notStarted, hasPage });
}

function top(ctx: BudgetContext): (HTMLElement | null)[] {
  const approvedToday = isEmptyYear(ctx) && !ctx.failure ? approvedTodayBanner(ctx) : null;
  return [nextYearBanner(ctx), approvedToday, tabBar(ctx, tabsOf(ctx)), toolbar(ctx), failureBanner(ctx)];
}

/** A toast goes away, and a year that could not be read must not pass for one without a budget. */
function failureBanner({ failure, fy, reload }: BudgetContext): HTMLElement | null {
  if (!failure) return null;
  const actions = button('Try again', { onClick: reload });
  return banner({ tone: 'bad', title: `Budget ${fy} could not be read`, text: failure, actions });
}

function content(ctx: BudgetContext, page: Page | undefined): Content {
  // This must come before the first-day check, or a year that failed to load would be offered as
  // one that has no budget yet.
  if (ctx.failure && !ctx.preview && !OWN_READS.includes(ctx.view)) return null;
  if (!page && !ctx.report && !ctx.preview && !ctx.deptSeat) return firstDay(ctx);
  const isOfYear = hasReport(ctx) && !ctx.preview && !APART_VIEWS.includes(ctx.view);
  return [
    isOfYear && carriedBanner(ctx),
    isOfYear && withoutBankBanner(ctx),
    page ? page.draw(ctx) : emptyState({ text: NOT_IN_THIS_BUILD }),
  ].flat();
}
