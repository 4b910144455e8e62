/** What the language lacks for lists and maps. For grouping there is `Map.groupBy`. */

/** Each value once, in order of first appearance. */
export function unique<Item>(items: Iterable<Item>): Item[] {
  return [...new Set(items)];
}

/** The first item of each key, in order. */
export function uniqueBy<Item>(items: Iterable<Item>, keyOf: (item: Item) => unknown): Item[] {
  const firsts = new Map<unknown, Item>();
  for (const item of items) getOrCreate(firsts, keyOf(item), () => item);
  return [...firsts.values()];
}

/** The items by key; of two with one key, the later stays. */
export function indexBy<Item, Key>(items: Iterable<Item>, keyOf: (item: Item) => Key): Map<Key, Item> {
  const index = new Map<Key, Item>();
  for (const item of items) index.set(keyOf(item), item);
  return index;
}

export function getOrCreate<Key, Value>(map: Map<Key, Value>, key: Key, create: () => Value): Value {
  const known = map.get(key);
  if (known !== undefined) return known;
  const created = create();
  map.set(key, created);
  return created;
}

const MOST_REMEMBERED = 20_000;

/** Reads each text once: a ledger repeats few names many times. */
export function remembered<Read>(read: (written: string) => Read): (written: string) => Read {
  const known = new Map<string, Read>();
  return (written) => {
    if (known.size > MOST_REMEMBERED) known.clear();
    return getOrCreate(known, written, () => read(written));
  };
}

/** How often each value occurs, in order of first appearance. */
export function countBy<Value>(values: Iterable<Value>): Map<Value, number> {
  const counts = new Map<Value, number>();
  for (const value of values) counts.set(value, (counts.get(value) ?? 0) + 1);
  return counts;
}

export function sum(values: Iterable<number>): number {
  return sumBy(values, (value) => value);
}

export function sumBy<Item>(items: Iterable<Item>, amountOf: (item: Item) => number): number {
  let total = 0;
  for (const item of items) total += amountOf(item);
  return total;
}

/** The first item with the highest score; null of none. */
export function maxBy<Item>(items: Iterable<Item>, scoreOf: (item: Item) => number): Item | null {
  let best: { item: Item; score: number } | null = null;
  for (const item of items) {
    const score = scoreOf(item);
    if (!best || score > best.score) best = { item, score };
  }
  return best ? best.item : null;
}

/** The first item with the lowest score; null of none. */
export function minBy<Item>(items: Iterable<Item>, scoreOf: (item: Item) => number): Item | null {
  return maxBy(items, (item) => -scoreOf(item));
}

/** The item of a list that has no other. */
export function onlyOne<Item>(items: readonly Item[]): Item | undefined {
  return items.length === 1 ? items[0] : undefined;
}

/** Consecutive pieces of at most `size` items. */
export function chunk<Item>(items: readonly Item[], size: number): Item[][] {
  return range(Math.ceil(items.length / size)).map((index) => items.slice(index * size, (index + 1) * size));
}

/** The first of them, the first two, and so on. */
export function beginningsOf<Item>(items: readonly Item[]): Item[][] {
  return items.map((_, index) => items.slice(0, index + 1));
}

/** 0, 1, … up to but without `count`. */
export function range(count: number): number[] {
  return Array.from({ length: count }, (_, index) => index);
}

/** The items that share each key of several parts, in the order met. No group is empty. */
export function groupsOf<Item>(items: Iterable<Item>, keyOf: (item: Item) => readonly string[]): [Item, ...Item[]][] {
  const groups = new Map<string, [Item, ...Item[]]>();
  for (const item of items) {
    const key = JSON.stringify(keyOf(item));
    const group = groups.get(key);
    if (group) group.push(item);
    else groups.set(key, [item]);
  }
  return [...groups.values()];
}
