/** To Pay for a company with a budget: its bills with their order and their budget line in view, decided one by one. */
import '../../to-pay.css';
import { Plus } from 'lucide';
import { followMoney } from '#pages/companies/money-news';
import { orMeanwhile, orNull, orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { acceptDrops } from '#pages/kit/drop-zone';
import { type Content, el, fill } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { coalesced, onReturn, until } from '#pages/kit/lifetime';
import { list, listRow } from '#pages/kit/list';
import { onPageEvent } from '#pages/kit/page-events';
import { repaint } from '#pages/kit/redraw/repaint';
import { setHeadRefreshNote } from '#pages/kit/refresh-note';
import { openSheet } from '#pages/kit/sheets';
import { sheetCard } from '#pages/kit/sheets/card';
import { emptyState, failedState, loadingState } from '#pages/kit/states';
import type { Surface } from '#pages/kit/surfaces';
import { toast } from '#pages/kit/toast';
import { addBills, pathsOf } from '../../add-files';
import { startAct } from '../flows';
import type { Bill } from '../models/records';
import { paintLinks, paintOrder } from '../order-pages';
import { paintSupplier } from '../supplier-page';
import { paintBill } from './bill';
import { greetOwner, paintDone } from './done';
import { paintList } from './list';
import { billIn, type Live, leavePlace, liveView, newScreen, type Screen, type ToPayOptions } from './state';

export async function renderToPayDecisions(surface: Surface, options: ToPayOptions): Promise<void> {
  const screen = newScreen(surface, options, {
    reload: coalesced(() => load(screen)),
    paint: () => paint(screen),
    start: (bill, act) => startAct(screen, bill, act),
  });
  const { done, main, aside } = screen.slots;
  surface.setTitle('To Pay');
  fill(surface.actions, headActions(screen));
  fill(surface.root, el('div', { class: 'tp-screen' }, done, main, aside));
  fill(main, loadingState('Reading To Pay…'));
  // The bill has the focus once it is chosen; the next one is reached from its row.
  surface.onEscape(() => {
    if (aside.contains(document.activeElement)) main.querySelector<HTMLElement>('[aria-current]')?.focus();
  });
  acceptDrops(main, (files) => addFiles(screen, pathsOf(files), 'drop'));
  const follow = () => {
    if (!screen.busy) void screen.reload();
  };
  until(
    screen.signal,
    bridge.onBillsChanged((company) => company === screen.mcId && follow()),
    // What a bill's document is matched to has paid it.
    bridge.onReconcileChanged((company) => company === screen.mcId && follow()),
    // The order of a bill may speak against it, once it is cancelled.
    bridge.onBudgetChanged((company) => company === screen.mcId && follow()),
    onPageEvent('quendrill:settings-changed', follow),
    // The rest of a bill is paid beside it, which the service doesn't hear of.
    onPageEvent('quendrill:payment-executed', follow),
    onPageEvent('quendrill:payments-changed', follow),
  );
  // A payment's category tells the budget line of its bill.
  followMoney(screen.mcId, screen.signal, follow);
  until(screen.signal, () => {
    setHeadRefreshNote(null);
    leavePlace(screen);
  });
  onReturn(screen.signal, follow);
  await screen.reload();
  if (options.bill) main.querySelector('[aria-current]')?.scrollIntoView({ block: 'center' });
}

function headActions(screen: Screen): Content {
  const addBill = async () => addFiles(screen, await bridge.billPickFiles('Add a bill'), 'upload');
  return [
    button('Add a bill', { icon: Plus, onClick: addBill }),
    button('More…', {
      title: 'Payment requests, the orders waiting for their bill, and closed bills',
      onClick: () => openMore(screen),
    }),
  ];
}

function openMore({ classic, openRecords }: Screen): void {
  const choice = (title: string, subtitle: string, open: () => void) =>
    listRow({
      title,
      subtitle,
      onOpen() {
        sheet.close();
        open();
      },
    });
  const card = sheetCard({
    title: 'More in To Pay',
    body: list(
      choice('Payment requests', 'The requests this company sent: waiting, with the payer, paid', () =>
        classic('incoming'),
      ),
      choice('Expected', 'Approved orders still waiting for their bill', () => classic('expected')),
      choice('Closed', 'Rejected, withdrawn and duplicate bills; most can be put back', () =>
        classic('bills', 'closed'),
      ),
      choice('Records', 'Invoices, receipts and documents that are not bills to pay', openRecords),
    ),
    footer: button('Close', { onClick: () => sheet.close() }),
  });
  const sheet = openSheet({ card });
}

async function addFiles(screen: Screen, paths: string[], channel: 'drop' | 'upload'): Promise<void> {
  if (paths.length === 0) return;
  const toShow = await addBills(screen.mcId, paths, channel);
  await screen.reload();
  if (!toShow) return;
  // A read that was under way does not have the bill yet, and would choose another.
  screen.selected = toShow;
  screen.paint();
}

async function showLast(screen: Screen): Promise<void> {
  const last = screen.view ? null : await orNull(bridge.toPayLastView(screen.mcId));
  const live = liveView({ view: last, unlisted: null });
  // Whoever follows a link to a new bill is not to find another in its place.
  const isThere = live && (!screen.selected || billIn(live, screen.selected));
  if (screen.view || !isThere) return;
  screen.view = last;
  paint(screen);
}

/** A read that fails leaves the last view on screen. */
async function load(screen: Screen): Promise<void> {
  const { mcId, signal } = screen;
  if (signal.aborted) return;
  try {
    screen.view = await orMeanwhile(bridge.toPayView(mcId), () => showLast(screen));
  } catch (error) {
    const nothing = { off: false, seat: null, open: [], paid: [], accounts: [], more: false };
    screen.view ??= { ok: false, error: ipcErrorText(error), ...nothing };
  }
  screen.unlisted = await readUnlisted(screen);
  if (screen.view.seat?.companyKind === 'Supplier') {
    const answer = await orNull(bridge.toPayIncoming(mcId));
    if (answer?.ok) screen.incoming = answer.incoming;
  }
  if (signal.aborted) return;
  const live = liveView(screen);
  if (live) greetOwner(screen, live);
  paint(screen);
  openPending(screen);
}

/** Whoever follows a link to a bill is not to find another in its place. */
async function readUnlisted(screen: Screen): Promise<Bill | null> {
  const { mcId, bill, selected, view } = screen;
  const live = liveView({ view, unlisted: null });
  if (!live || !bill || selected !== bill || billIn(live, bill)) return null;
  const answer = await orRefusal(bridge.toPayBill(mcId, bill));
  if (answer.ok) return answer.bill;
  if (!screen.signal.aborted) toast(answer.error, { tone: 'error' });
  return null;
}

/** The inbox hands a bill over with the sheet that the person asked for. */
function openPending(screen: Screen): void {
  const { pendingAct, bill } = screen;
  const live = liveView(screen);
  if (!live || !pendingAct || !bill) return;
  screen.pendingAct = null;
  if (billIn(live, bill)) screen.start(bill, pendingAct);
}

function paintFailure({ surface, slots, view, reload }: Screen): void {
  surface.setHeader?.({ chips: [] });
  setHeadRefreshNote(null);
  repaint(slots.aside);
  const off = {
    title: 'To Pay is not on for this company yet',
    text: 'Bills go to Payments and Documents until it is.',
  };
  const failure = view?.error || 'Try again in a moment.';
  fill(
    slots.main,
    view?.off ? emptyState(off) : failedState(failure, { title: 'To Pay could not be read', onRetry: reload }),
  );
}

function paint(screen: Screen): void {
  if (screen.signal.aborted || !screen.view) return;
  const live = liveView(screen);
  if (live) paintView(screen, live);
  else paintFailure(screen);
}

function paintView(screen: Screen, live: Live): void {
  if (!billIn(live, screen.selected)) screen.selected = null;
  const { page } = screen;
  if (page.kind === 'links') paintLinks(screen, live);
  if (page.kind === 'order' && !paintOrder(screen, live, page.order, page.focus)) screen.page = { kind: 'list' };
  const isSupplier = live.seat.companyKind === 'Supplier';
  if (isSupplier) screen.done = null;
  paintDone(screen);
  const isList = screen.page.kind === 'list';
  if (isSupplier && isList) {
    paintSupplier(screen, live);
  } else {
    if (isList) paintList(screen, live);
    paintBill(screen, live);
  }
}
