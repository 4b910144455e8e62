/** A document's program id holds its file's hash, so that all devices and the network service know it by the same one. */

/** For conditions in SQL. */
export const DOC_PREFIX = 'qz:doc:';

export function docQzid(sha256: string): string {
  return `${DOC_PREFIX}${sha256.toLowerCase()}`;
}

/** Null for anything else. */
export function shaOfDocQzid(qzid: string): string | null {
  return /^qz:doc:([0-9a-f]{64})$/.exec(qzid)?.[1] ?? null;
}
