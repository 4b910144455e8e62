/** A fiscal year that begins after January runs into the next, and is named after the one in which it begins. */
import { primaryOf } from '#core/store/companies';
import { dayParts, localDay } from '#shared/days';
import { type Span, spanOf } from './by-category/calendar';
import { storedPlan } from './by-category/plans';
import { planOf } from './store';

function spanOfPlan(mcId: number, fiscalYear: number): Span | null {
  const startMonth = planOf(mcId, fiscalYear)?.body.start_month ?? storedPlan(primaryOf(mcId), fiscalYear)?.startMonth;
  return startMonth ? spanOf({ fiscalYear, startMonth }) : null;
}

/** Null where neither budget has a plan for the day. */
export function yearHolding(mcId: number, day: string): number | null {
  const { year } = dayParts(day);
  const holding = [year, year - 1].find((fiscalYear) => {
    const span = spanOfPlan(mcId, fiscalYear);
    return span && span.from <= day && day <= span.to;
  });
  return holding ?? null;
}

/** The calendar year while no plan runs. */
export function runningYear(mcId: number, today = localDay()): number {
  return yearHolding(mcId, today) ?? dayParts(today).year;
}
