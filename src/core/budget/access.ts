/** Who may look at a company's budget. */
import { accessOf, assertRole, mayStillRead } from '#core/identity/access';

export function mayReadBudget(mcId: number): boolean {
  return mayStillRead(mcId, 'budget.read') || mayStillRead(mcId, 'budget.edit');
}

export function assertBudgetReader(mcId: number): void {
  if (!mayReadBudget(mcId)) assertRole(mcId, 'budget.read');
}

/** Whether the person is one of the maker's administrators, and no member of the company. */
export function passesThrough(mcId: number): boolean {
  return accessOf(mcId)?.via === 'godmode';
}
