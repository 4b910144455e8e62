/** A screen that takes the place of the whole budget, until the person goes back to it. */
import { button } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import type { BudgetContext, BudgetView, Destination, YearContext } from './context';
import { closeAside } from './side-panel';

type Set = Pick<BudgetContext, 's' | 'page'>;

export function isSetAside({ s, page }: Set): boolean {
  return page.parentElement !== s.root;
}

/** Answers the element to draw into. Until the person goes back, the budget paints nothing. */
export function setAside(ctx: YearContext, open: NonNullable<BudgetContext['aside']>): HTMLElement {
  closeAside(ctx);
  ctx.aside = open;
  const host = el('div', { class: 'b2-set-aside' });
  fill(ctx.s.root, host);
  fill(ctx.s.footer);
  return host;
}

/** Puts the budget back, at another of its views if one is given. */
export function back(ctx: BudgetContext, view?: BudgetView, destination?: Destination): void {
  ctx.aside = null;
  fill(ctx.s.root, ctx.page);
  if (view) ctx.goTo(view, destination);
  else ctx.paint();
}

export function backButton(ctx: BudgetContext): HTMLElement {
  return button('‹ Budget', { onClick: () => back(ctx) });
}
