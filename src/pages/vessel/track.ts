/** What every screen that shows her track shares. */
import type { DayRange, VoyageTrack } from '#core/vessel/voyage';
import { bridge } from '#pages/kit/bridge';
import { repeat } from '#pages/kit/lifetime';
import { navigate } from '#pages/navigation/routes';
import { addDays, localDay, localTime } from '#shared/days';
import { TRACK_EVERY_MS } from '#shared/vessel/track';
import { dayAndMonth } from '#shared/written-days';
import type { MapData } from './map/drawing';

export const RELOAD_AFTER_MS = 300;

export function lastWeek(today = localDay()): DayRange {
  return { from: addDays(today, -6), to: today };
}

export function clockOf(iso: string): string {
  return localTime(Date.parse(iso));
}

/** "5 Mar", on this computer's calendar. */
export function shortDayOf(iso: string): string {
  return dayAndMonth(localDay(Date.parse(iso)));
}

export function readTrack(mcId: number, range: DayRange): Promise<VoyageTrack | null> {
  return bridge.vesselTrack(mcId, range).catch(() => null);
}

export function weekOnMap({ positions, stops, head }: VoyageTrack): MapData {
  return { track: positions, stops, current: head.latest };
}

/** What it brings comes as an event. After a failure the next poll tries again. */
export function askForPositions(mcId: number, range: DayRange, reason: 'user' | 'visible'): void {
  bridge.vesselRefresh(mcId, { ...range, reason }).catch(() => null);
}

/** The core has no timer of its own: her track is fetched for as long as a screen shows it. */
export function keepTrackFresh(mcId: number, signal: AbortSignal, range: () => DayRange = lastWeek): void {
  const ask = () => askForPositions(mcId, range(), 'visible');
  if (!signal.aborted) ask();
  repeat(signal, TRACK_EVERY_MS, ask);
}

export function onVesselChange(mcId: number, listener: () => void): () => void {
  return bridge.onVesselChanged((id) => {
    if (id === mcId || id === -1) listener();
  });
}

export function openVoyage(mcId: number, day?: string): void {
  navigate({ mcId, module: 'voyage', params: { day } });
}
