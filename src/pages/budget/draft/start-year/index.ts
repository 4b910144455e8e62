/** Starts the budget of a year that has none. Nothing is stored until "Make the draft". */
import '../draft.css';
import { runAction } from '#pages/kit/button';
import { type Content, el, fill } from '#pages/kit/el';
import { stepRow } from '#pages/kit/steps';
import { eyebrow } from '#pages/kit/text';
import { proposeForm } from '../../approval/flows';
import { type BudgetContext, hasReport } from '../../frame/context';
import type { FlowSpec, SidePanel } from '../../frame/side-panel';
import { note } from '../../parts/text';
import { linesStep } from './lines-step';
import type { Step, Wizard } from './model';
import { useStep } from './use-step';
import { takeMarketUse, yachtStep } from './yacht-step';

const STEPS = [
  [1, 'Yacht'],
  [2, 'Use'],
  [3, 'Lines'],
  [4, 'Propose'],
] as const;

/** The signal fires when the step is left. */
const BODIES: Record<Step, (wizard: Wizard, signal: AbortSignal) => Content> = {
  1: yachtStep,
  2: useStep,
  3: linesStep,
  4: proposeStep,
};

/**
 * Sets up one wizard object, which the steps read and change in place, and opens the first step
 * that applies. Moves between steps go through `wizard.go`, which ends the old step before it
 * draws the new one.
 */
export function seedFlow(ctx: BudgetContext, panel: SidePanel, { start, from, empty }: FlowSpec<'seed'>): void {
  const isYacht = ctx.st.kind === 'vessel';
  const isFromMarket = isYacht && !empty && ctx.ui['first:start'] !== 'last';
  const title = isFromMarket ? 'Start from the market' : `Start the ${ctx.fy} budget`;
  // Covers a single visit to a step, whereas the panel's own signal covers the whole flow.
  let visit = new AbortController();
  // `profile`, `use` and `defaults` are separate copies, so replacing a value in `use` changes
  // neither the starting data nor the defaults it can be compared with.
  const wizard: Wizard = {
    ctx,
    panel,
    market: start.market,
    currency: start.currency,
    isYacht,
    monthsOfHistory: start.history?.months_with_history ?? 0,
    profile: { ...start.profile },
    use: { ...start.use },
    defaults: { ...start.use },
    marketUse: start.market_use,
    isUseBehind: false,
    from,
    isEmpty: Boolean(empty),
    isTried: false,
    go(step) {
      // An action may finish after the panel was closed, such as making the draft and reloading;
      // its move to the next step is then ignored.
      if (panel.signal.aborted) return;
      // Must come before the new step is built, so that a slow read of the old step is told to
      // stop.
      visit.abort();
      visit = new AbortController();
      // Each visit to the lines works the draft out afresh, so that what is shown is what would be made.
      if (ctx.preview) {
        // The preview is shared with the page beside the panel, so it is cleared and the page
        // painted again on every move, not just when leaving the lines.
        ctx.preview = null;
        ctx.paint();
      }
      const body = BODIES[step](wizard, AbortSignal.any([panel.signal, visit.signal]));
      fill(panel.aside, panel.head(title), el('div', { class: 'b2-form' }, stepBar(wizard, step), body));
      panel.aside.scrollTop = 0;
      panel.aside.focus();
    },
  };
  // Shore budgets and empty drafts need neither the yacht's measures nor its use, so they open at
  // the lines.
  wizard.go(isYacht && !empty ? 1 : 3);
}

function stepBar(wizard: Wizard, current: Step): HTMLElement {
  async function move(step: Step): Promise<void> {
    // Propose stays shut until step 3 has worked out a draft without an error.
    if (step === 4 && !wizard.isTried) return;
    // Awaited first, so the step that opens next reads the wizard with the market's use already
    // dealt with.
    await takeMarketUse(wizard);
    wizard.go(step);
  }
  // A shore budget shows two steps, which keep their numbers 3 and 4.
  const steps = STEPS.filter(([step]) => wizard.isYacht || step >= 3).map(([step, name]) => {
    const label = el('button', { type: 'button', class: 'b2-step' }, name);
    label.addEventListener('click', () => runAction(label, () => move(step)));
    const passed = step < current ? 'done' : 'todo';
    return { label, number: String(step), state: step === current ? 'current' : passed } as const;
  });
  return stepRow('Steps', steps);
}

function proposeStep({ ctx, panel }: Wizard): Content {
  const form = el('div', { class: 'b2-step-body' }, eyebrow('Step 4 · propose'));
  // `proposeForm` draws into the element it is given. Without a report the step says what must be
  // done first.
  if (hasReport(ctx)) proposeForm(ctx, panel, form);
  else form.append(note('There is nothing to propose yet: make the draft in step 3 first.'));
  return form;
}
