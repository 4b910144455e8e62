/** Money, days and small print as the owner's reports and the maintenance plan write them. */

import type { ScreenBlock } from '#pages/kit/screens/blocks';
import { nowIso } from '#shared/clock';
import { localDay, localTime } from '#shared/days';
import { isPresent } from '#shared/values';
import { dayLong, upToDateWords } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import { dayOf, HOME_ZONE, timeIn } from '#shared/zones';

type Minor = number | null | undefined;

export function note(text: string): ScreenBlock {
  return { k: 'note', text };
}

/** The owner reads a plain "$" here. */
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

/** A moment in the reports' zone: "Mon 19 Oct" and "08:30". */
export function momentWords(iso: string | null | undefined): { day: string; time: string } {
  return iso ? { day: dayLong(iso, HOME_ZONE), time: timeIn(iso, HOME_ZONE) } : { day: '—', time: '' };
}

export function today(): string {
  return dayOf(nowIso(), HOME_ZONE);
}

export function readWords(at: string | null, offline: boolean): string {
  if (!at) return '';
  const moment = Date.parse(at);
  return offline ? `Offline · as read ${dayLong(localDay(moment))} ${localTime(moment)}` : upToDateWords(moment);
}
