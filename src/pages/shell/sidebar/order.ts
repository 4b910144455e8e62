/** The person's order of companies and tabs, kept on this Mac. */

import { TAB_UNIVERSE } from '#pages/companies/tabs/tables';
import { readStoredJson, writeStored } from '#pages/kit/storage';
import { unique } from '#shared/collections';
import { clamp, isPositiveInteger, type JsonRecord, list, numberOr, oneOf, record, texts } from '#shared/values';

export interface OrderRecord {
  /** By level: "0" for the top, else the owner's id. */
  levels: Record<string, number[]>;
  /** Carried along as it was read. */
  tabs: JsonRecord;
  /** The hidden tabs, by kind of company. */
  hidden: Record<string, string[]>;
  view: 'mine' | 'az' | 'recent';
  /** When each company was last opened. */
  recent: Record<string, number>;
}

const ORDER_KEY = 'tc.nav.order.v2';
const TABS_KEY = 'tc.nav.tabs.v1';

function entriesOf<Value>(stored: unknown, read: (value: unknown) => Value): Record<string, Value> {
  return Object.fromEntries(Object.entries(record(stored)).map(([key, value]) => [key, read(value)]));
}

export function loadOrder(): OrderRecord {
  const stored = record(readStoredJson(ORDER_KEY));
  return {
    levels: entriesOf(stored.levels, (ids) => list(ids).filter(isPositiveInteger)),
    tabs: record(stored.tabs),
    hidden: entriesOf(stored.hidden, texts),
    view: oneOf(stored.view, ['az', 'recent'] as const) ?? 'mine',
    recent: entriesOf(stored.recent, (at) => numberOr(at, 0)),
  };
}

export function saveOrder(order: OrderRecord): void {
  writeStored(ORDER_KEY, JSON.stringify(order));
}

export function loadTabOrder(person: string | null): string[] | null {
  const stored = list(person && record(readStoredJson(TABS_KEY))[person]);
  const ids = texts(stored);
  return ids.length > 0 && ids.length === stored.length ? ids : null;
}

/** An empty order, or one that changes nothing, is removed. */
export function saveTabOrder(person: string, ids: readonly string[]): void {
  const defaults = unique([...TAB_UNIVERSE, ...ids]);
  const isDefault = arrangeTabs(defaults, ids).every((id, place) => id === defaults[place]);
  const stored = { ...record(readStoredJson(TABS_KEY)), [person]: isDefault ? undefined : ids };
  writeStored(TABS_KEY, JSON.stringify(stored));
}

/** The defaults in the saved order. A tab that the order does not know follows its nearest earlier neighbour. */
export function arrangeTabs(defaults: readonly string[], saved: readonly string[] | null): string[] {
  const placed = unique((saved ?? []).filter((id) => defaults.includes(id)));
  defaults.forEach((id, place) => {
    if (!placed.includes(id)) placed.splice(placed.indexOf(defaults[place - 1] ?? '') + 1, 0, id);
  });
  return placed;
}

export function movedTo<Item>(items: readonly Item[], item: Item, to: number): Item[] {
  return items.filter((other) => other !== item).toSpliced(clamp(to, 0, items.length - 1), 0, item);
}

/** The order of all tabs after a move in one company. Tabs it lacks stay behind the tab that they followed. */
export function moveInOrder(
  saved: readonly string[] | null,
  visible: readonly string[],
  id: string,
  to: number,
): string[] {
  const leading: string[] = [];
  const attached = new Map<string, string[]>();
  let followers = leading;
  for (const tab of arrangeTabs(unique([...TAB_UNIVERSE, ...visible, ...(saved ?? [])]), saved)) {
    if (visible.includes(tab)) {
      followers = [];
      attached.set(tab, followers);
    } else {
      followers.push(tab);
    }
  }
  return [...leading, ...movedTo(visible, id, to).flatMap((tab) => [tab, ...(attached.get(tab) ?? [])])];
}
