import type { Answer } from '#core/network/client';
import { type JsonRecord, record } from '#shared/values';

/** The answer's data. Any status but 200 fails, in words that begin with `what`. */
export function dataOf({ status, data, message }: Answer, what: string): JsonRecord {
  if (status !== 200) throw new Error(`${what} failed: HTTP ${status} ${message}`.trim());
  return record(data);
}
