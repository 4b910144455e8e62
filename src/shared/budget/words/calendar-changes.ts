/*
 * Sums up calendar changes in one sentence, or gives null when there are none. Changes are grouped
 * by fate, kind and month, and each group becomes one counted phrase from the second wording
 * table.
 */
import { dayParts, monthOf } from '#shared/days';
import { isKeyOf } from '#shared/values';
import { fill0250 } from './screen-formats';
import { WORDS_0250 } from './screen-table';

const FATES = ['added', 'moved', 'cancelled'] as const;

type Change = { kind: string; starts_on: string };

function groupWords(
  fate: (typeof FATES)[number],
  { kind, starts_on }: Change,
  count: number,
  currency: string,
): string {
  const { kinds_lower: names } = WORDS_0250.seasons;
  const name = isKeyOf(kind, names) ? names[kind] : kind;
  // The plural is a bare "s", also on a kind that the table lacks and that is said as it is.
  const values = { n: count, kind: count === 1 ? name : `${name}s`, month: dayParts(starts_on).month };
  return fill0250(WORDS_0250.calendar[fate], values, currency);
}

/** "Her calendar changed: 1 charter added in July. …", or null when nothing has. */
export function calendarChangedWords(
  changes: Record<(typeof FATES)[number], readonly Change[]>,
  currency = 'EUR',
): string | null {
  // Phrases follow the order of FATES, then first appearance. One member can speak for its group,
  // as the key fixes kind and month.
  const groups = FATES.flatMap((fate) =>
    [...Map.groupBy(changes[fate], ({ kind, starts_on }) => `${kind} ${monthOf(starts_on)}`).values()].flatMap(
      (group) => (group[0] ? [groupWords(fate, group[0], group.length, currency)] : []),
    ),
  );
  return groups.length > 0 ? fill0250(WORDS_0250.calendar.changed, { what: groups.join(', ') }, currency) : null;
}
