/** Days and times on board, and who looked at them when. Without a time zone everything is read in UTC. */
import type { ProvState } from '#core/provisioning/state';
import { whoWords } from '#shared/budget/words/states';
import { MINUTE_MS, pad2 } from '#shared/days';
import { dateLong } from '#shared/written-days';
import { dayOf, type TimeZone, timeIn, zoneCity } from '#shared/zones';

/** What the calendar and the clock on board show: "2026-10-19" and "14:05". */
export function localParts(time: string, zone?: TimeZone): { day: string; time: string } {
  return { day: dayOf(time, zone), time: timeIn(time, zone) };
}

/** How many minutes the zone's clocks are ahead of UTC. */
function offsetAt(instant: number, zone: TimeZone): number {
  const { day, time } = localParts(new Date(instant).toISOString(), zone);
  return (Date.parse(`${day}T${time}Z`) - instant) / MINUTE_MS;
}

/** The instant of a day and time on board, with its offset: "2026-10-19T08:00:00+02:00". */
export function zonedIso(day: string, time: string, zone?: TimeZone): string {
  const wall = Date.parse(`${day}T${time}Z`);
  // The first reading may lie on the other side of a change of the clocks.
  const offset = offsetAt(wall - offsetAt(wall, zone) * MINUTE_MS, zone);
  const size = Math.abs(offset);
  return `${day}T${time}:00${offset < 0 ? '-' : '+'}${pad2(Math.floor(size / 60))}:${pad2(size % 60)}`;
}

export function sameDay(a: string | null | undefined, b: string | null | undefined, zone?: TimeZone): boolean {
  return Boolean(a && b) && dayOf(a ?? '', zone) === dayOf(b ?? '', zone);
}

/** "captain", "chef" or "crew member". */
export function roleWords(role?: string | null, dept?: string | null, lead?: boolean | null): string {
  return whoWords(role, dept, lead).replace(/^(the|a) /, '');
}

type Person = { name: string | null } & Pick<ProvState, 'role' | 'dept' | 'lead'>;

/** The signed-in person. */
export function personOf({ me_name: name, role, dept, lead }: ProvState): Person {
  return { name, role, dept, lead };
}

/** "As of Mon 19 Oct 2026, 14:05 Monaco · Ann Lee, captain" */
export function asOfLine(time: string, zone: TimeZone, { name, role, dept, lead }: Person): string {
  const asOf = `As of ${dateLong(time, zone)}, ${timeIn(time, zone)} ${zoneCity(zone)}`;
  return name ? `${asOf} · ${name}, ${roleWords(role, dept, lead)}` : asOf;
}
