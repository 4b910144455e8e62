/** Turns a portable row into the values of a local one. */
import { existsSync } from 'node:fs';
import { isInside } from '#core/base/files';
import type { VaultContext } from '#core/network/vault/state';
import { sql } from '#core/store/db';
import { formerBanks } from '#core/store/drop-folders';
import { hashFile } from '#core/store/file-hash';
import { clientFolder } from '#core/store/managed-clients';
import { getOrCreate } from '#shared/collections';
import type { JsonRecord } from '#shared/values';
import { isLocalOnly } from '../build/portable';
import { localDocumentRefs } from '../document-refs';
import { type FileRef, filesByHash, readFileRef } from '../files';
import { isReadElsewhere } from '../gate';
import { targetOf } from '../maps';
import { columnsOf, DOCUMENTS } from '../tables';
import { BANK, type Reference } from '../tables/specs';
import type { Merge, Origin } from './merge';

const PLAIN_EXTENSION = /^\.[a-z0-9]{1,7}$/;

export interface LocalValues {
  values: JsonRecord;
  /** What the local row cannot hold, or may lose: a file can be missing here for a while. */
  extras: JsonRecord;
}

/**
 * A file that lies elsewhere goes with another company, or is the person's own. The cache may be out of date, so the file is
 * looked at.
 */
function pathHolding({ uid, mcIds }: VaultContext, sha256: string): string | undefined {
  const paths = sql<string>('SELECT path FROM vault_file_hash WHERE sha256 = ?').pluck().all(sha256);
  const isOfCompany = (path: string) =>
    [...mcIds, ...formerBanks(uid)].some((bank) => isInside(clientFolder(bank), path));
  return paths.find((path) => isOfCompany(path) && hashFile(path)?.sha256 === sha256);
}

/** Where the file is, or will be once it is downloaded. */
function placeFile(
  { ctx, maps, report }: Merge,
  { spec, mcId }: Origin,
  { sha256, ext }: FileRef,
  folder: string,
): string {
  return getOrCreate(maps.pathBySha, sha256, () => {
    const held = pathHolding(ctx, sha256);
    if (held) return held;
    const dest = clientFolder(mcId, folder, sha256.slice(0, 32) + (PLAIN_EXTENSION.test(ext) ? ext : ''));
    if (!existsSync(dest)) report.filesWanted.push({ sha256, area: spec.area, dest });
    return dest;
  });
}

/** Null when the reference leads nowhere on this device. */
function localValue(merge: Merge, origin: Origin, reference: Reference, value: unknown): string | number | null {
  if (reference.kind !== 'file') return merge.maps.idOf(targetOf(reference), value);
  const file = readFileRef(value);
  return file && placeFile(merge, origin, file, reference.dir);
}

function documentIn({ maps }: Merge, { values, extras }: LocalValues): LocalValues {
  const { resolved, unresolved } = localDocumentRefs(values, maps);
  return {
    values: { ...values, ...resolved, ...(values.file_path === null && { file_path: '' }) },
    extras: { ...extras, ...unresolved },
  };
}

export function toLocal(merge: Merge, origin: Origin, row: JsonRecord): LocalValues {
  const { spec, mcId } = origin;
  const columns = columnsOf(spec.table);
  const values: JsonRecord = spec.mcCol ? { [spec.mcCol]: mcId } : {};
  const extras: JsonRecord = {};
  for (const [column, value] of Object.entries({ ...row, ...filesByHash(spec, row) })) {
    if (column === BANK) continue;
    if (spec.firstStands) extras[column] = value;
    const reference = spec.refs?.[column];
    // Columns that stay on a device hold its ids and paths, which no other device may set.
    if (!columns.has(column) || isLocalOnly(spec, column) || isReadElsewhere(spec, column)) {
      extras[column] = value;
    } else if (!reference || value === null) {
      values[column] = value;
    } else {
      values[column] = localValue(merge, origin, reference, value);
      if (values[column] === null || reference.kind === 'file') extras[column] = value;
    }
  }
  return spec.table === DOCUMENTS ? documentIn(merge, { values, extras }) : { values, extras };
}
