/**
 * The JSON text that the sync log hashes and signs. Shared records and the vault each have a canonical
 * form of their own, which orders keys differently: the three are not interchangeable.
 */
import { isRecord, type JsonRecord } from '#shared/values';

const ARRAY_INDEX = /^(0|[1-9]\d*)$/;
const PLAIN_NAME = /^[A-Za-z_]\w*$/;
const LARGEST_ARRAY_INDEX = 2 ** 32 - 2;

/** UTF-8, except that a lone surrogate keeps its own three bytes where the platform would replace it. */
export function utf8(text: string): number[] {
  const bytes: number[] = [];
  for (const character of text) {
    const point = character.codePointAt(0) ?? 0;
    const tail = (shift: number): number => 0x80 | ((point >> shift) & 0x3f);
    if (point < 0x80) bytes.push(point);
    else if (point < 0x800) bytes.push(0xc0 | (point >> 6), tail(0));
    else if (point < 0x10000) bytes.push(0xe0 | (point >> 12), tail(6), tail(0));
    else bytes.push(0xf0 | (point >> 18), tail(12), tail(6), tail(0));
  }
  return bytes;
}

function isArrayIndex(key: string): boolean {
  return ARRAY_INDEX.test(key) && Number(key) <= LARGEST_ARRAY_INDEX;
}

function inByteOrder(keys: string[]): string[] {
  const indices = keys.filter(isArrayIndex).sort((left, right) => Number(left) - Number(right));
  const names = keys
    .filter((key) => !isArrayIndex(key))
    .map((key) => ({ key, bytes: Uint8Array.from(utf8(key)) }))
    .sort((left, right) => Buffer.compare(left.bytes, right.bytes));
  return [...indices, ...names.map(({ key }) => key)];
}

function writeFields(value: JsonRecord): string {
  const keys = Object.keys(value);
  // Nearly every key is a plain name: its order as text is already its order as bytes, and nothing in it is escaped.
  const arePlain = keys.every((key) => PLAIN_NAME.test(key));
  let fields = '';
  for (const key of arePlain ? keys.sort() : inByteOrder(keys)) {
    const field = value[key];
    if (field === undefined) continue;
    const name = arePlain ? `"${key}"` : JSON.stringify(key);
    fields += `${fields && ','}${name}:${write(field)}`;
  }
  return fields;
}

function write(value: unknown): string {
  if (value === null) return 'null';
  if (isRecord(value)) return `{${writeFields(value)}}`;
  return Array.isArray(value) ? `[${Array.from(value, write).join(',')}]` : (JSON.stringify(value) ?? 'null');
}

export function canonicalJson(value: unknown): string {
  return write(value).replaceAll('\u2028', '\\u2028').replaceAll('\u2029', '\\u2029');
}
