import { turnedOff } from '#pages/kit/button';
import { captainName } from '../words/people';
import { type BudgetContext, isViewOnly } from './context';

/** Whether a step of the captain's is this person's. Where nobody is captain, it falls to whoever manages the company. */
export function isCaptainsPart({ st, people }: Pick<BudgetContext, 'st' | 'people'>): boolean {
  const roles = Object.values(people).map(({ role }) => role);
  return st.role === 'captain' || (roles.length > 0 && !roles.includes('captain'));
}

/**
 * Drafting and moving money are the captain's work. Others see the button, disabled, with whose step it is beside it.
 * A company ashore has no captain to wait for.
 */
export function captainStep(ctx: BudgetContext, button: HTMLButtonElement): HTMLElement {
  if (isCaptainsPart(ctx) || ctx.st.kind !== 'vessel' || isViewOnly(ctx)) return button;
  const reason = `${captainName(ctx) ?? 'The captain'}’s step`;
  button.dataset.reason = reason;
  return turnedOff(button, reason);
}
