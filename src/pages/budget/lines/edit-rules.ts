/** What may be changed on a year's lines. */
import type { BudgetContext } from '../frame/context';

type Standing = Pick<BudgetContext, 'readOnly' | 'report'>;

/** Notes, matching rules and the use done are not money, so an approved plan takes them too. */
export function notesOpen({ readOnly, report }: Standing): boolean {
  return !readOnly && report !== null && !report.plan.carried;
}

export function editable(ctx: Standing): boolean {
  const status = ctx.report?.plan.status;
  return notesOpen(ctx) && (status === 'draft' || status === 'revising');
}
