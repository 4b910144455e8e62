/** The window's head: the title, the way to it, the chips and the actions. */
import { Plus } from 'lucide';
import { openProvImport } from '#pages/import/provisioning-wizard/open';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import type { Content } from '#pages/kit/el';
import { moreButton } from '#pages/kit/menu';
import { redraw } from '#pages/kit/redraw/redraw';
import { whenLanded } from '#pages/kit/redraw/timing';
import type { Surface } from '#pages/kit/surfaces';
import { openNewOrder } from '../builder/start';
import { suggestDraft } from '../builder/suggest';
import { ordersOwn } from '../order/actions';
import { addPlace } from '../places/sheet';
import { openSupplierSheet } from '../suppliers/sheet';
import type { ProvContext, ProvHead, ProvView } from './context';
import { nameSuggestions } from './suggestions';
import { titleOf } from './words';

export function setHead(surface: Surface, company: string, { title, crumbs, chips, actions }: ProvHead): void {
  // A view that was still reading when the person left, or when the screen was drawn anew, has no head any more.
  if (surface.signal.aborted) return;
  surface.setTitle(title);
  // Company and crumbs form one path: a company A with the crumb Orders reads A › Orders. Wrapping
  // the chips and flattening them lets a view pass one chip or an array.
  surface.setHeader?.({ label: [company, ...crumbs].join(' › '), chips: [chips].flat() });
  whenLanded(surface.actions, () => redraw(surface.actions, () => actions));
}

/** Whether the person is offered to make orders here. */
export function makesOrders({ readOnly, st }: ProvContext): boolean {
  // Three things must agree: the edition may write, this page's bridge offers the saving of
  // drafts, and the state passes ordersOwn. The test on the bridge keeps the buttons away where
  // the call does not exist.
  return !readOnly && 'provSaveDraft' in bridge && ordersOwn(st);
}

function orderActions(ctx: ProvContext): Content {
  if (!makesOrders(ctx)) return null;
  const more = () => [
    { label: 'Suggest an order', onSelect: () => suggestDraft(ctx) },
    { label: 'Import…', onSelect: () => openProvImport(ctx) },
  ];
  const add = button('New order', { kind: 'primary', icon: Plus, onClick: () => openNewOrder(ctx) });
  // Suggesting and importing stand under More for engineering only; the other departments get New
  // order alone.
  return [ctx.st.dept === 'engineering' && moreButton('More', more), add];
}

function stockActions(ctx: ProvContext): Content {
  return [
    ctx.st.can.manage && button('Import…', { onClick: () => openProvImport(ctx) }),
    makesOrders(ctx) && nameSuggestions(ctx, button('Suggest an order', { onClick: () => suggestDraft(ctx) })),
  ];
}

function placesActions(ctx: ProvContext): Content {
  return ctx.st.can.manage && button('+ Add a place', { onClick: () => addPlace(ctx) });
}

function suppliersActions(ctx: ProvContext): Content {
  const { can } = ctx.st;
  return (can.request || can.manage) && button('+ Add a supplier', { onClick: () => openSupplierSheet(ctx, null) });
}

/**
 * A view that is not listed here has no actions from header.
 */
const ACTIONS: Partial<Record<ProvView, (ctx: ProvContext) => Content>> = {
  home: orderActions,
  orders: orderActions,
  stock: stockActions,
  places: placesActions,
  suppliers: suppliersActions,
};

export function header(ctx: ProvContext): void {
  // Read-only wins over the table, so its functions need not all test for it. The missing entry of
  // an unlisted view gives undefined, and setHead then draws the actions as empty.
  ctx.head({ ...titleOf(ctx.view), actions: ctx.readOnly ? null : ACTIONS[ctx.view]?.(ctx) });
}
