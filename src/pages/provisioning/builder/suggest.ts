/** Starts an order from what is below par. */
import { bridge } from '#pages/kit/bridge';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast } from '#pages/kit/toast';
import { maxBy } from '#shared/collections';
import type { ProvContext } from '../frame/context';
import { suggestedLines } from './lines';
import { isHalfWritten, openNewOrder } from './start';

export const NOTHING_SHORT = 'Nothing is below par — no suggestion';

function mayReplaceOrder(): Promise<boolean> {
  return confirmSheet({
    title: 'Replace the order you are writing?',
    message: 'Its lines are not saved. In the order itself, “Suggestions” adds what is below par to them.',
    confirmLabel: 'Replace it',
    cancelLabel: 'Go on with it',
    danger: true,
  });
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
  if (isHalfWritten(ctx) && !(await mayReplaceOrder())) return openNewOrder(ctx);
  openNewOrder(ctx, null, { supplier, lines: suggestedLines(ofSupplier, items) });
  if (groups.length === 1) return;
  const [are, have] = ofSupplier.length === 1 ? ['is', 'has'] : ['are', 'have'];
  const whose = supplier ? `${are} for this supplier` : `${have} no known supplier`;
  toast(`${ofSupplier.length} of ${suggestions.length} suggestions ${whose}; the rest wait for their own order`);
}
