/** The tabs, and the bar under them: the year, the window, the season and the basis. */
import { seg } from '#pages/charts/switches';
import { windowControl } from '#pages/charts/window-control';
import type { NamedPeriod } from '#pages/charts/windows';
import { el } from '#pages/kit/el';
import { readStored, writeStored } from '#pages/kit/storage';
import { tabs } from '#pages/kit/tabs';
import { usualBasis } from '#shared/budget/engine/figures';
import type { Basis } from '#shared/budget/report/records';
import { WORDS_0250 } from '#shared/budget/words/screen-table';
import { unique } from '#shared/collections';
import type { CompanyKind } from '#shared/company-kind';
import type { AppFlavor } from '#shared/edition';
import { capitalize } from '#shared/text';
import { isOneOf, oneOf } from '#shared/values';
import {
  type BudgetContext,
  type BudgetView,
  hasReport,
  isRunningYear,
  isViewOnly,
  type YearContext,
} from './frame/context';
import { isZoomed, leavingView, showWindow, showYear, windowNow } from './frame/windows';
import { isFiltered, seasonChoices } from './words/seasons';

/**
 * These three views have no tab of their own. litTab gives the overview for a group or an
 * approval, while a department lights no tab.
 */
export type Tab = Exclude<BudgetView, 'group' | 'dept' | 'approval'>;

/** One choice for every company. */
const BASIS_KEY = 'tc.budget.basis.v1';
const BASES = ['paid', 'incurred'] as const;

/**
 * `notStarted` and `hasPage` matter for vessels alone; the other kinds are settled by kind and
 * flavor before either is looked at.
 */
export function tabsFor(
  kind: CompanyKind,
  flavor: AppFlavor,
  { notStarted, hasPage }: { notStarted: boolean; hasPage: (view: BudgetView) => boolean },
): Tab[] {
  if (kind !== 'vessel') {
    return kind !== 'personal' && flavor === 'thistlecomb' ? ['overview', 'lines', 'versions'] : ['overview', 'lines'];
  }
  if (notStarted) return ['overview', 'planned', 'operational', 'calendar', 'versions'];
  const cash: Tab[] = hasPage('cash') ? ['cash'] : [];
  // Where the flavor allows editing, the tab is there even without a page; a view-only flavor gets
  // it only when there is something to show.
  const maintenance: Tab[] = !isViewOnly({ flavor }) || hasPage('maintenance') ? ['maintenance'] : [];
  return ['overview', 'planned', 'operational', 'grid', 'calendar', ...cash, 'charters', 'versions', ...maintenance];
}

function litTab(view: BudgetView, offered: readonly Tab[]): BudgetView {
  if (view === 'group' || view === 'approval') return 'overview';
  // A vessel has no "lines" tab, so that view lights "planned" instead.
  return view === 'lines' && !offered.includes('lines') ? 'planned' : view;
}

export function tabBar(ctx: BudgetContext, offered: readonly Tab[]): HTMLElement {
  const lit = litTab(ctx.view, offered);
  // Overview clears the window, so the tab leads back to the whole year. The empty destination of
  // the other tabs leaves the window as it is.
  const open = (view: BudgetView) => ctx.goTo(view, view === 'overview' ? { win: null } : {});
  const items = offered.map((value) => ({ value, label: capitalize(value) }));
  const bar = tabs<BudgetView>(items, { label: 'Budget', value: lit, onChange: open, replaces: ctx.page });
  // The lit tab leads back from whatever was opened under it.
  bar.querySelector('[aria-selected="true"]')?.addEventListener('click', () => open(lit));
  return bar;
}

/**
 * `NoInfer` makes the options alone decide the type, so a current value that is not among them
 * fails to compile. With `labelled` false the bare switch is returned, which fyPills needs to
 * reach its buttons.
 */
export function segOf<Value>(
  label: string,
  options: readonly (readonly [value: Value, words: string])[],
  value: NoInfer<Value>,
  onPick: (value: Value) => void,
  labelled = true,
): HTMLElement {
  const choice = seg(label, options, value, onPick);
  return labelled ? el('div', { class: 'k-row' }, el('span', { class: 'qzc-lbl' }, label), choice) : choice;
}

/** The years on offer: those with a plan, and from last year on the one on screen, this year and the next two. */
export function offeredYears({ st: { years, currentFy }, fy }: Pick<BudgetContext, 'st' | 'fy'>): number[] {
  // With 2026 as the current year and 2025 on screen this gives 2026, 2027, 2028 and 2025. A 2023
  // on screen is dropped here and is offered only if it has a plan.
  const near = [currentFy, currentFy + 1, currentFy + 2, fy].filter((year) => year >= currentFy - 1);
  return unique([...years, ...near]).sort((first, second) => first - second);
}

export function fyPills(ctx: BudgetContext): HTMLElement {
  const years = offeredYears(ctx);
  const open = (fy: number) => {
    // Line, window, period and season belong to the year being left, so the new one starts without
    // them; group and department stay. `satisfies` catches a misspelt field, which Object.assign
    // would accept.
    Object.assign(ctx, { openLine: null, win: null, period: null, season: 'all' } satisfies Partial<BudgetContext>);
    showYear(ctx, fy);
  };
  // The fields are cleared inside `open`, not here, so nothing changes until leavingView lets the
  // step run.
  const pick = (fy: number) => leavingView(ctx, () => open(fy), fy);
  const options = years.map((year) => [year, String(year)] as const);
  const pills = segOf(WORDS_0250.window.fiscal_year, options, ctx.fy, pick, false);
  // Buttons are matched to years by position, so the options must keep the order of `years`. The
  // year on screen is never marked as lacking a plan.
  for (const [index, year] of years.entries()) {
    pills.children[index]?.classList.toggle('b2-no-plan', year !== ctx.fy && !ctx.st.years.includes(year));
  }
  return pills;
}

export function toolbar(ctx: BudgetContext): HTMLElement | null {
  const bar = (...controls: (HTMLElement | false)[]) =>
    controls.some(Boolean) ? el('div', { class: 'b2-toolbar' }, controls) : null;
  if (isOneOf(ctx.view, ['planned', 'operational', 'lines', 'approval'])) return bar(fyPills(ctx));
  if (ctx.view !== 'overview') return null;
  // With no report there is nothing to filter or zoom, but the years stay, so that the person can
  // move to another one.
  if (!hasReport(ctx)) return bar(fyPills(ctx));
  const isYear = !isZoomed(ctx);
  // Zooming in takes away both the years and the basis; the season may remain.
  const filters = [seasonSwitch(ctx), isYear && basisSwitch(ctx)];
  return bar(
    isYear && fyPills(ctx),
    // Only a running year can be zoomed: any other overview would show the year's figures under a month's heading.
    isRunningYear(ctx) && windowSwitch(ctx),
    filters.some(Boolean) && el('div', { class: 'b2-filters' }, filters),
  );
}

/** What "Period" opens: the one last chosen, else the band of today, else the next. */
function periodOnOffer({ period, ui, st: { today } }: BudgetContext): NamedPeriod | null {
  const bands = ui.bands.filter((band) => band.status !== 'cancelled');
  // Both searches take the first match, so "next" is right only while the bands are in date order.
  // With bands on 1–7 June and 20–27 June, 10 June lies in neither and gives the second.
  const band = bands.find(({ from, to }) => from <= today && today <= to) ?? bands.find(({ from }) => from > today);
  // A period already chosen wins over the bands, even over one that holds today.
  return period ?? band ?? null;
}

function windowSwitch(ctx: YearContext): HTMLElement {
  const window = windowNow(ctx);
  // Unit and grouping only change how the figures already read are laid out, so a repaint is
  // enough. A new window goes through showWindow instead.
  const choose = (choice: Partial<Pick<BudgetContext, 'unit' | 'by'>>) => {
    Object.assign(ctx, choice);
    ctx.paint();
  };
  return windowControl({
    window,
    plan: ctx.report.plan,
    today: ctx.st.today,
    period: periodOnOffer(ctx),
    onChange: (picked) => showWindow(ctx, picked),
    unit: ctx.unit,
    onUnit: window.kind === 'year' ? undefined : (unit) => choose({ unit }),
    groups: isOneOf(window.kind, ['year', 'day', 'period']) ? [] : ['group', 'bucket', 'total'],
    group: ctx.by,
    onGroup: (by) => choose({ by }),
  });
}

function seasonSwitch(ctx: YearContext): HTMLElement | false {
  const choices = seasonChoices(ctx);
  // A period has one season at most, but a filter that is on also narrows its figures.
  const isOffered = ctx.win?.kind !== 'period' || isFiltered(ctx);
  // The switch is for vessels with at least one season to choose. In a period it stays only while
  // a filter is on, so that the filter can be turned off.
  if (ctx.report.plan.kind !== 'vessel' || choices.length === 0 || !isOffered) return false;
  return segOf(WORDS_0250.seasons.label, choices, ctx.season, (season) => void showSeason(ctx, season));
}

export function showSeason(ctx: BudgetContext, season: string): Promise<void> {
  // The season is set before the read, which takes it from the context; callers can wait for the
  // result.
  ctx.season = season;
  return ctx.reload();
}

export function startingBasis(role: string | null): Basis {
  // A stored choice beats the usual basis of the role. Stored text that is not one of BASES counts
  // as no choice.
  return oneOf(readStored(BASIS_KEY), BASES) ?? usualBasis(role);
}

function basisSwitch(ctx: BudgetContext): HTMLElement {
  const options = BASES.map((basis) => [basis, WORDS_0250.window[basis]] as const);
  return segOf(WORDS_0250.window.basis, options, ctx.basis, (basis) => {
    ctx.basis = basis;
    // Stored at once, so the next budget opened starts on this basis, whichever company it belongs
    // to.
    writeStored(BASIS_KEY, basis);
    void ctx.reload();
  });
}
