/** What every change in provisioning begins and ends with. */

import { attempt, background } from '#core/base/background';
import type { Refusal } from '#core/base/refusal';
import { signals } from '#core/base/signals';
import { refuse } from '#core/budget/refusal';
import { isOnline } from '#core/network/installation';
import { withTimeout } from '#shared/async';
import { isDeliveryPast } from '#shared/provisioning/order/rules';
import { OrderError } from '#shared/provisioning/order/states';
import type { OrderBody, OrderRow } from '#shared/provisioning/records';
import { offRefusal, todayOf, zoneOf } from '../state';
import { orderOf, pendingProv } from '../store/records';

export const CODES = {
  roleRefused: 2095,
  reasonMissing: 2873,
  notYours: 2875,
  wrongState: 2891,
  changedSince: 2892,
  tooFewQuotes: 2894,
  countNotYours: 2897,
  sheetsNotYours: 2898,
  notFound: 2900,
  badField: 2901,
} as const;

/** How long a screen waits for the service before it shows what this Mac has. */
export const PATIENCE_MS = 2500;

/** Answers what the work throws as a refusal. */
export async function orRefusal<Answer>(work: () => Answer): Promise<Awaited<Answer> | Refusal> {
  try {
    return await work();
  } catch (error) {
    return refuse(error);
  }
}

/** The same, for work that needs provisioning to be on. */
export async function whileOn<Answer>(mcId: number, work: () => Answer): Promise<Awaited<Answer> | Refusal> {
  return offRefusal(mcId) ?? orRefusal(work);
}

export function demand(holds: unknown, sentence: string, code: number = CODES.badField): asserts holds {
  if (!holds) throw new OrderError(code, sentence);
}

export function storedOrder(mcId: number, qzid: string): OrderRow {
  const order = orderOf(mcId, qzid);
  demand(order, 'No such order', CODES.notFound);
  return order;
}

/**
 * For an order that its approval sends. One that is only written down afterwards may name a day gone by. `way` is what the person can
 * do about it.
 */
export function demandComingDelivery(mcId: number, order: OrderBody, way: string): void {
  const isLate = isDeliveryPast(order, { today: todayOf(mcId), tz: zoneOf(mcId) });
  demand(!isLate, `The delivery day has passed — ${way}`);
}

/** With minutes, and a zone. */
export function isMoment(value: unknown): value is string {
  const shape = /^\d{4}-\d\d-\d\dT\d\d:\d\d(:\d\d(\.\d+)?)?(Z|[+-]\d\d:\d\d)$/;
  return typeof value === 'string' && shape.test(value) && !Number.isNaN(Date.parse(value));
}

export function synced(mcId: number): Promise<void> {
  return attempt('[prov] sync', () => signals().syncWanted(mcId));
}

export function syncSoon(mcId: number): void {
  background('[prov] sync', () => signals().syncWanted(mcId));
}

/** The service works with the records as it has them, so what this Mac has changed goes first: of one order, or of all. */
export async function sendWaiting(mcId: number, order?: string | null): Promise<void> {
  const { entries, orders } = pendingProv(mcId);
  if (isOnline() && (order ? orders.has(order) : entries > 0)) await synced(mcId);
}

/** For a change whose screen reloads at once, and must find what the log brings of it. */
export function syncedOrLate(mcId: number): Promise<void> {
  return withTimeout(synced(mcId), PATIENCE_MS, () => undefined);
}
