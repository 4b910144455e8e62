/** The list of season windows as a person edits it. A bound is empty while its text is no day of the year. */
import type { Season, SeasonWindow } from '#shared/budget/plan/records';
import { md } from '#shared/budget/words/formats';
import { dayRange, isDay, pad2 } from '#shared/days';
import { MONTH_NAMES } from '#shared/written-days';

export const MOST_SEASONS = 4;
const LEAP_YEAR = 2024;

/**
 * Both bounds are inside the window, and the year of the day is dropped. Padded month-days sort as
 * text in calendar order. A from later than to means the window crosses the year end: 11-01 to
 * 03-31 holds 12-15 by the first test and 02-10 by the second.
 */
export function holdsDay({ from, to }: SeasonWindow, day: string): boolean {
  const monthDay = day.slice(5);
  return from <= to ? monthDay >= from && monthDay <= to : monthDay >= from || monthDay <= to;
}

/**
 * Tests each day of a leap year, so 29 February counts too. As bounds are inclusive, a window that
 * ends on 10-31 overlaps one that starts on 10-31, but not one that starts on 11-01.
 */
export function windowsOverlap(windows: readonly SeasonWindow[]): boolean {
  const year = dayRange(`${LEAP_YEAR}-01-01`, `${LEAP_YEAR}-12-31`);
  return year.some((day) => windows.filter((window) => holdsDay(window, day)).length > 1);
}

/** "1 Apr – 31 Oct" */
export function windowWords({ from, to }: SeasonWindow): string {
  return `${md(from)} – ${md(to)}`;
}

/** "Med", of "Med season". */
export function seasonName({ label }: Season): string {
  return label.replace(/ season$/, '');
}

const WRITTEN_DAYS = [
  /^(?<date>\d{1,2})\.? ?(?<name>[a-z]{3,9})$/,
  /^(?<name>[a-z]{3,9}) ?(?<date>\d{1,2})$/,
  /^(?<date>\d{1,2})[./](?<month>\d{1,2})\.?$/,
  /^(?<month>\d{2})-(?<date>\d{2})$/,
];

/** "04-01", of "1 Apr", "April 1", "1/4" or "04-01"; empty for anything else. */
export function typedMonthDay(typed: string): string {
  const written = typed.trim().toLowerCase();
  const { date, name, month } = WRITTEN_DAYS.map((form) => form.exec(written)?.groups).find(Boolean) ?? {};
  // A name matches from its first three letters on, so "apr" gives 4. An unknown name gives -1 + 1
  // = 0, a month that isDay has to refuse.
  const number = name ? MONTH_NAMES.findIndex((full) => full.toLowerCase().startsWith(name)) + 1 : Number(month);
  const monthDay = `${pad2(number)}-${pad2(Number(date))}`;
  return isDay(`${LEAP_YEAR}-${monthDay}`) ? monthDay : '';
}

export function emptyWindow(list: readonly Season[]): Season {
  // Removed windows leave gaps, so the count alone may give a key in use: with s1 and s3 left, s3
  // is tried first and s4 is returned.
  let number = list.length + 1;
  while (list.some(({ key }) => key === `s${number}`)) number += 1;
  return { key: `s${number}`, label: '', from: '', to: '' };
}

/**
 * Compares labels and bounds in their order and ignores keys, so a window removed and typed in
 * again the same way is no change.
 */
export function isSameList(one: readonly Season[], other: readonly Season[]): boolean {
  const written = (list: readonly Season[]) => JSON.stringify(list.map(({ label, from, to }) => [label, from, to]));
  return written(one) === written(other);
}

/** Why the list cannot be saved. */
export function complaintOf(list: readonly Season[]): string | null {
  // Gaps are refused before overlaps are looked for, because an empty from sorts before every day
  // and would make holdsDay accept all days up to the other bound.
  if (list.some(({ label, from, to }) => !label.trim() || !from || !to)) return 'Fill in the form first';
  return windowsOverlap(list) ? 'Two windows may not overlap · Refused · 2928' : null;
}
