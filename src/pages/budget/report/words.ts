/** Money and days as the owner's reports and the maintenance plan write them. */
import { money0, money2 } from '#shared/budget/words/formats';
import { dayParts, isoWeekday, localDay, localTime, SHORT_MONTH_NAMES, SHORT_WEEKDAY_NAMES } from '#shared/days';

export const ZONE = 'Europe/Monaco';

export function m0(minor: number, currency: string): string {
  return money0(minor, currency).replace('US$', '$');
}

export function m2(minor: number, currency: string): string {
  return money2(minor, currency).replace('US$', '$');
}

/** "19 Oct" */
export function dm(day: string): string {
  const { month, date } = dayParts(day);
  return `${date} ${SHORT_MONTH_NAMES[month - 1]}`;
}

/** "Mon 19 Oct", or "Mon 19 Oct 2026". */
export function wd(day: string, withYear = false): string {
  return `${SHORT_WEEKDAY_NAMES[isoWeekday(day) - 1]} ${dm(day)}${withYear ? ` ${dayParts(day).year}` : ''}`;
}

export function readWords(at: string, offline: boolean): string {
  const moment = Date.parse(at);
  return offline
    ? `Offline · as read ${wd(localDay(moment))} ${localTime(moment)}`
    : `Up to date · ${localTime(moment)}`;
}
