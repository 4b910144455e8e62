/*
 * Looks up the papers that expire in a window around the local day of `time` and keeps only name
 * and expiry day, giving an empty list when the guarded read yields nothing.
 */
import { endingPapers } from '#core/company/papers/ending';
import { guarded } from '#core/store/guarded';
import { addDays, localDay } from '#shared/days';
import type { RenewalDue } from '../records';

const DAYS_BACK = 30;
const MAX_RENEWALS = 8;

/** The company's papers that ended lately or end within `daysAhead`. */
export function renewalsOf(ids: readonly number[], time: number, daysAhead: number): RenewalDue[] {
  const today = localDay(time);
  // With `daysAhead` 60, the window runs from 30 days before today to 60 after.
  const period = { from: addDays(today, -DAYS_BACK), to: addDays(today, daysAhead), atMost: MAX_RENEWALS };
  const papers = guarded('the papers to renew', () => endingPapers(ids, period)) ?? [];
  return papers.map(({ name, expiresOn }) => ({ name, expiresOn }));
}
