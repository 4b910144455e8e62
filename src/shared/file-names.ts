const TIME_STAMP = /^\d{10,}-/;
const DIGEST = /^(?=\d*[a-f])[0-9a-f]{16,}(?=\.|$)/;

/** Files that we stored ourselves begin with a time stamp. */
export function withoutTimeStamp(storedName: string): string {
  return storedName.replace(TIME_STAMP, '');
}

/** Whether a file is known by the digest of its content alone, which tells a person nothing. */
export function isNamedByDigest(storedName: string): boolean {
  return DIGEST.test(withoutTimeStamp(storedName));
}

/** A stored document's name for a person: its copy is kept behind a time stamp, or under the digest of its content. */
export function readableFileName(storedName: string): string {
  return withoutTimeStamp(storedName).replace(DIGEST, 'invoice');
}
