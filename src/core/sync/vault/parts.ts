/** A part holds rows of one table as canonical JSON, compressed. Its bytes depend on nothing but its rows. */

import { gunzipSync } from 'node:zlib';
import { sha256Hex } from '#core/base/hash';
import { atOnce, type Steps } from '#core/base/steps';
import type { ManifestPart } from '#core/network/vault/manifest';
import { WHOLE_COMPANY } from '#core/sharing/typed-tables';
import { errorCode } from '#shared/errors';
import { isRecord, type JsonRecord, parseJson, record, recordOrNull, text, textOrNull } from '#shared/values';
import { compress, sha256OfPieces } from './packing';
import type { TableSpec } from './tables/specs';

const PART_SCHEMA = 'tolvik-vault-part/v1';
const PART_NAME = /^([a-z]+)\/([a-z0-9_]+)\/([^/]+)\/.+$/;

/** Unzipped. A small part could otherwise grow a thousandfold. */
const LARGEST_PART = 128 * 1024 * 1024;

/** A row under its key, or a tombstone. */
export interface RowEntry {
  k: string;
  v?: JsonRecord;
  del?: true;
}

export interface PartAddress {
  area: string;
  table: string;
  /** A connection uid; null for a part of the whole company. */
  bank: string | null;
}

export interface PartBody extends PartAddress {
  rows: RowEntry[];
}

/** A part that is ready to be uploaded. */
export interface PartRecord extends Required<ManifestPart>, PartAddress {
  body: Buffer;
}

export function isEmpty(value: unknown): boolean {
  return value === null || value === undefined || value === '';
}

/**
 * Members in code-unit order, absent ones dropped. Not the log's canonical JSON, which orders and escapes otherwise.
 * Members of the name `without` are left out at any depth.
 */
export function canonical(value: unknown, without?: string): string {
  if (Array.isArray(value)) return `[${Array.from(value, (item) => canonical(item, without)).join(',')}]`;
  if (!isRecord(value)) return JSON.stringify(value) ?? 'null';
  const members: string[] = [];
  for (const name of Object.keys(value).sort()) {
    const member = value[name];
    if (member !== undefined && name !== without) members.push(`${JSON.stringify(name)}:${canonical(member, without)}`);
  }
  return `{${members.join(',')}}`;
}

export function rowHash(row: JsonRecord): string {
  return sha256Hex(canonical(row));
}

/** Empty for a row that lacks a part of its key; such a row does not travel. */
export function keyOf(spec: TableSpec, row: JsonRecord): string {
  if (spec.key.length === 0) return WHOLE_COMPANY;
  const fields = spec.key.map((field) => text(row[field]));
  return fields.includes('') ? '' : fields.join('|');
}

/** The bucket comes from a row's own date, which may hold characters that a name may not. */
export function partName({ area, table, bank }: PartAddress, bucket: string): string {
  return `${area}/${table}/${bank ?? WHOLE_COMPANY}/${bucket.replace(/[^\w./:-]/g, '_')}`;
}

export function parsePartName(name: string): PartAddress | null {
  const [, area, table, bank] = PART_NAME.exec(name) ?? [];
  return area && table && bank ? { area, table, bank: bank === WHOLE_COMPANY ? null : bank } : null;
}

/** The canonical JSON of a part. Its members are written here in their canonical order. */
function* partText({ area, table, bank }: PartAddress, entries: Iterable<string>): Generator<string> {
  yield `{"area":${canonical(area)},"bank":${canonical(bank)},"rows":[`;
  let comma = '';
  for (const entry of entries) {
    yield comma + entry;
    comma = ',';
  }
  yield `],"schema":${canonical(PART_SCHEMA)},"table":${canonical(table)}}`;
}

/** `entries` are the canonical JSON of each `RowEntry`. */
export function* packPart(name: string, address: PartAddress, entries: readonly string[]): Steps<PartRecord> {
  const content_sha256 = yield* sha256OfPieces(partText(address, entries));
  return { ...address, name, rows: entries.length, content_sha256, ...(yield* compress(partText(address, entries))) };
}

export function encodePart(name: string, { rows, ...address }: PartBody): PartRecord {
  const entries = rows.map((entry) => canonical(entry));
  return atOnce(packPart(name, address, entries));
}

function readEntry(stored: unknown): RowEntry {
  const { k, v, del } = record(stored);
  if (typeof k !== 'string') throw new Error('not a vault part');
  return del === true ? { k, del } : { k, v: recordOrNull(v) ?? undefined };
}

function unzip(bytes: Uint8Array): string {
  try {
    return gunzipSync(bytes, { maxOutputLength: LARGEST_PART }).toString();
  } catch (cause) {
    throw errorCode(cause) === 'ERR_BUFFER_TOO_LARGE' ? new Error('the vault part is too large', { cause }) : cause;
  }
}

export function decodePart(bytes: Uint8Array): PartBody {
  const { schema, area, table, bank, rows } = record(parseJson(unzip(bytes)));
  if (schema !== PART_SCHEMA || !Array.isArray(rows)) throw new Error('not a vault part');
  return { area: text(area), table: text(table), bank: textOrNull(bank), rows: rows.map(readEntry) };
}
