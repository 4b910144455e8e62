/** The trip whose preference sheets are shown. */
import { dayParts } from '#shared/days';
import { OWNER_PERIOD } from '#shared/provisioning/vocabulary';
import { joinPresent, plural } from '#shared/text';
import { isPresent } from '#shared/values';
import type { ProvContext } from '../frame/context';

/**
 * Derived from what tripOf returns, so a field added there is known to the cards and the form at
 * once.
 */
export type SheetsTrip = NonNullable<ReturnType<typeof tripOf>>;

function charterLabel({
  starts_on,
  ends_on,
  name,
}: {
  starts_on: string;
  ends_on: string;
  name: string | null;
}): string {
  // 2026-07-03 to 2026-07-10 with the name Aurora gives "Charter 3–10 · Aurora". A null name drops
  // out together with its separator.
  return joinPresent([`Charter ${dayParts(starts_on).date}–${dayParts(ends_on).date}`, name]);
}

/** The one that was opened, or else the next. */
export function tripOf({ home, openPeriod }: Pick<ProvContext, 'home' | 'openPeriod'>) {
  const period = openPeriod ?? home?.next_trip?.period;
  // Null only when no trip was opened and no next one is known. An opened period that is not found
  // still gives a trip, labelled "This trip".
  if (!period) return null;
  // Set only when the period is that of the next trip. The crew, the words and what is left of the
  // APA are taken from it alone, so they are empty for any other trip.
  const next = home?.next_trip?.period === period ? home.next_trip : null;
  const listed = home?.trips.find(({ qzid }) => qzid === period);
  const facts = next ?? listed;
  const { guests = null, ends_on = null } = facts ?? {};
  const people = [
    isPresent(next?.guests) && plural(next.guests, 'guest'),
    isPresent(next?.crew) && `${next.crew} crew`,
    next?.crew_food,
  ];
  const isOwners = facts?.kind === 'owner_trip';
  return {
    period,
    label: listed?.label ?? (next ? charterLabel(next) : 'This trip'),
    name: next?.name ?? null,
    words: next?.words ?? null,
    sub: joinPresent(people) || null,
    apa_left: next?.apa?.left_minor ?? null,
    ends_on,
    guests,
    isOwners,
    /** The owner's trips share one file. */
    file: isOwners ? OWNER_PERIOD : period,
  };
}

/** "3 of 8 in" */
export function sheetsIn({ guests }: Pick<SheetsTrip, 'guests'>, sheets: readonly unknown[]): string {
  // Without a known number of guests the sheets count against themselves: one sheet reads "1 of 1
  // in".
  return `${sheets.length} of ${guests ?? sheets.length} in`;
}
