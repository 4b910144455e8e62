import { SERVICE_NAME } from './addresses';
import { isRecord } from './values';

/** What the system says of the disk, by the codes of the database and of files. */
const OF_DISK: [codes: RegExp, words: string][] = [
  [/^(SQLITE_FULL|SQLITE_IOERR_SHMSIZE|ENOSPC|EDQUOT)$/, 'The disk is full. Make some room on it, then try again.'],
  [/^(SQLITE_READONLY|EROFS)/, 'The disk takes no changes. Check that it is not locked, then try again.'],
];

export const NO_INTERNET = 'No internet — try again when this Mac is back online.';
export const SERVICE_UNREACHABLE = `${SERVICE_NAME} could not be reached — try again in a moment.`;
export const READING_NOT_SET_UP = 'Reading documents is set up by Tolvik — ask Tolvik to switch it on';

/** Whether `errorText` said this of the disk. */
export function isOfDisk(words: string | null): words is string {
  return OF_DISK.some(([, ofDisk]) => ofDisk === words);
}

/** The message of whatever was thrown, cut to `max` characters when that is given. */
export function errorText(error: unknown, max?: number): string {
  const code = errorCode(error) ?? '';
  const ofDisk = OF_DISK.find(([codes]) => codes.test(code));
  if (ofDisk) return ofDisk[1];
  const message = isRecord(error) && typeof error.message === 'string' ? error.message : String(error);
  return message.slice(0, max);
}

/** The `code` of whatever was thrown, as text ("ENOENT", "TIMEOUT"); null when it has none. */
export function errorCode(error: unknown): string | null {
  const code = isRecord(error) ? error.code : null;
  return typeof code === 'string' || typeof code === 'number' ? String(code) : null;
}
