import { YACHTS } from '#sandbox/model/samples/papers';
import type { Waypoint } from '#sandbox/network/ais';
import type { Sandbox } from '#sandbox/sandbox';
import { addDays, dayStart, utcDay } from '#shared/days';
import { NAV_STATUS } from '#shared/vessel/track';

export const RECORDED_DAYS = 60;
/** She is not heard on this day and the one before in UTC, which leaves one whole day of her own silent. */
export const SILENT_DAYS_AGO = 12;

/** Antibes, Cannes, the roadstead of Agay, which is no port, and Saint-Tropez. */
const RIVIERA: Waypoint[] = [
  [43.587, 7.128, 44],
  [43.585, 7.15],
  [43.535, 7.155],
  [43.528, 7.11],
  [43.529, 7.03],
  [43.547, 7.014, 37],
  [43.5, 6.99],
  [43.415, 6.91],
  [43.425, 6.868, 28, NAV_STATUS.atAnchor],
  [43.39, 6.865],
  [43.305, 6.72],
  [43.285, 6.645],
  [43.274, 6.637, 30],
  [43.29, 6.66],
  [43.3, 6.75],
  [43.48, 7.14],
  [43.58, 7.17],
];

/** The service hands out Aurelia's track once her MMSI has reached it. */
export function seedVoyage({ network }: Sandbox): string[] {
  const daysAgo = (count: number) => addDays(utcDay(), -count);
  network.ais.byMmsi.set(YACHTS.aurelia.mmsi, {
    since: dayStart(daysAgo(RECORDED_DAYS)),
    itinerary: RIVIERA,
    silentDays: [daysAgo(SILENT_DAYS_AGO + 1), daysAgo(SILENT_DAYS_AGO)],
  });
  return [];
}
