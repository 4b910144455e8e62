/** Where she is, in a line or two. */
import type { VoyageTrack } from '#core/vessel/voyage';
import { SERVICE_NAME } from '#shared/addresses';
import { capitalize, joinPresent } from '#shared/text';
import { isLive } from '#shared/vessel/track';
import { clockOf, shortDayOf } from '../track';

/**
 * Without both a position and a place there is nothing to locate, and the note from the head, if
 * there is one, explains why. An old position gets its day as well as its time, and "Off Nice"
 * becomes "Last seen off Nice".
 */
export function whereLines({ head, charter }: VoyageTrack): [string, string] {
  const { latest, place, state, note } = head;
  if (!latest || !place) {
    return ['Not seen on AIS yet', note ?? `Tolvik records her AIS on ${SERVICE_NAME} from the day she was added.`];
  }
  const isFresh = isLive(head);
  const details = joinPresent([
    state && capitalize(state),
    latest.sog !== null && `${latest.sog.toFixed(1)} kn`,
    joinPresent(['AIS', !isFresh && shortDayOf(latest.ts), clockOf(latest.ts)], ' '),
    charter && 'charter income this week',
  ]);
  return [isFresh ? place : `Last seen ${place.replace(/^Off /, 'off ')}`, details];
}

/**
 * Cuts a leading "Off " and the part after the last comma, so "Off Nice, France" becomes "Nice".
 * With neither ports nor a distance the answer is null and the widget leaves the line out.
 */
export function weekLine({ ports, nm }: VoyageTrack): string | null {
  const towns = ports.map(({ name }) => name.replace(/^Off /, '').replace(/, [^,]*$/, ''));
  const distance = nm ? `${nm} nm` : null;
  if (towns.length > 0) return joinPresent([`This week: ${towns.join(' → ')}`, distance]);
  return distance && `This week · ${distance}`;
}
