/** What may be changed on a year's lines. */
import { moneyEditable } from '#shared/budget/plan/bodies';
import type { BudgetContext } from '../frame/context';

type Standing = Pick<BudgetContext, 'readOnly' | 'report'>;

/** Notes, matching rules and the use done are not money, so an approved plan takes them too. */
export function notesOpen({ readOnly, report }: Standing): boolean {
  return !readOnly && report !== null && !report.plan.carried;
}

export function editable(ctx: Standing): boolean {
  return notesOpen(ctx) && moneyEditable(ctx.report?.plan);
}
