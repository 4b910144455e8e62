/** Turns a company's rows into parts. A build changes nothing but missing vault uids and the cache of file hashes. */

import { sha256, sha256Hex } from '#core/base/hash';
import { PackedList } from '#core/base/packed-list';
import { eachInSteps, inTurns, listInSteps, type Steps } from '#core/base/steps';
import { MOST_BYTES } from '#core/documents/files';
import { fileKey, type ManifestFile, type SkippedFile } from '#core/network/vault/manifest';
import type { VaultContext } from '#core/network/vault/state';
import { KEPT_TABLES } from '#core/sharing/typed-tables';
import { fromSnapshot } from '#core/store/db';
import { getOrCreate, range } from '#shared/collections';
import { compareText } from '#shared/text';
import { type JsonRecord, text } from '#shared/values';
import { localBanks } from '../banks';
import { mimeOf } from '../files';
import { ensureVaultUids, Maps } from '../maps';
import { canonical, type PartAddress, type PartRecord, packPart, parsePartName, partName } from '../parts';
import { laterReadings, readingShadow } from '../readings';
import { DEL, foreignRows, type Shadow, type ShadowEntry, shadowsOf } from '../shadow';
import { columnsOf, DOCUMENTS } from '../tables';
import { BANK, SPECS, type TableSpec } from '../tables/specs';
import { filesNamedBy, isLocalOnly, type Portable, toPortable, withExtras } from './portable';
import { selectRows } from './select';

const MAX_ROWS_PER_PART = 3000;
/** A document's row is several times a transaction's, and may have a file to hash. */
const ROWS_PER_STEP = { documents: 50, others: 100 };
const KEYS_PER_STEP = 2500;

export interface BuiltFile extends ManifestFile {
  path: string;
}

export interface BuiltVersion {
  /** In the order of their names. */
  parts: PartRecord[];
  files: BuiltFile[];
  /** Files that rows name and that this device does not hold. */
  carriedFiles: ManifestFile[];
  skipped: SkippedFile[];
  /** What becomes agreed once the service has taken the version, where that is not what is agreed already. */
  shadow: ShadowEntry[];
  counts: Record<string, number>;
}

interface CarriedRow extends Portable {
  bank: string | null;
}

/** The entries of one bank and bucket, each as canonical JSON under its key. */
interface Bucket {
  address: PartAddress;
  entries: PackedList<[key: string, json: string]>;
}

/** A table on its way into parts. Rows are kept only as packed texts: a ledger's worth of records would fill the memory. */
interface TableDraft {
  spec: TableSpec;
  /** The keys of the rows that are carried. */
  keys: Set<string>;
  buckets: Map<string, Bucket>;
  agreed: Map<string, Shadow>;
  shadow: ShadowEntry[];
  files: Portable['files'];
}

function rowsPerStep(table: string): number {
  return table === DOCUMENTS ? ROWS_PER_STEP.documents : ROWS_PER_STEP.others;
}

function addEntry({ spec, buckets }: TableDraft, bank: string | null, bucket: string, key: string, json: string): void {
  const address = { area: spec.area, table: spec.table, bank };
  const create = (): Bucket => ({ address, entries: new PackedList() });
  getOrCreate(buckets, partName(address, bucket), create).entries.push([key, json]);
}

function agreeOn({ spec, agreed, shadow }: TableDraft, entry: Omit<ShadowEntry, 'tbl'>): void {
  const before = agreed.get(entry.rkey);
  if (before?.hash !== entry.hash || before.bank !== entry.bank) shadow.push({ ...entry, tbl: spec.table });
}

/** The first row of a key wins. */
function carry(draft: TableDraft, { key, row, bank, files }: CarriedRow): void {
  const { spec, keys } = draft;
  if (keys.has(key)) return;
  keys.add(key);
  const json = canonical(row);
  addEntry(draft, bank, spec.bucket?.(row) ?? 'all', key, `{"k":${canonical(key)},"v":${json}}`);
  agreeOn(draft, { rkey: key, hash: sha256Hex(json), bank, state: KEPT_TABLES.has(spec.table) ? json : null });
  if (spec.table === DOCUMENTS) draft.shadow.push(readingShadow(key, row, bank));
  draft.files.push(...files);
}

/** Without those for which an update has since given the row a column. */
function stillWithoutColumn(spec: TableSpec, extras: JsonRecord | null | undefined): JsonRecord {
  const hasColumn = (name: string) => columnsOf(spec.table).has(name) && !isLocalOnly(spec, name) && !spec.refs?.[name];
  return Object.fromEntries(Object.entries(extras ?? {}).filter(([name]) => !hasColumn(name)));
}

/** The local rows, then those set aside. */
function* carryRows(draft: TableDraft, ctx: VaultContext, maps: Maps): Steps {
  const { spec, agreed } = draft;
  const size = rowsPerStep(spec.table);
  const readings = spec.table === DOCUMENTS ? yield* laterReadings(ctx) : null;
  yield* eachInSteps(yield* selectRows(spec, ctx), size, (row) => {
    const portable = toPortable(spec, row, ctx, maps);
    if (!portable) return;
    const bank = spec.level === 'bank' ? text(portable.row[BANK]) : null;
    const extras = agreed.get(portable.key)?.extras;
    // With the log on, only the reading's are kept up to date.
    const known = readings ? { ...stillWithoutColumn(spec, extras), ...readings.get(portable.key) } : extras;
    carry(draft, { ...withExtras(spec, portable, known), bank });
  });
  const banks = localBanks(ctx);
  yield* eachInSteps(foreignRows(ctx.uid, spec.table), size, ({ rkey, row, part }) => {
    const bank = parsePartName(part)?.bank ?? null;
    // What was set aside of a bank that has left this device would take the place of all that the vault has of it.
    if (bank !== null && !banks.has(bank)) return;
    carry(draft, { key: rkey, row, files: filesNamedBy(spec, row), bank });
  });
}

/** The rows that were agreed and are gone. Those of another device's bank are that device's to delete. */
function addTombstones(draft: TableDraft, ctx: VaultContext): void {
  const { spec, keys, agreed } = draft;
  if (spec.neverDelete) return;
  const banks = localBanks(ctx);
  const isBankLevel = spec.level === 'bank';
  for (const { rkey, bank } of agreed.values()) {
    if (keys.has(rkey) || (isBankLevel && !banks.has(bank ?? ''))) continue;
    const owner = isBankLevel ? bank : null;
    addEntry(draft, owner, 'tombstones', rkey, canonical({ k: rkey, del: true }));
    agreeOn(draft, { rkey, hash: DEL, bank: owner });
  }
}

/** A row's slice follows from its key alone, so that a change to one row changes one part. */
function* sliceBucket(name: string, { address, entries }: Bucket): Steps<PartRecord[]> {
  const sorted = (yield* listInSteps(entries, rowsPerStep(address.table))).sort(([left], [right]) =>
    compareText(left, right),
  );
  const count = 2 ** Math.ceil(Math.log2(Math.max(1, sorted.length / MAX_ROWS_PER_PART)));
  const slices = range(count).map((): string[] => []);
  yield* eachInSteps(sorted, KEYS_PER_STEP, ([key, json]) => slices[sha256(key).readUInt32BE() % count]?.push(json));
  const parts: PartRecord[] = [];
  for (const [slice, texts] of slices.entries()) {
    parts.push(yield* packPart(count === 1 ? name : `${name}.${slice}-of-${count}`, address, texts));
  }
  return parts;
}

interface BuiltTable {
  table: string;
  count: number;
  parts: PartRecord[];
  shadow: ShadowEntry[];
  files: (ManifestFile & { path: string | null })[];
}

function* buildTable(spec: TableSpec, ctx: VaultContext, maps: Maps): Steps<BuiltTable> {
  const { table, area } = spec;
  const agreed = yield* shadowsOf(ctx.uid, table);
  const draft: TableDraft = { spec, keys: new Set(), buckets: new Map(), agreed, shadow: [], files: [] };
  yield* carryRows(draft, ctx, maps);
  addTombstones(draft, ctx);
  const parts: PartRecord[] = [];
  for (const [name, bucket] of draft.buckets) parts.push(...(yield* sliceBucket(name, bucket)));
  const files = draft.files.map(({ ext, ...file }) => ({ ...file, area, mime: mimeOf(ext) }));
  return { table, count: draft.keys.size, parts, shadow: draft.shadow, files };
}

function* buildTables(specs: TableSpec[], ctx: VaultContext): Steps<BuiltTable[]> {
  const maps = new Maps(ctx);
  const built: BuiltTable[] = [];
  for (const spec of specs) built.push(yield* buildTable(spec, ctx, maps));
  return built;
}

/** Moves the files above a size to the skipped ones. Their rows still name them. */
export function withoutFilesAbove(limit: number, built: BuiltVersion): BuiltVersion {
  const large = built.files.filter(({ bytes }) => bytes > limit);
  return {
    ...built,
    files: built.files.filter(({ bytes }) => bytes <= limit),
    skipped: [...built.skipped, ...large.map(({ area, sha256 }) => ({ area, sha256, reason: 'too large' }))],
  };
}

/** A large company takes many turns. The version is that of the moment at which the build began. */
export async function buildVersion(
  ctx: VaultContext,
  { tables }: { tables?: (table: string) => boolean } = {},
): Promise<BuiltVersion> {
  ensureVaultUids(ctx);
  const specs = SPECS.filter(
    ({ area, table }) => ctx.areas.has(area) && (tables?.(table) ?? true) && columnsOf(table).size > 0,
  );
  const built = await inTurns(fromSnapshot(buildTables(specs, ctx)));

  const held = new Map<string, BuiltFile>();
  const named = new Map<string, ManifestFile>();
  for (const { path, ...file } of built.flatMap(({ files }) => files)) {
    if (path) held.set(fileKey(file), { ...file, path });
    else named.set(fileKey(file), file);
  }
  return withoutFilesAbove(MOST_BYTES, {
    parts: built.flatMap(({ parts }) => parts).sort((left, right) => compareText(left.name, right.name)),
    files: [...held.values()],
    carriedFiles: [...named.values()].filter((file) => !held.has(fileKey(file))),
    skipped: [],
    shadow: built.flatMap(({ shadow }) => shadow),
    counts: Object.fromEntries(built.map(({ table, count }) => [table, count])),
  });
}
