/** The pieces from which every line of the rail is made. */
import { ChevronDown, ChevronUp, GripVertical } from 'lucide';
import { type Action, iconButton, runAction } from '#pages/kit/button';
import { type Attributes, type Content, classes, el } from '#pages/kit/el';
import { type Icon, icon } from '#pages/kit/icon';

const INDENT = 8;
const INDENT_PER_LEVEL = 16;
const GRIP_WIDTH = 14;

interface LineOptions {
  /** Names the line across repaints, so that the focus can be put back. */
  key: string;
  class?: string;
  depth?: number;
  grip?: boolean;
  current?: boolean;
  title?: string;
  /**
   * Spread last onto the line's button, so an attribute given here wins over the built-in one of
   * the same name.
   */
  attributes?: Attributes;
  onOpen: Action;
  /** Stands after the line's own button. */
  end?: Content;
}

/**
 * The line is a wrapper with two parts: the button that opens it, and whatever stands at its end.
 * The end is outside the button, so a click on an arrow there does not also open the line.
 */
export function line(options: LineOptions, ...content: Content[]): HTMLElement {
  const { key, depth = 0, grip, current, title, onOpen } = options;
  // The grip takes its width out of the indent, so names stay roughly aligned. Depth 1 without a
  // grip gives 8 + 16 = 24px; depth 0 with one gives 8 - 14, which is held at 0.
  const indent = Math.max(0, INDENT + INDENT_PER_LEVEL * depth - (grip ? GRIP_WIDTH : 0));
  const opener = el(
    'button',
    {
      type: 'button',
      class: 'tcn-open',
      style: `padding-left: ${indent}px`,
      title,
      'data-key': key,
      'aria-current': current ? 'page' : undefined,
      ...options.attributes,
    },
    grip && el('span', { class: 'tcn-grip' }, icon(GripVertical, { size: 12 })),
    ...content,
  );
  opener.addEventListener('click', () => runAction(opener, onOpen));
  return el('div', { class: classes('tcn-line', options.class, current && 'on') }, opener, options.end);
}

export function lineName(text: string): HTMLElement {
  return el('span', { class: 'tcn-name k-truncate' }, text);
}

/**
 * The key lets the rail put the focus back on the same small button after a repaint, so an arrow
 * can be pressed repeatedly from the keyboard.
 */
export function lineButton(drawing: Icon, label: string, key: string, onClick: Action): HTMLElement {
  return iconButton(drawing, label, { size: 'small', onClick, attributes: { 'data-key': key } });
}

export function moveButtons(name: string, key: string, moveBy: (step: number) => unknown): HTMLElement[] {
  return [
    lineButton(ChevronUp, `Move ${name} up`, `${key}:up`, () => moveBy(-1)),
    lineButton(ChevronDown, `Move ${name} down`, `${key}:down`, () => moveBy(1)),
  ];
}

/** Lets a line be dropped on another of its kind and group; `onDrop` gets the id of the dragged one. */
export function draggable(
  row: HTMLElement,
  kind: 'co' | 'tab',
  group: string,
  id: string,
  onDrop: (id: string) => void,
): void {
  row.draggable = true;
  // The payload reads like "co|0|12". It is split at the bars on drop, so neither the group nor
  // the id may contain one.
  row.addEventListener('dragstart', (event) => event.dataTransfer?.setData('text/plain', `${kind}|${group}|${id}`));
  // Without this the browser would not fire a drop on the line. Every drag is let through here,
  // because the data can be read only at the drop.
  row.addEventListener('dragover', (event) => event.preventDefault());
  row.addEventListener('drop', (event) => {
    event.preventDefault();
    // Foreign text, a line of another kind or group, and a line dropped on itself all end here
    // without a call.
    const [fromKind, fromGroup, dragged] = (event.dataTransfer?.getData('text/plain') ?? '').split('|');
    if (fromKind === kind && fromGroup === group && dragged && dragged !== id) onDrop(dragged);
  });
}
