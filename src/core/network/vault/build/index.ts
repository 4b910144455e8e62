/** Turns a company's rows into parts. A build changes nothing but missing vault uids and the cache of file hashes. */
import { sha256 } from '#core/app/hash';
import { range, uniqueBy } from '#shared/collections';
import { compareText } from '#shared/text';
import { text } from '#shared/values';
import { localBanks } from '../banks';
import { mimeOf } from '../files';
import { fileKey, type ManifestFile, type SkippedFile } from '../manifest';
import { ensureVaultUids, Maps } from '../maps';
import {
  encodePart,
  type PartAddress,
  type PartRecord,
  parsePartName,
  partName,
  type RowEntry,
  rowHash,
} from '../parts';
import { readingShadow } from '../readings';
import { DEL, foreignRows, type Shadow, type ShadowEntry, shadowsOf } from '../shadow';
import type { VaultContext } from '../state';
import { columnsOf, DOCUMENTS } from '../tables';
import { BANK, SPECS, type TableSpec } from '../tables/specs';
import { filesNamedBy, type Portable, toPortable, withExtras } from './portable';
import { selectRows } from './select';

/**
 * Up to this many rows a bucket stays one part; above it sliceBucket divides it.
 */
const MAX_ROWS_PER_PART = 3000;
const MAX_FILE_BYTES = 25 * 1024 * 1024;

export interface BuiltFile extends ManifestFile {
  /**
   * Where this device holds the file; buildVersion treats an empty path as not held.
   */
  path: string;
}

export interface BuiltVersion {
  /** In the order of their names. */
  parts: PartRecord[];
  files: BuiltFile[];
  /** Files that rows name and that this device does not hold. */
  carriedFiles: ManifestFile[];
  /**
   * Starts empty in buildVersion and is filled by withoutFilesAbove.
   */
  skipped: SkippedFile[];
  /** What becomes agreed once the service has taken the version. */
  shadow: ShadowEntry[];
  counts: Record<string, number>;
}

interface CarriedRow extends Portable {
  bank: string | null;
}

interface BucketEntry {
  bank: string | null;
  bucket: string;
  entry: RowEntry;
}

/** The local rows, then those set aside. The first row of a key wins. */
function carriedRows(spec: TableSpec, ctx: VaultContext, maps: Maps, shadows: Map<string, Shadow>): CarriedRow[] {
  const local = selectRows(spec, ctx).flatMap((row) => {
    // A row without a portable form is left out, so tombstones does not see its key among the
    // present ones.
    const portable = toPortable(spec, row, ctx, maps);
    if (!portable) return [];
    const bank = spec.level === 'bank' ? text(portable.row[BANK]) : null;
    return { ...withExtras(spec, portable, shadows.get(portable.key)?.extras), bank };
  });
  // The bank of a row set aside is read back from the name of the part recorded with it.
  const foreign = foreignRows(ctx.uid, spec.table).map(({ rkey, row, part }) => ({
    key: rkey,
    row,
    files: filesNamedBy(spec, row),
    bank: parsePartName(part)?.bank ?? null,
  }));
  return uniqueBy([...local, ...foreign], ({ key }) => key);
}

/** The rows that were agreed and are gone. Those of another device's bank are that device's to delete. */
function tombstones(
  spec: TableSpec,
  ctx: VaultContext,
  rows: CarriedRow[],
  shadows: Map<string, Shadow>,
): ShadowEntry[] {
  if (spec.neverDelete) return [];
  // `rows` includes those set aside, so a key that only they carry is not taken for deleted.
  const present = new Set(rows.map(({ key }) => key));
  const banks = localBanks(ctx);
  const isBankLevel = spec.level === 'bank';
  return [...shadows.values()]
    .filter(({ rkey, bank }) => !present.has(rkey) && (!isBankLevel || banks.has(bank ?? '')))
    .map(({ tbl, rkey, bank }) => ({ tbl, rkey, hash: DEL, bank: isBankLevel ? bank : null }));
}

/** A row's slice follows from its key alone, so that a change to one row changes one part. */
function sliceBucket(name: string, address: PartAddress, entries: RowEntry[]): PartRecord[] {
  // Sorting by key gives the same rows the same order in a part, whatever order they were selected
  // in.
  const rows = entries.toSorted((left, right) => compareText(left.k, right.k));
  if (rows.length <= MAX_ROWS_PER_PART) return [encodePart(name, { ...address, rows })];
  // The count is a power of two: 7000 rows / 3000 is 2.33, whose log2 of 1.22 rounds up to 2,
  // giving 4 slices. It stays 4 up to 12000 rows, so a growing table seldom has to be divided
  // anew.
  const count = 2 ** Math.ceil(Math.log2(rows.length / MAX_ROWS_PER_PART));
  const slices = Map.groupBy(rows, ({ k }) => sha256(k).readUInt32BE() % count);
  // An empty slice is still encoded, so a count of 4 yields the full run from 0-of-4 to 3-of-4.
  return range(count).map((slice) =>
    encodePart(`${name}.${slice}-of-${count}`, { ...address, rows: slices.get(slice) ?? [] }),
  );
}

function partsOf({ area, table }: TableSpec, entries: BucketEntry[]): PartRecord[] {
  // The first member's bank stands for its whole group, so partName must give different banks
  // different names.
  const buckets = Map.groupBy(entries, ({ bank, bucket }) => partName({ area, table, bank }, bucket));
  return [...buckets].flatMap(([name, members]) => {
    const rows = members.map(({ entry }) => entry);
    return sliceBucket(name, { area, table, bank: members[0]?.bank ?? null }, rows);
  });
}

function shadowEntries(tbl: string, { key, row, bank }: CarriedRow): ShadowEntry[] {
  const whole = { tbl, rkey: key, hash: rowHash(row), bank };
  // A document is agreed in two entries, one for its whole row and one for its reading.
  return tbl === DOCUMENTS ? [whole, readingShadow(key, row, bank)] : [whole];
}

function buildTable(spec: TableSpec, ctx: VaultContext, maps: Maps) {
  const { table, area } = spec;
  const shadows = shadowsOf(ctx.uid, table);
  const rows = carriedRows(spec, ctx, maps, shadows);
  const deleted = tombstones(spec, ctx, rows, shadows);
  // Live rows go to the spec's bucket, or to 'all' without one. Tombstones have a bucket of their
  // own and carry a key without a value.
  const entries: BucketEntry[] = [
    ...rows.map(({ key, row, bank }) => ({ bank, bucket: spec.bucket?.(row) ?? 'all', entry: { k: key, v: row } })),
    ...deleted.map(({ rkey, bank }): BucketEntry => ({ bank, bucket: 'tombstones', entry: { k: rkey, del: true } })),
  ];
  return {
    table,
    count: rows.length,
    parts: partsOf(spec, entries),
    shadow: [...rows.flatMap((row) => shadowEntries(table, row)), ...deleted],
    files: rows.flatMap(({ files }) => files).map(({ ext, ...file }) => ({ ...file, area, mime: mimeOf(ext) })),
  };
}

/** Moves the files above a size to the skipped ones. Their rows still name them. */
export function withoutFilesAbove(limit: number, built: BuiltVersion): BuiltVersion {
  // A file of exactly the limit stays.
  const large = built.files.filter(({ bytes }) => bytes > limit);
  return {
    ...built,
    files: built.files.filter(({ bytes }) => bytes <= limit),
    skipped: [...built.skipped, ...large.map(({ area, sha256 }) => ({ area, sha256, reason: 'too large' }))],
  };
}

export function buildVersion(
  ctx: VaultContext,
  { tables }: { tables?: (table: string) => boolean } = {},
): BuiltVersion {
  // Comes first, so that the maps and rows below find the uids in place.
  ensureVaultUids(ctx);
  const maps = new Maps(ctx);
  const built = SPECS.filter(
    ({ area, table }) => ctx.areas.has(area) && (tables?.(table) ?? true) && columnsOf(table).size > 0,
  ).map((spec) => buildTable(spec, ctx, maps));

  // Several rows may name the same file, and fileKey folds them into one entry. A file that comes
  // with a path from one row and without from another counts as held and drops out of the carried
  // ones.
  const held = new Map<string, BuiltFile>();
  const named = new Map<string, ManifestFile>();
  for (const { path, ...file } of built.flatMap(({ files }) => files)) {
    if (path) held.set(fileKey(file), { ...file, path });
    else named.set(fileKey(file), file);
  }
  // The size limit comes last, after the carried files are settled, so a held file that is too
  // large ends up in `skipped` and not in `carriedFiles`.
  return withoutFilesAbove(MAX_FILE_BYTES, {
    parts: built.flatMap(({ parts }) => parts).sort((left, right) => compareText(left.name, right.name)),
    files: [...held.values()],
    carriedFiles: [...named.values()].filter((file) => !held.has(fileKey(file))),
    skipped: [],
    shadow: built.flatMap(({ shadow }) => shadow),
    counts: Object.fromEntries(built.map(({ table, count }) => [table, count])),
  });
}
