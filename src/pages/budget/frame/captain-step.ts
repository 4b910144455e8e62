import { turnedOff } from '#pages/kit/button';
import { captainName } from '../words/people';
import { type BudgetContext, isViewOnly } from './context';

/**
 * Drafting and moving money are the captain's work. Others see the button, disabled, with whose step it is beside it.
 * A company ashore has no captain to wait for.
 */
export function captainStep(ctx: BudgetContext, button: HTMLButtonElement): HTMLElement {
  if (ctx.st.role === 'captain' || ctx.st.kind !== 'vessel' || isViewOnly(ctx)) return button;
  const reason = `${captainName(ctx) ?? 'The captain'}’s step`;
  button.dataset.reason = reason;
  return turnedOff(button, reason);
}
