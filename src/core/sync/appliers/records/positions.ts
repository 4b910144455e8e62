/** The yacht's positions, as another device heard them. */
import type { LogEntry } from '#core/network/entry';
import type { CompanyContext } from '#core/sharing/context';
import { cleanPosition, storePositions } from '#core/vessel/track/positions';
import { compareText } from '#shared/text';
import { isPresent, records, textOrNull, trimmedOrNull } from '#shared/values';
import type { VesselPosition } from '#shared/vessel/track';
import type { EntryState } from '../../apply/result';

/** The valid positions in time order. Of two with one time, the later in the list counts. */
export function positionsOf(state: EntryState): { mmsi: string | null; list: VesselPosition[] } {
  // A state without a list of positions is itself read as a single one.
  const given = records(Array.isArray(state?.positions) ? state.positions : [state]);
  const valid = given.map((raw) => cleanPosition({ ...raw, ts: textOrNull(raw.ts) ?? raw.at })).filter(isPresent);
  // A repeated time replaces the value but keeps its first place in the map, so the values still
  // have to be sorted afterwards.
  const byTime = new Map(valid.map((position) => [position.ts, position]));
  return { mmsi: trimmedOrNull(state?.mmsi), list: [...byTime.values()].sort((a, b) => compareText(a.ts, b.ts)) };
}

/**
 * True for a position entry from which nothing can be stored, because it has no mmsi or no valid
 * position. One whose only position has a latitude of 91 is such a case.
 */
export function keepsPositionState(type: string, state: EntryState): boolean {
  if (type !== 'vessel.position') return false;
  const { mmsi, list } = positionsOf(state);
  return mmsi === null || list.length === 0;
}

export function applyPositions({ primaryId }: CompanyContext, _entry: LogEntry, state: EntryState): string | null {
  const { mmsi, list } = positionsOf(state);
  // Without a company or an mmsi nothing is stored, and the answer is still null.
  if (primaryId !== null && mmsi !== null) storePositions(primaryId, mmsi, list);
  return null;
}
