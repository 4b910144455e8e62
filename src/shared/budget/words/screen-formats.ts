/** Sentences from the second wording table, and the formats that it adds: weekdays, short money, other languages. */

import { dayParts, hasDayShape, isoWeekday, monthOf } from '#shared/days';
import { marksOf } from '#shared/provisioning/words/languages';
import { isKeyOf, record } from '#shared/values';
import { SHORT_WEEKDAY_NAMES, WEEKDAY_NAMES } from '#shared/written-days';
import { shortMinor } from '#shared/written-money';
import { moneyIn } from './document-money';
import { dayIn, dayOf, format, int, local, type TimeZone } from './formats';
import { WORDS_0250 } from './screen-table';
import { type Facts, fillTemplate, lookupIn, type MapPath, type WordPath } from './templates';

const { at, word } = lookupIn(WORDS_0250, 'budget-words-0250.json');

export const word0250 = word;

function isMoment(iso: string): boolean {
  return hasDayShape(iso) || !Number.isNaN(Date.parse(iso));
}

/** 0 for Monday to 6 for Sunday. */
export function weekdayOf(day: string): number {
  return isoWeekday(day) - 1;
}

function weekdayIn(iso: string, timeZone?: TimeZone, names: readonly string[] = SHORT_WEEKDAY_NAMES): string {
  return names[weekdayOf(dayOf(iso, timeZone))] ?? '';
}

/** "Mon 19 Oct"; only English names the weekday. A text that is no day is answered as it is. */
function longDay(value: unknown, timeZone?: TimeZone, language = 'en'): string {
  const iso = String(value);
  if (!isMoment(iso)) return iso;
  const day = dayIn(iso, timeZone, marksOf(language).mons);
  return language === 'en' ? `${weekdayIn(iso, timeZone)} ${day}` : day;
}

function longDate(value: unknown, timeZone: TimeZone, language = 'en'): string {
  const day = longDay(value, timeZone, language);
  return isMoment(String(value)) ? `${day} ${local(String(value), timeZone).year}` : day;
}

type Format = (value: unknown, reader: { currency: string; timeZone: TimeZone; language: string }) => string;

const FORMATS = {
  money2_doc: (value, { currency, language }) => moneyIn(int(value), currency, marksOf(language)),
  date_doc: (value, { timeZone, language }) => longDate(value, timeZone, language),
  day_doc: (value, { timeZone, language }) => longDay(value, timeZone, language),
  weekday: (value, { timeZone }) => weekdayIn(String(value), timeZone),
  weekday_long: (value, { timeZone }) => weekdayIn(String(value), timeZone, WEEKDAY_NAMES),
  day_long: (value, { timeZone }) => longDay(value, timeZone),
  date_long: (value, { timeZone }) => longDate(value, timeZone),
  short: (value, { currency }) => shortMinor(int(value), currency),
} satisfies Record<string, Format>;

export function format0250(
  name: string,
  value: unknown,
  currency = 'EUR',
  timeZone: TimeZone = 'UTC',
  language = 'en',
): string {
  if (!isKeyOf(name, FORMATS)) return format(name, value, currency, timeZone);
  return FORMATS[name](value, { currency, timeZone, language });
}

export function fill0250(
  template: string,
  facts: Facts,
  currency = 'EUR',
  timeZone: TimeZone = 'UTC',
  language = 'en',
): string {
  const render = (name: string, value: unknown) => format0250(name, value, currency, timeZone, language);
  return fillTemplate('budget words 0250', template, facts, render);
}

export function say0250(
  path: WordPath<typeof WORDS_0250>,
  facts: Facts = {},
  currency = 'EUR',
  timeZone: TimeZone = 'UTC',
): string {
  return fill0250(word0250(path), facts, currency, timeZone);
}

/** The words under a path, by key. A key that has none is said as it is. */
export function map0250(path: MapPath<typeof WORDS_0250>): Readonly<Partial<Record<string, string>>> {
  const entries = Object.entries(record(at(path)));
  return Object.fromEntries(entries.filter((entry): entry is [string, string] => typeof entry[1] === 'string'));
}

export function seriesWord(key: keyof typeof WORDS_0250.series): string {
  return WORDS_0250.series[key];
}

/** Tells the owner where something is done that the view-only edition only shows. */
export function pointer(key: keyof typeof WORDS_0250.pointers, facts: Facts = {}, timeZone: TimeZone = 'UTC'): string {
  return say0250(`pointers.${key}`, facts, 'EUR', timeZone);
}

/** "14–19 Oct", "26 Oct – 1 Nov": the month and the year stand on the first day only where they differ from the last's. */
export function span0250(from: string, to: string, { weekdays = false, year = false } = {}): string {
  const named = (day: string) => (weekdays ? longDay(day) : dayIn(day));
  const dated = (day: string) => `${named(day)} ${dayParts(day).year}`;
  const last = year ? dated(to) : named(to);
  if (from === to) return last;
  if (dayParts(from).year !== dayParts(to).year) return `${dated(from)} – ${dated(to)}`;
  if (monthOf(from) !== monthOf(to)) return `${named(from)} – ${last}`;
  const { date } = dayParts(from);
  return weekdays ? `${weekdayIn(from)} ${date} – ${last}` : `${date}–${last}`;
}
