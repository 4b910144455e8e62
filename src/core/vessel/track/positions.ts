/** This device's copy of each vessel's track, and what it has fetched of it. */
import { listInSteps, type Steps } from '#core/base/steps';
import { sql, transaction, uncounted } from '#core/store/db';
import { sumBy } from '#shared/collections';
import { numberOrNull, parseJson, record, textOrNull } from '#shared/values';
import { NAV_STATUS, type VesselPosition } from '#shared/vessel/track';

const SELECT_POSITIONS =
  'SELECT ts, lat, lon, sog, cog, nav_status, source FROM vessel_positions WHERE managed_client_id = ?';
const BETWEEN = `${SELECT_POSITIONS} AND ts BETWEEN ? AND ? ORDER BY ts`;
const POSITIONS_PER_STEP = 3000;

export interface TrackState {
  mmsi: string | null;
  recordingSince: string | null;
  latest: VesselPosition | null;
  /** With `coveredTo`, the one span of time that this device has fetched. */
  coveredFrom: string | null;
  coveredTo: string | null;
  fetchedAt: string | null;
  /** The last refusal, until a fetch is complete. */
  note: string | null;
}

const NOTHING_FETCHED = {
  mmsi: null,
  recordingSince: null,
  latest: null,
  coveredFrom: null,
  coveredTo: null,
  fetchedAt: null,
  note: null,
};

export function isoOf(ms: number): string {
  return new Date(ms).toISOString();
}

/** The moment that a text names, as positions write it. */
export function isoOrNull(written: unknown): string | null {
  const ms = Date.parse(textOrNull(written) ?? '');
  return Number.isNaN(ms) ? null : isoOf(ms);
}

export function cleanPosition(raw: unknown): VesselPosition | null {
  const given = record(raw);
  const ts = isoOrNull(given.ts);
  const lat = numberOrNull(given.lat);
  const lon = numberOrNull(given.lon);
  if (ts === null || lat === null || lon === null || Math.abs(lat) > 90 || Math.abs(lon) > 180) return null;
  const status = numberOrNull(given.nav_status);
  return {
    ts,
    lat,
    lon,
    sog: numberOrNull(given.sog),
    cog: numberOrNull(given.cog),
    nav_status: status !== null && status >= 0 && status <= NAV_STATUS.highest ? Math.trunc(status) : null,
    source: 'ais',
  };
}

/** Answers how many were new. */
export function storePositions(mcId: number, mmsi: string, positions: readonly VesselPosition[]): number {
  const insert = sql(
    `INSERT OR IGNORE INTO vessel_positions (managed_client_id, mmsi, ts, lat, lon, sog, cog, nav_status, source)
     VALUES (?, ?, @ts, @lat, @lon, @sog, @cog, @nav_status, 'ais')`,
  );
  let added = 0;
  // A yacht under way has a new one every few minutes, and no other figures than its track's come from them.
  uncounted(() => {
    added = transaction(() => sumBy(positions, (position) => insert.run(mcId, mmsi, position).changes));
  });
  return added;
}

/** Oldest first, both ends included. */
export function positionsBetween(mcId: number, fromIso: string, toIso: string): VesselPosition[] {
  return sql<VesselPosition>(BETWEEN).all(mcId, fromIso, toIso);
}

/** The same for a span of months, from a snapshot. */
export function positionsInSteps(mcId: number, fromIso: string, toIso: string): Steps<VesselPosition[]> {
  return listInSteps(sql<VesselPosition>(BETWEEN).iterate(mcId, fromIso, toIso), POSITIONS_PER_STEP);
}

function latestStored(mcId: number): VesselPosition | null {
  return sql<VesselPosition>(`${SELECT_POSITIONS} ORDER BY ts DESC LIMIT 1`).get(mcId) ?? null;
}

export function laterFix(known: VesselPosition | null, other: VesselPosition | null): VesselPosition | null {
  return other && (!known || other.ts > known.ts) ? other : known;
}

export function trackState(mcId: number): TrackState {
  const row = sql<Omit<TrackState, 'latest'> & { latest: string | null }>(
    `SELECT mmsi, recording_since AS recordingSince, latest_json AS latest, covered_from AS coveredFrom,
       covered_to AS coveredTo, fetched_at AS fetchedAt, note
     FROM vessel_track WHERE managed_client_id = ?`,
  ).get(mcId);
  return { ...NOTHING_FETCHED, ...row, latest: laterFix(cleanPosition(parseJson(row?.latest)), latestStored(mcId)) };
}

export function saveTrackState(mcId: number, patch: Partial<TrackState>): void {
  const state = { ...trackState(mcId), ...patch };
  const save = sql(
    `INSERT OR REPLACE INTO vessel_track
       (managed_client_id, mmsi, recording_since, latest_json, covered_from, covered_to, fetched_at, note)
     VALUES (?, @mmsi, @recordingSince, @latest, @coveredFrom, @coveredTo, @fetchedAt, @note)`,
  );
  uncounted(() => save.run(mcId, { ...state, latest: state.latest && JSON.stringify(state.latest) }));
}
