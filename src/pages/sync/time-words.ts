/** Times as the status screens write them: local, on the 24-hour clock. */
import { now } from '#shared/clock';
import { DAY_MS, dayParts, daysBetween, HOUR_MS, localDay, localTime, MINUTE_MS, SECOND_MS } from '#shared/days';
import { parseStamp } from '#shared/stamps';
import { dayAndMonth, MONTH_WORDS } from '#shared/written-days';

type Stamp = string | null | undefined;

const NO_TIME = '—';

/** A stored time in milliseconds, or null when it cannot be read. */
export function parseAt(stamp: Stamp): number | null {
  const time = parseStamp(stamp);
  return Number.isNaN(time) ? null : time;
}

/** Local calendar days, never below 0. */
export function daysAgo(time: number, at: number): number {
  return Math.max(0, daysBetween(localDay(time), localDay(at)));
}

/** "3 June". */
export function dayShort(time: number): string {
  const { date, month } = dayParts(localDay(time));
  return `${date} ${MONTH_WORDS[month - 1]}`;
}

/** "09:05" for today, "yesterday 09:05", "3 June 09:05". */
export function timeWords(time: number, at: number): string {
  const days = daysAgo(time, at);
  if (days === 0) return localTime(time);
  return `${days === 1 ? 'yesterday' : dayShort(time)} ${localTime(time)}`;
}

/** As `timeWords`, but today is named too. */
export function whenWords(stamp: Stamp, at: number): string | null {
  const time = parseAt(stamp);
  if (time === null) return null;
  return daysAgo(time, at) === 0 ? `today ${localTime(time)}` : timeWords(time, at);
}

export function clockOrDay(stamp: Stamp, at: number): string | null {
  const time = parseAt(stamp);
  if (time === null) return null;
  return daysAgo(time, at) === 0 ? localTime(time) : dayShort(time);
}

export function fmtTime(stamp: Stamp, at = now()): string {
  return whenWords(stamp, at) ?? NO_TIME;
}

export function shortClock(stamp: Stamp): string {
  const time = parseAt(stamp);
  return time === null ? NO_TIME : localTime(time);
}

/** "just now", "5 min ago", "3 h ago", "2 d ago"; "never" without a time. */
export function ago(stamp: Stamp, at = now()): string {
  const time = parseAt(stamp);
  if (time === null) return 'never';
  const passed = Math.round((at - time) / SECOND_MS) * SECOND_MS;
  if (passed < MINUTE_MS) return 'just now';
  if (passed < HOUR_MS) return `${Math.round(passed / MINUTE_MS)} min ago`;
  if (passed < DAY_MS) return `${Math.round(passed / HOUR_MS)} h ago`;
  return `${Math.round(passed / DAY_MS)} d ago`;
}

/** "3 Jun", as lists write a day. */
export function listDay(time: number): string {
  return dayAndMonth(localDay(time));
}

/** When an item of a list was made: "09:05" for today, "yesterday 09:05", "3 Jun 09:05". */
export function clock(stamp: Stamp, at: number): string | null {
  const time = parseAt(stamp);
  if (time === null) return null;
  if (localDay(time) === localDay(at)) return localTime(time);
  return `${daysAgo(time, at) === 1 ? 'yesterday' : listDay(time)} ${localTime(time)}`;
}

/** As `clock`, but today is named too, and what cannot be read is shown as it is. */
export function fmtWhen(stamp: Stamp, at = now()): string {
  const time = parseAt(stamp);
  if (time === null) return stamp ?? '';
  return `${localDay(time) === localDay(at) ? 'today ' : ''}${clock(stamp, at)}`;
}

export function fmtAgo(stamp: Stamp, at = now()): string {
  return stamp ? ago(stamp, at) : '';
}

/** How fresh what is shown is. */
export function updatedWords(at: string | null | undefined, now: number): string {
  const time = Date.parse(at ?? '');
  if (Number.isNaN(time)) return 'not refreshed since the app opened';
  const minutes = Math.floor((now - time) / MINUTE_MS);
  if (minutes < 1) return 'updated just now';
  if (minutes < 60) return `updated ${minutes} min ago`;
  if (localDay(time) === localDay(now)) return `updated at ${localTime(time)}`;
  return `updated ${listDay(time)}`;
}
