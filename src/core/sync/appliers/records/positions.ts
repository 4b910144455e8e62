/** The yacht's positions, as another device heard them. */
import type { LogEntry } from '#core/network/entry';
import type { CompanyContext } from '#core/sharing/context';
import { compareText } from '#shared/text';
import { isPresent, type JsonRecord, numberOrNull, records, textOrNull, trimmedOrNull } from '#shared/values';
import { type EntryState, KEPT } from '../../apply/result';

const HIGHEST_NAV_STATUS = 15;

export interface SharedPosition {
  /** ISO 8601 in UTC, with milliseconds. */
  ts: string;
  lat: number;
  lon: number;
  sog: number | null;
  cog: number | null;
  nav_status: number | null;
  source: 'ais';
}

function normalizePosition(raw: JsonRecord): SharedPosition | null {
  const timeMs = Date.parse(textOrNull(raw.ts) ?? textOrNull(raw.at) ?? '');
  const lat = numberOrNull(raw.lat);
  const lon = numberOrNull(raw.lon);
  if (Number.isNaN(timeMs) || lat === null || lon === null || Math.abs(lat) > 90 || Math.abs(lon) > 180) return null;
  const status = numberOrNull(raw.nav_status);
  return {
    ts: new Date(timeMs).toISOString(),
    lat,
    lon,
    sog: numberOrNull(raw.sog),
    cog: numberOrNull(raw.cog),
    nav_status: status !== null && status >= 0 && status <= HIGHEST_NAV_STATUS ? Math.trunc(status) : null,
    source: 'ais',
  };
}

/** The valid positions in time order. Of two with one time, the later in the list counts. */
export function positionsOf(state: EntryState): { mmsi: string | null; list: SharedPosition[] } {
  const given = records(Array.isArray(state?.positions) ? state.positions : [state]);
  const valid = given.map(normalizePosition).filter(isPresent);
  const byTime = new Map(valid.map((position) => [position.ts, position]));
  return { mmsi: trimmedOrNull(state?.mmsi), list: [...byTime.values()].sort((a, b) => compareText(a.ts, b.ts)) };
}

export function keepsPositionState(type: string, state: EntryState): boolean {
  if (type !== 'vessel.position') return false;
  const { mmsi, list } = positionsOf(state);
  return mmsi === null || list.length === 0;
}

export function applyPositions({ primaryId }: CompanyContext, _entry: LogEntry, state: EntryState): string | null {
  const { mmsi, list } = positionsOf(state);
  if (primaryId === null || mmsi === null || list.length === 0) return null;
  // TODO(vessel): store `list` under `mmsi` for `primaryId`, and answer null in place of this note (storePositions)
  return `${KEPT}no track is kept here`;
}
