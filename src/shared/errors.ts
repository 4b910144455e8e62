import { isOneOf, isRecord } from './values';

const DISK_FULL = 'The disk is full. Make some room on it, then try again.';

/** The message of whatever was thrown, cut to `max` characters when that is given. */
export function errorText(error: unknown, max?: number): string {
  if (isDiskFull(error)) return DISK_FULL;
  const message = isRecord(error) && typeof error.message === 'string' ? error.message : String(error);
  return message.slice(0, max);
}

/** Of the database or of any file. */
export function isDiskFull(error: unknown): boolean {
  return isOneOf(errorCode(error), ['SQLITE_FULL', 'ENOSPC', 'EDQUOT']);
}

/** The `code` of whatever was thrown, as text ("ENOENT", "TIMEOUT"); null when it has none. */
export function errorCode(error: unknown): string | null {
  const code = isRecord(error) ? error.code : null;
  return typeof code === 'string' || typeof code === 'number' ? String(code) : null;
}
