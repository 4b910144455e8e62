/** Remembers how an export was read, for the next one with the same columns. */
import { isDeepStrictEqual } from 'node:util';
import { sha256Hex } from '#core/base/hash';
import { sql } from '#core/store/db';
import { unique } from '#shared/collections';
import { type ColumnMapping, type Platform, platformOf, type ReadOptions } from '#shared/import/platforms';
import { isRecord, parseJson, texts } from '#shared/values';
import { normHeader } from '../reading/headers';
import { mappingFrom, optionsFrom } from './page-input';
import { ensureTables } from './tables';

export interface RememberedMapping {
  platform: Platform;
  mapping: ColumnMapping;
  options: Partial<ReadOptions>;
}

interface MappingRow {
  platform: string;
  mapping_json: string;
  options_json: string | null;
  /** The column names in their order. Earlier versions did not store them. */
  headers_json: string | null;
}

const SIGNATURE_LENGTH = 20;

/** Names the set of column names, whatever their order, letter case and punctuation. */
export function signatureOf(headers: readonly string[]): string {
  const names = unique(headers.map(normHeader).filter(Boolean)).sort();
  return sha256Hex(names.join('|')).slice(0, SIGNATURE_LENGTH);
}

/** Finds the columns again in a file that has them in another order. One without a name of its own cannot be found. */
function inOrderOf(headers: readonly string[], mapping: ColumnMapping, before: readonly string[]): ColumnMapping {
  const names = headers.map(normHeader);
  if (before.length === 0 || isDeepStrictEqual(names, before)) return mapping;
  const moved = Object.entries(mapping).map(([field, column]) => {
    const name = before[column];
    const place = name ? names.indexOf(name) : -1;
    return [field, place === names.lastIndexOf(name ?? '') ? place : -1];
  });
  return mappingFrom(Object.fromEntries(moved));
}

/** How the last file with these columns was read. */
export function loadMapping(headers: readonly string[]): RememberedMapping | null {
  ensureTables();
  const query = 'SELECT platform, mapping_json, options_json, headers_json FROM import_mappings WHERE signature = ?';
  const row = sql<MappingRow>(query).get(signatureOf(headers));
  const mapping = parseJson(row?.mapping_json);
  if (!row || !isRecord(mapping)) return null;
  return {
    platform: platformOf(row.platform),
    mapping: inOrderOf(headers, mappingFrom(mapping), texts(parseJson(row.headers_json))),
    options: optionsFrom(parseJson(row.options_json)),
  };
}

export function saveMapping(headers: readonly string[], { platform, mapping, options }: RememberedMapping): void {
  ensureTables();
  const names = JSON.stringify(headers.map(normHeader));
  sql(`
    INSERT INTO import_mappings (signature, platform, mapping_json, options_json, headers_json) VALUES (?, ?, ?, ?, ?)
    ON CONFLICT (signature) DO UPDATE SET platform = excluded.platform, mapping_json = excluded.mapping_json,
      options_json = excluded.options_json, headers_json = excluded.headers_json, updated_at = CURRENT_TIMESTAMP
  `).run(signatureOf(headers), platform, JSON.stringify(mapping), JSON.stringify(options), names);
}
