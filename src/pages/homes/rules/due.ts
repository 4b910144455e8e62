/** When something has to be paid or renewed, in words. */
import type { PayrollGlance } from '#core/homes/records';
import { daysBetween, localDay } from '#shared/days';
import { payDate } from '#shared/payroll/periods';
import { joinPresent, plural } from '#shared/text';
import { dayAndMonth, weekdayName } from '#shared/written-days';

type Day = string | null | undefined;

/** A month's payroll is prepared from this many days before its pay day on. */
export const PREPARE_DAYS = 7;

/** Whole days from today to the day, negative once it has passed; null without a day that can be read. */
export function daysUntil(day: Day, now: number): number | null {
  const days = day ? daysBetween(localDay(now), day) : Number.NaN;
  return Number.isNaN(days) ? null : days;
}

/** Never below 0. */
export function daysLate(due: Day, now: number): number {
  return Math.max(0, -(daysUntil(due, now) ?? 0));
}

/** "the first was due 5 Mar — 2 days late"; null while nothing is late. */
export function lateWords(due: Day, now: number): string | null {
  const late = daysLate(due, now);
  return due && late > 0 ? `the first was due ${dayAndMonth(due)} — ${plural(late, 'day')} late` : null;
}

/** How an invoice to pay stands, as a chip. */
export function dueNote(due: Day, now: number): { text: string; tone: 'warn' | '' } {
  const days = daysUntil(due, now);
  if (!due || days === null) return { text: 'No due date on the invoice', tone: '' };
  if (days < 0) return { text: `Due ${dayAndMonth(due)} — ${plural(-days, 'day')} late`, tone: 'warn' };
  if (days === 0) return { text: 'Due today', tone: 'warn' };
  return { text: days === 1 ? 'Due tomorrow' : `Due ${dayAndMonth(due)}`, tone: '' };
}

/** The line under an invoice to pay: its number, and when it is due. */
export function dueWords(number: string | null, due: Day, now: number): string {
  return joinPresent([number, whenDue(due, now)]);
}

function whenDue(due: Day, now: number): string {
  const days = daysUntil(due, now);
  if (!due || days === null) return 'no due date on the invoice';
  if (days < 0) return `${plural(-days, 'day')} overdue`;
  if (days < 2) return days === 0 ? 'due today' : 'due tomorrow';
  return `due ${days < 7 ? weekdayName(due) : dayAndMonth(due)}`;
}

/** The day on which a month's payroll is paid. */
export function dueDate({ period, payDay }: Pick<PayrollGlance, 'period' | 'payDay'>): string | null {
  return payDay === null ? null : payDate(period, payDay);
}

export function payrollDue(payroll: Pick<PayrollGlance, 'period' | 'payDay'> | null): string | null {
  return payroll && dueDate(payroll);
}

/** Of an approved payroll without payslips to pay from here, nobody knows whether it was paid elsewhere. */
export function isOpenPayroll({ run, toPay }: Pick<PayrollGlance, 'run' | 'toPay'>): boolean {
  return run !== 'paid' && (run !== 'approved' || toPay > 0);
}

/** "21st". */
export function ordinalDay(day: number): string {
  const isTeen = day % 100 >= 11 && day % 100 <= 13;
  const ending = isTeen ? undefined : ['th', 'st', 'nd', 'rd'][day % 10];
  return `${day}${ending ?? 'th'}`;
}
