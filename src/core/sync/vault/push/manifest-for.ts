/** The manifest of a build: what this device built, and of the base version what is not this device's to replace. */
import { randomUUID } from 'node:crypto';
import { host } from '#core/base/host';
import { deviceId, deviceLabel } from '#core/network/installation';
import {
  fileKey,
  MANIFEST_SCHEMA,
  type Manifest,
  type ManifestBank,
  type ManifestFile,
  type ManifestPart,
} from '#core/network/vault/manifest';
import type { VaultContext } from '#core/network/vault/state';
import type { Latest } from '#core/network/vault/transport';
import { companyBanks } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import { bankName } from '#shared/bank-kinds';
import { nowIso } from '#shared/clock';
import { uniqueBy } from '#shared/collections';
import { appFlavor } from '#shared/edition';
import { compareText } from '#shared/text';
import { retiredBanks } from '../aliases';
import { isOurs, localBanks } from '../banks';
import type { BuiltVersion } from '../build';
import { VIEW_AREA } from '../owner-view';
import { parsePartName } from '../parts';
import { DERIVED_TABLES } from '../tables';

/** Whether a table was built. */
export type TableTest = (table: string) => boolean;

/** A part's name without its bucket. */
function seriesOf({ name }: ManifestPart): string {
  // Drops whatever follows the third segment: "a/b/c/7" and "a/b/c/8" both give "a/b/c". A name of
  // three segments or fewer comes back whole.
  return name.split('/', 3).join('/');
}

/**
 * Picks the base parts that the new manifest repeats. One that is neither built nor returned here
 * is absent from the new version.
 */
function carriedParts(
  ctx: VaultContext,
  built: BuiltVersion,
  base: ManifestPart[],
  wasBuilt: TableTest,
): ManifestPart[] {
  const banks = localBanks(ctx);
  const retired = retiredBanks(ctx);
  const builtNames = new Set(built.parts.map(({ name }) => name));
  const builtSeries = new Set(built.parts.map(seriesOf));
  return base.filter((part) => {
    const { table = '', bank = null } = parsePartName(part.name) ?? {};
    // A part built under the same name replaces the base's, so carrying both would list one name
    // twice.
    if (!ctx.areas.has(part.area) || builtNames.has(part.name)) return false;
    if (DERIVED_TABLES.has(table) || retired.has(bank)) return false;
    // A table that was not built is carried, since the build says nothing of it. In a built table,
    // a part survives only if it is not ours and nothing of its series was built. With "a/b/c/7"
    // built, the base's "a/b/c/8" goes, or rows that have left that bucket would come back.
    return !wasBuilt(table) || (!isOurs(ctx, banks, part) && !builtSeries.has(seriesOf(part)));
  });
}

function listBanks(ctx: VaultContext, base: ManifestBank[]): ManifestBank[] {
  const retired = retiredBanks(ctx);
  const local = companyBanks(ctx.primaryId).flatMap((client) => {
    const { id, connection_uid } = client;
    const kind = reportedKind(client);
    return connection_uid ? { connection_uid, kind, bank_name: bankName(kind), primary: id === ctx.primaryId } : [];
  });
  // The base's flags are cleared, so only the local client that is this context's primary can be
  // marked as primary.
  const all = [...local, ...base.map((bank) => ({ ...bank, primary: false }))];
  // Filtering after the merge keeps a retired bank out even when the base still lists it.
  return uniqueBy(all, (bank) => bank.connection_uid).filter((bank) => !retired.has(bank.connection_uid));
}

/** Of a file that is only known by its hash, the base may say how large it is. If it does not, the row alone names it. */
function carriedFiles({ carriedFiles }: BuiltVersion, base: ManifestFile[]): ManifestFile[] {
  const named = new Map(base.map((file) => [fileKey(file), file]));
  return carriedFiles.map((file) => named.get(fileKey(file)) ?? file).filter(({ bytes }) => bytes > 0);
}

/**
 * Copying four fields by name keeps the local path of a built file out of the manifest.
 */
function listFiles(files: ManifestFile[]): ManifestFile[] {
  return uniqueBy(files, fileKey)
    .map(({ area, sha256, bytes, mime }) => ({ area, sha256, bytes, mime }))
    .sort((left, right) => compareText(left.sha256, right.sha256));
}

/**
 * `wasBuilt` has to be the test that the build ran with: a table wrongly reported as built would
 * lose our own base parts.
 */
export function manifestFor(ctx: VaultContext, built: BuiltVersion, base: Latest, wasBuilt: TableTest): Manifest {
  const { banks = [], parts = [], files = [] } = base.manifest ?? {};
  // The body stays in `built.parts`, from which the upload sends it.
  const own = built.parts.map(({ body, table, bank, ...entry }) => entry);
  const carried = carriedParts(ctx, built, parts, wasBuilt);
  // Rows in carried parts may refer to files this device did not build, so the base's files of
  // those areas are kept too.
  const carriedAreas = new Set(carried.map(({ area }) => area));
  // The view's area is claimed only when a view was built.
  const hasView = own.some(({ area }) => area === VIEW_AREA);
  return {
    schema: MANIFEST_SCHEMA,
    version_id: randomUUID(),
    base_version_id: base.version?.version_id ?? null,
    company_uid: ctx.uid,
    created_at: nowIso(),
    device: { id: deviceId(), label: deviceLabel() },
    app: { name: appFlavor(), version: host().app.version || '0.0.0' },
    areas: [...ctx.areas, ...(hasView ? [VIEW_AREA] : [])],
    banks: listBanks(ctx, banks),
    parts: [...own, ...carried].sort((left, right) => compareText(left.name, right.name)),
    files: listFiles([
      ...built.files,
      ...carriedFiles(built, files),
      ...files.filter(({ area }) => carriedAreas.has(area)),
    ]),
    skipped: built.skipped,
    counts: built.counts,
  };
}
