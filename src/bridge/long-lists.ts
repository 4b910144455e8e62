/** A long list of records crosses with the names of their members written once, not again for each record. */
import { chunk, getOrCreate } from '#shared/collections';
import { atOnce, type Steps } from '#shared/steps';

const LONG = 200;
const DEEPEST = 4;
const RECORDS_PER_STEP = 1000;

/**
 * Each list of names that occurs; then, for a thousand records at a time, the number of each one's list and its values.
 * Where JSON can hold them they are one text, which the engine reads and writes far faster than we walk through them.
 */
type Packed = [shapes: string[][], parts: (unknown[] | string)[]];

/** The lists that were packed before their answer is written down. */
export type PackedAhead = ReadonlyMap<unknown, Packed>;

function isPlainRecord(value: unknown): value is object {
  return typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype;
}

/** Whether JSON gives the value back as it was. What lies deeper than lists usually do is not looked at. */
function survivesJson(value: unknown, depth = DEEPEST): boolean {
  if (typeof value === 'number') return Number.isFinite(value) && !Object.is(value, -0);
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return true;
  if (depth === 0) return false;
  const within = (member: unknown) => survivesJson(member, depth - 1);
  if (Array.isArray(value)) return !value.includes(undefined) && value.every(within);
  return isPlainRecord(value) && !Object.hasOwn(value, '__proto__') && Object.values(value).every(within);
}

function* packInSteps(list: unknown[]): Steps<Packed | false> {
  const [shapes, parts]: Packed = [[], []];
  const numbers = new Map<string, number>();
  for (const [index, records] of chunk(list, RECORDS_PER_STEP).entries()) {
    if (index > 0) yield;
    const values: unknown[] = [];
    for (const item of records) {
      if (!isPlainRecord(item) || Object.hasOwn(item, '__proto__')) return false;
      const names = Object.keys(item);
      values.push(
        getOrCreate(numbers, JSON.stringify(names), () => shapes.push(names) - 1),
        ...Object.values(item),
      );
    }
    parts.push(values.every((value) => survivesJson(value)) ? JSON.stringify(values) : values);
  }
  return [shapes, parts];
}

/** False for any other value. */
export function packLongList(list: unknown): Packed | false {
  return Array.isArray(list) && list.length >= LONG && atOnce(packInSteps(list));
}

/** Those of an answer, of its members and of theirs. One with a member for each payment holds none, and is not searched. */
function longestLists(answer: unknown, depth = 2): unknown[][] {
  if (Array.isArray(answer)) return answer.length > RECORDS_PER_STEP ? [answer] : [];
  const members = depth > 0 && isPlainRecord(answer) ? Object.values(answer) : [];
  return members.length < LONG ? members.flatMap((member) => longestLists(member, depth - 1)) : [];
}

/** Every window waits while ten thousand records are written down, so an answer's longest lists are packed in steps. */
export function* packAhead(answer: unknown): Steps<PackedAhead> {
  const packed = new Map<unknown, Packed>();
  for (const list of longestLists(answer)) {
    const its = yield* packInSteps(list);
    if (its) packed.set(list, its);
  }
  return packed;
}

export function unpackLongList([shapes, parts]: Packed): object[] {
  return parts.flatMap((part) => {
    const values: unknown[] = typeof part === 'string' ? JSON.parse(part) : part;
    const list: object[] = [];
    let at = 0;
    while (at < values.length) {
      // Made from entries, ten thousand records would take the page twice as long.
      const record: Record<string, unknown> = {};
      for (const name of shapes[Number(values[at++])] ?? []) record[name] = values[at++];
      list.push(record);
    }
    return list;
  });
}
