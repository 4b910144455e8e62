/**
 * Reads a whole record from outside the type system, such as the body of a log entry. A shape names one reader for each
 * field, so the compiler finds the field that has none.
 */
import { isRecord, list, record } from './values';

/** Never throws: a value of the wrong kind reads as empty. Most functions of `values.ts` are readers. */
export type Reader<Value> = (value: unknown) => Value;

export type Shape<Fields> = { [Name in keyof Required<Fields>]: Reader<Fields[Name]> };

/** The record has the shape's fields in the shape's order, and no others. One that reads as undefined is left out. */
export function shaped<Fields>(shape: Shape<Fields>): Reader<Fields> {
  const readers = Object.entries<Reader<unknown>>(shape);
  return (value) => {
    const given = record(value);
    const fields = readers.map(([name, read]) => [name, read(given[name])]);
    return Object.fromEntries(fields.filter(([, field]) => field !== undefined));
  };
}

/** For a record within a record: null unless one is there. */
export function shapedOrNull<Fields>(shape: Shape<Fields>): Reader<Fields | null> {
  const read = shaped(shape);
  return (value) => (isRecord(value) ? read(value) : null);
}

export function listOf<Item>(read: Reader<Item>): Reader<Item[]> {
  return (value) => list(value).map((item) => read(item));
}

/** For a field that may be absent. */
export function optional<Value>(read: Reader<Value>): Reader<Value | undefined> {
  return (value) => (value === undefined ? undefined : read(value));
}

export function flag(value: unknown): boolean {
  return value === true;
}
