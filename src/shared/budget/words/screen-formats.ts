/** Sentences from the second wording table, and the formats that it adds: weekdays, short money, other languages. */

import { dayParts, monthOf } from '#shared/days';
import { marksOf } from '#shared/provisioning/words/languages';
import { isKeyOf, record } from '#shared/values';
import { dateLong, dayIn, dayLong, isMoment, shortWeekdayName, weekdayName } from '#shared/written-days';
import { shortMinor } from '#shared/written-money';
import { dayOf, local, type TimeZone } from '#shared/zones';
import { moneyIn } from './document-money';
import { format, int } from './formats';
import { WORDS_0250 } from './screen-table';
import { type Facts, fillTemplate, lookupIn, type MapPath, type WordPath } from './templates';

const { at, word } = lookupIn(WORDS_0250, 'budget-words-0250.json');

export const word0250 = word;

/** Only English names the weekday. A text that is no day is answered as it is. */
function dayInLanguage(when: string, timeZone: TimeZone, language: string): string {
  return language === 'en' || !isMoment(when) ? dayLong(when, timeZone) : dayIn(when, timeZone, marksOf(language).mons);
}

function dateInLanguage(when: string, timeZone: TimeZone, language: string): string {
  const day = dayInLanguage(when, timeZone, language);
  return isMoment(when) ? `${day} ${local(when, timeZone).year}` : day;
}

type Format = (value: unknown, reader: { currency: string; timeZone: TimeZone; language: string }) => string;

const FORMATS = {
  money2_doc: (value, { currency, language }) => moneyIn(int(value), currency, marksOf(language)),
  date_doc: (value, { timeZone, language }) => dateInLanguage(String(value), timeZone, language),
  day_doc: (value, { timeZone, language }) => dayInLanguage(String(value), timeZone, language),
  weekday: (value, { timeZone }) => shortWeekdayName(dayOf(String(value), timeZone)),
  weekday_long: (value, { timeZone }) => weekdayName(dayOf(String(value), timeZone)),
  day_long: (value, { timeZone }) => dayLong(String(value), timeZone),
  date_long: (value, { timeZone }) => dateLong(String(value), timeZone),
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
  const named = (day: string) => (weekdays ? dayLong(day) : dayIn(day));
  const dated = (day: string) => `${named(day)} ${dayParts(day).year}`;
  const last = year ? dated(to) : named(to);
  if (from === to) return last;
  if (dayParts(from).year !== dayParts(to).year) return `${dated(from)} – ${dated(to)}`;
  if (monthOf(from) !== monthOf(to)) return `${named(from)} – ${last}`;
  const { date } = dayParts(from);
  return weekdays ? `${shortWeekdayName(from)} ${date} – ${last}` : `${date}–${last}`;
}
