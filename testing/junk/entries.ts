/** What a colleague's device might sign into a company's log: sound bodies with their fields spoilt. */
import { randomUUID } from 'node:crypto';
import { stateOf } from '#sandbox/network/log/format';
import type { Sandbox } from '#sandbox/sandbox';
import { maxBy } from '#shared/collections';
import { SYNC_TYPES } from '#shared/log-types';
import { isRecord, type JsonRecord } from '#shared/values';
import { FROM_COLLEAGUE } from '../sync-log';
import { MARKUP } from './calls';

const JUNK = [
  undefined,
  null,
  true,
  -1,
  1.5,
  1e300,
  '',
  MARKUP,
  '__proto__',
  '2026-99-99',
  'x'.repeat(5000),
  {},
  [],
  [null, 'constructor', { x: [] }],
];
const LONGEST_MODEL = 3000;

type Path = readonly string[];

function pathsIn(value: unknown, at: Path = []): Path[] {
  const inner = typeof value === 'object' && value !== null ? Object.entries(value) : [];
  return inner.flatMap(([name, member]) => [[...at, name], ...pathsIn(member, [...at, name])]);
}

function replaced(value: unknown, [name, ...rest]: Path, junk: unknown): unknown {
  if (name === undefined) return junk;
  if (Array.isArray(value)) return value.with(Number(name), replaced(value[Number(name)], rest, junk));
  return isRecord(value) ? { ...value, [name]: replaced(value[name], rest, junk) } : value;
}

function allReplaced(value: unknown, junk: unknown): unknown {
  if (Array.isArray(value)) return value.map((member) => allReplaced(member, junk));
  if (!isRecord(value)) return junk;
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, allReplaced(member, junk)]));
}

/** Each junk value in every place at once, and then in each place another. */
function spoiltBodies(sound: JsonRecord): JsonRecord[] {
  const everywhere = JUNK.map((junk) => allReplaced(sound, junk));
  const inOnePlace = pathsIn(sound).map((path, index) => replaced(sound, path, JUNK[index % JUNK.length]));
  return [{}, ...everywhere, ...inOnePlace].filter(isRecord);
}

/** Adds odd entries of every type to a log, each made from a real one where there is such. Answers how many. */
export function writeOddEntries({ network }: Pick<Sandbox, 'network'>, companyUid: string): number {
  const entries = network.log.entries(companyUid).filter(({ body }) => body && body.length <= LONGEST_MODEL);
  const byType = Map.groupBy(entries, ({ type }) => type);
  const written = Object.keys(SYNC_TYPES).flatMap((type) => {
    const model = maxBy(byType.get(type) ?? [], ({ body }) => body?.length ?? 0);
    const object = model?.object.replace(/[^:]*$/, '') ?? 'qz:rec:';
    return spoiltBodies(model ? stateOf(model) : { name: 'Model', body: { amount: 1 } }).map((state) =>
      network.log.write(companyUid, {
        ...FROM_COLLEAGUE,
        type,
        object: `${object}${randomUUID()}`,
        state,
        isOdd: true,
      }),
    );
  });
  return written.length;
}
