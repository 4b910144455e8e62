/** What happened since the person last looked. */
import type { SinceSummary } from '#core/homes/records';
import { wholeMoney } from '#pages/charts/words';
import { type Balances, byLargest, sumBalances } from '#shared/balances';
import { maxBy, sumBy } from '#shared/collections';
import { DAY_MS, localDay, localTime } from '#shared/days';
import { plural } from '#shared/text';
import { isPresent } from '#shared/values';
import { nearDayText, weekdayName } from '#shared/written-days';
import { isNothing } from './cash';

/** The empty text stands for "never looked before". */
type RunStamp = string | null;

export interface SincePart {
  key: 'in' | 'out' | 'docs' | 'receipts' | 'decisions';
  text: string;
  /** The place of the company that has the most of it. */
  top: number;
}

/**
 * From when to count. During one run of the page every home counts from the visit before that run, while the stored
 * visit moves to the first home drawn in it.
 */
export function seenSince(
  stored: string | null,
  thisRun: RunStamp,
  now: string,
): { since: string | null; store: string | null; thisRun: string } {
  if (thisRun !== null) return { since: thisRun || null, store: null, thisRun };
  const since = stored && !Number.isNaN(Date.parse(stored)) ? stored : null;
  return { since, store: now, thisRun: since ?? '' };
}

/** "today at 09:30", "Monday at 09:30", "5 Mar", with the year when it is not this one. */
export function seenWhen(since: string, now: number): string {
  const time = Date.parse(since);
  const day = localDay(time);
  if (day === localDay(now)) return `today at ${localTime(time)}`;
  return now - time < 6 * DAY_MS ? `${weekdayName(day)} at ${localTime(time)}` : nearDayText(day, localDay(now));
}

export function sinceParts(list: readonly (SinceSummary | null | undefined)[], main: string | null): SincePart[] {
  const kept = list.flatMap((summary, place) => (summary ? [{ summary, place }] : []));
  const topBy = (scoreOf: (summary: SinceSummary) => number) =>
    maxBy(kept, ({ summary }) => scoreOf(summary))?.place ?? 0;

  const money = (direction: 'in' | 'out'): SincePart[] => {
    const totals = sumBalances(kept.map(({ summary }) => summary[direction]));
    const held = mainFirst(totals, main).filter(([, amount]) => !isNothing(amount));
    if (held.length === 0) return [];
    const text = `${held.map(([currency, amount]) => wholeMoney(amount, currency)).join(' + ')} ${direction}`;
    return [{ key: direction, text, top: topBy((summary) => sizeOf(summary[direction], main)) }];
  };
  const count = (key: SincePart['key'], countOf: (summary: SinceSummary) => number, words: (n: number) => string) => {
    const total = sumBy(kept, ({ summary }) => countOf(summary));
    return total > 0 ? [{ key, text: words(total), top: topBy(countOf) }] : [];
  };

  return [
    ...money('in'),
    ...money('out'),
    ...count(
      'docs',
      ({ docsRead }) => docsRead,
      (n) => `${plural(n, 'document')} read`,
    ),
    ...count(
      'receipts',
      ({ receipts }) => receipts,
      (n) => `${plural(n, 'receipt')} from the crew`,
    ),
    ...count(
      'decisions',
      ({ decisions }) => decisions,
      (n) => plural(n, 'owner decision'),
    ),
  ];
}

function mainFirst(totals: Balances, main: string | null): [string, number][] {
  return byLargest(totals).sort(([a], [b]) => Number(b === main) - Number(a === main));
}

/** Ranks the companies only; currencies that are added here are never shown. */
function sizeOf(amounts: Balances, main: string | null): number {
  const inMain = main === null ? undefined : amounts[main];
  if (isPresent(inMain)) return Math.abs(inMain);
  return sumBy(Object.values(amounts), Math.abs);
}
