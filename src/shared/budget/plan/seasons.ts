/** What reports and charts ask of a stored plan: the month of a day, its seasons, and the months that a season keeps. */
import { clamp } from '#shared/values';
import { type FiscalYear, isoOf, monthsInto, yearBounds } from '../engine/calendar';
import { BudgetError } from '../engine/checks';
import { seasonMask as maskOfSeasons } from '../engine/seasons';
import { twelve } from '../engine/spreads';
import { PATTERNS, patternOf } from './patterns';
import type { PlanBody, Season } from './records';

type SeasonedPlan = Partial<Pick<PlanBody, 'season' | 'seasons' | 'profile'>>;

/** 0 to 11 in the fiscal year, 12 after it, and -1 before it or for a text that is no day. */
export function monthIndex(plan: FiscalYear, day: string): number {
  const index = monthsInto(plan, Number(day.slice(0, 4)), Number(day.slice(5, 7)));
  return Number.isInteger(index) ? clamp(index, -1, 12) : -1;
}

export function isInYear(plan: FiscalYear, day: string): boolean {
  const index = monthIndex(plan, day);
  return index >= 0 && index <= 11;
}

/** What belongs to the year is shown within it, even where the bill, the order or the payment has a day outside. */
export function withinYear(day: string, plan: FiscalYear): string {
  const month = monthIndex(plan, day);
  if (month >= 0 && month <= 11) return day;
  const { start, end } = yearBounds(plan.fiscal_year, plan.start_month);
  return isoOf(month < 0 ? start : end);
}

/** An older plan has one bare window, which takes its name from the plan's pattern where the days agree. */
export function seasonsOf(plan: SeasonedPlan): Season[] {
  if (Array.isArray(plan.seasons)) return plan.seasons.map((season) => ({ ...season }));
  if (!plan.season) return [];
  const { from, to } = plan.season;
  const [usual] = PATTERNS[patternOf(plan.profile)].seasons;
  return [
    usual && usual.from === from && usual.to === to ? { ...usual } : { key: 'season', label: 'Season', from, to },
  ];
}

/** A token or seasons that make no sense keep every month: a report never fails on a season. */
export function seasonMask(plan: FiscalYear & SeasonedPlan, token: string): boolean[] {
  const seasons = seasonsOf(plan).filter(({ from, to }) => [from, to].every((day) => /^\d{2}-\d{2}$/.test(day)));
  if (token === 'all' || seasons.length === 0) return twelve(true);
  try {
    return maskOfSeasons({ plan, seasons, token }).months;
  } catch (error) {
    if (error instanceof BudgetError) return twelve(true);
    throw error;
  }
}
