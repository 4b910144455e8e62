/** Times as the account screens write them, in the Mac's own zone. */
import { now } from '#shared/clock';
import { daysBetween, localDay, localTime } from '#shared/days';
import { isoUtc } from '#shared/stamps';
import { dayAndMonth, nearDayText, shortDayText } from '#shared/written-days';

type When = string | number | null | undefined;

/** A text without a zone is UTC, as the database writes it. */
export function parseWhen(when: When): Date | null {
  const utc = isoUtc(when);
  return utc === null ? null : new Date(utc);
}

/** "14:05". */
export function clockTime(when: When): string {
  const time = parseWhen(when);
  return time ? localTime(time) : '';
}

/** "3 Feb", or "3 Feb 2025" in another year. */
export function fmtDay(when: When, at = now(), withYear = false): string {
  const time = parseWhen(when);
  if (!time) return '';
  return withYear ? shortDayText(localDay(time)) : nearDayText(localDay(time), localDay(at));
}

/** "today 14:05", "yesterday 14:05", "3 Feb 14:05" or "3 Feb 2025". */
export function fmtWhen(when: When, at = now()): string {
  const time = parseWhen(when);
  if (!time) return '';
  const near = ['today', 'yesterday'][daysAgo(time, at)];
  if (!near && !isSameYear(time, at)) return fmtDay(when, at);
  return `${near ?? dayAndMonth(localDay(time))} ${localTime(time)}`;
}

/** The short form beside a menu entry: "14:05", "yesterday 14:05" or "3 Oct 14:05". */
export function whenOf(iso: When, at = now()): string {
  const time = parseWhen(iso);
  if (!time) return '';
  const days = daysAgo(time, at);
  if (days <= 0) return localTime(time);
  return `${days === 1 ? 'yesterday' : dayAndMonth(localDay(time))} ${localTime(time)}`;
}

function daysAgo(time: Date, at: number): number {
  return daysBetween(localDay(time), localDay(at));
}

function isSameYear(time: Date, at: number): boolean {
  return time.getFullYear() === new Date(at).getFullYear();
}
