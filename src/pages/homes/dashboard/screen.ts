/** A company's Overview: a grid of widgets that each person arranges for themselves. */
import './dashboard.css';
import { Plus } from 'lucide';
import type { DashboardSummary } from '#core/homes/dashboard/records';
import { sizedTogether } from '#pages/charts/sizing';
import { accessFor, effectiveAbilities } from '#pages/companies/access';
import { followMoney } from '#pages/companies/money-news';
import { bridge } from '#pages/kit/bridge';
import { el, fill } from '#pages/kit/el';
import { icon } from '#pages/kit/icon';
import { page } from '#pages/kit/layout';
import { coalesced, debounced, until } from '#pages/kit/lifetime';
import { repaint } from '#pages/kit/redraw/repaint';
import { loadingState } from '#pages/kit/states';
import type { Surface } from '#pages/kit/surfaces';
import { toastError } from '#pages/kit/toast';
import { isViewOnlyEdition } from '#pages/navigation/edition';
import type { MountContext } from '#pages/navigation/modules';
import { owedModel } from '#pages/payments/owed';
import { ask } from '#pages/payments/personal';
import { onSyncOverview } from '#pages/sync/feed';
import { vaultStrip } from '#pages/sync/vault-strip';
import { followArrivals } from '../frame/arrivals';
import { onLongPress, wireDragging } from './drag';
import { type LayoutEditor, layoutEditor } from './editor';
import { followRecords, readSummary, unreadable, viewOf } from './facts';
import { editCell, keepingFocus, widgetFrame } from './frame';
import { dashboardHeader } from './header';
import { kindPrompts } from './kind-prompts';
import { loneSmalls, widgetOf } from './layout';
import { widgetShelf } from './shelf';
import { type DashboardView, kindKeyOf } from './view';

const LAYOUT = 'dashboard_layout';
const LAST = 'last';
const EVENTS = 6;
const RELOAD_AFTER_MS = 250;

export async function mountOverview(surface: Surface, { mcId, label, signal }: MountContext): Promise<void> {
  let summary: DashboardSummary | null = null;
  // Kept between loads, so a repaint shows the last known answers while `readOwed` and
  // `readOrders` fetch new ones.
  const more: Pick<DashboardView, 'events' | 'owed' | 'orders'> = { events: [], owed: null, orders: null };
  let isPaintDue = false;
  /** Changes when an edit ends and when it is stored. What was read before tells of the earlier layout. */
  let edition = 0;

  // `paint` is hoisted, but it reads `drag` and `grid`, which are declared below. That works
  // because `layoutEditor` only keeps the function; a call before those lines have run would
  // throw.
  const editor = layoutEditor(paint);
  const shelf = widgetShelf(editor);
  const paintHeader = dashboardHeader(surface, { editor, done });
  const prompts = el('div');
  const grid = el('div', { class: 'db-grid' });
  // Once a drag no longer holds paints back, this callback makes up for one that was put off, and
  // does nothing if none was.
  const drag = wireDragging(grid, editor, signal, () => isPaintDue && paint());
  const reload = debounced(signal, RELOAD_AFTER_MS, () => load().then(paint));
  const strip = vaultStrip(mcId, reload);

  const load = coalesced(async () => {
    // Remembered before the reads begin, to be compared after them. A load that starts at 0 and
    // ends after "Done" has made it 1 is dropped and read again, or it would put the earlier
    // layout back on screen.
    const asked = edition;
    // Events and layouts fall back to empty lists, so a failure there costs one widget's news or
    // the own arrangement, not the whole screen.
    const [d, events, layouts] = await Promise.all([
      readSummary(mcId),
      bridge.networkEvents(mcId, { limit: EVENTS }).catch(() => []),
      bridge.recordsList(mcId, LAYOUT).catch(() => []),
    ]);
    if (signal.aborted) return;
    if (asked !== edition) return reload();
    // A failed read is stored as null too, and `paint` then shows the unreadable state. The editor
    // is left as it was, with its layout and any edit under way.
    summary = d;
    more.events = events;
    if (!d) return;
    // Neither of these is awaited, so slow answers do not hold up the first paint. Each redraws
    // its own widget when it arrives.
    if (d.profile.entityType === 'personal' && !isViewOnlyEdition()) void readOwed();
    if (d.profile.entityType === 'vessel') void readOrders();
    const grant = accessFor(mcId);
    // The editor must receive this before the next `paint`, which takes its tiles from the
    // editor's layout. Without a grant the abilities are null, and no widget is left out for want
    // of one.
    editor.receive(kindKeyOf(d.profile.entityType), layouts[0]?.body ?? null, grant && effectiveAbilities(grant));
  });

  async function readOwed(): Promise<void> {
    const answer = await ask('owedToMe', owedModel);
    more.owed = answer.ok ? { model: answer.v, words: null } : { model: null, words: answer.words };
    paintWidget('owed');
  }

  async function readOrders(): Promise<void> {
    const orders = await bridge.provWaiting(mcId).catch(() => null);
    // Each answer is a new object, so the contents are compared as JSON. An unchanged answer does
    // not redraw the widget.
    if (JSON.stringify(orders) === JSON.stringify(more.orders)) return;
    more.orders = orders;
    paintWidget('needs');
  }

  /** What is under the pointer stays in place while a widget is dragged. */
  function paint(): void {
    if (signal.aborted) return;
    // Set at each call, so it is cleared as soon as a paint goes through. Several paints during
    // one drag become a single one afterwards.
    isPaintDue = drag.isDragging();
    if (isPaintDue) return;
    if (!summary) {
      surface.setTitle(label);
      fill(surface.root, unreadable());
      return;
    }
    const view = viewOf(mcId, summary, more);
    paintHeader(view);
    repaint(prompts, kindPrompts(view, reload));
    // The page is put together only when the grid is not in it, as after the loading or the
    // unreadable state. Otherwise the tiles alone are replaced, and the strip and prompts stay in
    // place.
    const place = () => {
      fill(grid, tiles(view, editor));
      if (!surface.root.contains(grid)) fill(surface.root, page({}, strip.el, prompts, grid));
    };
    // `keepingFocus` is outermost, because it has to note the focused control before `place`
    // removes the old tiles.
    keepingFocus(grid, () => sizedTogether(place));
    grid.toggleAttribute('data-unsaved', editor.isEditing);
    if (editor.isEditing) shelf.paint();
    else shelf.close();
  }

  /** For news of one widget alone. To draw the others' charts anew takes as long as to open the screen. */
  function paintWidget(id: string): void {
    if (!summary || signal.aborted) return;
    const shown = grid.querySelector(`[data-widget="${id}"]`);
    // During an edit no tile is found, so nothing is redrawn alone: a bare frame would replace the
    // cell and its strip. The news is already in `more` and shows at the next full paint.
    const [tile] = editor.isEditing ? [] : widgetsOf(editor).filter(({ widget }) => widget.id === id);
    if (!shown || !tile) return;
    const drawn = widgetFrame(viewOf(mcId, summary, more), tile.widget, tile.placed.size);
    // `data-lone` depends on the neighbours and is set by `tiles`, not by `widgetFrame`. Unless it
    // is carried over, a lone small widget would shrink to half the grid.
    drawn.toggleAttribute('data-lone', shown.hasAttribute('data-lone'));
    keepingFocus(grid, () => shown.replaceWith(drawn));
  }

  function paintSync(): void {
    if (!summary || signal.aborted) return;
    paintHeader(viewOf(mcId, summary, more));
    paintWidget('network');
  }

  // The edit ends on screen before the save is answered. `edition` goes up twice: first to drop
  // reads begun before "Done", then to drop those begun while the save was under way. A failed
  // save leaves the new layout on screen and shows a toast.
  async function done(): Promise<void> {
    edition += 1;
    const { body, opened } = editor.finish();
    try {
      const stored = await bridge.recordsSave(mcId, LAYOUT, { body, opened });
      edition += 1;
      editor.saved(stored.body);
      paint();
    } catch (error) {
      toastError(error, 'Could not save the layout');
    }
  }

  fill(surface.root, loadingState('Reading the company…'));
  until(signal, strip.dispose, shelf.close);
  surface.onEscape(editor.cancel);
  // A copy that is only read has no "Done" to end an edit with.
  onLongPress(grid, signal, () => !editor.isEditing && !grid.closest('.tc-view'), editor.start);
  // The first load and paint come before the listeners below, so their news always finds a screen
  // that has been painted once.
  await load();
  paint();
  followRecords(mcId, signal, (kind) => {
    // Layout news is ignored during an edit. Other kinds still reload, and `receive` then leaves
    // the layout being edited as it is.
    if (kind !== LAYOUT || !editor.isEditing) reload();
  });
  followMoney(mcId, signal, reload);
  followArrivals(surface.root, signal, async () => {
    // Arrivals matter only while the company is still coming in; after that they cause no reload.
    if (summary?.isArriving) reload();
  });
  until(signal, onSyncOverview(paintSync));
}

function widgetsOf(editor: LayoutEditor) {
  // The layout can hold more than is drawn. If the kind or abilities change during an edit,
  // `receive` keeps the layout, and a widget no longer offered is skipped here without being
  // removed.
  return editor.layout.flatMap((placed) => {
    const widget = widgetOf(placed.id);
    return widget && editor.offers(widget) ? { widget, placed } : [];
  });
}

/** The last tile is a small one: the way to more widgets or, while the layout is edited, a place to drop them. */
function tiles(view: DashboardView, editor: LayoutEditor): HTMLElement[] {
  const shown = widgetsOf(editor);
  const drawn = shown.map(({ widget, placed }) =>
    editor.isEditing ? editCell(view, widget, placed, editor) : widgetFrame(view, widget, placed.size),
  );
  const last = editor.isEditing ? el('div', { class: 'db-slot' }, 'Drop a widget here') : addTile(editor.start);
  // The last tile is small and takes part in the pairing. With sizes l, s the small widget shares
  // its row with the last tile and neither is lone; with s, s, l the two pair up and the last tile
  // is lone.
  const lone = loneSmalls([...shown.map(({ placed }) => placed), { id: LAST, size: 's' }]);
  // The last tile has no `data-widget`, so it is looked up as `LAST`. `toggleAttribute` is given a
  // boolean, so it also clears a mark that no longer holds.
  for (const tile of [...drawn, last]) tile.toggleAttribute('data-lone', lone.has(tile.dataset.widget ?? LAST));
  return [...drawn, last];
}

function addTile(onClick: () => void): HTMLElement {
  const tile = el('button', { type: 'button', class: 'db-add tc-widget-edit' }, icon(Plus), 'Add a widget');
  tile.addEventListener('click', onClick);
  return tile;
}
