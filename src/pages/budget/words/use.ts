/** A yacht's use over the year: what is planned, and what is done so far. */
import type { PlanUse } from '#shared/budget/plan/records';
import type { ReportPlan } from '#shared/budget/report/records';
import { type JsonRecord, numberOrNull, record } from '#shared/values';

export const USE_FIELDS = [
  ['owner_days', 'Owner days'],
  ['owner_guest_days', 'Owner guest-days'],
  ['engine_h_owner', 'Engine h · owner-paid'],
  ['generator_h_owner', 'Generator h · owner-paid'],
  ['marina_nights', 'Nights in marinas'],
  ['charter_weeks', 'Charter weeks'],
] as const;

type Used = Pick<ReportPlan, 'use' | 'use_done'>;

export function plannedUse({ use }: Used, key: string): number | null {
  return numberOrNull(use?.[key]);
}

/** What people have typed as done. */
export function typedDone({ use }: Used): JsonRecord {
  return record(use?.done);
}

/** The report's own count wins over a typed one. */
export function doneSoFar(plan: Used, key: string): number | null {
  return numberOrNull(plan.use_done[key] ?? typedDone(plan)[key]);
}

/** What the person was shown of the counts that a change names. */
export function useAsShown({ use }: Pick<Used, 'use'>, change: PlanUse): PlanUse {
  return Object.fromEntries(Object.keys(change).map((key) => [key, use?.[key] ?? null]));
}
