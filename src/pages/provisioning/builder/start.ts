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

/** What an order holds that is not saved yet. */
interface Entered {
  controls: readonly HTMLInputElement[];
  lines(): readonly BuilderLine[];
}

const held = ({ value, checked }: HTMLInputElement) => `${checked} ${value}`;

interface Building {
  /** The draft that is edited; null for a new order. */
  cur: OrderDetail | null;
  seed: OrderSeed;
  /** `offered` is what its controls held before the person chose anything. */
  entered?: Entered & { offered: readonly string[] };
}

/** What was left unsaved: each draft, as it was stored, and the new order of each company. */
const unsaved = new Map<string, Building>();
let building: Building = { cur: null, seed: {} };
let key = '';

export function startOfOrder(): Building {
  return building;
}

/** Once it is saved, where it is found among the others, or given up. */
export function forgetEntered(): void {
  unsaved.delete(key);
  building.entered = undefined;
}

/** Whether the company's new order has lines that are saved nowhere, and that a seed would take the place of. */
export function isHalfWritten({ mcId }: Pick<ProvContext, 'mcId'>): boolean {
  return Boolean(unsaved.get(String(mcId))?.entered?.lines().length);
}

/** Opens the builder, on a draft or for a new order, which goes on where it was left unless it starts with a seed. */
export function openNewOrder(
  ctx: Pick<ProvContext, 'go' | 'mcId'>,
  cur: OrderDetail | null = null,
  seed?: OrderSeed,
): void {
  key = cur ? `${cur.answer.order.qzid} ${cur.answer.fingerprint}` : String(ctx.mcId);
  const left = seed ? null : unsaved.get(key);
  building = { cur, seed: seed ?? left?.seed ?? {}, entered: left?.entered };
  unsaved.set(key, building);
  ctx.go('new');
}

/** Puts what was chosen before into the controls, which take its place, and answers its lines. */
export function takeUp(next: Entered): readonly BuilderLine[] | null {
  const { entered } = building;
  building.entered = { ...next, offered: next.controls.map(held) };
  if (entered?.controls.length !== next.controls.length) return null;
  for (const [index, control] of next.controls.entries()) {
    const before = entered.controls[index];
    if (!before || held(before) === entered.offered[index]) continue;
    if (control.type === 'checkbox') control.checked = before.checked;
    else control.value = before.value;
  }
  return entered.lines();
}
