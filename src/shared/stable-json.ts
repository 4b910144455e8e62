import { isRecord } from './values';

/**
 * JSON with names in plain text order, and null for a field without a value. Stored hashes and printed fingerprints
 * rest on it. It is not the sync log's canonical form, which orders otherwise and drops such a field.
 */
export function stableStringify(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stableStringify).join(',')}]`;
  if (!isRecord(value)) return JSON.stringify(value) ?? 'null';
  const fields = Object.keys(value)
    .sort()
    .map((name) => `${JSON.stringify(name)}:${stableStringify(value[name])}`);
  return `{${fields.join(',')}}`;
}
