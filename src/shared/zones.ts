/** What the calendar and the clocks of a time zone show. */
import { getOrCreate } from './collections';
import { dayParts, hasDayShape, pad2 } from './days';

/** Missing or empty, it means UTC. */
export type TimeZone = string | null | undefined;

interface LocalParts {
  year: number;
  month: number;
  day: number;
  hour: string;
  minute: string;
}

const wallClocks = new Map<string, Intl.DateTimeFormat>();

function wallClock(timeZone: string): Intl.DateTimeFormat {
  return getOrCreate(wallClocks, timeZone, () => {
    const parts = { year: 'numeric', month: 'numeric', day: 'numeric', hour: '2-digit', minute: '2-digit' } as const;
    try {
      return new Intl.DateTimeFormat('en-GB', { ...parts, hourCycle: 'h23', timeZone });
    } catch {
      // Another device may know a zone that this one does not.
      return wallClock('UTC');
    }
  });
}

/** What the calendar and the clock show in a time zone. A plain day is that day in every zone. */
export function local(iso: string, timeZone?: TimeZone): LocalParts {
  if (hasDayShape(iso)) {
    const { year, month, date } = dayParts(iso);
    return { year, month, day: date, hour: '00', minute: '00' };
  }
  const parts = wallClock(timeZone || 'UTC').formatToParts(new Date(iso));
  const part = (type: Intl.DateTimeFormatPartTypes) => Number(parts.find((found) => found.type === type)?.value);
  return {
    year: part('year'),
    month: part('month'),
    day: part('day'),
    hour: pad2(part('hour')),
    minute: pad2(part('minute')),
  };
}

/** The local day, "YYYY-MM-DD". */
export function dayOf(iso: string, timeZone?: TimeZone): string {
  const { year, month, day } = local(iso, timeZone);
  return `${String(year).padStart(4, '0')}-${pad2(month)}-${pad2(day)}`;
}

/** That of the reports, and of a yacht whose budget names none. */
export const HOME_ZONE = 'Europe/Monaco';

/** This computer's own. */
export function localZone(): string {
  return Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC';
}

/** "Monaco", of "Europe/Monaco". */
export function zoneCity(zone: TimeZone): string {
  return zone?.trim().split('/').at(-1)?.replaceAll('_', ' ') || 'UTC';
}

/** "08:30" */
export function timeIn(iso: string, timeZone?: TimeZone): string {
  const { hour, minute } = local(iso, timeZone);
  return `${hour}:${minute}`;
}
