/**
 * Calendar days written "YYYY-MM-DD" and months written "YYYY-MM".
 * The arithmetic runs in UTC, so neither the time zone nor daylight saving moves a day.
 * Wherever a day is taken, an ISO time may stand in: its first ten characters count.
 */
import { now } from './clock';

export const SECOND_MS = 1000;
export const MINUTE_MS = 60 * SECOND_MS;
export const HOUR_MS = 60 * MINUTE_MS;
export const DAY_MS = 24 * HOUR_MS;

/** Later than every day. */
export const OPEN_END = '9999-99-99';

type Moment = number | Date;

export function pad2(value: number): string {
  return String(value).padStart(2, '0');
}

/** Whether the value is written "YYYY-MM-DD", whatever the calendar says of it. */
export function hasDayShape(value: unknown): value is string {
  return typeof value === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(value);
}

/** Whether the value is written "YYYY-MM-DD" and names a day that exists. */
export function isDay(value: unknown): value is string {
  if (!hasDayShape(value)) return false;
  const { year, month, date } = dayParts(value);
  if (month < 1 || month > 12 || date < 1) return false;
  // Ledgers ask this of every payment, and only the last days of a month need the calendar.
  return date <= 28 || date <= daysInMonth(year, month);
}

/** "24" is 2024, and "85" is 1985. */
export function fullYear(typed: string): number {
  if (typed.length > 2) return Number(typed);
  return Number(typed) + (Number(typed) >= 50 ? 1900 : 2000);
}

/** Midnight UTC of the day in milliseconds since the epoch; NaN for a text that is no day. */
export function dayStart(day: string): number {
  return Date.parse(`${day.slice(0, 10)}T00:00:00Z`);
}

/** The day of a moment in UTC; by default today's. */
export function utcDay(moment: Moment = now()): string {
  return new Date(moment).toISOString().slice(0, 10);
}

/** The day of a moment on this computer's calendar; by default today's. */
export function localDay(moment: Moment = now()): string {
  const date = new Date(moment);
  return `${date.getFullYear()}-${pad2(date.getMonth() + 1)}-${pad2(date.getDate())}`;
}

/** "HH:MM" on this computer's clock. */
export function localTime(moment: Moment = now()): string {
  const date = new Date(moment);
  return `${pad2(date.getHours())}:${pad2(date.getMinutes())}`;
}

/** January is month 1. A month or date out of range carries over, so date 0 is the last of the month before. */
export function makeDay(year: number, month: number, date: number): string {
  return utcDay(Date.UTC(year, month - 1, date));
}

/** January is month 1. A month "YYYY-MM" reads as its first day. */
export function dayParts(day: string): { year: number; month: number; date: number } {
  return { year: Number(day.slice(0, 4)), month: Number(day.slice(5, 7)), date: Number(day.slice(8, 10) || 1) };
}

export function addDays(day: string, count: number): string {
  return utcDay(dayStart(day) + count * DAY_MS);
}

/** Calendar days from one day to another; negative when `to` is the earlier. */
export function daysBetween(from: string, to: string): number {
  return (dayStart(to) - dayStart(from)) / DAY_MS;
}

/** Every day from one to another, both included. */
export function dayRange(from: string, to: string): string[] {
  return Array.from({ length: daysBetween(from, to) + 1 }, (_, offset) => addDays(from, offset));
}

/** January is month 1. */
export function daysInMonth(year: number, month: number): number {
  return new Date(Date.UTC(year, month, 0)).getUTCDate();
}

/** The same date some months on, or the last day of that month when it is shorter. */
export function addMonths(day: string, count: number): string {
  const { year, month, date } = dayParts(day);
  return makeDay(year, month + count, Math.min(date, daysInMonth(year, month + count)));
}

export function monthOf(day: string): string {
  return day.slice(0, 7);
}

export function startOfMonth(dayOrMonth: string): string {
  return `${monthOf(dayOrMonth)}-01`;
}

export function endOfMonth(dayOrMonth: string): string {
  const { year, month } = dayParts(dayOrMonth);
  return makeDay(year, month + 1, 0);
}

/** 1 for Monday to 7 for Sunday. */
export function isoWeekday(day: string): number {
  return new Date(dayStart(day)).getUTCDay() || 7;
}

export function mondayOf(day: string): string {
  return addDays(day, 1 - isoWeekday(day));
}

/** A week belongs to the year of its Thursday. */
export function isoWeek(day: string): { year: number; week: number } {
  const thursday = addDays(mondayOf(day), 3);
  const { year } = dayParts(thursday);
  return { year, week: Math.floor(daysBetween(makeDay(year, 1, 1), thursday) / 7) + 1 };
}
