/** Saves and submits the order that is being built. */
import type { OrderDetail } from '#core/provisioning/orders/reads';
import type { Draft } from '#core/provisioning/workflow/drafts';
import { orNull } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import type { ProvContext } from '../frame/context';
import { done, failed } from '../kit/answers';
import { submitOrder } from '../order/submitting';
import { forgetEntered, openNewOrder, watchOrder } from './start';

/** `opened` is the order that is edited; null for a new one. `read` puts the draft together. */
export function orderSaver(ctx: ProvContext, opened: OrderDetail | null, read: () => Draft) {
  const { mcId } = ctx;
  let draft = opened?.answer.order.qzid ?? null;
  let seen = opened?.answer.fingerprint ?? null;
  let isSaving = false;
  const isOpen = watchOrder(ctx);

  /** Saved twice at once, a new order would become two. */
  async function alone(work: () => Promise<void>): Promise<void> {
    if (isSaving) return;
    isSaving = true;
    await work().finally(() => {
      isSaving = false;
    });
  }

  /** After a refused submission the saved draft stays, and the next save changes that one. */
  async function saveDraft(): Promise<string | null> {
    const answer = await bridge.provSaveDraft(mcId, draft, read(), seen);
    // Whoever is told of another device's change may replace it.
    seen = null;
    if (failed(answer, 'Not saved')) return null;
    draft = answer.qzid;
    forgetEntered();
    return draft;
  }

  /** It is a draft by now, so what is changed next is changed in that, and kept like any other. */
  async function goOnWith(order: string): Promise<void> {
    const saved = await orNull(bridge.provOrder(mcId, order));
    if (saved && isOpen()) openNewOrder(ctx, saved);
  }

  async function leaveTo(order: string, said: string): Promise<void> {
    if (isOpen()) ctx.go('order', { order });
    await done(ctx, said);
  }

  return {
    save: () =>
      alone(async () => {
        const order = await saveDraft();
        if (order) await leaveTo(order, 'Draft saved');
      }),
    submit: (send_when_approved: boolean) =>
      alone(async () => {
        const order = await saveDraft();
        if (!order) return;
        const answer = await submitOrder(ctx, order, send_when_approved);
        if (!answer) return;
        if (failed(answer, 'Not submitted')) return goOnWith(order);
        await leaveTo(order, answer.queued ? 'Submitted · sends when online' : 'Submitted');
      }),
  };
}
