/** Of the prompt and the validation together. With a new one every reading is an older one, and people are offered to renew it. */
export const READER_VERSION = 'tolvik-reader/2';

/** What a person typed stands for a reading, and never becomes older. */
export const TYPED_VERSION = 'person:typed';

/** Never read, failed once, or without a file at the last try. Two failures settle a document like a reading does. */
export function countsAsUnread(readerVersion: string | null | undefined): boolean {
  return !readerVersion || /:(failed:1|no-file)$/.test(readerVersion);
}

/** A version with a colon marks an attempt or a person's own figures, not a reading. */
export function isOlderReading(readerVersion: string | null | undefined): boolean {
  return !!readerVersion && !readerVersion.includes(':') && readerVersion !== READER_VERSION;
}
