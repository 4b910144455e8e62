/** What the order builder opens on. It is kept until an order is saved, so that nothing is lost by looking elsewhere. */
import type { OrderDetail } from '#core/provisioning/orders/reads';
import type { ProvContext } from '../frame/context';
import type { BuilderLine } from './lines';

/** Values with which a new order begins. */
export interface OrderSeed {
  /** The trip that it is for. */
  period?: string;
  supplier?: string | null;
  lines?: BuilderLine[];
}

interface Building {
  /** The draft that is edited; null for a new order. */
  cur: OrderDetail | null;
  seed: OrderSeed;
}

let building: Building = { cur: null, seed: {} };

export function startOfOrder(): Building {
  return building;
}

export function forgetStart(): void {
  building = { cur: null, seed: {} };
}

/** Opens the builder: on a draft, or for a new order. */
export function openNewOrder(ctx: Pick<ProvContext, 'go'>, cur: OrderDetail | null = null, seed: OrderSeed = {}): void {
  building = { cur, seed };
  ctx.go('new');
}
