/** The steps that the head of an order's page offers. */
import type { OrderDetail } from '#core/provisioning/orders/reads';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import type { Content } from '#pages/kit/el';
import { type MenuItem, moreButton } from '#pages/kit/menu';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { promptText } from '#pages/kit/sheets/prompt';
import { UNDELIVERED } from '#shared/provisioning/order/states';
import { joinPresent } from '#shared/text';
import { isOneOf } from '#shared/values';
import { openNewOrder } from '../builder/start';
import { orderAgain } from '../builder/suggest';
import { mayOrder, type ProvContext } from '../frame/context';
import { done, failed } from '../kit/answers';
import { openAskQuotes } from '../quotes/card';
import { openReceiving } from '../receiving';
import { hasOpenBill, hasPaidBill, openLines } from '../receiving/model';
import type { OrderActions } from './actions';
import { openShare } from './share-sheets';
import { submitOrder } from './submitting';
import { openSupplierReply } from './supplier-reply';
import { STILL_TO_PAY } from './words/lead';

/** Throws a draft away, and cancels any other order. */
async function cancelOrder(ctx: ProvContext, { answer: { order, bills } }: OrderDetail): Promise<void> {
  // A draft takes a path of its own: a yes-or-no question with no reason asked, then
  // provDiscardDraft instead of the cancel step. Each way through this branch returns, so the
  // prompt below is for the other states.
  if (order.state === 'draft') {
    const message = 'What was written in it can’t be brought back.';
    const question = { title: 'Throw the draft away?', message, confirmLabel: 'Throw it away', danger: true };
    if (!(await confirmSheet(question))) return;
    const answer = await bridge.provDiscardDraft(ctx.mcId, order.qzid);
    if (failed(answer, 'Not thrown away')) return;
    // The discarded draft has no page to come back to, so the list of orders is opened first and
    // the message follows.
    ctx.go('orders');
    return done(ctx, 'Draft thrown away');
  }
  // Each entry is a sentence or false. The two about the state exclude each other, but the two
  // about bills are tested apart from it and from one another: a sent order with both a paid and
  // an open bill gets three sentences.
  const toTell = [
    isOneOf(order.state, ['sent', 'confirmed']) && 'Tell the supplier too — the order was sent.',
    order.state === 'quoting' && 'Tell the suppliers too — they were asked for a quote.',
    hasPaidBill({ bills }) && 'It was paid for: ask for the money back.',
    hasOpenBill({ bills }) && STILL_TO_PAY,
  ];
  // The reason is required while the order is in one of the UNDELIVERED states; in the others the
  // prompt may be sent without one.
  await promptText({
    title: 'Cancel the order',
    label: 'Why',
    message: joinPresent(toTell, ' '),
    multiline: true,
    required: isOneOf(order.state, UNDELIVERED),
    confirmLabel: 'Cancel the order',
    async onSubmit(reason) {
      const answer = await bridge.provStep(ctx.mcId, order.qzid, 'cancel', { reason });
      // Handing the error back leaves it to the prompt to deal with, and “Cancelled” is said only
      // when the step went through.
      if (!answer.ok) return answer.error;
      void done(ctx, 'Cancelled');
    },
  });
}

async function confirm(ctx: ProvContext, { answer: { order } }: OrderDetail): Promise<void> {
  const answer = await bridge.provStep(ctx.mcId, order.qzid, 'confirm', {});
  if (!failed(answer, 'Not marked')) await done(ctx, 'Marked confirmed');
}

async function submit(ctx: ProvContext, { answer: { order, send_on_approve } }: OrderDetail): Promise<void> {
  // submitOrder may come back with nothing. Then there is no answer to judge, so neither a failure
  // nor a success is reported.
  const answer = await submitOrder(ctx, order.qzid, send_on_approve);
  if (!answer || failed(answer, 'Not submitted')) return;
  // A queued answer means the step waits for a connection, so the message must not claim that the
  // order has already gone.
  await done(ctx, answer.queued ? 'Submitted · sends when online' : 'Submitted');
}

function menuItems(ctx: ProvContext, page: OrderDetail, actions: OrderActions): MenuItem[] {
  const { state } = page.answer.order;
  // An entry whose condition does not hold is false here and is filtered out at the end. The
  // actions flags decide most entries; ordering again goes by the state and mayOrder instead.
  const items: (MenuItem | false)[] = [
    actions.cancel && {
      label: state === 'draft' ? 'Throw the draft away' : 'Cancel the order…',
      danger: true,
      // cancelOrder tests the same draft state as the label above, so the wording and what happens
      // agree. Change one with the other.
      onSelect: () => cancelOrder(ctx, page),
    },
    actions.supplier_reply && {
      label: 'The supplier replied: edit the order…',
      onSelect: () => openSupplierReply(ctx, page),
    },
    actions.confirm && { label: 'The supplier confirmed', onSelect: () => confirm(ctx, page) },
    // Also once it was sent back: whoever approves it may want quotes.
    actions.edit && {
      label: page.answer.quotes.length === 0 ? 'Ask for quotes…' : 'Ask more suppliers…',
      onSelect: () => openAskQuotes(ctx, page),
    },
    state !== 'draft' && mayOrder(ctx) && { label: 'Order these again', onSelect: () => orderAgain(ctx, page) },
  ];
  // With nothing left the list is empty, and headActions then leaves out the More button.
  return items.filter((item) => item !== false);
}

export function headActions(ctx: ProvContext, page: OrderDetail, actions: OrderActions): Content {
  const { order } = page.answer;
  const { can } = ctx.st;
  const items = menuItems(ctx, page, actions);
  // Sharing needs both a fitting state and the right to request or manage. The button is the
  // primary one only for an approved order that cannot be received yet, so that it does not
  // compete with Receive.
  const isShared = isOneOf(order.state, [...UNDELIVERED, 'part_received']) && (can.request || can.manage);
  // A review that came back as returned means the author has submitted before, hence “again”.
  const submitLabel = order.review?.state === 'returned' ? 'Submit again' : 'Submit';
  return [
    items.length > 0 && moreButton('More', () => items),
    actions.edit && button('Edit…', { onClick: () => openNewOrder(ctx, page) }),
    actions.submit && button(submitLabel, { kind: 'primary', onClick: () => submit(ctx, page) }),
    isShared &&
      button('Share…', {
        kind: order.state === 'approved' && !actions.receive ? 'primary' : undefined,
        onClick: () => openShare(ctx, page, actions),
      }),
    // A delivery that was recorded offline leaves the order's state as it was.
    actions.receive &&
      openLines(page.answer).length > 0 &&
      button('Receive…', { kind: 'primary', onClick: () => openReceiving(ctx, order.qzid) }),
  ];
}
