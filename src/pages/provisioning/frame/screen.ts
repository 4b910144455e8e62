/** Opens a yacht's provisioning on a surface and keeps it up to date. */
import './frame.css';
import type { ProvState } from '#core/provisioning/state';
import { bridge } from '#pages/kit/bridge';
import { el, fill } from '#pages/kit/el';
import { coalesced, until } from '#pages/kit/lifetime';
import { setHeadRefreshNote } from '#pages/kit/refresh-note';
import { emptyState, loadingState } from '#pages/kit/states';
import type { Surface } from '#pages/kit/surfaces';
import { toastError } from '#pages/kit/toast';
import { leaving } from '#pages/kit/unsaved';
import { pageEdition } from '#pages/navigation/edition';
import type { MountContext } from '#pages/navigation/modules';
import { nowIso } from '#shared/clock';
import type { AppFlavor } from '#shared/edition';
import { dayIn } from '#shared/written-days';
import { timeIn } from '#shared/zones';
import { chosenDepartment } from './bar';
import { isViewOnly, type ProvContext, type ProvView } from './context';
import { painter, tabsOf } from './paint';

interface ProvOpening {
  managedClientId: number;
  label: string;
  flavor: AppFlavor;
  /** A tab. */
  view?: string;
  /**
   * An order given here decides the first view, whatever tab is named.
   */
  order?: string;
  /**
   * Opens the charter, or the preference sheets if the tab named is prefs.
   */
  period?: string;
}

/** Drawing the module anew, as the head's Refresh does, must not lose the person's place. */
let last: { route: string; place: ReturnType<typeof placeOf> } | null = null;

export function mountProvisioning(surface: Surface, { mcId, label, params, origin }: MountContext): Promise<void> {
  const { view, order, period } = params;
  const opening = { managedClientId: mcId, label, flavor: pageEdition(), view, order, period };
  return renderProvisioning(surface, opening, origin === 'event');
}

/**
 * The department is left out because the bar remembers it by itself and opened takes it from
 * there.
 */
function placeOf({ view, group, q, openOrder, openPeriod, openCount }: ProvContext) {
  return { view, group, q, openOrder, openPeriod, openCount };
}

/** Answers once provisioning's home has been read. */
export async function renderProvisioning(surface: Surface, opening: ProvOpening, isAgain = false): Promise<void> {
  const page = el('div', { class: 'k-view p6' }, loadingState());
  fill(surface.root, page);
  surface.setTitle('Provisioning');
  const state = await bridge.provState(opening.managedClientId);
  // The surface may have been closed during the read; nothing may be drawn or registered on it
  // then.
  if (surface.signal.aborted) return;
  if (!state.on) {
    const text = state.why ?? 'Provisioning is not switched on for this company.';
    return fill(page, emptyState({ title: 'Provisioning', text }));
  }

  // Serves as the key for the remembered place: only an opening with the same company, label,
  // edition and parameters gets it back.
  const route = JSON.stringify(opening);
  // The order of the spreads matters: the remembered place comes second and so overrides the first
  // view and the opened records. When it does not apply, the spread adds nothing.
  const ctx: ProvContext = {
    ...opened(surface, page, opening, state),
    ...(isAgain && last?.route === route && last.place),
    // This and the helpers below look at ctx.home at each call, so they follow every new read
    // without being set again.
    ccy: () => ctx.home?.currency ?? 'EUR',
    tz: () => ctx.home?.time_zone ?? state.time_zone,
    time: (iso) => timeIn(iso, ctx.tz()),
    day: (iso) => dayIn(iso, ctx.tz()),
    reload,
    paint: () => paints.paint(),
    go(view, { order, period, count } = {}) {
      // The change of view waits inside the callback, so ctx is untouched until leaving runs it.
      leaving(page, () => {
        ctx.view = view;
        // Undefined keeps the open order while null clears it, which is why the test is not for a
        // falsy value. The same holds for period and count.
        if (order !== undefined) ctx.openOrder = order;
        if (period !== undefined) ctx.openPeriod = period;
        if (count !== undefined) ctx.openCount = count;
        // The old view is made inert before the paint starts, since its successor may need to read
        // first.
        paints.leave();
        ctx.paint();
        surface.root.scrollTop = 0;
      });
    },
    head: (head) => paints.applyHead(head),
  };
  const paints = painter(ctx);
  const read = homeReader(ctx);

  async function reload(): Promise<void> {
    // The busy mark does two jobs: homeReader reports a failure only while it is set, and
    // paintRead then paints at once instead of sparing typed text.
    page.ariaBusy = 'true';
    if (await read()) paints.paintRead();
  }

  surface.onEscape(() => stepBack(ctx));
  surface.onClose(() => {
    last = { route, place: placeOf(ctx) };
    if (!isViewOnly(ctx)) setHeadRefreshNote(null);
  });
  // The same read without the busy mark, for changes nobody asked for: a failure stays silent and
  // the new content lands sparingly.
  const follow = coalesced(async () => {
    if (await read()) paints.paintRead();
  });
  until(
    surface.signal,
    bridge.onBudgetChanged((company) => company === ctx.mcId && void follow()),
    // The footer counts the changes that were still to be shared when this was read.
    bridge.onSyncLogChanged(({ pending }) => pending === 0 && ctx.home?.pending.entries && void follow()),
  );
  for (const type of ['online', 'offline']) {
    // Going on or off line paints again without reading the home record.
    window.addEventListener(type, () => paints.paintRead(), { signal: surface.signal });
  }
  await reload();
}

function opened(s: Surface, page: HTMLElement, opening: ProvOpening, st: ProvState) {
  const { managedClientId: mcId, label, flavor, order = null, period = null } = opening;
  return {
    s,
    page,
    mcId,
    label,
    flavor,
    st,
    readOnly: isViewOnly({ flavor }),
    view: firstView(opening),
    dept: chosenDepartment(),
    group: 'all',
    q: '',
    home: null,
    readAt: null,
    openOrder: order,
    openPeriod: period,
    openCount: null,
  };
}

function firstView({ flavor, view, order, period }: ProvOpening): ProvView {
  if (order) return 'order';
  // A trip without the prefs tab opens as a charter, even if another tab was named.
  if (period) return view === 'prefs' ? 'prefs' : 'charter';
  return tabsOf({ flavor }).find(([tab]) => tab === view)?.[0] ?? 'home';
}

/**
 * Reads the home record into the context. Answers whether it is still wanted: a newer read may have overtaken it. Where
 * nobody waits for it, a failure is silent and the record stays.
 */
function homeReader(ctx: ProvContext) {
  let newest = 0;
  return async (): Promise<boolean> => {
    newest += 1;
    // Each read keeps its number. If read 1 answers after read 2 has begun, 1 no longer equals
    // newest, so its record is dropped and its caller does not paint.
    const turn = newest;
    const isWanted = () => turn === newest && !ctx.s.signal.aborted;
    try {
      const home = await bridge.provHome(ctx.mcId, ctx.dept);
      if (isWanted()) Object.assign(ctx, { home, readAt: nowIso() });
    } catch (error) {
      if (isWanted() && ctx.page.ariaBusy) {
        ctx.home = null;
        toastError(error);
      }
    }
    // A failed read that is still the newest answers true as well, so the page is painted with the
    // record it has or with null.
    return isWanted();
  };
}

/** What Escape does. */
function stepBack(ctx: ProvContext): void {
  // Steps up one level at a time: an opened count leads back to the counts first, and only a view
  // with nothing above it closes a sheet.
  if (ctx.view === 'order') ctx.go('orders');
  else if (ctx.view === 'charter') ctx.go('trips');
  else if (ctx.view === 'counts' && ctx.openCount) ctx.go('counts', { count: null });
  else if (ctx.s.kind === 'sheet') ctx.s.close();
}
