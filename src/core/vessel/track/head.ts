/** Where she is now, or why that is not known. */
import { isFrozen } from '#core/identity/access';
import { SERVICE_NAME } from '#shared/addresses';
import { factValue } from '#shared/vessel/facts';
import type { VesselPosition } from '#shared/vessel/track';
import { particulars } from '../particulars';
import { placesNear } from '../places/cache';
import { type FixState, nameFix } from '../places/words';
import { zoneAt } from '../zones';
import { type TrackState, trackState } from './positions';

export interface TrackHead {
  mmsi: string | null;
  /**
   * When this is null, `place` and `state` are null and `note` gives the reason. With a fix it is
   * the other way round.
   */
  latest: VesselPosition | null;
  /** The company is a read-only copy. */
  isKept?: true;
  recordingSince: string | null;
  fetchedAt: string | null;
  /** Why there is no fix. */
  note: string | null;
  place: string | null;
  state: FixState | null;
}

/**
 * The first reason that applies wins. A missing MMSI comes before a stored refusal, because adding
 * the number is what the person can do about it. Only then does it matter whether recording has
 * begun.
 */
function whyNoFix(mmsi: string | null, { note, recordingSince }: TrackState): string {
  if (!mmsi) return 'Her MMSI is not on file yet — add her Ship Radio Licence and Tolvik starts recording her AIS.';
  if (note) return note;
  return recordingSince
    ? 'No AIS position received yet — she may be out of coverage.'
    : `Tolvik records her AIS on ${SERVICE_NAME} from the day she was added.`;
}

export function trackHead(mcId: number): TrackHead {
  const stored = trackState(mcId);
  const { latest, recordingSince, fetchedAt } = stored;
  // The number in her particulars goes before the one saved with the track, so a changed MMSI
  // shows before the next fetch.
  const mmsi = factValue(particulars(mcId), 'mmsi') ?? stored.mmsi;
  const words = latest
    ? { ...nameFix(latest, placesNear(latest)), note: null }
    : { place: null, state: null, note: whyNoFix(mmsi, stored) };
  // Spreading false adds nothing, so `isKept` is absent, not false, for a company that is not
  // frozen.
  return { mmsi, latest, recordingSince, fetchedAt, ...(isFrozen(mcId) && { isKept: true }), ...words };
}

/** Her time zone, which is the one at her latest fix. */
export function zoneOf({ latest }: TrackHead): string | undefined {
  return latest ? zoneAt(latest, placesNear(latest)) : undefined;
}
