/** The issuing flow: numbered steps, and beside them what will come out. Nothing here asks a bank. */
import { button, linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { el, fill } from '#pages/kit/el';
import { row, stack, withAside } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';
import { localDay } from '#shared/days';
import { DOCUMENTS, type DocumentKind } from '../documents';
import { issue } from '../issue';
import { backLink, checkRow, markedEyebrow } from '../parts';
import type { Period } from '../periods';
import type { Desk } from '../records';
import { answerOf, type Flow, newDraft, STEP_HINTS, type Step, signing } from './draft';
import { periodStep } from './period';
import { accountsStep, bankStep, checkStep, identityStep, packStep, type Question } from './questions';
import { summaryCard } from './summary';

/**
 * 'Document' and 'Issue' have no entry: they are drawn as plain rows and cannot open as a card.
 */
const QUESTIONS: Partial<Record<Step, (flow: Flow) => Question>> = {
  Accounts: accountsStep,
  Bank: bankStep,
  Period: periodStep,
  Check: checkStep,
  'What goes in': packStep,
  'What it says': identityStep,
};

/**
 * The draft lives as long as the flow and is changed in place, so every handler that holds `flow`
 * sees the latest answers.
 */
export function startFlow(desk: Desk, kind: DocumentKind, period?: Period): void {
  const draft = newDraft(desk.facts, kind, desk.bankId, localDay(), period);
  const flow: Flow = {
    desk,
    draft,
    // Also hands the chosen bank back to the desk, where the next draft takes its bank from.
    // Called without answers it only redraws, which suits a caller that has already changed a set
    // inside the draft.
    change(answers) {
      Object.assign(draft, answers);
      desk.bankId = draft.bankId;
      paintFlow(flow);
    },
    // Replaces the side card alone, for changes during which the open step must keep its own
    // elements, such as a date field being typed in.
    paintSummary() {
      const host = desk.surface.root.querySelector('.st-side');
      if (host) fill(host, sideCard(flow));
    },
  };
  paintFlow(flow);
}

function paintFlow(flow: Flow): void {
  const { desk, draft } = flow;
  const steps = draft.steps.map((step, index) => stepBlock(flow, step, index));
  const screen = stack(
    { class: 'st-flow' },
    row(
      { justify: 'space-between' },
      backLink('All documents', desk.home),
      muted('Nothing is sent to a bank until you sign'),
    ),
    withAside(stack({ gap: 2 }, steps), el('div', { class: 'st-side' }, sideCard(flow))),
  );
  desk.show(DOCUMENTS[draft.kind].title, screen, desk.home);
  // The redraw reuses the same flow, so the answers given so far survive it.
  desk.redraw = () => paintFlow(flow);
}

function stepBlock(flow: Flow, step: Step, index: number): HTMLElement {
  const { desk, draft } = flow;
  const name = `${index + 1} · ${step}`;
  const ask = index === draft.at && QUESTIONS[step];
  // Steps before `at` show their answer, steps after it a hint. Going back to an earlier step
  // therefore closes the later ones again, and `signing` refuses until the last question is open.
  if (ask) return stepCard(flow, name, ask(flow));
  if (index >= draft.at) return el('div', { class: 'st-step' }, checkRow('todo', name, STEP_HINTS[step]));
  // The document kind is fixed for a draft, since the list of steps follows from it. Changing it
  // means going home and starting another draft.
  const reopen = index === 0 ? desk.home : () => flow.change({ at: index });
  const change = linkButton('Change', reopen, { attributes: { 'aria-label': `Change ${step}`, 'data-key': 'step' } });
  return el('div', { class: 'st-step' }, checkRow('done', name, answerOf(draft, step), change));
}

function stepCard(flow: Flow, name: string, { question, body }: Question): HTMLElement {
  const at = flow.draft.at + 1;
  // A bank statement for several banks has Document, Accounts, Period, Check and Issue. At Check,
  // index 3, the following step is Issue, so no 'Next' is shown and the sign button beside it
  // takes over.
  const following = flow.draft.steps[at] ?? 'Issue';
  const next = button(`Next — ${following.toLowerCase()}`, {
    kind: 'primary',
    attributes: { 'data-key': 'next' },
    onClick: () => flow.change({ at }),
  });
  return card(
    { class: 'st-open' },
    markedEyebrow('now', name),
    el('h3', {}, question),
    body,
    following !== 'Issue' && next,
  );
}

/**
 * A refusal disables the button and becomes its tooltip, while the note under it is shown in
 * either case.
 */
function sideCard(flow: Flow): HTMLElement {
  const { label, refusal, note } = signing(flow.draft);
  const sign = button(label, {
    kind: refusal ? undefined : 'primary',
    size: 'large',
    disabled: Boolean(refusal),
    title: refusal,
    attributes: { class: 'st-sign' },
    onClick: () => issue(flow),
  });
  return summaryCard(flow.draft, sign, muted(note));
}
