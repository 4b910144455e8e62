import { type Content, classes, el, flag } from './el';
import { eyebrow } from './text';

/** Steps of the 4 px grid. */
type Gap = 0 | 1 | 2 | 3 | 4 | 5 | 6 | 8;

interface Flow {
  gap?: Gap;
  align?: 'start' | 'center' | 'end' | 'baseline' | 'stretch';
  justify?: 'start' | 'center' | 'end' | 'space-between';
  class?: string;
}

/** One under another, 12 px apart unless told otherwise. */
export function stack(options: Flow, ...children: Content[]): HTMLElement {
  return flow('k-stack', options, children);
}

/** Controls or facts under their small label. */
export function part(label: string, ...content: Content[]): HTMLElement {
  return stack({ gap: 2 }, eyebrow(label), ...content);
}

/** Side by side, centred on one line, 8 px apart unless told otherwise. */
export function row(options: Flow & { wrap?: boolean }, ...children: Content[]): HTMLElement {
  const element = flow('k-row', options, children);
  element.toggleAttribute('data-wrap', options.wrap ?? false);
  return element;
}

/** Equal columns: a fixed number, or as many as fit at `min` pixels each. */
export function grid(options: Flow & ({ columns: number } | { min: number }), ...children: Content[]): HTMLElement {
  const element = flow('k-grid', options, children);
  element.style.gridTemplateColumns =
    'columns' in options
      ? `repeat(${options.columns}, minmax(0, 1fr))`
      : `repeat(auto-fill, minmax(min(${options.min}px, 100%), 1fr))`;
  return element;
}

/** A main column with a narrower one beside it, which drops below when there is no room. */
export function withAside(main: Content, aside: Content, { width = 320 }: { width?: number } = {}): HTMLElement {
  return el(
    'div',
    { class: 'k-with-aside', style: `--aside: ${width}px` },
    stack({ gap: 4 }, main),
    stack({ gap: 4 }, aside),
  );
}

/** The blocks of a screen, 24 px apart. A `narrow` page is a form or a text. */
export function page({ narrow }: { narrow?: boolean }, ...blocks: Content[]): HTMLElement {
  return el('div', { class: 'k-page', 'data-narrow': flag(narrow) }, ...blocks);
}

interface Heading {
  title: Content;
  subtitle?: Content;
  /** Chips that follow the title. */
  chips?: Content;
  actions?: Content;
}

/** The head of a page inside a module, such as one order or one charter; `back` is its way out. */
export function pageHeader(options: Heading & { eyebrow?: Content; back?: Content }): HTMLElement {
  return el(
    'div',
    { class: 'k-page-header' },
    options.back && el('div', { class: 'k-page-back' }, options.back),
    options.eyebrow && eyebrow(options.eyebrow),
    headingRow('h2', options),
  );
}

/** A titled part of a page, without a box. */
export function section(options: Heading, ...content: Content[]): HTMLElement {
  return el('section', { class: 'k-section' }, headingRow('h3', options), ...content);
}

export function headingRow(level: 'h2' | 'h3', { title, subtitle, chips, actions }: Heading): HTMLElement {
  return el(
    'div',
    { class: 'k-heading' },
    el(
      'div',
      { class: 'k-heading-words' },
      row({ wrap: true }, el(level, {}, title), chips),
      subtitle && el('div', { class: 'k-muted' }, subtitle),
    ),
    actions && row({ class: 'k-heading-actions' }, actions),
  );
}

/** Search, filters and actions over a list. A `spacer` pushes what follows to the far end. */
export function toolbar(...controls: Content[]): HTMLElement {
  return row({ wrap: true, class: 'k-toolbar' }, ...controls);
}

export function spacer(): HTMLElement {
  return el('span', { class: 'k-spacer' });
}

export function divider(): HTMLElement {
  return el('hr');
}

function flow(name: string, { gap, align, justify, class: extra }: Flow, children: Content[]): HTMLElement {
  const element = el('div', { class: classes(name, extra) }, ...children);
  if (gap !== undefined) element.style.gap = gap === 0 ? '0' : `var(--space-${gap})`;
  if (align) element.style.alignItems = align;
  if (justify) element.style.justifyContent = justify;
  return element;
}
