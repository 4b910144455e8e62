/*
 * Turns a moment into labelled day ranges for a ledger or for taxes. Each list fixes today by the
 * local calendar and derives its ranges from that; quarters pass through `quarterOf` to
 * `quarterRange`.
 */
import { addDays, addMonths, dayParts, localDay, makeDay } from '#shared/days';

/** A period of local calendar days, both ends included. */
export interface DatePreset {
  label: string;
  from: string;
  to: string;
  hint?: string;
}

export function ledgerPresets(now: number | Date): DatePreset[] {
  const today = localDay(now.valueOf());
  const { year, month } = dayParts(today);
  const quarter = quarterOf(today);
  return [
    { label: 'This month', from: makeDay(year, month, 1), to: today },
    { label: 'Last month', from: makeDay(year, month - 1, 1), to: makeDay(year, month, 0) },
    { label: 'This quarter', from: quarter.from, to: today, hint: quarter.label },
    { label: 'Year to date', from: makeDay(year, 1, 1), to: today },
    { label: 'Last 90 days', from: addDays(today, -89), to: today, hint: 'bank window' },
  ];
}

export function taxPresets(now: number | Date): DatePreset[] {
  const today = localDay(now.valueOf());
  const { year } = dayParts(today);
  // Runs to the quarter's last day, even when that is still ahead.
  const quarter = quarterOf(today);
  return [
    quarterOf(today, 1),
    quarter,
    { label: `${year} to date`, from: makeDay(year, 1, 1), to: today },
    { label: String(year - 1), from: makeDay(year - 1, 1, 1), to: makeDay(year - 1, 12, 31) },
  ];
}

/** The calendar quarter of a day, or the one that many quarters before it. */
export function quarterOf(day: string, quartersBack = 0): DatePreset {
  // From 2026-01-15, one quarter back is October 2025, and 10 / 3 rounds up to Q4.
  const { year, month } = dayParts(addMonths(day, -3 * quartersBack));
  return quarterRange(year, Math.ceil(month / 3));
}

export function quarterRange(year: number, number: number): DatePreset {
  // Q4 starts in month 10 and ends on day 0 of month 13, December 31.
  return { label: `Q${number} ${year}`, from: makeDay(year, number * 3 - 2, 1), to: makeDay(year, number * 3 + 1, 0) };
}
