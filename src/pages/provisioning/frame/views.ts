/** Who draws which view. */
import type { Content } from '#pages/kit/el';
import { builderView } from '../builder/page';
import { apaClose } from '../charters/hosts/close';
import { apaTrips } from '../charters/hosts/trips';
import { countsView } from '../counts/page';
import { homePage } from '../home/page';
import { orderPage } from '../order/page';
import { ordersPage } from '../orders/page';
import { placesView } from '../places/page';
import { prefsView } from '../preference-sheets/page';
import { stockView } from '../stock/page';
import { suppliersView } from '../suppliers/page';
import type { ProvContext, ProvView } from './context';

/**
 * `draw` may answer at once or with a promise, so its result has to be awaited before it is placed
 * in the page.
 */
interface View {
  draw: (ctx: ProvContext) => Content | Promise<Content>;
  /** It sets the window's head by itself. */
  ownHead?: boolean;
}

/**
 * The type is partial, so a lookup can give undefined and whoever reads it has to allow for that.
 * The views that need more than the context take it from the context here: `order` gets
 * `openOrder`, with an empty id when none is set, and `charter` gets `openPeriod` as it stands.
 */
export const VIEWS: Readonly<Partial<Record<ProvView, View>>> = {
  home: { draw: homePage },
  orders: { draw: ordersPage },
  order: { draw: (ctx) => orderPage(ctx, ctx.openOrder ?? ''), ownHead: true },
  new: { draw: builderView, ownHead: true },
  stock: { draw: stockView },
  counts: { draw: countsView, ownHead: true },
  suppliers: { draw: suppliersView },
  places: { draw: placesView },
  prefs: { draw: prefsView, ownHead: true },
  trips: { draw: apaTrips, ownHead: true },
  charter: { draw: (ctx) => apaClose(ctx, ctx.openPeriod), ownHead: true },
};
