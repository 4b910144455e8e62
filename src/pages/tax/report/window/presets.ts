/*
 * Lists the periods offered for a given day, drawn from its year and the year before.
 */
import { type DatePreset, quarterOf, quarterRange } from '#pages/kit/periods';
import { uniqueBy } from '#shared/collections';
import { dayParts, makeDay } from '#shared/days';

/** The last whole quarter comes first. No two share a label. */
export function buildPresets(today: string): DatePreset[] {
  const { year } = dayParts(today);
  const quartersOf = (of: number) => [1, 2, 3, 4].map((number) => quarterRange(of, number));
  const presets = [
    quarterOf(today, 1),
    quarterOf(today),
    { label: `YTD ${year}`, from: makeDay(year, 1, 1), to: today },
    { label: String(year - 1), from: makeDay(year - 1, 1, 1), to: makeDay(year - 1, 12, 31) },
    ...quartersOf(year),
    ...quartersOf(year - 1),
  ];
  // On 2025-05-10 the first two quarters of 2025 occur twice, so twelve entries become ten. The
  // chooser relies on unique labels as keys and to tell which pill is pressed.
  return uniqueBy(presets, ({ label }) => label);
}
