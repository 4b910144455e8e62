/** Which widgets a person's dashboard holds, in which order and size. */
import { isViewOnlyEdition } from '#pages/navigation/edition';
import type { Ability } from '#shared/abilities';
import { uniqueBy } from '#shared/collections';
import { clamp, type JsonRecord, oneOf, records, texts } from '#shared/values';
import { WIDGETS } from './catalogue';
import type { HomeWidget, KindKey, WidgetSize } from './view';

export interface Placed {
  id: string;
  size: WidgetSize;
}

/** By kind of company, in the order of the grid. */
const DEFAULTS: Record<KindKey, Record<string, WidgetSize>> = {
  vessel: {
    cash: 'l',
    needs: 'm',
    tax: 's',
    docs: 's',
    where: 'l',
    flow: 'l',
    budget: 'l',
    payroll: 's',
    payments: 's',
    coming: 'm',
    spend: 'l',
    auto: 's',
  },
  shore: {
    cash: 'l',
    needs: 'm',
    tax: 's',
    docs: 's',
    flow: 'l',
    fleet: 'l',
    payroll: 's',
    payments: 's',
    coming: 'm',
    spend: 'l',
    auto: 's',
  },
  holding: {
    consolidated: 'l',
    needs: 'm',
    tax: 's',
    docs: 's',
    owned: 'm',
    budgets: 'm',
    coming: 'm',
    payments: 's',
    auto: 's',
  },
  personal: {
    cash: 'l',
    needs: 'm',
    owed: 'm',
    docs: 's',
    flow: 'l',
    budget: 'l',
    payments: 's',
    coming: 'm',
    spend: 'l',
  },
  none: {
    cash: 'l',
    needs: 'm',
    tax: 's',
    docs: 's',
    flow: 'l',
    budget: 'l',
    payments: 's',
    coming: 'm',
    spend: 'l',
    auto: 's',
  },
};

/** Whoever has none of a widget's abilities would find it empty. */
const SHOWN_TO: Partial<Record<string, readonly Ability[]>> = {
  cash: ['bank.read'],
  consolidated: ['bank.read'],
  needs: ['txn.read', 'prov.request'],
  where: ['txn.read'],
  flow: ['txn.read'],
  spend: ['txn.read'],
  month: ['txn.read'],
  tax: ['txn.read'],
  documentation: ['txn.read'],
  docs: ['docs.read'],
  auto: ['docs.read'],
  budget: ['budget.read'],
  budgets: ['budget.read'],
  payroll: ['payroll.read'],
  payments: ['payments.draft', 'payments.execute', 'payments.approve'],
};

/** New in October 2026. A layout that does not say what it knew is older than these. */
const ADDED_2026_10 = ['needs', 'flow', 'spend', 'coming', 'payments', 'auto'];

/** The owner's view-only edition has no others. */
const LANTERNWICK_WIDGETS = ['cash', 'documentation', 'month', 'flow', 'spend', 'network'];

const LANTERNWICK_DEFAULT: Record<string, WidgetSize> = {
  cash: 'l',
  documentation: 's',
  month: 's',
  flow: 'l',
  spend: 'm',
  network: 'm',
};

export function widgetOf(id: string): HomeWidget | undefined {
  return WIDGETS.find((widget) => widget.id === id);
}

export function offers({ id, types }: HomeWidget, kind: KindKey): boolean {
  return types.includes(kind) && (!isViewOnlyEdition() || LANTERNWICK_WIDGETS.includes(id));
}

export function defaultsFor(kind: KindKey): Placed[] {
  const sizes = isViewOnlyEdition() ? LANTERNWICK_DEFAULT : DEFAULTS[kind];
  return Object.entries(sizes).map(([id, size]) => ({ id, size }));
}

/** Without a role in the company, nothing is left out. */
export function isShownTo(abilities: readonly string[] | null, { id }: Pick<Placed, 'id'>): boolean {
  const needed = SHOWN_TO[id];
  return !abilities || !needed || needed.some((ability) => abilities.includes(ability));
}

/** What a person sees who has arranged nothing. */
export function usualFor(kind: KindKey, abilities: readonly string[] | null): Placed[] {
  // A personal account has no budget.
  const hasBudget = kind !== 'personal';
  return defaultsFor(kind).filter((placed) => (hasBudget || placed.id !== 'budget') && isShownTo(abilities, placed));
}

export function knownFor(kind: KindKey): string[] {
  return WIDGETS.filter((widget) => offers(widget, kind)).map(({ id }) => id);
}

/** The layout that a stored record still gives; null for one that cannot be used. */
export function cleanLayout(
  body: JsonRecord,
  kind: KindKey,
  abilities: readonly string[] | null = null,
): Placed[] | null {
  if (!Array.isArray(body.widgets)) return null;
  if (typeof body.forType === 'string' && body.forType !== kind) return null;
  const usable = records(body.widgets).flatMap(({ id, size }) => {
    const widget = widgetOf(String(id));
    if (!widget || !offers(widget, kind) || !isShownTo(abilities, widget)) return [];
    return { id: widget.id, size: oneOf(size, widget.sizes) ?? widget.size };
  });
  // Whoever took every widget away keeps an empty grid.
  if (body.widgets.length === 0) return [];
  if (usable.length === 0) return null;
  const known = Array.isArray(body.known)
    ? texts(body.known)
    : knownFor(kind).filter((id) => !ADDED_2026_10.includes(id));
  return withNewDefaults(
    uniqueBy(usable, ({ id }) => id),
    usualFor(kind, abilities),
    known,
  );
}

/** Brings in the defaults that the person has never seen, each after the nearest default before it. */
function withNewDefaults(saved: readonly Placed[], defaults: readonly Placed[], known: readonly string[]): Placed[] {
  const layout = [...saved];
  const placeOf = ({ id }: Placed) => layout.findIndex((placed) => placed.id === id);
  for (const [index, added] of defaults.entries()) {
    if (known.includes(added.id) || placeOf(added) >= 0) continue;
    const before = defaults.slice(0, index).findLast((each) => placeOf(each) >= 0);
    layout.splice(before ? placeOf(before) + 1 : 0, 0, added);
  }
  return layout;
}

/** Puts a new widget before the one at `place`; anywhere else it comes last. */
export function withAdded(layout: readonly Placed[], added: Placed, place: number): Placed[] {
  const isWithin = place >= 0 && place <= layout.length;
  return layout.toSpliced(isWithin ? place : layout.length, 0, added);
}

/** Moves a widget to before the one that is at `place` now. */
export function withMoved(layout: readonly Placed[], id: string, place: number): Placed[] {
  const from = layout.findIndex((placed) => placed.id === id);
  const moved = layout[from];
  if (!moved) return [...layout];
  const rest = layout.toSpliced(from, 1);
  return rest.toSpliced(clamp(from < place ? place - 1 : place, 0, rest.length), 0, moved);
}

/** The small widgets that have no small neighbour to share half of the grid with. They take all of it. */
export function loneSmalls(layout: readonly Placed[]): Set<string> {
  const lone = new Set<string>();
  let waiting: string | null = null;
  for (const { id, size } of layout) {
    if (size !== 's' && waiting) lone.add(waiting);
    waiting = size === 's' && !waiting ? id : null;
  }
  return waiting ? lone.add(waiting) : lone;
}
