/** A view is worked out on this Mac where it holds the plan and the person may read all of it, else by the service. */
import type { ReportInput } from '#shared/budget/report/records';
import { mayReadBudget } from '../access';
import { inputOf, type ReportOptions } from '../inputs';
import { planOf } from '../store';

export interface ViewSource {
  source: 'mac' | 'server';
  /** When the figures were built, or when the service last confirmed them. */
  at: string | null;
  /** The service was out of reach, and its last answer is shown. */
  offline: boolean;
}

/** Null when the service must be asked. */
export async function localInput(mcId: number, fy: number, options: ReportOptions): Promise<ReportInput | null> {
  return mayReadBudget(mcId) && planOf(mcId, fy) ? inputOf(mcId, fy, options) : null;
}
