/** What people type where a day is asked for, day first. */
import { fullYear, isDay, pad2 } from './days';
import { SHORT_MONTH_NAMES } from './written-days';

function monthOf(name: string): number {
  return SHORT_MONTH_NAMES.findIndex((month) => name.toLowerCase().startsWith(month.toLowerCase())) + 1;
}

/** A day as a person types it: "2026-10-19", "19/10/2026", "19.10.26", "19 Oct 2026". Null for anything else. */
export function parseDay(text: string): string | null {
  const typed = text.trim();
  const iso = /^(\d{4})-(\d{1,2})-(\d{1,2})$/.exec(typed);
  const british = /^(\d{1,2})([/.-])(\d{1,2})\2(\d{4}|\d{2})$/.exec(typed);
  const named = /^(\d{1,2})\s+(\p{L}{3,})\.?\s+(\d{4})$/u.exec(typed);
  const [year, month, date] =
    (iso && [iso[1], iso[2], iso[3]]) ??
    (british && [fullYear(british[4] ?? ''), british[3], british[1]]) ??
    (named && [named[3], monthOf(named[2] ?? ''), named[1]]) ??
    [];
  const day = `${year}-${pad2(Number(month))}-${pad2(Number(date))}`;
  return isDay(day) && year !== '0000' ? day : null;
}

/** Without a year it is the next such day: "19 Oct". */
export function parseComingDay(text: string, today: string): string | null {
  const year = Number(today.slice(0, 4));
  const days = [year, year + 1].map((each) => parseDay(`${text} ${each}`));
  return parseDay(text) ?? days.find((day) => day !== null && day >= today) ?? null;
}
