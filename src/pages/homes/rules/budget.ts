/** When a line of a budget counts as over. */
import type { BudgetLineUse } from '#core/homes/records';
import { isKeyOf } from '#shared/values';

/** A line of a budget by category counts from this many percent over what was expected by now. */
export const OVER_PCT = 5;

/** In percent of the year's budget. */
const EARLY_PCT = 5;

/** The states in which a line of a budget by lines is over, in words. */
export const V2_OVER = { over: 'over', over_once_paid: 'over once paid', will_be_over: 'will be over' } as const;

/** By how many percent the line is over; null when it is not. */
export function budgetOver(line: BudgetLineUse): number | null {
  const { state, actualCents, expectedCents, annualCents, projectedCents = 0 } = line;
  if (state) {
    if (!isKeyOf(state, V2_OVER) || annualCents <= 0) return null;
    return Math.max(1, percentOver(Math.max(projectedCents, actualCents), annualCents));
  }
  if (expectedCents <= 0 || actualCents <= expectedCents) return null;
  const over = percentOver(actualCents, expectedCents);
  return over >= OVER_PCT ? over : null;
}

/** A sum over several budgets is over plan from more than 5% on; null when it is not. */
export function overPlan(actual: number, expected: number): number | null {
  return expected > 0 && actual * 100 > expected * (100 + OVER_PCT) ? percentOver(actual, expected) : null;
}

/** In whole percent, negative when `amount` is the smaller. */
export function percentOver(amount: number, base: number): number {
  return base > 0 ? Math.round(((amount - base) * 100) / base) : 0;
}

/** Whether so little is planned by now that what is not spent yet tells nothing. */
export function isEarly(expected: number, annual: number): boolean {
  return expected * 100 < annual * EARLY_PCT;
}

/** Whether a category takes "are". */
export function isPlural(category: string): boolean {
  return category.includes('&') || /s$/i.test(category.trim());
}
