/** The rules of the first budget that the core and its screen share. Amounts are cents whatever the currency. */
import { range } from '../collections';

/** Where the ledger's spending without a category is counted. It never gets a budget. */
export const UNCATEGORIZED = 'Uncategorized';

/** Of what is noted beside a category. */
export const NOTE_LENGTH = 200;

export type Pace = 'unbudgeted' | 'none' | 'over' | 'watch' | 'on_track' | 'under';

export function betaPace(annual: number, actual: number, expected: number): Pace {
  if (annual === 0) return actual > 0 ? 'unbudgeted' : 'none';
  if (actual > annual) return 'over';
  if (expected <= 0) return actual > 0 ? 'watch' : 'on_track';
  if (actual * 100 > expected * 115) return 'over';
  if (actual > expected) return 'watch';
  return actual * 100 >= expected * 85 ? 'on_track' : 'under';
}

/** The cents left over go to the first months. */
export function evenSplit(annualCents: number): number[] {
  const base = Math.floor(annualCents / 12);
  return range(12).map((month) => base + (month < annualCents - 12 * base ? 1 : 0));
}
