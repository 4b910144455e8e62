/** What stands before every edit of a plan: who may, which plan, and whether it is still as the person saw it. */
import { type Refusal, refusal } from '#core/base/refusal';
import { accessOf, denyReason, hasRole, mayStillRead } from '#core/identity/access';
import { SERVICE_NAME } from '#shared/addresses';
import { DEPARTMENTS } from '#shared/budget/heads';
import { MONEY_IS_FIXED, moneyEditable } from '#shared/budget/plan/bodies';
import type { LineBody, PlanBody, PlanRow } from '#shared/budget/plan/records';
import { stableStringify } from '#shared/stable-json';
import { isOneOf, type JsonRecord } from '#shared/values';
import { money0 } from '#shared/written-money';
import { mayReadBudget, passesThrough } from '../access';
import { BUDGET_CODES } from '../network/refusals';
import { BudgetWriteError, refuse } from '../refusal';
import { planForView, planOf } from '../store';

const CARRIED =
  'This budget is carried over from the beta — it opens for changes once the network service has made it v2';
export const CARRIED_UNTIL_SYNC = `This budget is carried over from the beta — it opens for changes once ${SERVICE_NAME} has made it v2 (on the next sync)`;
const PROVISIONING_ABILITIES = ['prov.request', 'prov.receive', 'prov.manage'] as const;

/** A head of department reads that department's budget without any of the budget's abilities. */
export function readable(mcId: number, dept: unknown = null): boolean {
  if (mayReadBudget(mcId)) return true;
  if (!isOneOf(dept, DEPARTMENTS) || !accessOf(mcId)) return false;
  return PROVISIONING_ABILITIES.some((ability) => mayStillRead(mcId, ability));
}

/** Why the person may not edit, `byRole` where that lies in their role; null when they may. */
export function editRefusal(mcId: number, byRole: string): string | null {
  return passesThrough(mcId) || !hasRole(mcId, 'budget.edit') ? byRole : denyReason(mcId, 'budget.edit');
}

/** The year's stored plan. Throws when there is none. */
export function editablePlan(mcId: number, fiscalYear: number, whenCarried = CARRIED): PlanRow {
  const plan = planOf(mcId, fiscalYear);
  if (plan) return plan;
  if (planForView(mcId, fiscalYear)?.carried) throw new BudgetWriteError(whenCarried, 2870);
  throw new BudgetWriteError('This year has no budget yet — start one first', 2878);
}

/** Throws unless the plan is a draft or being revised. */
export function moneyGate(plan: PlanRow): PlanRow {
  if (!moneyEditable(plan.body)) throw new BudgetWriteError(MONEY_IS_FIXED, 2872);
  return plan;
}

/** A line's figures rest on each other, so they are not joined: whoever typed over older ones looks at them again. */
export function overtakenRefusal(plan: PlanBody, before: LineBody, change: object, opened: JsonRecord): Refusal | null {
  const now: JsonRecord = { ...before };
  const isOvertaken = (field: string) => stableStringify(opened[field]) !== stableStringify(now[field]);
  if (!Object.keys(change).some((field) => field in opened && isOvertaken(field))) return null;
  const year = money0(before.annual_minor, plan.currency);
  const words = `A colleague has changed ${before.name} meanwhile: it is ${year} a year now. Save again to set yours`;
  return refusal(words, BUDGET_CODES.changedSinceSeen);
}

export function writeRefused(thrown: unknown): Refusal {
  const refused = refuse(thrown);
  return { ...refused, error: refused.error.replace(/^budget engine: /, '') };
}

/** Runs an edit, and answers what it throws as a refusal. */
export function attempt<Answer>(edit: () => Answer): Answer | Refusal {
  try {
    return edit();
  } catch (error) {
    return writeRefused(error);
  }
}
