/** A position in words. */
import { minBy } from '#shared/collections';
import { countryName } from '#shared/countries';
import { joinPresent } from '#shared/text';
import { isPresent } from '#shared/values';
import { NAV_STATUS, type Point, type VesselPosition } from '#shared/vessel/track';
import { isStationary } from '../track/thinning';
import { type NearPlace, nearestPlace, nearestPort, type Place } from './ports';

export const IN_PORT_NM = 1;
export const MOORED_NM = 3;
const OFF_SHORE_NM = 8;
const CANDIDATE_NM = 60;

export type FixState = 'moored' | 'at anchor' | 'under way' | 'in port';

interface PlaceAnswer {
  place: string;
  near: NearPlace | null;
}

/**
 * With a place 2 miles away she is "Off" it, but a moored vessel gets the plain name. At 9 miles
 * the words are "At sea", and `near` still tells which place was closest.
 */
export function placeFor(point: Point, cached: readonly Place[], { moored = false } = {}): PlaceAnswer {
  // The search reaches far beyond OFF_SHORE_NM so that `near` can be given at sea too. The port
  // stands first and so wins a tie.
  const candidates = [nearestPort(point, CANDIDATE_NM), nearestPlace(point, cached, CANDIDATE_NM)];
  const near = minBy(candidates.filter(isPresent), ({ nm }) => nm);
  if (!near || near.nm > OFF_SHORE_NM) return { place: 'At sea', near };
  const words = joinPresent([near.name, near.country && countryName(near.country)], ', ');
  return { place: near.nm <= (moored ? MOORED_NM : IN_PORT_NM) ? words : `Off ${words}`, near };
}

/**
 * The limit is one mile even for a moored vessel, so she can carry a place's plain name and still
 * not count as in port.
 */
export function isInPort({ near }: PlaceAnswer): boolean {
  return near !== null && near.nm <= IN_PORT_NM;
}

/**
 * The order matters: the moored status wins before speed or distance is looked at. A vessel that
 * lies still within a mile of a place is in port unless her status says at anchor; farther out,
 * lying still reads as at anchor.
 */
function stateOf(position: VesselPosition, inPort: boolean): FixState {
  if (position.nav_status === NAV_STATUS.moored) return 'moored';
  if (!isStationary(position)) return 'under way';
  return inPort && position.nav_status !== NAV_STATUS.atAnchor ? 'in port' : 'at anchor';
}

export function nameFix(position: VesselPosition, cached: readonly Place[]): { place: string; state: FixState } {
  const answer = placeFor(position, cached, { moored: position.nav_status === NAV_STATUS.moored });
  return { place: answer.place, state: stateOf(position, isInPort(answer)) };
}
