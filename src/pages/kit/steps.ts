import { Check, X } from 'lucide';
import { type Content, el } from './el';
import { icon } from './icon';
import { spinner } from './progress';

export type StepState = 'todo' | 'current' | 'running' | 'done' | 'failed';

/** Those of a step by the words of a story's data. */
export const STEP_STATES = { done: 'done', now: 'current', next: 'todo' } as const;

export interface Step {
  label: Content;
  state: StepState;
  detail?: Content;
  /** A time or an action at the end of the line. */
  end?: Content;
}

/** Where the person is in a flow of a few pages; `current` counts from 0. */
export function stepper(label: string, names: readonly string[], current: number): HTMLElement {
  const stateAt = (index: number): StepState => {
    if (index === current) return 'current';
    return index < current ? 'done' : 'todo';
  };
  return stepRow(
    label,
    names.map((name, index) => ({ label: name, state: stateAt(index), number: String(index + 1) })),
  );
}

/** A stepper whose steps bring their own numbers and states. */
export function stepRow(label: string, steps: readonly (Step & { number: string })[]): HTMLElement {
  return el('ol', { class: 'k-stepper', 'aria-label': label }, ...steps.map((step) => stepItem(step, step.number)));
}

/** Steps one under another: work as it runs, or the story of a record. */
export function timeline(label: string, steps: readonly Step[]): HTMLElement {
  return el('ol', { class: 'k-timeline', 'aria-label': label }, ...steps.map((step) => stepItem(step)));
}

function stepItem({ label, state, detail, end }: Step, number?: string): HTMLElement {
  const isNow = state === 'current' || state === 'running';
  return el(
    'li',
    { 'data-state': state, 'aria-current': isNow ? 'step' : undefined },
    el('span', { class: 'k-step-mark' }, stepMark(state) ?? number),
    el('div', { class: 'k-step-words' }, el('span', {}, label), detail && el('div', { class: 'k-muted' }, detail)),
    end && el('span', { class: 'k-muted' }, end),
  );
}

function stepMark(state: StepState): Element | null {
  if (state === 'done') return icon(Check, { size: 12, label: 'Done' });
  if (state === 'failed') return icon(X, { size: 12, label: 'Failed' });
  return state === 'running' ? spinner() : null;
}
