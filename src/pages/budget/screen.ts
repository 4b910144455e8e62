/** Opens the budget on a surface and keeps it up to date. */
import './frame/frame.css';
import './parts/parts.css';
import { followMoney } from '#pages/companies/money-news';
import { bridge } from '#pages/kit/bridge';
import { el, fill } from '#pages/kit/el';
import { coalesced, until } from '#pages/kit/lifetime';
import { sparingTypedText } from '#pages/kit/redraw/unasked';
import { setHeadRefreshNote } from '#pages/kit/refresh-note';
import { loadingState } from '#pages/kit/states';
import type { Surface } from '#pages/kit/surfaces';
import { region } from '#pages/navigation/frame';
import { openBanking } from '#pages/navigation/ledger-link';
import type { AppFlavor } from '#shared/edition';
import { integerOrNull, oneOf } from '#shared/values';
import { openShownCosts } from './charter/weeks/costs-sheet';
import {
  BUDGET_VIEWS,
  type BudgetContext,
  type BudgetState,
  type Destination,
  hasReport,
  isViewOnly,
} from './frame/context';
import { back, isSetAside } from './frame/set-aside';
import { closeAside, isAsideOpen, leavingAside } from './frame/side-panel';
import { isZoomed, leavingView, seasonOnScreen, showYear } from './frame/windows';
import { toggleLine } from './lines/saving';
import { paint, WIDE_TABLES } from './paint';
import { yearReader } from './reload';
import { startingBasis } from './toolbar';
import { FLOWS, SLOTS } from './views';

/**
 * A missing or unknown `view` becomes the overview and a missing `fy` the current year. The raw
 * values also count: with the client id they form the key by which a redrawn screen finds its last
 * place again.
 */
export interface BudgetOpening {
  managedClientId: number;
  clientLabel: string;
  flavor: AppFlavor;
  state: BudgetState;
  view?: string;
  fy?: number;
  dept?: string;
  /** The charter that the Charters tab shows first. */
  charter?: string;
  /** Opens what that charter's advance pays. */
  costs?: boolean;
  /** The module is drawn anew where the person is, as after the head's Refresh. */
  isRedrawn?: boolean;
}

/** Where the person was when the screen was last closed, for one that is drawn anew: it must not move them to another year. */
let left: { route: string; place: Partial<BudgetContext> } | null = null;

/** Up to this width the side panel lies under the page. */
const NARROW = '(width <= 860px)';

/** Answers once the year has been read and painted. */
export async function renderBudgetV2(surface: Surface, opening: BudgetOpening): Promise<void> {
  const page = el('div', { class: 'k-view b2' }, loadingState());
  fill(surface.root, page);
  // `read` is declared one line further down, so the callback names it before it exists. That
  // works because nothing calls `reload` until both constants are set; a call inside newContext
  // would throw.
  const ctx = newContext(surface, page, opening, () => read(true));
  const read = yearReader(ctx, sparingTypedText(page, ctx.paint));
  const { managedClientId, view, fy, dept, isRedrawn } = opening;
  // The key is what was asked for, not where the person went afterwards, so the same opening gives
  // the same key again. Absent parts become null: client 7 on "lines" gives [7,"lines",null,null].
  const route = JSON.stringify([managedClientId, view, fy, dept]);
  if (isRedrawn && !ctx.deptSeat && left?.route === route) Object.assign(ctx, left.place);

  surface.onEscape(() => stepBack(ctx));
  // The place is taken before the panel is closed, so that it holds `aside` as it stood on screen.
  surface.onClose(() => {
    left = { route, place: placeOf(ctx) };
    closeAside(ctx);
    if (!isViewOnly(ctx)) setHeadRefreshNote(null);
  });
  // Proposing, approving and moving answer before their entries have come back through the log.
  const follow = coalesced(() => read(false));
  // Each listener tests before it reads: a change to another company, a log with entries still
  // pending, or a report that was read with none pending starts nothing.
  until(
    surface.signal,
    bridge.onBudgetChanged((company) => company === ctx.mcId && void follow()),
    // The footer counts the changes that were still to be shared when the year was read.
    bridge.onSyncLogChanged(({ pending }) => pending === 0 && ctx.report?.pending.entries && void follow()),
  );
  followMoney(ctx.mcId, surface.signal, follow);
  // The listeners above are in place before this first read, so a change that arrives while it
  // runs still calls `follow`.
  await ctx.reload();
  if (!hasReport(ctx)) return;
  // `aside` starts as null and is filled when a place was put back; calling it then opens that
  // panel again on the new page.
  await ctx.aside?.(ctx);
  // Skipped on a redraw, or each Refresh would reopen a sheet the person may have closed.
  if (opening.costs && !isRedrawn) await openShownCosts(ctx);
}

function newContext(s: Surface, page: HTMLElement, opening: BudgetOpening, reload: () => Promise<void>): BudgetContext {
  const { managedClientId: mcId, clientLabel: label, flavor, state: st, dept = null } = opening;
  // A named department alone does not make a seat: someone who can read the budget merely starts
  // with that department chosen. A seat is held to the department view and is read-only.
  const deptSeat = dept !== null && !st.can.read;
  const baseCrumb = s.kind === 'window' ? (region('tc-crumb').textContent.split(' › ')[0] ?? '') : '';
  const ctx: BudgetContext = {
    s,
    page,
    mcId,
    label,
    flavor,
    st,
    readOnly: isViewOnly({ flavor }) || !st.can.edit || deptSeat,
    deptSeat,
    flows: FLOWS,
    slots: SLOTS,
    fy: integerOrNull(opening.fy) ?? st.currentFy,
    view: deptSeat ? 'dept' : (oneOf(opening.view, BUDGET_VIEWS) ?? 'overview'),
    season: 'all',
    basis: startingBasis(st.role),
    compare: false,
    openLine: null,
    dept,
    group: null,
    win: null,
    unit: null,
    by: 'group',
    measure: 'projected',
    period: null,
    preview: null,
    aside: null,
    ui: { baseCrumb, bands: [], charter: opening.charter },
    report: null,
    failure: null,
    detail: null,
    next: null,
    marketRates: null,
    readAt: null,
    reads: 0,
    charters: null,
    facts: null,
    people: {},
    // Worked out at each call, so it follows the report once that is read. Before that the
    // preview's plan decides, then EUR.
    ccy: () => (ctx.report?.plan ?? ctx.preview?.plan.body)?.currency ?? 'EUR',
    reload,
    paint: () => paint(ctx),
    go: (view) => ctx.goTo(view),
    goTo(view, destination = {}) {
      const step = () => {
        // The season must be taken before the view changes. Asked for only afterwards, both
        // answers would be the same and arrive would never see that the figures need another read.
        const season = seasonOnScreen(ctx);
        ctx.view = view;
        arrive(ctx, destination, seasonOnScreen(ctx) === season);
      };
      leavingView(ctx, step, destination.fy);
    },
    toLedger(filter) {
      if (s.kind === 'sheet') s.close();
      openBanking(mcId, { filter });
    },
  };
  return ctx;
}

/**
 * The basis is not kept here, because startingBasis finds it in storage. An open line is not kept
 * either.
 */
function placeOf({ fy, view, season, win, unit, period, group, dept, aside }: BudgetContext): Partial<BudgetContext> {
  return { fy, view, season, win, unit, period, group, dept, aside };
}

/**
 * An absent `line` closes the open one, but an absent `group`, `dept` or `win` leaves the present
 * value; null is what clears those.
 */
function arrive(
  ctx: BudgetContext,
  { line = null, group, dept, win, fy = ctx.fy, memory }: Destination,
  isSameSeason: boolean,
): void {
  const { baseCrumb, bands, nextAsk, dept: deptAnswer, deptError } = ctx.ui;
  // Anything in `ui` not named here is dropped on arrival, such as the charter to show first,
  // unless `memory` brings it. `memory` comes last, so it wins.
  ctx.ui = { baseCrumb, bands, nextAsk, dept: deptAnswer, deptError, ...memory };
  ctx.openLine = line;
  if (group !== undefined) ctx.group = group;
  if (dept !== undefined && !ctx.deptSeat) ctx.dept = dept;
  if (win !== undefined) ctx.win = win;
  for (const part of [ctx.s.root, ...ctx.page.querySelectorAll(WIDE_TABLES)]) part.scrollTo(0, 0);
  // A window belongs to its year, so another year clears it, even one set two steps above.
  if (fy !== ctx.fy) ctx.win = null;
  if (fy === ctx.fy && !isSameSeason) void ctx.reload();
  else showYear(ctx, fy);
}

/** What Escape does. */
function stepBack(ctx: BudgetContext): void {
  // One press takes one step, and the first case that fits wins, so the order runs from what lies
  // on top to the screen itself. A window is not closed by Escape.
  if (isSetAside(ctx)) {
    back(ctx);
  } else if (isAsideOpen(ctx) && matchMedia(NARROW).matches) {
    // At 800 pixels wide Escape closes the panel; at 1000 it passes over the open panel and tries
    // the cases below.
    leavingAside(ctx, () => closeAside(ctx));
  } else if (ctx.openLine) {
    toggleLine(ctx, ctx.openLine);
  } else if (ctx.view === 'overview' && isZoomed(ctx)) {
    ctx.win = null;
    ctx.unit = null;
    ctx.paint();
  } else if (ctx.view === 'group' && !ctx.deptSeat) {
    ctx.go('overview');
  } else if (ctx.s.kind === 'sheet') {
    ctx.s.close();
  }
}
