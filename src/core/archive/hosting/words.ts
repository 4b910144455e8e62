/** What the person reads about a document that was not published. */

import type { HostStatus } from '#core/documents/rows';
import { SERVICE_NAME } from '#shared/addresses';

/**
 * ENDS_BATCH in the hosting index matches "not accepting changes" in these words. Reworded without
 * that phrase, a full storage would no longer stop a batch.
 */
export const STORAGE_FULL = `${SERVICE_NAME} is not accepting changes right now (its storage is full)`;
export const TOO_LARGE = `the file is too large for ${SERVICE_NAME}`;
export const SIGN_IN_REFUSED = `${SERVICE_NAME} did not accept this Mac’s sign-in`;
/**
 * The phrase "could not be reached" also ends a batch, so it must stay in step with ENDS_BATCH.
 */
export const UNREACHABLE = `${SERVICE_NAME} could not be reached`;
export const NOT_ON_THIS_MAC = 'the file is not on this Mac';
export const NO_DOCUMENT = 'document not found';
export const NO_FILE_YET = 'the document has no file yet';
export const NO_COMPANY_UID = 'This account has no Tolvik UID yet.';

export interface Publication {
  ok: boolean;
  status: HostStatus | 'none';
  error: string | null;
}

export const PUBLISHED: Publication = { ok: true, status: 'uploaded', error: null };

/**
 * The type leaves out 'uploaded', so that status cannot be paired with ok: false.
 */
export function notPublished(status: Exclude<Publication['status'], 'uploaded'>, error: string): Publication {
  return { ok: false, status, error };
}
