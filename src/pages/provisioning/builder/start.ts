/** What the order builder opens on. What is entered is kept until it is saved, also when the app is quit. */
import type { OrderDetail } from '#core/provisioning/orders/reads';
import { readStoredJson, writeStored } from '#pages/kit/storage';
import type { ProvContext } from '../frame/context';
import type { BuilderLine } from './lines';

/** Values with which a new order begins. */
export interface OrderSeed {
  dept?: string;
  /** The trip that it is for, or `CREW_MESS`. */
  period?: string;
  supplier?: string | null;
  lines?: BuilderLine[];
}

type Control = Pick<HTMLInputElement, 'value' | 'checked'>;

/** What an order holds that is not saved yet. */
interface Entered {
  controls: Control[];
  /** What the controls held before the person chose anything. */
  offered: string[];
  /** Null: those of the draft. */
  lines: readonly BuilderLine[] | null;
}

interface Kept {
  seed: OrderSeed;
  entered: Entered | null;
  /** Of the draft, as it was opened. */
  fingerprint?: string;
}

interface Building extends Kept {
  /** The draft that is edited; null for a new order. */
  cur: OrderDetail | null;
}

type Opening = Pick<ProvContext, 'go' | 'mcId' | 'st'>;

let building: Building = { cur: null, seed: {}, entered: null };
let key = '';
/** Reads what is on the screen. */
let read: (() => Entered) | null = null;
/** The lines that the order has by itself. */
let ownLines: readonly BuilderLine[] = [];

const held = ({ value, checked }: Control) => `${checked} ${value}`;

/** Each person's own, since colleagues may share a Mac. */
function keyOf({ mcId, st }: Omit<Opening, 'go'>, cur: OrderDetail | null): string {
  return `tc.order.v1 ${st.me} ${cur?.answer.order.qzid ?? mcId}`;
}

/** Answers a test of whether the order that is on the screen now still is. The service may take a while. */
export function watchOrder(ctx: Pick<ProvContext, 'view'>): () => boolean {
  const opened = building;
  return () => ctx.view === 'new' && opened === building;
}

/** Only this file writes them. */
function keptAt(place: string): Kept | null {
  return readStoredJson(place) as Kept | null;
}

export function startOfOrder(): Building {
  return building;
}

export function keepEntered(): void {
  if (!read) return;
  building.entered = read();
  const { seed, entered, fingerprint } = building;
  writeStored(key, JSON.stringify({ seed, entered, fingerprint } satisfies Kept));
}

/** Whether the order holds more than it does by itself. */
export function hasEntered(): boolean {
  return holdsMore(building.entered, ownLines);
}

function holdsMore(entered: Entered | null, own: readonly BuilderLine[]): boolean {
  const { controls, offered, lines } = entered ?? { controls: [], offered: [], lines: null };
  const isChosen = controls.some((control, index) => held(control) !== offered[index]);
  return isChosen || (lines !== null && JSON.stringify(lines) !== JSON.stringify(own));
}

/** Once it is saved, where it is found among the others, or given up. */
export function forgetEntered(): void {
  read = null;
  building.entered = null;
  writeStored(key, 'null');
}

/** Whether the company's new order holds what is saved nowhere, and what a seed would take the place of. */
export function isHalfWritten(ctx: Omit<Opening, 'go'>): boolean {
  const kept = keptAt(keyOf(ctx, null));
  return kept !== null && holdsMore(kept.entered, kept.seed.lines ?? []);
}

/** Opens the builder, on a draft or for a new order, which goes on where it was left unless it starts with a seed. */
export function openNewOrder(ctx: Opening, cur: OrderDetail | null = null, seed?: OrderSeed): void {
  key = keyOf(ctx, cur);
  read = null;
  const fingerprint = cur?.answer.fingerprint;
  const kept = seed ? null : keptAt(key);
  const left = kept?.fingerprint === fingerprint ? kept : null;
  building = { cur, seed: seed ?? left?.seed ?? {}, entered: left?.entered ?? null, fingerprint };
  ctx.go('new');
}

/** Goes on with the order that the service has made of the new one. What was chosen for that, such as the day, stands. */
export function openBuiltOrder(ctx: Opening, built: OrderDetail): void {
  const { entered } = building;
  forgetEntered();
  openNewOrder(ctx, built);
  building.entered = entered && { ...entered, lines: null };
}

/**
 * Puts what was chosen before into the controls, and answers its lines, else the order's `own`. From now on, what they hold is kept.
 * `opened` is what the builder opened on: where the person has opened another order since, nothing of this one may be kept as that
 * one's.
 */
export function takeUp(
  opened: Building,
  controls: readonly HTMLInputElement[],
  lines: () => readonly BuilderLine[],
  own: readonly BuilderLine[] = [],
): readonly BuilderLine[] {
  if (opened !== building) return own;
  ownLines = own;
  const { entered } = building;
  const offered = controls.map(held);
  /** What was chosen before, and can't be while its list could not be read. */
  const missing = new Map<Control, Control>();
  const standing = (control: Control) => {
    const { value, checked } = missing.get(control) ?? control;
    return { value, checked };
  };
  read = () => ({ controls: controls.map(standing), offered, lines: lines() });
  for (const control of controls) {
    control.addEventListener('input', () => {
      missing.delete(control);
      keepEntered();
    });
  }
  if (entered?.controls.length !== controls.length) return own;
  for (const [index, control] of controls.entries()) {
    const before = entered.controls[index];
    if (!before) continue;
    // Also a tick that nobody touched: the order that the service has made of the new one may come without it.
    if (control.type === 'checkbox') control.checked = before.checked;
    if (held(before) === entered.offered[index]) continue;
    control.value = before.value;
    if (control.value !== before.value) missing.set(control, before);
  }
  return entered.lines ?? own;
}
