/** The window's head: title, chips, crumbs and actions. */
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Child, el, fill } from '#pages/kit/el';
import { redraw } from '#pages/kit/redraw/redraw';
import { muted } from '#pages/kit/text';
import type { Tone } from '#pages/kit/tone';
import { SERVICE_NAME } from '#shared/addresses';
import { moneyEditable } from '#shared/budget/plan/bodies';
import type { PlanStatus } from '#shared/budget/plan/records';
import { span0250, word0250 } from '#shared/budget/words/screen-formats';
import { capitalize } from '#shared/text';
import { dayLong, monthName } from '#shared/written-days';
import {
  type BudgetContext,
  type BudgetView,
  type Head,
  hasReport,
  isOver,
  isViewOnly,
  type YearContext,
} from './frame/context';
import { isArriving, whenRead } from './frame/kept-reads';
import { openAside } from './frame/side-panel';
import { ownerName } from './words/people';
import { isFiltered, offWindowWords, seasonLabel, seasonSpans, seasonsNamed } from './words/seasons';
import { statusWords } from './words/sentences';

/**
 * A status with no entry here gives statusChip an undefined tone, so its chip is drawn without one
 * of its own.
 */
const STATUS_TONES: Partial<Record<PlanStatus, Tone>> = { approved: 'ok', proposed: 'warn' };
/**
 * planActions looks here only once the plan is known to be approved. In any other view an approved
 * plan offers neither a move nor a revision.
 */
const MOVE_VIEWS: readonly BudgetView[] = ['overview', 'planned', 'operational', 'lines', 'grid'];

/**
 * Each part of `head` replaces its default separately, and only null or undefined falls through.
 * An empty `actions` list, as revisingHead gives, therefore leaves the head without buttons, while
 * a missing one brings the default actions once there is a report.
 */
export function header(ctx: BudgetContext, head: Head): void {
  const { s, ui } = ctx;
  const chips = head.chips ?? [statusChip(ctx), secondChip(ctx)];
  // Without a base crumb this trail would open with a bare separator, but the label below is then
  // undefined and the trail goes unused.
  const trail = [ui.baseCrumb, ...(head.crumbs ?? defaultCrumbs(ctx))].join(' › ');
  s.setTitle(head.title ?? defaultTitle(ctx));
  s.setHeader?.({ label: ui.baseCrumb ? trail : undefined, chips: [...chips, head.sub && muted(head.sub)] });
  redraw(s.actions, () => head.actions ?? (hasReport(ctx) && defaultActions(ctx)));
}

/**
 * A named period on the overview takes the title whatever the year is. Otherwise the year is
 * written only when it isn't the current one: with 2025 current, 2025 reads "Budget" and 2026
 * reads "Budget 2026".
 */
function defaultTitle({ view, win, fy, st }: BudgetContext): string {
  if (view === 'overview' && win?.kind === 'period' && win.name) return `${win.name} · ${span0250(win.from, win.to)}`;
  return fy === st.currentFy ? 'Budget' : `Budget ${fy}`;
}

/**
 * The span is handed back at once and `draw` fills it in place, so its chip can change from "Not
 * known yet" to "No budget yet" without the head being built again.
 */
function missingChip(ctx: BudgetContext): HTMLElement {
  const place = el('span');
  const draw = (isComing: boolean) => fill(place, chip(isComing ? 'Not known yet' : 'No budget yet'));
  whenRead(ctx, place, isArriving(ctx), draw, el('span'));
  return place;
}

/**
 * With no report, a failure or a department error leaves the chip out, because "No budget yet"
 * would claim something that wasn't read. A carried plan gets the warning tone whatever its status
 * is.
 */
export function statusChip(ctx: BudgetContext): HTMLElement | null {
  const { report, failure, ui } = ctx;
  if (!report) return (failure ?? ui.deptError) ? null : missingChip(ctx);
  const { plan } = report;
  if (!plan.carried) return chip(statusWords(plan), STATUS_TONES[plan.status], { dot: true });
  const title = `The Budget beta’s plan, shown as v2 until ${SERVICE_NAME} has carried it over`;
  return chip(`${statusWords(plan)} · from the beta`, 'warn', { title });
}

/**
 * The first match wins. The plan's status comes before the view, so a proposed plan shows whom it
 * waits for on every view, while the season chips appear on the overview only. A draft without
 * asked changes, or a revision without an approved version, falls through to the seasons.
 */
export function secondChip(ctx: BudgetContext): HTMLElement | null {
  if (!ctx.report) return null;
  const { status, changes_asked, approved_version } = ctx.report.plan;
  if (status === 'proposed') return chip(`Waiting for ${ownerName(ctx)}`, 'warn');
  if (status === 'draft' && changes_asked) return chip(capitalize(`${ownerName(ctx)} asked for changes`), 'warn');
  if (status === 'revising' && approved_version) return chip(`was Approved v${approved_version}`);
  if (ctx.view !== 'overview') return null;
  if (ctx.season === 'off') return chip(`Off-season · ${offWindowWords(ctx)}`);
  const seasons = seasonsNamed(ctx);
  return seasons.length > 0 ? chip(`${seasonLabel(ctx)} · ${seasonSpans(seasons)}`) : null;
}

/**
 * Views that have no case of their own, such as `approval`, end at the default with the single
 * crumb "Budget".
 */
export function defaultCrumbs(ctx: BudgetContext): string[] {
  const { view, fy, st } = ctx;
  const year = `Budget ${fy}`;
  switch (view) {
    case 'overview':
      return overviewCrumbs(ctx, year);
    case 'planned':
    case 'operational':
    case 'lines':
      return [year, capitalize(view)];
    case 'grid':
      return ctx.ui['grid.mode'] === 'day' ? [year, 'Grid', 'Day × week'] : [year, 'Grid'];
    case 'calendar':
    case 'cash':
    case 'charters':
    case 'maintenance':
      return ['Budget', capitalize(view)];
    case 'versions':
      return [fy === st.currentFy ? 'Budget' : year, 'Versions'];
    default:
      return ['Budget'];
  }
}

/**
 * A whole year counts the same whether `win` is null or of kind `year`. There a season filter
 * takes the place of the year in the crumbs; a narrower window keeps the year as its first crumb.
 */
function overviewCrumbs(ctx: BudgetContext, year: string): string[] {
  const { win } = ctx;
  if (!win || win.kind === 'year') {
    if (isFiltered(ctx)) return ['Budget', seasonLabel(ctx)];
    return ctx.fy === ctx.st.currentFy ? [year] : ['Budget', year];
  }
  switch (win.kind) {
    case 'period':
      return [year, monthName(win.from), `${win.name ?? 'Period'} · ${span0250(win.from, win.to)}`];
    case 'day':
      return [year, dayLong(win.from)];
    case 'month':
      return [year, monthName(win.from)];
    default:
      // The limit of 1 keeps only what stands before the first separator: a heading "A · B" adds
      // the one crumb "A".
      return [year, ...win.heading.split(' · ', 1)];
  }
}

/**
 * Entries may be false or undefined, as the comparison is when it doesn't apply and the slots are
 * when nobody fills them. Comparing needs a plan that isn't approved and at least one line with a
 * market range.
 */
export function defaultActions(ctx: YearContext): Child[] {
  const { plan, lines } = ctx.report;
  if (ctx.view !== 'overview') return planActions(ctx);
  const canCompare = plan.status !== 'approved' && lines.some((line) => line.market);
  return [canCompare && compareToggle(ctx), ...planActions(ctx), ctx.slots.ownerReport?.(ctx), ctx.slots.export?.(ctx)];
}

/**
 * The pressed state is read from `ctx.compare` when the button is built, so the click must change
 * the flag before it paints.
 */
function compareToggle(ctx: BudgetContext): HTMLElement {
  const onClick = () => {
    ctx.compare = !ctx.compare;
    ctx.paint();
  };
  return button('Compare with market', { onClick, attributes: { 'aria-pressed': String(ctx.compare) } });
}

function planActions(ctx: YearContext): Child[] {
  const { status, carried } = ctx.report.plan;
  if (ctx.readOnly || carried) return [];
  // Editable money is tested before the approved status. Such a plan gets one button, and every
  // editable status but `draft` is worded as a revision.
  if (moneyEditable(ctx.report.plan)) {
    const label = status === 'draft' ? 'Propose to the owner…' : 'Propose the revision…';
    return [button(label, { kind: 'primary', onClick: () => openAside(ctx, { kind: 'propose' }) })];
  }
  if (status !== 'approved' || isOver(ctx) || isViewOnly(ctx) || !MOVE_VIEWS.includes(ctx.view)) return [];
  // Moving money is offered in all of MOVE_VIEWS, revising only on the overview and the grid. On
  // `lines` the second entry is false.
  return [
    button(word0250('scope.move_money'), { onClick: () => openAside(ctx, { kind: 'move', from: ctx.openLine }) }),
    ['overview', 'grid'].includes(ctx.view) && button('Revise…', { onClick: () => openAside(ctx, { kind: 'revise' }) }),
  ];
}

/** The head of the revising page, which has its own buttons. */
export function revisingHead(ctx: YearContext): Head {
  const revising = statusWords(ctx.report.plan);
  // The second chip is asked for only with an approved version. Without one, secondChip would fall
  // through to its season chips, which don't belong beside a revision.
  const chips = [chip(revising, 'warn', { dot: true }), ctx.report.plan.approved_version ? secondChip(ctx) : null];
  return { title: 'Budget', crumbs: ['Budget', revising], chips, actions: [] };
}
