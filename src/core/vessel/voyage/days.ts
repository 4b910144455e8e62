/** One day of a voyage. Where AIS is silent it says so; only a day before recording began is estimated. */
import { plural } from '#shared/text';
import type { VesselPosition } from '#shared/vessel/track';
import type { Place } from '../places/ports';
import { type FixState, nameFix } from '../places/words';
import type { TrackHead } from '../track/head';
import { dayIn } from '../zones';
import type { Estimate } from './card-uses';
import type { VoyageTxn } from './payments';

/**
 * "ais" rests on a received fix, "approx" on card payments, and "none" comes without coordinates.
 */
export type PlaceSource = 'ais' | 'approx' | 'none';

export interface VoyageDay {
  date: string;
  source: PlaceSource;
  lat: number | null;
  lon: number | null;
  place: string;
  state: FixState | null;
  /** Says where the answer comes from. */
  sourceLine: string;
  /** How many the day holds. */
  positions: number;
  /**
   * The time of the day's last fix, null unless the source is "ais".
   */
  lastFix: string | null;
  txns: VoyageTxn[];
}

export type Whereabouts = Omit<VoyageDay, 'date' | 'txns'>;

/**
 * The constant assertion keeps "none" a literal, so that it fits PlaceSource. It must be spread
 * first, since an estimated day then overrides the source and coordinates.
 */
const NOWHERE = { source: 'none', lat: null, lon: null, state: null, positions: 0, lastFix: null } as const;

export const SILENT_DAY: Whereabouts = {
  ...NOWHERE,
  place: 'No AIS that day',
  sourceLine: 'Out of AIS coverage — no position received, never a guess',
};

/**
 * The day is taken in the vessel's zone, so it can be compared as text with the voyage's days.
 * Null means that no recording has begun.
 */
export function recordingDay({ recordingSince }: TrackHead, zone: string | undefined): string | null {
  return recordingSince ? dayIn(recordingSince, zone) : null;
}

/**
 * The day is placed where its last fix was, however far she sailed. A live day's line leaves out
 * the count, but `positions` still carries it.
 */
export function heardDay(last: VesselPosition, count: number, places: readonly Place[], live: boolean): Whereabouts {
  const sourceLine = live ? 'AIS · live' : `AIS · ${plural(count, 'position')} that day`;
  const { lat, lon, ts } = last;
  return { source: 'ais', lat, lon, ...nameFix(last, places), sourceLine, positions: count, lastFix: ts };
}

/**
 * Even an estimate reports no positions and no last fix, so it cannot pass for AIS.
 */
export function estimatedDay(estimate: Estimate | null): Whereabouts {
  if (!estimate) {
    return {
      ...NOWHERE,
      place: 'Not recorded',
      sourceLine: 'No AIS position and no card payment to place her that day',
    };
  }
  const { lat, lon, town } = estimate;
  const sourceLine = `Approximate — from card payments in ${town}, not AIS`;
  return { ...NOWHERE, source: 'approx', lat, lon, place: `${town} (approx.)`, sourceLine };
}
