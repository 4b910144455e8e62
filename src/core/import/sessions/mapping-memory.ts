/** Remembers how an export was read, for the next one with the same columns. */
import { sha256Hex } from '#core/base/hash';
import { sql } from '#core/store/db';
import { unique } from '#shared/collections';
import { type ColumnMapping, type Platform, platformOf, type ReadOptions } from '#shared/import/platforms';
import { isRecord, parseJson } from '#shared/values';
import { normHeader } from '../reading/headers';
import { mappingFrom, optionsFrom } from './page-input';
import { ensureTables } from './tables';

export interface RememberedMapping {
  platform: Platform;
  /** By place: a file with the same columns in another order is read with the same places. */
  mapping: ColumnMapping;
  options: Partial<ReadOptions>;
}

interface MappingRow {
  platform: string;
  mapping_json: string;
  options_json: string | null;
}

const SIGNATURE_LENGTH = 20;

/** Names the set of column names, whatever their order, letter case and punctuation. */
export function signatureOf(headers: readonly string[]): string {
  const names = unique(headers.map(normHeader).filter(Boolean)).sort();
  return sha256Hex(names.join('|')).slice(0, SIGNATURE_LENGTH);
}

export function loadMapping(signature: string): RememberedMapping | null {
  ensureTables();
  const query = 'SELECT platform, mapping_json, options_json FROM import_mappings WHERE signature = ?';
  const row = sql<MappingRow>(query).get(signature);
  const mapping = parseJson(row?.mapping_json);
  if (!row || !isRecord(mapping)) return null;
  return {
    platform: platformOf(row.platform),
    mapping: mappingFrom(mapping),
    options: optionsFrom(parseJson(row.options_json)),
  };
}

export function saveMapping(signature: string, { platform, mapping, options }: RememberedMapping): void {
  ensureTables();
  sql(`
    INSERT INTO import_mappings (signature, platform, mapping_json, options_json) VALUES (?, ?, ?, ?)
    ON CONFLICT (signature) DO UPDATE SET platform = excluded.platform, mapping_json = excluded.mapping_json,
      options_json = excluded.options_json, updated_at = CURRENT_TIMESTAMP
  `).run(signature, platform, JSON.stringify(mapping), JSON.stringify(options));
}
