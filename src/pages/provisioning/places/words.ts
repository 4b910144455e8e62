/** The line over the places on board. */

import { joinPresent, plural } from '#shared/text';
import { dateLong } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import type { TimeZone } from '#shared/zones';
import { localParts } from '../words/time';

interface Places {
  places: readonly unknown[];
  value_minor: number;
  currency: string;
  due_today: number;
}

/**
 * One instant is put through the zone twice, once for the day and once for the clock, so 10:00Z in
 * Europe/Monaco reads 12:00. A `due_today` of 0 makes the last entry `false`, which joinPresent
 * drops, and the line then ends at the cost.
 */
export function placesLine(time: string, zone: TimeZone, { places, value_minor, currency, due_today }: Places): string {
  return joinPresent([
    `${dateLong(time, zone)}, ${localParts(time, zone).time}`,
    plural(places.length, 'place'),
    `${money2(value_minor, currency)} at cost`,
    due_today > 0 && `${due_today} due`,
  ]);
}
