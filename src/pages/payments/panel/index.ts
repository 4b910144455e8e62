/** The company's queue and history of outgoing payments, as a module of the window or as a sheet. */
import { Plus, Send } from 'lucide';
import type { ApprovalItem } from '#core/payments/approval';
import type { ListedPayment } from '#core/payments/records';
import { can } from '#pages/companies/access';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Content, el, fill } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { page } from '#pages/kit/layout';
import { coalesced, onReturn, until } from '#pages/kit/lifetime';
import { list } from '#pages/kit/list';
import { onPageEvent } from '#pages/kit/page-events';
import { skeletonRows } from '#pages/kit/progress';
import { steady } from '#pages/kit/redraw/repaint';
import { typedSinceAct } from '#pages/kit/redraw/typing';
import { afterSheets } from '#pages/kit/sheets/after';
import { emptyState } from '#pages/kit/states';
import { type Surface, sheetSurface } from '#pages/kit/surfaces';
import { pageEdition } from '#pages/navigation/edition';
import type { MountContext } from '#pages/navigation/modules';
import { bankOnScreen } from '#pages/navigation/route-params';
import { guard } from '#pages/navigation/surfaces';
import { renderApprovals } from '../approval-cards';
import { openPaymentModal } from '../sheet/form';
import type { PaymentSheetOptions } from '../sheet/form/opening';
import {
  type Bucket,
  type Buckets,
  type CancelNote,
  cancelOutcome,
  payBuckets,
  paymentsHeadline,
  withoutDeclined,
} from './model';
import { paymentRow, type RowHost } from './rows';

const TITLE = 'Payments';

/** A card without a sentence for it is left out while it is empty. */
const CARDS: readonly { bucket: Bucket; title: string; empty?: string }[] = [
  {
    bucket: 'toDo',
    title: 'To approve or send',
    empty:
      'Nothing to send — drafts, pending payments and payments the owner approved appear here until they are sent or cancelled.',
  },
  { bucket: 'withOwner', title: 'Asked of the owner' },
  { bucket: 'atBank', title: 'At the bank' },
  { bucket: 'history', title: 'History', empty: 'No executed, failed or cancelled payments yet.' },
];

/**
 * Opens the panel as a sheet and returns at once, without waiting for the lists to load. No `from`
 * is passed, so a payment started here opens with no bank chosen by this screen.
 */
export function openPaymentsPanel(mcId: number): void {
  const subtitle = 'Approvals queue and history for this company.';
  void renderPaymentsPanel(sheetSurface({ title: TITLE, subtitle, width: 620, height: 560 }), mcId);
}

/**
 * The module form hands on the bank on screen, so “New payment” starts there. The promise settles
 * after the first load has been tried.
 */
export function mountPayments(surface: Surface, context: MountContext): Promise<void> {
  return renderPaymentsPanel(guard(surface, context.signal), context.mcId, { from: bankOnScreen(context) });
}

/** `from` is the bank on which a new payment starts. */
export async function renderPaymentsPanel(
  surface: Surface,
  mcId: number,
  { from }: { from?: number } = {},
): Promise<void> {
  fill(surface.root, skeletonRows());
  // This edition returns before the state and the subscriptions below are set up. Its page is
  // drawn again only through the callback that `paintOwnersPage` gives to `renderApprovals`.
  if (pageEdition() === 'lanternwick') return paintOwnersPage(surface, mcId);

  const mayPrepare = can(mcId, 'payments.draft');
  const mayPay = can(mcId, 'payments.execute');
  // Having either right is enough to leave this mode: someone who may pay but not prepare still
  // gets “New payment” and the usual headline.
  const onlyDecides = !mayPrepare && !mayPay;
  const count = el('span');
  // Kept outside `paint`, keyed by payment id, so the result of a cancel outlives every redraw of
  // its row. A second cancel of the same payment replaces the first note.
  const notes = new Map<number, CancelNote>();
  let payments: ListedPayment[] = [];
  let approvals: ApprovalItem[] = [];
  let banks = 0;
  // The facts behind the last painting. It starts as a string that no JSON text equals, so the
  // first `paint` is never skipped as unchanged.
  let painted = '';

  function paint(): void {
    // The map is spread into entries because JSON turns a `Map` into `{}`, and a new note would
    // then not count as a change.
    const facts = JSON.stringify([payments, approvals, [...notes], banks]);
    // Painting would lose a note that is being written, or the proof that is being chosen.
    const isWriting = typedSinceAct(surface.root).length > 0;
    // `painted` is set only after this check. A painting put off because someone is typing
    // therefore still differs from the last one, and the next call of `paint` draws it.
    if (surface.signal.aborted || facts === painted || isWriting) return;
    painted = facts;
    const buckets = payBuckets(payments, approvals);
    // One source can still need names: with `banks` at 1 and payments under client ids 7 and 9,
    // the set has two members and every row names its bank.
    const namesBanks = banks > 1 || new Set(payments.map(({ managedClientId }) => managedClientId)).size > 1;
    const host: RowHost = { approvals, notes, namesBanks, mayPrepare, mayPay, reload, cancel, resume };
    const rows = (some: ListedPayment[]) => list(some.map((payment) => paymentRow(payment, host)));
    // Only the counts and the list given to `steady` leave out declined payments. The cards are
    // built from `buckets`, so with one of two requests declined the headline says 1 and the card
    // title says 2.
    const withOwner = withoutDeclined(buckets.withOwner, approvals);
    const headline = paymentsHeadline({ ...buckets, withOwner }, onlyDecides);
    // The chip turns to a warning only for the bucket this reader acts on; payments at the bank
    // alone leave it at “None pending”.
    const theirs = onlyDecides ? withOwner : buckets.toDo;
    fill(count, theirs.length > 0 ? chip(headline, 'warn') : chip('None pending'));
    if (payments.length === 0) {
      const start = onlyDecides ? '' : ' Start one with “New payment”.';
      fill(surface.root, emptyState({ icon: Send, text: `No payments yet.${start}` }));
    } else if (surface.kind === 'sheet') {
      // A sheet shows one flat list in the order the bridge gave it. Only the module sorts
      // payments into cards and puts the headline in its title.
      fill(surface.root, rows(payments));
    } else {
      surface.setTitle(TITLE, null, headline);
      fill(surface.root, bucketCards(buckets, rows));
    }
    steady(
      surface.root,
      [...buckets.toDo, ...withOwner].map(({ id }) => id),
    );
  }

  // Each read falls back by itself on the list already held, so one failed call neither empties
  // the panel nor holds back the other's news. Both lists are replaced together, just before
  // painting.
  const reload = coalesced(async () => {
    [payments, approvals] = await Promise.all([
      bridge.paymentList(mcId).catch(() => payments),
      bridge.approvalsList(mcId).catch(() => approvals),
    ]);
    paint();
  });

  async function cancel(payment: ListedPayment): Promise<void> {
    try {
      // The call answers with the payments as they now stand, and the note is judged from that
      // list. A thrown error passes null instead, so the note carries the error's words.
      payments = await bridge.paymentCancel(mcId, payment.id);
      notes.set(payment.id, cancelOutcome(payment, payments, null));
    } catch (error) {
      notes.set(payment.id, cancelOutcome(payment, null, ipcErrorText(error, 'the bank did not answer')));
    }
    // Runs after a failure too, since the note is shown only by a painting.
    await reload();
  }

  // The sheet gives way to the form, while the module stays and asks for a reload once sheets are
  // done. That request is made before the form opens.
  function openPayment(options: PaymentSheetOptions): void {
    if (surface.kind === 'sheet') surface.close();
    else afterSheets(surface.signal, reload);
    openPaymentModal(mcId, options);
  }

  function resume(draft: ListedPayment, heading: string): void {
    // The draft's own key goes along, so sending again continues the same payment instead of
    // starting a second one.
    openPayment({ draft, bankMc: draft.managedClientId, resumeKey: draft.idempotencyKey, heading, locked: true });
  }

  const newPayment =
    !onlyDecides && button('New payment', { kind: 'primary', icon: Plus, onClick: () => openPayment({ from }) });
  fill(surface.actions, surface.kind === 'sheet' ? count : newPayment);
  if (surface.kind === 'sheet') {
    fill(surface.footer, button('Close', { onClick: surface.close }), newPayment);
  }
  // Subscribed before the first load, so a change that arrives while it runs still calls `reload`.
  until(
    surface.signal,
    onPageEvent('quendrill:payments-changed', reload),
    // The owner's decision, and what colleagues and banks did.
    bridge.onRecordsChanged((company) => company === mcId && void reload()),
  );
  onReturn(surface.signal, reload);
  // Read before the first awaited load so that its painting already knows whether to name banks. A
  // failure counts as no banks, and the payments' own client ids then decide. `reload` does not
  // read this number again.
  banks = (await bridge.paymentSources(mcId).catch(() => [])).length;
  await reload();
}

function bucketCards(buckets: Buckets, rows: (payments: ListedPayment[]) => Content): HTMLElement {
  const cards = CARDS.map(({ bucket, title, empty }) => {
    const payments = buckets[bucket];
    const body = payments.length > 0 ? rows(payments) : empty && emptyState({ text: empty, compact: true });
    return body ? card({ title: `${title} · ${payments.length}`, flush: true }, body) : null;
  });
  return page({}, cards);
}

/**
 * Builds the approvals in a detached element and swaps it in when ready, so the earlier content
 * stays up meanwhile. After a change the whole function runs again, and a screen that has closed
 * in between is left untouched.
 */
async function paintOwnersPage(surface: Surface, mcId: number): Promise<void> {
  const host = el('div');
  const open = await renderApprovals(host, mcId, () => paintOwnersPage(surface, mcId));
  if (surface.signal.aborted) return;
  fill(surface.root, host);
  surface.setTitle(TITLE, null, open > 0 ? `${open} waiting for you` : 'nothing waiting');
}
