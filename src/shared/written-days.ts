/**
 * How days and months are written, on every screen and paper. A day may be an ISO time, whose first ten characters count;
 * a month "YYYY-MM" does where only months are written. A text that is no day is answered as it is.
 */
import { nowIso } from './clock';
import { dayParts, hasDayShape, isDay, isoWeekday, localDay, localTime } from './days';
import { dayOf, local, type TimeZone, timeIn } from './zones';

export const MONTH_NAMES = [
  'January',
  'February',
  'March',
  'April',
  'May',
  'June',
  'July',
  'August',
  'September',
  'October',
  'November',
  'December',
] as const;

/** Always three letters; the platform's British format says "Sept". */
export const SHORT_MONTH_NAMES = [
  'Jan',
  'Feb',
  'Mar',
  'Apr',
  'May',
  'Jun',
  'Jul',
  'Aug',
  'Sep',
  'Oct',
  'Nov',
  'Dec',
] as const;

/** As the status sentences write them. */
export const MONTH_WORDS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'June', 'July', 'Aug', 'Sept', 'Oct', 'Nov', 'Dec'];

export const WEEKDAY_NAMES = ['Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday', 'Sunday'] as const;

export const SHORT_WEEKDAY_NAMES = ['Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat', 'Sun'] as const;

/** "March" */
export function monthName(day: string): string {
  return MONTH_NAMES[dayParts(day).month - 1] ?? '';
}

/** "Mar" */
export function shortMonthName(day: string): string {
  return monthName(day).slice(0, 3);
}

/** "March 2026" */
export function longMonthText(day: string): string {
  return `${monthName(day)} ${day.slice(0, 4)}`;
}

/** "Mar 2026" */
export function shortMonthText(day: string): string {
  return `${shortMonthName(day)} ${day.slice(0, 4)}`;
}

/** "Thursday" */
export function weekdayName(day: string): string {
  return WEEKDAY_NAMES[isoWeekday(day) - 1] ?? '';
}

/** "Thu" */
export function shortWeekdayName(day: string): string {
  return weekdayName(day).slice(0, 3);
}

/** "5 Mar 2026" */
export function shortDayText(day: string): string {
  return isDay(day.slice(0, 10)) ? `${dayParts(day).date} ${shortMonthText(day)}` : day;
}

/** "5 Mar 2026, 14:05", on this computer's clock. */
export function shortMomentText(moment: number): string {
  return `${shortDayText(localDay(moment))}, ${localTime(moment)}`;
}

/** "Up to date · 14:05": when this computer read it, on its own clock, whatever zone the yacht keeps. */
export function upToDateWords(readAt: string | number, isOffline = false): string {
  return `${isOffline ? 'Offline' : 'Up to date'} · ${localTime(new Date(readAt))}`;
}

/** "5 March 2026" */
export function longDayText(day: string): string {
  return isDay(day.slice(0, 10)) ? `${dayParts(day).date} ${longMonthText(day)}` : day;
}

/** "5 Mar" */
export function dayAndMonth(day: string): string {
  return withoutYear(shortDayText(day));
}

/** "5 Mar", with the year when it is not this one. */
export function nearDayText(day: string, today = localDay()): string {
  return day.slice(0, 4) === today.slice(0, 4) ? dayAndMonth(day) : shortDayText(day);
}

/** "Overdue since 5 Mar" of a day that has passed, which must not read as if it were still to come; null of any other. */
export function dueSince(day: string, today = localDay()): string | null {
  return day.slice(0, 10) < today ? `Overdue since ${nearDayText(day, today)}` : null;
}

/** "Thursday 5 March" */
export function longWeekdayText(day: string): string {
  return `${weekdayName(day)} ${withoutYear(longDayText(day))}`;
}

/** "Thursday 5 March", with the year when it is not this one. */
export function nearWeekdayText(day: string): string {
  return day.slice(0, 4) === localDay().slice(0, 4) ? longWeekdayText(day) : `${weekdayName(day)} ${longDayText(day)}`;
}

/** "5 Mar" on a time zone's calendar, or with the short months of another language. */
export function dayIn(when: string, timeZone?: TimeZone, months: readonly string[] = SHORT_MONTH_NAMES): string {
  const { month, day } = local(when, timeZone);
  return `${day} ${months[month - 1] ?? ''}`;
}

/** "Thu 5 Mar" on a time zone's calendar. */
export function dayLong(when: string, timeZone?: TimeZone): string {
  return isMoment(when) ? `${shortWeekdayName(dayOf(when, timeZone))} ${dayIn(when, timeZone)}` : when;
}

/** "Thu 5 Mar 2026" */
export function dateLong(when: string, timeZone?: TimeZone): string {
  return isMoment(when) ? `${dayLong(when, timeZone)} ${local(when, timeZone).year}` : when;
}

/** "Thu 5 Mar", with the year when it is not that of `now`: for lists that go back for years. */
export function nearDayLong(when: string, timeZone: TimeZone | undefined, now: string): string {
  const isThisYear = dayOf(when, timeZone).slice(0, 4) === dayOf(now, timeZone).slice(0, 4);
  return isThisYear ? dayLong(when, timeZone) : dateLong(when, timeZone);
}

/** "Thu 5 Mar 14:05"; a bare day has no time. */
export function dayTime(when: string, timeZone?: TimeZone): string {
  const isTime = isMoment(when) && !hasDayShape(when);
  return isTime ? `${dayLong(when, timeZone)} ${timeIn(when, timeZone)}` : dayLong(when, timeZone);
}

/** "14:05", or "Thu 5 Mar 14:05" when that was on another day than `now`. */
export function nearTime(when: string, timeZone?: TimeZone, now = nowIso()): string {
  return dayOf(when, timeZone) === dayOf(now, timeZone) ? timeIn(when, timeZone) : dayTime(when, timeZone);
}

/** Whether it is written as a day or a time. */
export function isMoment(when: string): boolean {
  return hasDayShape(when) || !Number.isNaN(Date.parse(when));
}

function withoutYear(written: string): string {
  return written.replace(/ \d{4}$/, '');
}
