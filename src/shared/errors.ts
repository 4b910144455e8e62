import { isRecord } from './values';

/** The message of whatever was thrown, cut to `max` characters when that is given. */
export function errorText(error: unknown, max?: number): string {
  const message = isRecord(error) && typeof error.message === 'string' ? error.message : String(error);
  return message.slice(0, max);
}

/** The `code` of whatever was thrown, as text ("ENOENT", "TIMEOUT"); null when it has none. */
export function errorCode(error: unknown): string | null {
  const code = isRecord(error) ? error.code : null;
  return typeof code === 'string' || typeof code === 'number' ? String(code) : null;
}
