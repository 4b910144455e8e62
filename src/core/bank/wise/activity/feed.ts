/*
 * Reads a profile's activities for a period page by page, following the cursor that each answer
 * carries. One record gathers the rows and the page count as it goes, so that a stop halfway still
 * reports what was reached and why.
 */
import { type JsonRecord, record, text } from '#shared/values';
import { bankStatusOf, listed, WebbankError } from '../../errors';
import { momentsOf, type Period, type WiseApi } from '../api';

const ACTIVITY_PAGE_SIZE = 100;
export const ACTIVITY_MAX_PAGES = 50;
/**
 * The card patterns and the amount form read later from these texts are English ones.
 */
const IN_ENGLISH = { 'Accept-Language': 'en' };

export interface FeedRead {
  list: JsonRecord[];
  /** Of the last page, or of the failure. */
  http: number | null;
  pages: number;
  truncated: boolean;
  failed: boolean;
  code: string | null;
}

function failureCode(error: unknown): string | null {
  if (error instanceof WebbankError) return error.code ?? null;
  return error instanceof Error ? error.name : null;
}

/** Never fails: a page that cannot be read ends the feed with what came before it. */
export async function readActivities(api: WiseApi, mcId: number, profile: number, period: Period): Promise<FeedRead> {
  const [since, until] = momentsOf(period);
  const query = new URLSearchParams({ since, until, size: String(ACTIVITY_PAGE_SIZE) });
  const read: FeedRead = { list: [], http: null, pages: 0, truncated: false, failed: false, code: null };
  const cursors = new Set<string>();
  try {
    while (read.pages < ACTIVITY_MAX_PAGES) {
      const path = `/v1/profiles/${profile}/activities?${query}`;
      // A 401 here fails the feed alone and does not mark the token as dead.
      const { status, body } = await api.getWithStatus(mcId, path, { headers: IN_ENGLISH, latch401: false });
      const page = listed(record(body).activities ?? body, 'Wise');
      read.list.push(...page);
      read.http = status;
      read.pages += 1;
      const cursor = text(record(body).cursor);
      // A cursor seen before would lead round in a circle, so it ends the feed like a missing
      // cursor or an empty page.
      if (!cursor || page.length === 0 || cursors.has(cursor)) return read;
      cursors.add(cursor);
      query.set('nextCursor', cursor);
    }
    // Reached only when page 50 still named a new cursor, after some 5,000 activities at 100 a
    // page.
    return { ...read, truncated: true };
  } catch (error) {
    return { ...read, failed: true, http: bankStatusOf(error), code: failureCode(error) };
  }
}
