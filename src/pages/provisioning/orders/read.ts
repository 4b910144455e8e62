import type { OrderListRow } from '#core/provisioning/orders/lists';
import { bridge } from '#pages/kit/bridge';
import type { ProvContext } from '../frame/context';

/** The company's orders in every state, those of one department or of all. */
export function ordersRows({ mcId }: Pick<ProvContext, 'mcId'>, dept: string | null): Promise<OrderListRow[]> {
  return bridge.provOrders(mcId, { group: 'all', dept });
}

/** Those for one trip, of every department. A failed read gives none. */
export function tripOrders({ mcId }: Pick<ProvContext, 'mcId'>, period: string): Promise<OrderListRow[]> {
  return bridge.provOrders(mcId, { group: 'all', period }).catch(() => []);
}
