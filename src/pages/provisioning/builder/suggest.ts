/** Starts an order from what is below par, or from an earlier one. */
import type { OrderDetail } from '#core/provisioning/orders/reads';
import { bridge } from '#pages/kit/bridge';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast } from '#pages/kit/toast';
import { maxBy } from '#shared/collections';
import { joinPresent } from '#shared/text';
import type { ProvContext } from '../frame/context';
import { CREW_MESS, savedPurpose } from './draft';
import { linesAgain, suggestedLines } from './lines';
import { isHalfWritten, type OrderSeed, openNewOrder } from './start';

export const NOTHING_SHORT = 'Nothing is below par — no suggestion';

function mayReplaceOrder(way: string): Promise<boolean> {
  return confirmSheet({
    title: 'Replace the order you are writing?',
    message: joinPresent(['It is not saved.', way], ' '),
    confirmLabel: 'Replace it',
    cancelLabel: 'Go on with it',
    danger: true,
  });
}

/** Whether the new order begins with the seed. `way` says how its lines could join those of one that is half written. */
async function begin(ctx: ProvContext, seed: OrderSeed, way = ''): Promise<boolean> {
  const isWanted = !isHalfWritten(ctx) || (await mayReplaceOrder(way));
  openNewOrder(ctx, null, isWanted ? seed : undefined);
  return isWanted;
}

/** An order goes to one supplier, so the one with the most suggestions comes first. */
export async function suggestDraft(ctx: ProvContext): Promise<void> {
  const [{ suggestions }, { items }] = await Promise.all([
    bridge.provSuggest(ctx.mcId, { dept: ctx.dept }),
    bridge.provItems(ctx.mcId, { dept: ctx.dept }),
  ]);
  const groups = [...Map.groupBy(suggestions, ({ supplier }) => supplier?.qzid ?? null)];
  const largest = maxBy(groups, ([, ofSupplier]) => ofSupplier.length);
  if (!largest) return toast(NOTHING_SHORT);
  const [supplier, ofSupplier] = largest;
  const seed = { supplier, lines: suggestedLines(ofSupplier, items) };
  const hasBegun = await begin(ctx, seed, 'In the order itself, “Suggestions” adds what is below par to its lines.');
  if (!hasBegun || groups.length === 1) return;
  const [are, have] = ofSupplier.length === 1 ? ['is', 'has'] : ['are', 'have'];
  const whose = supplier ? `${are} for this supplier` : `${have} no known supplier`;
  toast(`${ofSupplier.length} of ${suggestions.length} suggestions ${whose}; the rest wait for their own order`);
}

/** The same from the same supplier. The trip, the day and who pays are chosen anew. */
export async function orderAgain(ctx: ProvContext, earlier: OrderDetail): Promise<void> {
  const { order } = earlier.answer;
  const { items } = await bridge.provItems(ctx.mcId, {});
  const period = savedPurpose(order) === CREW_MESS ? CREW_MESS : undefined;
  await begin(ctx, { dept: order.dept, supplier: order.supplier, period, lines: linesAgain(earlier, items) });
}
