/** A long list of records crosses with the names of their members written once, not again for each record. */
import { getOrCreate } from '#shared/collections';

const LONG = 200;

/** Each list of names that occurs; then, record after record, the number of its list and its values. */
type Packed = [shapes: string[][], values: unknown[]];

function isPlainRecord(value: unknown): value is object {
  return typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype;
}

/** False for any other value. */
export function packLongList(list: unknown): Packed | false {
  if (!Array.isArray(list) || list.length < LONG) return false;
  const [shapes, values]: Packed = [[], []];
  const numbers = new Map<string, number>();
  for (const item of list) {
    if (!isPlainRecord(item)) return false;
    const names = Object.keys(item);
    values.push(
      getOrCreate(numbers, JSON.stringify(names), () => shapes.push(names) - 1),
      ...Object.values(item),
    );
  }
  return [shapes, values];
}

export function unpackLongList([shapes, values]: Packed): object[] {
  const list: object[] = [];
  let at = 0;
  while (at < values.length) {
    const names = shapes[Number(values[at++])] ?? [];
    list.push(Object.fromEntries(names.map((name) => [name, values[at++]])));
  }
  return list;
}
