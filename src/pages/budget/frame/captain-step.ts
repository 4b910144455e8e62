import { turnedOff } from '#pages/kit/button';
import { captainName } from '../words/people';
import { type BudgetContext, isViewOnly } from './context';

/** Until the company's people are known, somebody may be. */
export function nobodyIsCaptain({ people }: Pick<BudgetContext, 'people'>): boolean {
  const roles = Object.values(people).map(({ role }) => role);
  return roles.length > 0 && !roles.includes('captain');
}

/** Whether a step of the captain's is this person's. Where nobody is captain, it falls to whoever manages the company. */
export function isCaptainsPart(ctx: Pick<BudgetContext, 'st' | 'people'>): boolean {
  return ctx.st.role === 'captain' || nobodyIsCaptain(ctx);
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
