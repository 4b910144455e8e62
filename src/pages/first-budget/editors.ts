/** The controls that change the plan: a category's figure, its note, its months and its menu. */
import { button } from '#pages/kit/button';
import { type Content, el, fill } from '#pages/kit/el';
import { amountInput, field, onEscapeKey, textInput } from '#pages/kit/field';
import { row, spacer } from '#pages/kit/layout';
import { type MenuEntry, moreButton } from '#pages/kit/menu';
import { bind, fire, isBeingRedrawn } from '#pages/kit/redraw/redraw';
import { committing } from '#pages/kit/redraw/timing';
import { muted, strong, toned } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { NOTE_LENGTH } from '#shared/budget/by-category';
import { refusalOfAmount } from '#shared/typed-amount';
import type { Panel } from './context';
import {
  type CategoryFigures,
  groupedFigure,
  money,
  monthLabels,
  plainFigure,
  splitState,
  startingSplit,
  typedCents,
  withAnnual,
  withLine,
} from './model';

/** A repaint keeps the focused field, which then reports to the newest drawing. */
function reporting(input: HTMLInputElement, name: string, report: (text: string, final: boolean) => void): void {
  // The name is what `paint` is given to focus a field, as in `month:0` or `note`, so it has to
  // stay the same from one drawing to the next.
  input.dataset.field = name;
  // The text is read from `source` and not from `input`, since after a repaint the field on screen
  // can be one that an earlier drawing made.
  bind(input, (source, final) => source instanceof HTMLInputElement && report(source.value, final));
  input.addEventListener('input', () => fire(input, false));
  input.addEventListener('change', () => committing(() => fire(input)));
}

/**
 * The `typed` entry carries the field through its life. With 12,500.5 planned, focus shows 12500.5
 * as `shown`, a keystroke makes it `open`, and a commit leaves it `sent` or `refused`, or drops it
 * when the text is empty. Leaving without typing drops the `shown` entry and saves nothing.
 */
export function budgetInput(panel: Panel, { category }: CategoryFigures): HTMLInputElement {
  const { typed, mayEdit } = panel;
  // Looked up through the panel at each call, not taken from the figures passed in, so a field
  // that outlives a report rests on the newer one. A category without a budget line gives an empty
  // field.
  const planned = () => panel.report.categories.find((each) => each.category === category && each.budgeted);
  // Typed text goes before the plan: a refused one stays to be corrected, and a sent one does not
  // fall back to the old figure.
  const atRest = () => {
    const line = planned();
    return typed.get(category)?.text ?? (line ? groupedFigure(line.annualCents) : '');
  };

  const input = amountInput({
    label: `Annual budget for ${category}`,
    placeholder: mayEdit ? 'Set…' : '—',
    readOnly: !mayEdit,
    value: atRest(),
    // It is saved as soon as the person leaves it.
    attributes: { 'aria-invalid': typed.get(category)?.state === 'refused' ? 'true' : undefined, 'data-let-go': '' },
    onEnter: () => {
      commit();
      input.blur();
    },
  });
  // Enter commits and then blurs, which commits again. commitAnnual never leaves the state `open`,
  // so the second round saves nothing.
  const isOpen = () => typed.get(category)?.state === 'open';
  // A field that took the place of the one that was typed in, or a window without the focus, says no "change" by itself.
  function commit(): void {
    if (isOpen()) committing(() => fire(input));
  }
  reporting(input, `annual:${category}`, (text, final) => {
    if (!final) typed.set(category, { text, state: 'open' });
    else if (isOpen()) commitAnnual(panel, category, text);
  });
  input.addEventListener('focus', () => {
    // Digits typed between the commas would make another figure, or none.
    const cents = input.value ? typedCents(input.value) : null;
    if (cents === null) return;
    const text = plainFigure(cents);
    // A figure that is still `open` must stay so, or the blur would take it for untouched and not
    // save it.
    typed.set(category, { text, state: isOpen() ? 'open' : 'shown' });
    input.value = text;
    // A field that is reached by Tab is selected, and a new value drops that: the next digits would join the old ones.
    input.select();
  });
  input.addEventListener('blur', () => {
    // A blur during a redraw does not mean that the person has left the field. Going on would
    // commit a half-typed figure.
    if (isBeingRedrawn()) return;
    commit();
    // Read after the commit, which may have replaced the entry.
    const entry = typed.get(category);
    if (entry?.state === 'shown') typed.delete(category);
    input.value = atRest();
    input.ariaInvalid = entry?.state === 'refused' ? 'true' : null;
  });
  return input;
}

function commitAnnual(panel: Panel, category: string, text: string): void {
  // Emptying the field is no edit: the planned figure comes back. A budget of nothing has to be
  // typed as 0, and a line is removed from its menu.
  if (!text.trim()) {
    panel.typed.delete(category);
    return;
  }
  const annualCents = typedCents(text);
  if (annualCents === null) {
    panel.typed.set(category, { text, state: 'refused' });
    toast(refusalOfAmount('Enter a non-negative amount', text), { tone: 'error' });
    return;
  }
  // It stands in the field until a report has it.
  panel.typed.set(category, { text: groupedFigure(annualCents), state: 'sent' });
  const words = `Budget for ${category} set to ${money(annualCents, panel.report.plan.currency)}`;
  void panel.save((lines) => withAnnual(lines, category, annualCents), words);
}

/**
 * The draft lives in `open.note`, not in the input, so a repaint while typing builds the field
 * again with the same text.
 */
export function noteEditor(panel: Panel, { category, note }: CategoryFigures): HTMLElement | null {
  const { open } = panel;
  if (open.note?.category !== category) return null;
  const close = () => {
    open.note = null;
    panel.paint();
  };
  const commit = () => {
    // Must be read before `close` clears `open.note`. Afterwards the text would always be empty,
    // which counts as removing the note.
    const text = open.note?.text.trim() ?? '';
    close();
    if (text === (note ?? '')) return;
    const words = text ? `Note saved for ${category}` : `Note removed from ${category}`;
    void panel.save((lines) => withLine(lines, category, { note: text || null }), words);
  };
  const input = textInput({
    label: `Note for ${category}`,
    placeholder: 'What this line covers, or why it is set so',
    value: open.note.text,
    maxLength: NOTE_LENGTH,
    onEnter: commit,
  });
  reporting(input, 'note', (text) => {
    if (open.note) open.note.text = text;
  });
  onEscapeKey(input, close);
  return el(
    'div',
    { class: 'fb-editor' },
    row(
      {},
      strong(`Note · ${category}`),
      spacer(),
      button('Cancel', { onClick: close }),
      button('Save note', { kind: 'primary', onClick: commit }),
    ),
    input,
  );
}

/**
 * Each field writes its text into `split.texts` at its own index, so the drafts outlast a repaint.
 * Only a line that is in the budget can have months.
 */
export function splitEditor(panel: Panel, figures: CategoryFigures): HTMLElement | null {
  const { open, report } = panel;
  const { category, annualCents, monthlyCents, budgeted } = figures;
  const { split } = open;
  if (split?.category !== category || !budgeted) return null;

  const total = el('span', { role: 'status' });
  const saveButton = button('Save split', { kind: 'primary', onClick: keep });
  // Runs at every keystroke without a repaint. Saving stays disabled until the months add up to
  // the year to the cent.
  const reckon = () => {
    const { words, months } = splitState(split.texts, annualCents, report.plan.currency);
    fill(total, months ? muted(words) : toned('bad', words));
    saveButton.disabled = months === null;
  };
  function close(): void {
    open.split = null;
    panel.paint();
  }
  function store(monthly: number[] | null, done: string): void {
    close();
    void panel.save((lines) => withLine(lines, category, { monthlyCents: monthly }), done);
  }
  function keep(): void {
    const { months } = splitState(split?.texts ?? [], annualCents, report.plan.currency);
    if (months) store(months, `Seasonal split saved for ${category}`);
  }
  // Passing null for the months ignores a saved split and spreads the year anew. Nothing is saved
  // yet, and the repaint is what puts the new texts into the fields.
  function even(): void {
    if (split) split.texts = startingSplit({ annualCents, monthlyCents: null });
    panel.paint();
  }

  const months = monthLabels(report.plan).map((label, index) => {
    const input = amountInput({ value: split.texts[index] });
    reporting(input, `month:${index}`, (text) => {
      split.texts[index] = text;
      reckon();
    });
    return field(label, input);
  });
  // The total starts out empty and the button enabled, so both are set once before anything is
  // typed.
  reckon();
  const remove = () => store(null, `Split removed for ${category} — even months`);
  return el(
    'div',
    { class: 'fb-editor' },
    row(
      { wrap: true },
      strong(`Monthly expectations · ${category}`),
      total,
      spacer(),
      button('Even split', { onClick: even }),
      monthlyCents ? button('Remove split', { onClick: remove }) : button('Cancel', { onClick: close }),
      saveButton,
    ),
    el('div', { class: 'fb-months' }, months),
  );
}

export function lineActions(panel: Panel, figures: CategoryFigures): Content {
  const entries = () => (figures.budgeted ? lineMenu(panel, figures) : [addEntry(panel, figures.category)]);
  return panel.mayEdit && moreButton('Line actions', entries);
}

function lineMenu(panel: Panel, { category, monthlyCents, annualCents, note }: CategoryFigures): MenuEntry[] {
  const { open } = panel;
  const isSplitOpen = open.split?.category === category;
  const splitWords = monthlyCents ? 'Edit monthly split…' : 'Set monthly split…';
  const toggleSplit = () => {
    // The drafts start from the saved months, or from an even spread of the year if there are
    // none.
    open.split = isSplitOpen ? null : { category, texts: startingSplit({ monthlyCents, annualCents }) };
    panel.paint('month:0');
  };
  const openNote = () => {
    open.split = null;
    open.note = { category, text: note ?? '' };
    panel.paint('note');
  };
  return [
    { label: isSplitOpen ? 'Hide monthly split' : splitWords, onSelect: toggleSplit },
    { label: note ? 'Edit note…' : 'Add note…', onSelect: openNote },
    'separator',
    { label: 'Remove budget line', danger: true, onSelect: () => void panel.remove(category) },
  ];
}

function addEntry(panel: Panel, category: string): MenuEntry {
  return { label: 'Add to budget', onSelect: () => void addLine(panel, category) };
}

/**
 * The empty change adds a line at 0 and leaves a line that already exists as it is. `save` is
 * taken off its object here, so it must not rely on `this`.
 */
export function addLine({ save }: Pick<Panel, 'save'>, category: string): Promise<boolean> {
  return save((lines) => withLine(lines, category, {}), `${category} added — type its annual figure`);
}
