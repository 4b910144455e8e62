/** A portable row is a local row without anything that only this device understands. */

import { recordIdFor, stableRecordKey } from '#core/network/keys';
import type { VaultContext } from '#core/network/vault/state';
import { RECORD_KINDS, recordIdOfRow } from '#core/sharing/records/kinds';
import { isPresent, type JsonRecord, parseJson, recordOrNull, text, textOrNull } from '#shared/values';
import { namesLocalRow, portableDocumentRefs } from '../document-refs';
import { type FileRef, fileRefOf, filesByHash, knownHashes, readFileRef } from '../files';
import { type Maps, targetOf } from '../maps';
import { isEmpty, keyOf } from '../parts';
import { DOCUMENTS } from '../tables';
import { BANK, type Reference, type TableSpec } from '../tables/specs';

export interface Portable {
  key: string;
  row: JsonRecord;
  /** The files that it names. One that this device does not hold has no path. */
  files: (FileRef & { path: string | null })[];
}

/** The id under which a row is known to the shared records. */
export function localRecordId(table: string, row: JsonRecord): string {
  return table === 'payroll_rule_verifications' ? `${text(row.rule_pack)}@${text(row.rule_version)}` : text(row.id);
}

export function isLocalOnly(spec: TableSpec, column: string): boolean {
  return column === 'id' || column === spec.mcCol || spec.skip?.includes(column) === true;
}

/** Null for a file that is missing, or is no longer the one that the row knows. */
function portableFile(reference: Reference & { kind: 'file' }, path: string, local: JsonRecord): FileRef | null {
  const file = fileRefOf(path);
  const hashes = knownHashes(reference, local);
  return file && (hashes.length === 0 || hashes.includes(file.sha256)) ? file : null;
}

function portableRef(reference: Reference, column: string, local: JsonRecord, maps: Maps, files: Portable['files']) {
  const value = local[column];
  if (isEmpty(value)) return null;
  if (reference.kind !== 'file') return maps.uidOf(targetOf(reference), value);
  const path = text(value);
  const file = portableFile(reference, path, local);
  if (file) files.push({ ...file, path });
  return file;
}

/** A JSON text without some members. It stays byte for byte as it is when it has none of them. */
function withoutMembers(json: unknown, names: readonly string[]): unknown {
  const stored = textOrNull(json);
  const parsed = names.some((name) => stored?.includes(`"${name}"`)) ? recordOrNull(parseJson(stored)) : null;
  if (!parsed || !names.some((name) => name in parsed)) return json;
  return JSON.stringify(Object.fromEntries(Object.entries(parsed).filter(([name]) => !names.includes(name))));
}

function tableOut(table: string, row: JsonRecord, maps: Maps): JsonRecord {
  if (table === 'bank_transactions') {
    return { ...row, data: withoutMembers(row.data, ['bankMc', 'bankKind', 'ownBankName']) };
  }
  if (table === 'records') return { ...row, body: withoutMembers(row.body, ['toMc']) };
  if (table !== DOCUMENTS) return row;
  // Every device derives a document's link again; only a person's dismissal has to be told.
  const { linked_at, linked_by, ...document } = { ...row, ...portableDocumentRefs(row, maps) };
  return linked_by === 'dismissed' ? { ...document, linked_at, linked_by } : document;
}

function recordIdOf({ table, mcCol }: TableSpec, local: JsonRecord, companyUid: string): string | null {
  const kind = RECORD_KINDS[table];
  if (!kind || !mcCol) return null;
  const localId = localRecordId(table, local);
  return (
    recordIdOfRow(Number(local[mcCol]), table, localId) ??
    recordIdFor(companyUid, kind, stableRecordKey(table, local, localId))
  );
}

/** On another device the same text names another document. Each device finds these aliases again by itself. */
export function isLocalAlias({ table }: TableSpec, { ref }: JsonRecord): boolean {
  return table === 'document_aliases' && namesLocalRow(ref);
}

/** Null for a row that cannot travel: it has no key, its bank has no connection uid, or it is for this device alone. */
export function toPortable(spec: TableSpec, local: JsonRecord, ctx: VaultContext, maps: Maps): Portable | null {
  if (isLocalAlias(spec, local)) return null;
  const files: Portable['files'] = [];
  const columns: JsonRecord = {};
  for (const [column, value] of Object.entries(local)) {
    if (isLocalOnly(spec, column)) continue;
    const reference = spec.refs?.[column];
    columns[column] = reference ? portableRef(reference, column, local, maps, files) : value;
  }
  if (spec.level === 'bank') {
    columns[BANK] = maps.connectionOf(local[spec.mcCol ?? '']);
    if (!columns[BANK]) return null;
  }
  const recordId = recordIdOf(spec, local, ctx.uid);
  const row = { ...tableOut(spec.table, columns, maps), ...(recordId && { __record: recordId }) };
  const key = keyOf(spec, row);
  return key ? { key, row, files } : null;
}

/**
 * Fills the row's gaps with what came from the vault and found no place here, and with files that it knows by hash. It keeps the
 * record id that it came with: devices may know its record by different ones, and would answer each other for ever.
 */
export function withExtras(spec: TableSpec, portable: Portable, extras: JsonRecord | null | undefined): Portable {
  const known = { ...filesByHash(spec, portable.row), ...extras };
  const added = Object.fromEntries(
    Object.entries(known).filter(
      ([field]) => spec.firstStands || field === '__record' || !isPresent(portable.row[field]),
    ),
  );
  return {
    key: portable.key,
    row: { ...portable.row, ...added },
    files: [...portable.files, ...filesNamedBy(spec, added)],
  };
}

/** The files that portable values name, as files that this device does not hold. */
export function filesNamedBy(spec: TableSpec, values: JsonRecord): Portable['files'] {
  return Object.entries(spec.refs ?? {}).flatMap(([column, { kind }]) => {
    const file = kind === 'file' ? readFileRef(values[column]) : null;
    return file ? [{ ...file, path: null }] : [];
  });
}
