import { type Content, el } from '../el';

export interface SheetCardOptions {
  title: string;
  /** The explanatory line under the title. */
  note?: Content;
  body?: Content;
  /** The buttons, Cancel first. */
  footer?: Content;
  width?: number;
}

/** The usual card for `openSheet`. Its body scrolls; its footer stays in view. */
export function sheetCard({ title, note, body, footer, width = 480 }: SheetCardOptions): HTMLElement {
  return el(
    'div',
    { class: 'modal sheet', style: `width: ${width}px` },
    el(
      'div',
      { class: 'sheet-body' },
      el('div', { class: 'sheet-head' }, el('h3', {}, title)),
      note && sheetNote(note),
      body,
    ),
    footer && el('div', { class: 'sheet-footer' }, footer),
  );
}

export function sheetNote(...content: Content[]): HTMLElement {
  return el('div', { class: 'sheet-note' }, ...content);
}

/** An error line that takes no room until `show` gives it a sentence. */
export function errorLine(): HTMLElement & { show(sentence: string | null): void } {
  const line = el('div', { class: 'sheet-error', role: 'alert', hidden: '' });
  const show = (sentence: string | null) => {
    line.textContent = sentence;
    line.hidden = !sentence;
    if (sentence) line.scrollIntoView({ block: 'nearest' });
  };
  return Object.assign(line, { show });
}
