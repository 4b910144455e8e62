/** Turns nodes into the kit's controls. It has no look of its own. */
import { money2 } from '#shared/written-money';
import { amountText, headlineAmount } from '../amount';
import { banner } from '../banner';
import { button, linkButton, runAction, turnedOff } from '../button';
import { card, figure, figureStrip, tile } from '../card';
import { chip } from '../chip';
import { type Attributes, type Child, el } from '../el';
import { keyValues } from '../key-values';
import { divider, row, stack, withAside } from '../layout';
import { list, listRow } from '../list';
import { moreButton } from '../menu';
import { bind, fire } from '../redraw/redraw';
import { acting } from '../redraw/timing';
import { STEP_STATES, stepRow, timeline } from '../steps';
import { table } from '../table';
import { segmented } from '../tabs';
import { muted, strong } from '../text';
import { toneOf } from '../tone';
import { drawField } from './fields';
import { type FigureItem, type Handlers, leadingText, type NodeOf, type Nodes, type ScreenNode } from './nodes';

/**
 * A cls without an entry here gives no class, yet it still shows in the page as data-look.
 */
const PARAGRAPH_CLASSES: Record<string, string> = {
  lbl: 'k-eyebrow',
  note: 'k-muted',
  muted: 'k-muted',
  sub: 'k-muted',
  warn: 'sheet-error',
  big: 'k-figure-value',
  mono: 'k-mono',
};
const SPAN_CLASSES: Record<string, string> = { ref: 'k-mono', cd: 'k-muted' };

export function drawNodes<Act>(nodes: Nodes<Act>, handlers: Handlers<Act>): Child[] {
  return nodes.map((node) => node && drawNode(node, handlers));
}

/** Nothing for an empty list, so that a control leaves out the room for it. */
function optional<Act>(nodes: Nodes<Act> | undefined, handlers: Handlers<Act>): Child[] | undefined {
  // Looks at the entries and not at the length: [undefined] has one entry, but nothing in it would
  // show.
  return nodes?.some(Boolean) ? drawNodes(nodes, handlers) : undefined;
}

/**
 * The same handlers go down to each nested control, so an act reaches the screen from whatever
 * depth it is pressed at.
 */
export function drawNode<Act>(node: ScreenNode<Act>, handlers: Handlers<Act>): Element | string {
  if (typeof node === 'string') return node;
  const all = (nodes: Nodes<Act>) => drawNodes(nodes, handlers);
  switch (node.k) {
    case 'money': {
      const text = money2(node.minor, node.ccy);
      return node.big ? headlineAmount(text, { inline: true }) : amountText(text);
    }
    case 'chip':
      return chip(node.s, toneOf(node.tone));
    case 'span':
      if (node.cls === 'menu') return drawMenu(node.c, handlers);
      return el('span', { class: SPAN_CLASSES[node.cls ?? ''], 'data-look': node.cls }, all(node.c));
    case 'p': {
      const role = node.cls === 'warn' ? 'alert' : undefined;
      return el('p', { class: PARAGRAPH_CLASSES[node.cls ?? ''], 'data-look': node.cls, role }, all(node.c));
    }
    case 'card':
      return drawCard(node, handlers);
    case 'kv':
      return drawFacts(node, handlers);
    case 'table':
      return drawTable(node, handlers);
    case 'list':
      return list(node.rows.map((line) => drawListRow(line, handlers)));
    case 'tl':
      return timeline(
        'History',
        node.items.map(({ when, what, ahead }) => ({
          label: all(what),
          detail: all(when),
          state: ahead ? 'todo' : 'done',
        })),
      );
    case 'btn':
      return drawButton(node, handlers);
    case 'link': {
      // The listener names the control that is still being made. That works because it runs at a
      // press, after the assignment; the other builders below that report their own element rely
      // on the same.
      const control: HTMLElement = linkButton(node.s, () => report(node.act, control, handlers), {
        attributes: actMark(node.act),
      });
      return control;
    }
    case 'acts':
      return row({ wrap: true, justify: node.end ? 'end' : 'start' }, all(node.c));
    case 'seg':
      return drawSegments(node, handlers);
    case 'tiles':
      return el(
        'div',
        { class: 'k-screen-tiles' },
        node.items.map((item) => drawTile(item, handlers)),
      );
    case 'opt':
      return drawOption(node, handlers);
    case 'field':
      return drawField(node, optional(node.hint, handlers), handlers);
    case 'fields':
      return el('div', { class: 'k-screen-fields' }, all(node.c));
    case 'grid':
      return withAside(all(node.main), all(node.side));
    case 'cols': {
      const style = `--widths: ${node.widths ?? `repeat(${node.cols.length}, 1fr)`}`;
      return el(
        'div',
        { class: 'k-screen-columns', style },
        node.cols.map((column) => stack({ gap: 4 }, all(column))),
      );
    }
    case 'banner':
      return drawBanner(node, handlers);
    case 'steps':
      return stepRow(
        'Steps',
        node.items.map(({ n, s, state }) => ({ number: n, label: s, state: STEP_STATES[state] })),
      );
    case 'figs':
      return figureStrip(node.items.map((item) => figureOf(item, handlers)));
    case 'hr':
      return divider();
    case 'el':
      // The element itself goes in and not a copy, so drawing the node again moves it out of where
      // it was.
      return node.el;
  }
}

/**
 * Acts of all controls here pass through this. Drawings that were waiting before the act are held
 * until the promise it answers has settled, and the answer goes back to the caller, so that the
 * pressed control can stay busy meanwhile.
 */
function report<Act>(act: Act, origin: HTMLElement, handlers: Handlers<Act>): unknown {
  return acting(() => handlers.act(act, origin));
}

function actMark(act: unknown): Attributes {
  return { 'data-act': typeof act === 'string' ? act : undefined };
}

function drawButton<Act>(node: NodeOf<'btn', Act>, handlers: Handlers<Act>): HTMLElement {
  const { s, act, primary, danger, disabled, off } = node;
  // The flag danger picks the second of each pair: with primary it gives "danger", without it
  // "caution". A button with neither has no kind.
  const kinds = primary ? (['primary', 'danger'] as const) : ([undefined, 'caution'] as const);
  const onClick = (control: HTMLElement) => report(act, control, handlers);
  return button(s, { kind: kinds[danger ? 1 : 0], disabled, off, attributes: actMark(act), onClick });
}

/**
 * The first child is passed over, and of the rest only links become entries; texts and other nodes
 * are dropped. An entry reports the "More" button as its origin, not itself.
 */
function drawMenu<Act>(children: Nodes<Act>, handlers: Handlers<Act>): HTMLElement {
  const items = children.slice(1).flatMap((child) => {
    if (!child || typeof child === 'string' || child.k !== 'link') return [];
    return { label: child.s, onSelect: () => report(child.act, control, handlers) };
  });
  const control: HTMLElement = moreButton('More', () => items);
  return control;
}

function drawCard<Act>(node: NodeOf<'card', Act>, handlers: Handlers<Act>): HTMLElement {
  const title = optional(node.title, handlers);
  const actions = optional(node.right, handlers);
  // Empty entries are left out before counting, so [undefined, table] is still a card with a table
  // alone.
  const [only, ...others] = node.c.filter(Boolean);
  const isRows = only && typeof only !== 'string' && (only.k === 'table' || only.k === 'list');
  const untitledHead = !title && actions && row({ justify: 'end' }, actions);
  // Holds for a lone table or list. A second node ends it, and so does the extra row that actions
  // get when there is no title.
  const flush = Boolean(isRows) && others.length === 0 && !untitledHead;
  const element = card({ title, actions, flush, class: node.cls }, untitledHead, drawNodes(node.c, handlers));
  // The name is the label, else the leading text of the title; null leaves the card without the
  // attribute.
  element.ariaLabel = node.label ?? leadingText(node.title) ?? null;
  if (node.tone) element.dataset.tone = toneOf(node.tone);
  if (node.id) element.dataset.card = node.id;
  return element;
}

function drawFacts<Act>({ rows }: NodeOf<'kv', Act>, handlers: Handlers<Act>): HTMLElement {
  const facts = rows.map(
    ({ k, v, sub }) => [drawNodes(k, handlers), drawNodes(v, handlers), optional(sub, handlers)] as const,
  );
  const element = keyValues(facts, { spread: true });
  // Counts on one child per row, in the same order. The comparison matters: given undefined,
  // toggle would flip the class on for a row without tot.
  for (const [index, { tot }] of rows.entries())
    element.children[index]?.classList.toggle('k-facts-total', tot === true);
  return element;
}

function drawTable<Act>({ head, rows, foot }: NodeOf<'table', Act>, handlers: Handlers<Act>): HTMLElement {
  // The index goes along with the entry, as onOpen gets the entry and has to find its line in the
  // page.
  const entries = rows.map((entry, index) => ({ ...entry, index }));
  // The table is named by its headings, without the empty ones: "Item", "" and "Total" give "Item,
  // Total".
  const element = table<(typeof entries)[number]>({
    label: head.flatMap(({ s }) => s || []).join(', '),
    columns: head.map(({ s, r }, column) => ({
      title: s,
      numeric: r,
      wrap: !r,
      // A row with fewer cells than the head gets empty ones, and so does a short foot.
      cell: ({ cells }) => drawNodes(cells[column] ?? [], handlers),
      total: foot && drawNodes(foot[column] ?? [], handlers),
    })),
    rows: entries,
    isSelected: ({ on }) => on === true,
    // The table has one onOpen for all rows, so those without an act are told apart here: they get
    // no act mark, and their tabindex is set to undefined.
    rowAttributes: ({ act }) => (act === undefined ? { tabindex: undefined } : actMark(act)),
    // The lines are collected below, once the table exists, and this runs only when a row is
    // opened. It fires what is bound to the line instead of reporting the act directly.
    onOpen: ({ index }) => {
      const line = lines[index];
      return line && fire(line);
    },
  });
  // A row that holds the focused field outlives a redraw, so its act is bound to it and not to its listener.
  const lines: HTMLElement[] = [...element.querySelectorAll<HTMLElement>(':scope > tbody > tr')];
  // Lines and entries are matched by position, so the table has to draw one body row per entry in
  // the order given. The comparison with undefined lets an act such as 0 count.
  for (const { act, index } of entries) {
    const line = lines[index];
    if (line && act !== undefined) bind(line, (origin) => report(act, origin, handlers));
  }
  return el('div', { class: 'k-screen-table' }, element);
}

function drawListRow<Act>(line: NodeOf<'list', Act>['rows'][number], handlers: Handlers<Act>): HTMLElement {
  const { main, sub, amt, end, act, on } = line;
  const amount = optional(amt, handlers);
  const element: HTMLElement = listRow({
    title: drawNodes(main, handlers),
    subtitle: optional(sub, handlers),
    end: [amount && el('span', { class: 'k-amount' }, amount), ...drawNodes(end ?? [], handlers)],
    wrap: true,
    selected: on,
    onOpen: act === undefined ? undefined : () => report(act, element, handlers),
  });
  return element;
}

function drawSegments<Act>({ label, items }: NodeOf<'seg', Act>, handlers: Handlers<Act>): HTMLElement {
  const onChange = (value: string) => {
    // The value of a choice is its index as text, "0", "1" and so on, which finds both the item
    // and its button. That needs the group to hold one child per choice in the same order.
    const [item, origin] = [items[Number(value)], group.children[Number(value)]];
    if (item && origin instanceof HTMLElement) void runAction(origin, () => report(item.act, origin, handlers));
  };
  const choices = items.map(({ s }, index) => ({ value: String(index), label: s }));
  // With no item on, findIndex gives -1, and "-1" matches no choice.
  const group: HTMLElement = segmented(choices, { label, value: String(items.findIndex(({ on }) => on)), onChange });
  return group;
}

/**
 * An unset tone stays undefined, instead of becoming whatever toneOf makes of nothing.
 */
function figureOf<Act>({ k, v, sub, tone }: FigureItem<Act>, handlers: Handlers<Act>) {
  const [label, value] = [drawNodes(k, handlers), drawNodes(v, handlers)];
  return { label, value, note: optional(sub, handlers), tone: tone ? toneOf(tone) : undefined };
}

function drawTile<Act>(item: FigureItem<Act> & { act?: Act }, handlers: Handlers<Act>): HTMLElement {
  const { act } = item;
  const content = figure(figureOf(item, handlers));
  // Only a tile with an act can be pressed; otherwise a plain card holds the same figure.
  if (act === undefined) return card({}, content);
  const element: HTMLElement = tile({ onClick: () => report(act, element, handlers) }, content);
  return element;
}

function drawOption<Act>({ title, sub, act, on, off }: NodeOf<'opt', Act>, handlers: Handlers<Act>): HTMLElement {
  const onClick = () => report(act, control, handlers);
  const control: HTMLButtonElement = tile({ selected: on === true, onClick }, strong(title), muted(sub));
  return el('div', { class: 'k-screen-option' }, off ? turnedOff(control, off) : control);
}

function drawBanner<Act>(node: NodeOf<'banner', Act>, handlers: Handlers<Act>): HTMLElement {
  const tone = toneOf(node.tone, 'bad');
  const element = banner({
    tone,
    title: node.title,
    text: optional(node.c, handlers),
    actions: optional(node.right, handlers),
  });
  if (tone === 'warn') element.role = 'alert';
  return element;
}
