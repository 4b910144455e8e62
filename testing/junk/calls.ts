/** The junk that a page might send, and the calls of one handler that are made of it. */
import { join } from 'node:path';
import { inspect } from 'node:util';
import { uniqueBy } from '#shared/collections';
import { isRecord, type JsonRecord } from '#shared/values';

/** Where it is read as markup, it makes an element that no page of ours has. */
export const MARKUP = '"><marquee>';

/** No file of this name may come to be, wherever a path leads. */
export const ESCAPED = 'escaped';

/** Stands for a record in which each field that the handler reads holds the value. */
function everyField(value: unknown): object {
  const isField = (name: string | symbol) => typeof name === 'string' && !['then', 'toJSON'].includes(name);
  return new Proxy(
    { everyField: value },
    { get: (own, name) => Reflect.get(own, name) ?? (isField(name) ? value : undefined) },
  );
}

/** `outside` is a folder that is none of the app's. */
export function junkValues(outside: string): unknown[] {
  return [
    undefined,
    null,
    true,
    -1.5,
    Number.NaN,
    '',
    '..',
    `../../${ESCAPED}`,
    outside,
    join(outside, `${ESCAPED}.pdf`),
    'constructor',
    `\0\ud83d'"%_`,
    MARKUP,
    'x'.repeat(100_000),
    {},
    [null, [], {}],
    Object.create(null),
    everyField({}),
    everyField(`../../${ESCAPED}`),
  ];
}

/** What the handler calls its parameters, after the sender. One behind a wrapper shows only a rest, taken to be three. */
export function parameterNames(handler: (...args: never[]) => unknown): string[] {
  const [, list = ''] = /\(([^)]*)\)/.exec(String(handler)) ?? [];
  const [_sender, ...names] = list.split(',').map((name) => name.trim());
  return names.flatMap((name) => (name.startsWith('...') ? [name, name, name] : name.replace(/^_/, '')));
}

/** In place of a sound record: the same with one field spoilt. */
function spoilt(sound: unknown): unknown[] {
  if (!isRecord(sound)) return [];
  return Object.keys(sound).flatMap((field) =>
    [undefined, { odd: [] }, `../../${ESCAPED}`].map((junk) => ({ ...sound, [field]: junk })),
  );
}

export interface JunkCall {
  args: unknown[];
  /** Its first argument names nothing, so it has nothing to change. */
  isAimless: boolean;
}

/** Each junk value in each place, with sound arguments around it where there are such, and more junk where not. */
export function junkCalls(names: string[], junk: unknown[], sound: JsonRecord): JunkCall[] {
  if (names.length === 0) return [{ args: [], isAimless: false }];
  const firstUnknown = names.findIndex((name) => !(name in sound));
  return names.flatMap((name, place) => {
    // All the places without a sound argument are filled together.
    if (!(name in sound) && place !== firstUnknown) return [];
    return [...junk, ...spoilt(sound[name])].map((value) => ({
      args: names.map((other, at) => (at !== place && other in sound ? sound[other] : value)),
      isAimless: place === 0 && name in sound && !isRecord(sound[name]),
    }));
  });
}

/** The distinct calls with nothing but sound arguments. */
export function soundCalls(names: string[], soundEach: JsonRecord[]): unknown[][] {
  return uniqueBy(
    soundEach.map((sound) => names.map((name) => sound[name])),
    (args) => JSON.stringify(args),
  );
}

export function describeCall(name: string, args: unknown[]): string {
  const written = args.map((value) => inspect(value, { maxStringLength: 30, depth: 1, breakLength: Infinity }));
  return `${name}(${written.join(', ')})`;
}
