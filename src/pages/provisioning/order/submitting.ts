/** Submits a saved order, from whichever page. */
import type { Refusal } from '#core/base/refusal';
import type { OrderDetail } from '#core/provisioning/orders/reads';
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { el } from '#pages/kit/el';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { isPresent } from '#shared/values';
import { openNewOrder } from '../builder/start';
import type { ProvContext } from '../frame/context';
import { guestAllergyNotes, unreadAllergiesNote } from './line-words';

type Submitted = Awaited<ReturnType<typeof bridge.provSubmit>>;

/** An order within its author's own limit is with the supplier before anybody else has read it. */
async function isWantedDespiteAllergies(order: OrderDetail): Promise<boolean> {
  const notes = guestAllergyNotes(order);
  const said = [...notes, unreadAllergiesNote(order)].filter(isPresent);
  if (said.length === 0) return true;
  return confirmSheet({
    title: `A guest ${notes.length > 0 ? 'is' : 'may be'} allergic to this`,
    message: said.map((note) => el('div', {}, note)),
    confirmLabel: 'Submit anyway',
    cancelLabel: 'Change the order',
    danger: true,
  });
}

/** Null if the person would rather change the order because of a guest's allergy. It is then open in the builder. */
export async function submitOrder(
  ctx: ProvContext,
  order: string,
  send_when_approved: boolean,
): Promise<Submitted | Refusal | null> {
  const saved = await bridge.provOrder(ctx.mcId, order);
  if (saved && !(await isWantedDespiteAllergies(saved))) {
    // Reading it takes a while without a connection, and the person may have left meanwhile.
    if (ctx.page.isConnected) openNewOrder(ctx, saved);
    return null;
  }
  return orRefusal(bridge.provSubmit(ctx.mcId, order, { send_when_approved }));
}
