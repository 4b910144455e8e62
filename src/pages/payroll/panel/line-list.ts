/*
 * Builds an editable list of labelled amounts as one form element that also carries its own value.
 * The current array lives in a closure; adding and removing both go through one function that
 * replaces the array, repaints the rows and tells the owner. A form reads the result by calling
 * lines() on the element, which joins the listed lines with whatever is complete in the two
 * inputs.
 */
import { X } from 'lucide';
import { button, iconButton } from '#pages/kit/button';
import { checkbox } from '#pages/kit/choice';
import { el, fill } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { muted, truncated } from '#pages/kit/text';
import type { NamedAmount } from '#shared/payroll/records';
import { numberIn, numberInput, plainInput } from './forms';
import { fmt } from './model';

type Line = NamedAmount & { taxable?: boolean };

interface LineListOptions {
  caption: string;
  lines: readonly Line[];
  placeholders: [label: string, amount: string];
  asksTaxable?: boolean;
  onChange?: () => void;
}

/** Monthly amounts with their labels, and a line on which to add one. What is whole on it counts before "Add" is pressed. */
export function lineList(options: LineListOptions): HTMLElement & { lines(): Line[] } {
  const { caption, placeholders, asksTaxable } = options;
  // A copy, and later changes build new arrays, so the caller's array stays untouched.
  let lines = [...options.lines];
  const shown = stack({ gap: 0 });
  const label = plainInput('', {
    placeholder: placeholders[0],
    label: `${caption}: label`,
    onEnter: () => amount.focus(),
  });
  const amount = numberInput(null, { placeholder: placeholders[1], label: `${caption}: amount`, onEnter: add });
  const taxable = asksTaxable ? checkbox('taxable', { checked: true }) : null;

  function change(next: Line[]): void {
    lines = next;
    paintLines();
    label.focus();
    options.onChange?.();
  }

  // Gives one line or none, so callers can spread it. A label without a readable amount gives
  // none, while an amount of 0 counts, as only null is refused. The taxable key is left out
  // entirely when the list does not ask for it.
  function typedLine(): Line[] {
    const line = { label: label.value.trim(), amount: numberIn(amount) };
    if (!line.label || line.amount === null) return [];
    return [{ ...line, amount: line.amount, ...(taxable && { taxable: taxable.input.checked }) }];
  }

  function add(): void {
    const added = typedLine();
    if (added.length === 0) return;
    // The inputs are emptied before change runs: its onChange may call lines(), which would
    // otherwise count this line twice, once as listed and once as typed.
    label.value = '';
    amount.value = '';
    change([...lines, ...added]);
  }

  function lineRow(line: Line): HTMLElement {
    // Compared by identity, so of two lines with the same label and amount only the one pressed
    // goes.
    const remove = () => change(lines.filter((other) => other !== line));
    return row(
      { class: 'pr-line' },
      truncated(line.label),
      asksTaxable && muted(line.taxable ? 'taxable' : 'non-taxable'),
      el('span', { class: 'k-amount' }, fmt(line.amount)),
      iconButton(X, `Remove ${line.label}`, { size: 'small', title: 'Remove', onClick: remove }),
    );
  }

  function paintLines(): void {
    fill(shown, lines.length > 0 ? lines.map(lineRow) : muted('None'));
  }

  paintLines();
  const element = el(
    'div',
    { class: 'sheet-field', 'data-wide': '', role: 'group', 'aria-label': caption },
    el('span', { class: 'pr-caption' }, caption),
    shown,
    row({ class: 'pr-add-line' }, label, amount, taxable, button('Add', { onClick: add })),
  );
  return Object.assign(element, { lines: () => [...lines, ...typedLine()] });
}
