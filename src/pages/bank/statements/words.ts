/** Days and counts as the statement screens write them. */

import { dayParts, hasDayShape, isDay, localDay, localTime, monthOf } from '#shared/days';
import { parseStamp } from '#shared/stamps';
import { longDayText, nearDayText } from '#shared/written-days';
import { counted } from '#shared/written-money';
import type { Period } from './periods';

/** The day of a time on this computer's calendar. A bare day, or a text that is no time, is answered as it is. */
export function dayOf(dayOrTime: string): string {
  const moment = parseStamp(dayOrTime);
  return hasDayShape(dayOrTime) || Number.isNaN(moment) ? dayOrTime : localDay(moment);
}

/** "19 October 2026". */
export function dayWords(dayOrTime: string): string {
  return longDayText(dayOf(dayOrTime));
}

/** "19 Oct" for a day; "19 Oct 14:05" or "Today 14:05" for a time. With the year when it is not this one. */
export function shortDay(dayOrTime: string, today = localDay()): string {
  const day = dayOf(dayOrTime);
  if (!isDay(day)) return dayOrTime;
  const words = nearDayText(day, today);
  if (hasDayShape(dayOrTime)) return words;
  return `${day === today ? 'Today' : words} ${localTime(parseStamp(dayOrTime))}`;
}

export function bankDataWords(bankAt: string, today = localDay()): string {
  return `Bank data from ${shortDay(bankAt, today).replace(/^Today/, 'today')}`;
}

/** Names a shared month or year once: "3 – 19 October 2026". */
export function rangeWords({ from, to }: Pick<Period, 'from' | 'to'>): string {
  if (from === to) return dayWords(to);
  const { year, date } = dayParts(from);
  if (monthOf(from) === monthOf(to)) return `${date} – ${dayWords(to)}`;
  const first = year === dayParts(to).year ? dayWords(from).replace(/ \d+$/, '') : dayWords(from);
  return `${first} – ${dayWords(to)}`;
}

/** A period that is named by its own days needs them only once. */
export function periodWords({ from, to, label }: Period): string {
  return label === bothDaysWords(from, to) ? label : `${label} · ${rangeWords({ from, to })}`;
}

export function bothDaysWords(from: string, to: string): string {
  return from === to ? dayWords(to) : `${dayWords(from)} – ${dayWords(to)}`;
}

export function movements(count: number): string {
  return counted(count, 'movement');
}

export function maskedNumber(number: string): string {
  return `···· ${number.slice(-4)}`;
}

export function accountWords({ currency, number }: { currency: string; number: string }): string {
  return `${currency} ${maskedNumber(number)}`;
}

export function pathParts(path: string): string[] {
  return path.split(/[\\/]/).filter(Boolean);
}
