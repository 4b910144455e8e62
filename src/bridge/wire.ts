/**
 * What travels between a page and the core, and how it is written down. The host carries these
 * texts; it needs to know nothing else about the bridge.
 */
import { parse, stringify } from 'devalue';
import { isRecord } from '#shared/values';
import { type PackedAhead, packLongList, unpackLongList } from './long-lists';

/** The name of the bridge object in a page's global scope. */
export const BRIDGE_NAME = 'quendrill';

export type PageMessage =
  | { kind: 'request'; id: number; channel: string; args: unknown[] }
  | { kind: 'one-way'; channel: string; args: unknown[] };

export type CoreMessage =
  | { kind: 'answer'; id: number; value: unknown }
  | { kind: 'failure'; id: number; message: string }
  | { kind: 'event'; channel: string; values: unknown[] };

/** The page's end of the line to the core, as the host provides it. */
export interface PageLink {
  /** What the core's end gave as its greeting: it names the operations that the core serves. */
  greeting: string;
  /** Hands an encoded `PageMessage` to the core. */
  send(text: string): void;
  /** Names the one receiver of encoded `CoreMessage`s. */
  receive(receiver: (text: string) => void): void;
  /** The path of a dropped or picked file; empty when it has no place on disk. */
  pathForFile(file: File): string;
}

const REDUCERS = {
  // A byte array is often a window on a larger buffer that holds other data. Only its own bytes may cross.
  Bytes: (value: unknown) =>
    value instanceof Uint8Array && value.byteLength !== value.buffer.byteLength && new Uint8Array(value),
  // A colleague can choose the id under which something is counted. One such name must not keep the others from crossing.
  Named: (value: unknown) =>
    isRecord(value) &&
    Object.hasOwn(value, '__proto__') &&
    Object.fromEntries(Object.entries(value).filter(([name]) => name !== '__proto__')),
};
const REVIVERS = { Bytes: (bytes: Uint8Array) => bytes, Named: (named: object) => named };

/** Throws when the message holds anything but plain data, such as a function or an element. */
export function encode(message: PageMessage | CoreMessage, packed?: PackedAhead): string {
  const List = (value: unknown) => packed?.get(value) ?? packLongList(value);
  return stringify(message, message.kind === 'answer' ? { ...REDUCERS, List } : REDUCERS);
}

export function decodeCoreMessage(text: string): CoreMessage {
  return parse(text, { ...REVIVERS, List: unpackLongList });
}

/** A page may send anything: whatever is not a well-formed message answers null. */
export function decodePageMessage(text: string): PageMessage | null {
  try {
    const { kind, id, channel, args } = parse(text, REVIVERS);
    if (typeof channel !== 'string' || !Array.isArray(args)) return null;
    if (kind === 'one-way') return { kind, channel, args };
    return kind === 'request' && typeof id === 'number' ? { kind, id, channel, args } : null;
  } catch {
    return null;
  }
}

export function encodeGreeting(operations: string[]): string {
  return stringify(operations);
}

export function decodeGreeting(greeting: string): string[] {
  return parse(greeting);
}
