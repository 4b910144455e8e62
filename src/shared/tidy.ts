/**
 * Reads the body of a record that members write. They can write anything into one, so every field that is computed with is
 * brought to its kind. Other fields stay as they are: a body is also written back, and a newer version may have added to it.
 */
import { listOf, type Reader } from './shapes';
import { isRecord, record, records, textOrNull } from './values';

export type Readers<Body> = { [Name in keyof Body]?: Reader<Body[Name]> };

/** `always` are read even when absent; `whenGiven` stay absent. */
export function tidy<Body>(always: Readers<NoInfer<Body>>, whenGiven: Readers<NoInfer<Body>>): Reader<Body> {
  const required = Object.entries(always) as [string, Reader<unknown>][];
  const others = Object.entries(whenGiven) as [string, Reader<unknown>][];
  return (value) => {
    const body = { ...record(value) };
    for (const [name, read] of required) body[name] = read(body[name]);
    for (const [name, read] of others) if (body[name] !== undefined) body[name] = read(body[name]);
    return body as Body;
  };
}

/** A record within a body. */
export function inner<Fields>(whenGiven: Readers<NoInfer<Fields>>): Reader<Fields | null> {
  const read = tidy<Fields>({}, whenGiven);
  return (value) => (isRecord(value) ? read(value) : null);
}

export function each<Entry>(read: Reader<Entry>): Reader<Entry[]> {
  const readAll = listOf(read);
  return (value) => readAll(records(value));
}

/** Far above any real amount or quantity, and low enough that their products and sums stay exact. */
export const LARGEST = 1e12;

export function exactOrNull(value: unknown): number | null {
  return typeof value === 'number' && Number.isInteger(value) && Math.abs(value) <= LARGEST ? value : null;
}

export function wholeOrNull(value: unknown): number | null {
  return typeof value === 'number' ? exactOrNull(Math.trunc(value)) : null;
}

export function whole(value: unknown): number {
  return wholeOrNull(value) ?? 0;
}

/** A time, or a day. */
export function timeOrNull(value: unknown): string | null {
  return typeof value === 'string' && !Number.isNaN(Date.parse(value)) ? value : null;
}

export const STAMP = { by: textOrNull, at: timeOrNull };
