import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { emptyState } from '#pages/kit/states';
import type { ProvContext } from '../frame/context';

/** Stands in place of a view whose facts could not be read, and offers to read them again. */
export function unreadCard(ctx: Pick<ProvContext, 'reload'>, text: string): HTMLElement {
  const again = button('Try again', { onClick: () => ctx.reload() });
  return card({}, emptyState({ text, actions: again, compact: true }));
}
