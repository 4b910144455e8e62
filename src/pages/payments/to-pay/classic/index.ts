/** The classic To Pay screen: a board of bills or of incoming requests, and one of them open beside it. */
import '../to-pay.css';
import { Plus, QrCode } from 'lucide';
import { orNull } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { type Content, el, fill } from '#pages/kit/el';
import { onReturn, until } from '#pages/kit/lifetime';
import type { Surface } from '#pages/kit/surfaces';
import { acceptBills, chooseFiles } from './add-files';
import { rereadBill } from './bill';
import { paintMain, reload } from './board';
import { freePreview } from './preview';
import { requestPayment } from './requests';
import { type Mode, newScreen, type Offers, type Screen, type ToPayOptions } from './screen';

/**
 * The offers are read first because the screen and its head buttons are built from them. The frame
 * is then put in place before the lists load, so it stands while they are being read.
 */
export async function renderToPay(surface: Surface, options: ToPayOptions): Promise<void> {
  const offers = await readOffers(options.mcId);
  // The user may have left during the read. Nothing has been drawn or subscribed yet, so returning
  // here is enough.
  if (options.signal.aborted) return;
  // The three callbacks name `screen` before it has its value. That works as long as they are
  // called after `newScreen` has returned.
  const screen: Screen = newScreen(options, offers, {
    paintMain: () => paintMain(screen),
    reload: () => reload(screen),
    rereadBill: (bill) => rereadBill(screen, bill),
  });
  const { drop, pills, list, aside } = screen.slots;
  surface.setTitle('To Pay');
  fill(surface.actions, headButtons(screen));
  const main = el('div', { class: 'tp-main' }, drop, list);
  acceptBills(main, screen);
  fill(surface.root, el('div', { class: 'tp-screen' }, pills, main, aside));
  // Listening starts before the first load, so a change that happens while the lists are being
  // read still causes a reload.
  listen(screen);
  await Promise.all([readMailAddress(screen), readRequestCounts(screen), reload(screen)]);
}

async function readOffers(mcId: number): Promise<Offers> {
  const switches = await orNull(bridge.featureFlags());
  // The right to ask for payments is only read where `qr_pay` is on. A failed read leaves null,
  // and the `=== true` tests below turn that into "not offered".
  const rights = switches?.qr_pay ? await orNull(bridge.payreqCan(mcId)) : null;
  return {
    qrOn: rights?.on === true,
    canRequest: rights?.request === true,
    cashBook: switches?.cash_book === true,
    budgetV2: switches?.budget_v2 === true,
  };
}

function headButtons(screen: Screen): Content {
  const { qrOn, canRequest, back } = screen;
  return [
    back && button('‹ To Pay', { onClick: back }),
    qrOn &&
      button('Request payment', {
        icon: QrCode,
        disabled: !canRequest,
        title: canRequest ? undefined : 'Your role in this company does not ask for payments — ask a manager',
        onClick: () => requestPayment(screen),
      }),
    button('Add a bill', { icon: Plus, onClick: () => chooseFiles(screen) }),
  ];
}

function listen(screen: Screen): void {
  const { mcId, signal } = screen;
  // The mode is compared when the event comes, not when the listener is made. A change to bills
  // therefore reloads nothing while the requests are on show, and changes in another company are
  // ignored.
  const reloadIn = (mode: Mode) => (company: number) => {
    if (company === mcId && screen.mode === mode) void reload(screen);
  };
  // What is said of a bill, and whether an order waits for one, follows all of these.
  for (const follow of [reloadIn('bills'), reloadIn('expected')])
    until(signal, bridge.onBillsChanged(follow), bridge.onBudgetChanged(follow), bridge.onReconcileChanged(follow));
  until(signal, bridge.onPayreqsChanged(reloadIn('incoming')));
  // The preview's blob URL outlives its elements, so it has to be given back when the screen ends.
  until(signal, () => freePreview(screen));
  onReturn(signal, () => reload(screen));
}

async function readMailAddress(screen: Screen): Promise<void> {
  const answer = await orNull(bridge.billsMailAddress(screen.mcId));
  if (!answer?.ok) return;
  // An address that is already there is kept; this read only fills the gap.
  screen.mail ??= answer.address;
  paintMain(screen);
}

async function readRequestCounts(screen: Screen): Promise<void> {
  const answer = screen.qrOn ? await orNull(bridge.payreqsList(screen.mcId, { state: 'active' })) : null;
  if (!answer?.ok) return;
  // Counts already on the screen are kept, so a slow answer here can't overwrite them.
  screen.reqCounts ??= answer.counts;
  paintMain(screen);
}
