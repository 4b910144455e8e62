/** What stands above a view: its pills, and when the figures were read. */
import { choicePill } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';
import type { Department } from '#shared/budget/heads';
import { DEPT_CHOICES } from '../words/tables';
import type { ProvContext } from './context';

interface Pill<Value> {
  value: Value;
  label: string;
}

/** A choice among a few values. Choosing the chosen one does nothing. */
export function pills<Value>(
  label: string,
  choices: readonly Pill<Value>[],
  chosen: Value,
  choose: (value: Value) => void,
): HTMLElement {
  const buttons = choices.map((choice) =>
    choicePill(choice.label, {
      key: `${label} ${choice.value}`,
      pressed: choice.value === chosen,
      onClick: () => choice.value !== chosen && choose(choice.value),
    }),
  );
  return el('div', { class: 'k-row', 'data-wrap': '', role: 'group', 'aria-label': label }, buttons);
}

/** The department chosen last, in any company. It is kept until the page is loaded anew. */
let rememberedDept: Department | null = null;

export function chosenDepartment(): Department | null {
  return rememberedDept;
}

export function deptPills(ctx: ProvContext): HTMLElement {
  const choices: Pill<Department | null>[] = [{ value: null, label: 'All' }, ...DEPT_CHOICES];
  return pills('Department', choices, ctx.dept, (dept) => {
    rememberedDept = dept;
    ctx.dept = dept;
    void ctx.reload();
  });
}

export function viewBar(...content: Content[]): HTMLElement {
  return row({ wrap: true, class: 'p6-bar' }, ...content);
}

/** When the figures were read, at the far end of the bar. */
export function asOf(words: string | null): HTMLElement | null {
  return words ? muted(words) : null;
}
