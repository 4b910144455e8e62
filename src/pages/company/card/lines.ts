/** The lines, rows and links of which the card's sections are made. */
import { linkButton } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Child, type Content, el } from '#pages/kit/el';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast } from '#pages/kit/toast';
import { openInShell } from '#pages/navigation/routes/open-in-shell';
import { SERVICE_NAME } from '#shared/addresses';
import { newTmpRef } from '#shared/company/card/changes';
import { isLocked, isPersonalCard, itemKey, labelOf, valueAt } from '#shared/company/card/paths';
import type { CardList } from '#shared/company/card/records';
import { type JsonRecord, text } from '#shared/values';
import { labelled, orDash, valueRow } from '../parts';
import type { CardContext } from './context';
import { type Editor, editable, type InputKind, lineEditor } from './editors';
import { isPending } from './words';

/**
 * `path` finds the line's lock, pending mark and note. `value` is a function, so that each drawing
 * and each opened editor reads the current value.
 */
interface Line {
  label: string;
  path: string;
  value(): string;
  input?: InputKind;
  /**
   * Changes the resting text only; the editor gets the plain value. It is not called for an empty
   * value, which shows as a dash.
   */
  show?: (value: string) => string;
  hint?: string;
  readOnly?: boolean;
  save(value: string | null): Promise<void>;
}

/**
 * Null without a lock, which lets `verifiedChip` fall through to the item's own check.
 */
export function lockChip({ view: { card } }: CardContext, path: string): HTMLElement | null {
  if (!isLocked(card, path)) return null;
  if (isPersonalCard(card)) {
    return chip('from your ID check', 'ok', { title: 'From your ID check. Tolvik corrects it if it is wrong.' });
  }
  const title = 'Verified with the company register (KYB). Tolvik corrects it if the register is wrong.';
  return chip('from the register', 'ok', { title });
}

/** What vouches for an item: the lock on it, else its own check. */
export function verifiedChip(context: CardContext, path: string, status: string | null | undefined): Child {
  return lockChip(context, path) ?? (status === 'verified' && chip('Verified', 'ok'));
}

/**
 * In the 'local' mode the chip says only that the change is on this Mac; in other modes it says
 * that saving is under way.
 */
export function pendingChip({ view }: CardContext, path: string): HTMLElement | null {
  if (!isPending(view, path)) return null;
  const title = `Saved on this Mac; on its way to ${SERVICE_NAME}.`;
  return chip(view.mode === 'local' ? 'on this Mac' : 'saving…', 'warn', { title });
}

/**
 * The key has to be the one given to `context.edit`, as a failed change leaves its note there.
 */
export function noteAt({ notes }: CardContext, key: string): HTMLElement | null {
  return notes.has(key) ? el('div', { class: 'cc-note', role: 'alert' }, notes.get(key)) : null;
}

/** The link that opens an `editable`. */
export function opener(label: string, key: string, open: () => void, title?: string): HTMLElement {
  return linkButton(label, open, { title, attributes: { 'data-key': key } });
}

/**
 * Draws a value that gives way to its editor. The row is redrawn from `context.view` after a
 * cancel or a save, so a lock or right that changed meanwhile counts at once.
 */
export function line(context: CardContext, options: Line): HTMLElement {
  const { label, path, value, input = 'text', show, hint, readOnly, save } = options;
  // The label is part of the focus key, so two lines on one path stay apart. Their notes go by the
  // path alone.
  const key = `${path} ${label}`;

  function resting(open: () => void): Content {
    const { can, card } = context.view;
    const mayEdit = can.edit && !readOnly && !isLocked(card, path);
    const shown = valueRow(
      [orDash(value() && (show?.(value()) ?? value())), lockChip(context, path), pendingChip(context, path)],
      mayEdit && opener('Edit', key, open, `Edit ${label}`),
    );
    shown.toggleAttribute('data-editable', mayEdit);
    // A click anywhere on the row opens the editor, except on a button, which has its own action.
    // Without that exception a click on Edit would call `open` twice and hold the paint twice,
    // while the editor left on the screen releases only one hold.
    shown.addEventListener('click', ({ target }) => {
      if (mayEdit && target instanceof Element && !target.closest('button')) open();
    });
    return [shown, hint && el('div', { class: 'cc-hint' }, hint), noteAt(context, path)];
  }

  // The value is read when the editor opens. `lineEditor` compares the input with it, and cancels
  // instead of sending when they are the same.
  const editing = (editor: Editor) => lineEditor(editor, { label, input, value: value(), save });
  return labelled(label, editable(context, key, resting, editing));
}

/** The line of one of the card's single fields. */
export function fieldLine(context: CardContext, path: string, extras: Partial<Line> = {}): HTMLElement {
  // The extras come last, so a caller can replace the label, the value or the save as well as add
  // a hint. An emptied input arrives as null and is sent as the new value.
  return line(context, {
    label: labelOf(path, context.view.card),
    path,
    value: () => text(valueAt(context.view.card, path)),
    save: (value) => context.edit([{ kind: 'set', path, value }], path),
    ...extras,
  });
}

/** Changes an item of a list, or adds one when there is no ref. */
export function saveItem({ edit }: CardContext, list: CardList, ref: string | undefined, fields: JsonRecord) {
  // A failed change is noted at the item, and a failed addition at the list, where `adder` shows
  // it. The new item has no ref yet, so a temporary one goes with it.
  return ref
    ? edit([{ kind: 'item', list, ref, fields }], itemKey(list, ref))
    : edit([{ kind: 'item', list, ref: null, tmp: newTmpRef(), fields }], list);
}

export function removeLink(question: { title: string; message: string }, remove: () => Promise<void>): HTMLElement {
  return linkButton('Remove', async () => {
    if (await confirmSheet({ ...question, confirmLabel: 'Remove', danger: true })) await remove();
  });
}

export function deleteItem({ edit }: CardContext, list: CardList, ref: string): Promise<void> {
  // The item's key takes the note, as in `saveItem`.
  return edit([{ kind: 'item', list, ref, fields: {}, delete: true }], itemKey(list, ref));
}

/** The link that adds to a list, and under it what went wrong with the last addition. */
export function adder(
  context: CardContext,
  list: CardList,
  label: string,
  form: (editor: Editor) => HTMLElement,
): Content {
  // The list's name is both the focus key of the link and the key of the note. Without the right
  // to edit, the note is still drawn, but no link.
  const resting = (open: () => void) => [el('div', {}, opener(label, list, open)), noteAt(context, list)];
  return context.view.can.edit ? editable(context, list, resting, form) : noteAt(context, list);
}

/** Leads to another screen of the company. `otherwise` is said where the shell cannot open it. */
export function pointer({ mcId, leave }: CardContext, label: string, screen: string, otherwise: string): HTMLElement {
  // `leave` is called only once the shell has opened the screen; otherwise the person stays here
  // and reads why.
  const follow = () => (openInShell(screen, mcId) ? leave() : toast(otherwise));
  return linkButton(label, follow, { attributes: { class: 'cc-pointer' } });
}
