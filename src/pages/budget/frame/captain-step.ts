import { turnedOff } from '#pages/kit/button';
import { nobodyIs } from '#shared/company/people';
import { captainName } from '../words/people';
import { type BudgetContext, isViewOnly } from './context';

/** Who drafts the plan, as the owner is told. */
export function drafterOf(ctx: Pick<BudgetContext, 'people'>): 'captain' | 'manager' {
  return nobodyIs(ctx, 'captain') ? 'manager' : 'captain';
}

/** Whether a step of the captain's is this person's. Where nobody is captain, it falls to whoever manages the company. */
export function isCaptainsPart(ctx: Pick<BudgetContext, 'st' | 'people'>): boolean {
  return ctx.st.role === 'captain' || nobodyIs(ctx, 'captain');
}

/** Drafting and moving money are the captain's work. A company ashore has no captain to wait for. */
export function mayDraft(ctx: BudgetContext): boolean {
  return isCaptainsPart(ctx) || ctx.st.kind !== 'vessel' || isViewOnly(ctx);
}

/** Others see the captain's button, disabled, with whose step it is beside it. */
export function captainStep(ctx: BudgetContext, button: HTMLButtonElement): HTMLElement {
  if (mayDraft(ctx)) return button;
  const reason = `${captainName(ctx) ?? 'The captain'}’s step`;
  button.dataset.reason = reason;
  return turnedOff(button, reason);
}
