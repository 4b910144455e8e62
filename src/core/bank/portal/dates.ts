/** The portal writes dates in several ways and wants them as "DD.MM.YYYY". A text keeps the bank's own clock. */
import { localDay, utcDay } from '#shared/days';

const DAY_FIRST = /^(\d{1,2})[./-](\d{1,2})[./-](\d{2,4})/;
const DAY_FIRST_WITH_HYPHENS = /^\d{1,2}-\d{1,2}-\d{2,4}/;
const YEAR_FIRST = /^\d{4}-\d{2}-\d{2}/;

function isMoment(ms: number): boolean {
  return !Number.isNaN(new Date(ms).getTime());
}

function writtenDay(written: string): string | null {
  const [, date, month, year] = DAY_FIRST.exec(written) ?? [];
  if (!date || !month || !year) return YEAR_FIRST.exec(written)?.[0] ?? null;
  return `${year.length === 2 ? `20${year}` : year}-${month.padStart(2, '0')}-${date.padStart(2, '0')}`;
}

/** "YYYY-MM-DD" from a text, from milliseconds, or from a pair of day and time. */
export function toDateIso(value: unknown): string | null {
  if (Array.isArray(value)) return toDateIso(value[0]);
  if (typeof value === 'number') return isMoment(value) ? utcDay(value) : null;
  if (typeof value !== 'string') return null;
  return writtenDay(value) ?? toDateIso(Date.parse(value));
}

/** "HH:MM" from a text, from milliseconds, or from a pair of day and time. */
export function toTimeStr(value: unknown): string | null {
  if (Array.isArray(value)) return toTimeStr(value[1]) ?? toTimeStr(value[0]);
  if (typeof value === 'number') return isMoment(value) ? toTimeStr(new Date(value).toISOString()) : null;
  if (typeof value !== 'string') return null;
  return /\d{1,2}:\d{2}/.exec(value)?.[0].padStart(5, '0') ?? null;
}

/** A text that is not a day with hyphens is answered as it is. */
export function toBankDate(written: string): string {
  const day = YEAR_FIRST.test(written) || DAY_FIRST_WITH_HYPHENS.test(written) ? writtenDay(written) : null;
  return day ? day.split('-').reverse().join('.') : written;
}

/** The bank date of a moment's day on this computer's calendar. */
export function fmtBankDate(moment: Date | number): string {
  return toBankDate(localDay(moment));
}
