/** Money and days as the owner's reports and the maintenance plan write them. */
import { dayOf, money0, money2, timeIn } from '#shared/budget/words/formats';
import { nowIso } from '#shared/clock';
import { localDay, localTime } from '#shared/days';
import { isPresent } from '#shared/values';
import { dayAndMonth, shortDayText, shortWeekdayName } from '#shared/written-days';

type Minor = number | null | undefined;

export const ZONE = 'Europe/Monaco';

function written(format: typeof money0, minor: Minor, currency: string): string {
  return isPresent(minor) ? format(minor, currency).replace('US$', '$') : '—';
}

export function m0(minor: Minor, currency: string): string {
  return written(money0, minor, currency);
}

export function m2(minor: Minor, currency: string): string {
  return written(money2, minor, currency);
}

/** With cents only when there are some. */
export function mx(minor: number, currency: string): string {
  return minor % 100 === 0 ? m0(minor, currency) : m2(minor, currency);
}

/** The same amounts as differences: a rise has a plus. */
export function s0(minor: number, currency: string): string {
  return plus(minor) + m0(minor, currency);
}

export function s2(minor: number, currency: string): string {
  return plus(minor) + m2(minor, currency);
}

export function sx(minor: number, currency: string): string {
  return plus(minor) + mx(minor, currency);
}

function plus(minor: number): string {
  return minor > 0 ? '+' : '';
}

/** "19 Oct" */
export function dm(day: string): string {
  return dayAndMonth(day);
}

/** "19 Oct 2026" */
export function dmy(day: string): string {
  return shortDayText(day);
}

/** "Mon 19 Oct", or "Mon 19 Oct 2026". */
export function wd(day: string, withYear = false): string {
  return `${shortWeekdayName(day)} ${withYear ? dmy(day) : dm(day)}`;
}

/** A moment in the reports' zone: "Mon 19 Oct" and "08:30". */
export function momentWords(iso: string | null | undefined): { day: string; time: string } {
  return iso ? { day: wd(dayOf(iso, ZONE)), time: timeIn(iso, ZONE) } : { day: '—', time: '' };
}

export function today(): string {
  return dayOf(nowIso(), ZONE);
}

export function readWords(at: string | null, offline: boolean): string {
  if (!at) return '';
  const moment = Date.parse(at);
  return offline
    ? `Offline · as read ${wd(localDay(moment))} ${localTime(moment)}`
    : `Up to date · ${localTime(moment)}`;
}
