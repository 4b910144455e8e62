/** How lines are gathered into the series of a chart, and in which order those stand. */
import { unique } from '#shared/collections';
import { isOneOf } from '#shared/values';
import { no } from '../engine/checks';
import { DEPARTMENTS, HEAD_CODES } from '../heads';

export type SeriesBy = 'group' | 'bucket' | 'head' | 'dept' | 'line' | 'total';
export type GroupedLine = { id: string; head?: string | null; bucket: string; dept?: string | null };

/** `slot` is the group's colour on the charts. */
export const CHART_GROUPS: readonly { key: string; slot: number | null; name: string; heads: readonly string[] }[] = [
  { key: 'g2', slot: 2, name: 'Payroll & crew', heads: ['P01', 'P02', 'P12', 'O05', 'O09'] },
  { key: 'g3', slot: 3, name: 'Fuel & bunkering', heads: ['O01'] },
  { key: 'g4', slot: 4, name: 'Maintenance & repairs', heads: ['P05', 'P09', 'P10', 'O08'] },
  { key: 'g5', slot: 5, name: 'Berthing & port', heads: ['P06', 'O02'] },
  { key: 'g6', slot: 6, name: 'Provisions & supplies', heads: ['O03', 'O04', 'O06', 'O07'] },
  { key: 'g7', slot: 7, name: 'Agency & management', heads: ['P04'] },
  { key: 'other', slot: null, name: 'Other', heads: ['P03', 'P07', 'P08', 'O10'] },
];

/** The reserve, unaccounted cash and the charterer's money never enter a series. */
export function isKeptApart(line: { head?: string | null; bucket: string; method?: string | null }): boolean {
  // One sign is enough: the head, the method or the bucket. `seriesSteps` drops such lines before
  // it adds anything up.
  return (
    isOneOf(line.head, ['P11', 'O11', 'O12']) || line.method === 'reserve' || isOneOf(line.bucket, ['reserve', 'apa'])
  );
}

/**
 * Lines with the same key are added into one series, so the keys returned here have to match the
 * lists in `seriesOrder`.
 */
export function seriesKey(line: GroupedLine, by: SeriesBy): string {
  switch (by) {
    case 'total':
      return 'total';
    case 'group':
      // A line without a head, or with one that no group names, lands in "other".
      return CHART_GROUPS.find(({ heads }) => isOneOf(line.head, heads))?.key ?? 'other';
    case 'bucket':
      return line.bucket;
    case 'head':
      // An empty head counts as missing, like null.
      return line.head || 'none';
    case 'dept':
      return line.dept || 'none';
    case 'line':
      return line.id;
    default:
      return no('by');
  }
}

/** The keys that have a place, in their order. */
export function seriesOrder(keys: Iterable<string>, by: SeriesBy, lines: readonly GroupedLine[]): string[] {
  // Returned even without keys, so a plan with no lines still has its one total series, while the
  // other ways of grouping give none.
  if (by === 'total') return ['total'];
  const present = new Set(keys);
  // The place in a list is the place on the chart; "none" stands last. Lines keep the order in
  // which they came, and an id that both years use appears once.
  const orders = {
    group: CHART_GROUPS.map(({ key }) => key),
    bucket: ['planned', 'operational', 'single'],
    head: [...HEAD_CODES, 'none'],
    dept: [...DEPARTMENTS, 'none'],
    line: unique(lines.map(({ id }) => id)),
  };
  // Checks own properties because `by` may come from outside: a name such as "constructor" is
  // inherited and would otherwise pass.
  return (Object.hasOwn(orders, by) ? orders[by] : no('by')).filter((key) => present.has(key));
}
