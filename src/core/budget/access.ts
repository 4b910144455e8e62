/** Who may look at a company's budget. */
import { accessOf, assertCan, canAct } from '#core/identity/access';

export function mayReadBudget(mcId: number): boolean {
  return canAct(mcId, 'budget.read') || canAct(mcId, 'budget.edit');
}

export function assertBudgetReader(mcId: number): void {
  if (!mayReadBudget(mcId)) assertCan(mcId, 'budget.read');
}

/** Whether the person is one of the maker's administrators, and no member of the company. */
export function passesThrough(mcId: number): boolean {
  return accessOf(mcId)?.via === 'godmode';
}
