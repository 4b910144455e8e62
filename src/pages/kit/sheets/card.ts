import { type Child, type Content, el, fill } from '../el';
import { eyebrow } from '../text';

export interface SheetCardOptions {
  title: Content;
  /** A small line above the title. */
  eyebrow?: Content;
  /** Stands at the end of the title's line, such as a button that closes. */
  headActions?: Content;
  /** The explanatory line under the title. */
  note?: Content;
  body?: Content;
  /** The buttons, Cancel first. */
  footer?: Content;
  width?: number;
}

/** The usual card for `openSheet`. Its body scrolls; its footer stays in view. */
export function sheetCard(options: SheetCardOptions): HTMLElement {
  const { footer, width = 480 } = options;
  return el(
    'div',
    { class: 'modal sheet', style: `width: ${width}px` },
    el('div', { class: 'sheet-body' }, sheetContent(options)),
    footer && el('div', { class: 'sheet-footer' }, footer),
  );
}

/** What the body of such a card holds. */
export function sheetContent(options: SheetCardOptions): Child[] {
  const { title, headActions, note, body } = options;
  const actions = headActions && el('div', { class: 'sheet-head-actions' }, headActions);
  return [
    options.eyebrow && eyebrow(options.eyebrow),
    el('div', { class: 'sheet-head' }, el('h3', {}, title), actions),
    note && sheetNote(note),
    body,
  ].flat();
}

export function sheetNote(...content: Content[]): HTMLElement {
  return el('div', { class: 'sheet-note' }, ...content);
}

/** An error line that takes no room until `show` gives it a sentence. */
export function errorLine(): HTMLElement & { show(sentence: string | null): void } {
  const line = el('div', { class: 'sheet-error', role: 'alert', hidden: '' });
  const show = (sentence: string | null) => {
    fill(line, sentence);
    line.hidden = !sentence;
    if (sentence) line.scrollIntoView({ block: 'nearest' });
  };
  return Object.assign(line, { show });
}
