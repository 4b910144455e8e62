/** The voyage of a range of days, counted in the time zone at her latest fix. Nothing of it is stored. */
import { mapInSteps, promptly, type Steps } from '#core/base/steps';
import { isOnline } from '#core/network/installation';
import { fromSnapshot } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { range, sum } from '#shared/collections';
import { addDays, daysBetween, isDay } from '#shared/days';
import { haversineNm, isLive, MAX_VOYAGE_DAYS, TRACK_EVERY_MIN, type VesselPosition } from '#shared/vessel/track';
import { placesAround } from '../places/cache';
import { wantName } from '../places/naming';
import { indexByName, type Place } from '../places/ports';
import { isInPort, placeFor } from '../places/words';
import { type TrackHead, trackHead, zoneOf } from '../track/head';
import { isoOf, positionsInSteps } from '../track/positions';
import { downsample } from '../track/thinning';
import { dayIn, wallToUtc } from '../zones';
import { approximateDay } from './card-uses';
import { estimatedDay, heardDay, recordingDay, SILENT_DAY, type VoyageDay, type Whereabouts } from './days';
import { type LedgerRow, ledgerRows } from './ledger-rows';
import { charterText, toVoyageTxn } from './payments';
import { portsOf, stopsOf, type VoyagePort, type VoyageStop } from './stops';

const DAYS_PER_STEP = 5;

export interface DayRange {
  from: string;
  to: string;
}

export interface VoyageTrack extends DayRange {
  head: TrackHead;
  /** Thinned for the map. */
  positions: VesselPosition[];
  days: VoyageDay[];
  stops: VoyageStop[];
  ports: VoyagePort[];
  charter: { text: string } | null;
  /** Miles sailed. */
  nm: number | null;
}

/**
 * All the input for describing the days, gathered beforehand so that the description itself reads
 * no stored rows.
 */
interface Facts extends DayRange {
  head: TrackHead;
  zone: string | undefined;
  positions: VesselPosition[];
  rows: LedgerRow[];
  places: Place[];
}

function endOfDay(day: string, zone: string | undefined): string {
  return isoOf(wallToUtc(day, '23:59:59.999', zone));
}

function describeDays({ from, to, head, zone, positions, rows, places }: Facts): Steps<VoyageDay[]> {
  const rowsByDay = Map.groupBy(rows, ({ date }) => date);
  const placesByName = indexByName(places);
  const recordedFrom = recordingDay(head, zone);
  // Only today can be live, and only while the head is live and this computer is online. Otherwise
  // null, which equals no date.
  const liveDay = isLive(head) && isOnline() ? dayIn(nowIso(), zone) : null;
  let next = 0;

  /** Asked for each day in turn, so that one walk over the positions serves them all. */
  function whereabouts(date: string, paid: LedgerRow[]): Whereabouts {
    // Fixes before `next` belong to earlier days. If the first day has three, `next` goes from 0
    // to 3 and the count is 3 - 0. This needs positions in ascending order and days asked for in
    // order.
    const [first, end] = [next, endOfDay(date, zone)];
    let last: VesselPosition | undefined;
    for (let fix = positions[next]; fix && fix.ts <= end; fix = positions[++next]) last = fix;
    if (last) return heardDay(last, next - first, places, date === liveDay);
    // With recording since 10 June, a silent 9 June is estimated from payments, while a silent 10
    // June stays silent even if a card was used.
    return recordedFrom && date >= recordedFrom ? SILENT_DAY : estimatedDay(approximateDay(paid, placesByName));
  }

  // Both ends count, so 1 to 3 June gives 2 + 1 = 3 days. A reversed range gives none, and one
  // that is too long loses its last days.
  const count = Math.min(MAX_VOYAGE_DAYS, Math.max(0, daysBetween(from, to) + 1));
  return mapInSteps(range(count), DAYS_PER_STEP, (offset) => {
    const date = addDays(from, offset);
    const paid = rowsByDay.get(date) ?? [];
    return { date, ...whereabouts(date, paid), txns: paid.map(toVoyageTxn) };
  });
}

function trackNm(track: readonly VesselPosition[]): number {
  // The first position is measured against itself and adds 0, so an empty track or a single fix
  // comes to 0.
  return sum(track.map((position, index) => haversineNm(track[index - 1] ?? position, position)));
}

/**
 * Runs as a generator so that the long work can be split: the bare yields mark places to pause
 * between steps. The unnamed stops are returned separately, leaving the requests for names to the
 * caller.
 */
function* buildVoyage(mcId: number, { from, to }: DayRange): Steps<{ voyage: VoyageTrack; unnamed: VoyageStop[] }> {
  const head = trackHead(mcId);
  const zone = zoneOf(head);
  // The bounds are local days turned into UTC. In a zone two hours ahead, 10 June begins at 22:00
  // UTC on 9 June.
  const positions = yield* positionsInSteps(mcId, isoOf(wallToUtc(from, '00:00', zone)), endOfDay(to, zone));
  const rows = yield* ledgerRows(mcId, from, to);
  yield;
  const stays = stopsOf(positions);
  const places = placesAround(positions, { stops: stays });
  const days = yield* describeDays({ from, to, head, zone, positions, rows, places });
  yield;
  const stops = stays.map((stop) => ({ ...stop, place: placeFor(stop, places).place }));
  const unnamed = stops.filter((stop) => !isInPort(placeFor(stop, places)));
  // Thinning comes after the days and stops, which need every fix for their counts and times.
  const track = yield* downsample(positions, TRACK_EVERY_MIN, TRACK_EVERY_MIN);
  yield;
  const text = charterText(rows);
  yield;
  // Miles are summed along the thinned track, so they match the line on the map. Fewer than two
  // fixes give null, not 0.
  const nm = positions.length > 1 ? Math.round(trackNm(track)) : null;
  const ports = portsOf(stops, head, zone);
  const charter = text ? { text } : null;
  return { voyage: { head, from, to, positions: track, days, stops, ports, charter, nm }, unnamed };
}

/** Names for the stops that have none arrive later, with an event. */
export async function voyageTrack(mcId: number, asked: DayRange): Promise<VoyageTrack> {
  // A full timestamp is accepted too: "2026-06-10T08:00:00Z" is cut to "2026-06-10" before the
  // check.
  const [from, to] = [asked.from.slice(0, 10), asked.to.slice(0, 10)];
  if (!isDay(from) || !isDay(to)) throw new Error('A voyage needs a first and a last day.');
  const { voyage, unnamed } = await promptly(fromSnapshot(buildVoyage(mcId, { from, to })));
  // Asked for only after the snapshot has been read, so this voyage still carries the stops
  // without their new names.
  for (const stop of unnamed) wantName(stop);
  return voyage;
}

/**
 * A malformed date gives null here, whereas voyageTrack would throw. The day goes through the same
 * build as a longer voyage.
 */
export async function voyageDay(mcId: number, date: string): Promise<VoyageDay | null> {
  return isDay(date) ? ((await voyageTrack(mcId, { from: date, to: date })).days[0] ?? null) : null;
}
