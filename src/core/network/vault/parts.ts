/** A part holds rows of one table as canonical JSON, compressed. Its bytes depend on nothing but its rows. */
import { gunzipSync, gzipSync } from 'node:zlib';
import { sha256Hex } from '#core/app/hash';
import { isRecord, type JsonRecord, parseJson, record, recordOrNull, text, textOrNull } from '#shared/values';
import type { ManifestPart } from './manifest';
import type { TableSpec } from './tables/specs';

const PART_SCHEMA = 'tolvik-vault-part/v1';
const PART_NAME = /^([a-z]+)\/([a-z0-9_]+)\/([^/]+)\/.+$/;
const WHOLE_COMPANY = 'company';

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

/** Members in code-unit order, absent ones dropped. Not the log's canonical JSON, which orders and escapes otherwise. */
export function canonical(value: unknown): string {
  if (Array.isArray(value)) return `[${Array.from(value, canonical).join(',')}]`;
  if (!isRecord(value)) return JSON.stringify(value) ?? 'null';
  const names = Object.keys(value).filter((name) => value[name] !== undefined);
  const members = names.sort().map((name) => `${JSON.stringify(name)}:${canonical(value[name])}`);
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

export function compress(json: string): Pick<PartRecord, 'body' | 'sha256' | 'bytes'> {
  const body = gzipSync(json, { level: 9 });
  return { body, sha256: sha256Hex(body), bytes: body.length };
}

export function encodePart(name: string, { area, table, bank, rows }: PartBody): PartRecord {
  const json = canonical({ schema: PART_SCHEMA, area, table, bank, rows });
  return { area, table, bank, name, rows: rows.length, content_sha256: sha256Hex(json), ...compress(json) };
}

function readEntry(stored: unknown): RowEntry {
  const { k, v, del } = record(stored);
  if (typeof k !== 'string') throw new Error('not a vault part');
  return del === true ? { k, del } : { k, v: recordOrNull(v) ?? undefined };
}

export function decodePart(bytes: Uint8Array): PartBody {
  const { schema, area, table, bank, rows } = record(parseJson(gunzipSync(bytes).toString()));
  if (schema !== PART_SCHEMA || !Array.isArray(rows)) throw new Error('not a vault part');
  return { area: text(area), table: text(table), bank: textOrNull(bank), rows: rows.map(readEntry) };
}
