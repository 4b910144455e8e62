import { oneFullStop } from '#shared/text';

/** What an element can hold. `null`, `undefined` and `false` stand for a part that is left out. */
export type Child = Node | string | null | undefined | false;

/** One child or several, as the controls take their content. */
export type Content = Child | readonly Child[];

/** A boolean attribute is switched on by the empty text; `undefined` leaves an attribute out. */
export type Attributes = Record<string, string | number | undefined>;

/** Builds an element. Texts become text nodes and are never read as markup. */
export function el<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  attributes: Attributes = {},
  ...children: Content[]
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  setAttributes(element, attributes);
  element.append(...present(children));
  return element;
}

/** Builds an element of a vector drawing. */
export function svg<Tag extends keyof SVGElementTagNameMap>(
  tag: Tag,
  attributes: Attributes = {},
  ...children: Content[]
): SVGElementTagNameMap[Tag] {
  const element = document.createElementNS('http://www.w3.org/2000/svg', tag);
  setAttributes(element, attributes);
  element.append(...present(children));
  return element;
}

/** Replaces what an element holds. */
export function fill(element: Element, ...children: Content[]): void {
  element.replaceChildren(...present(children));
}

/** A class attribute from names, some of which may be left out. */
export function classes(...names: (string | false | null | undefined)[]): string {
  return names.filter(Boolean).join(' ');
}

/** The value of a boolean attribute: `{ disabled: flag(busy) }`. */
export function flag(on: boolean | undefined): '' | undefined {
  return on ? '' : undefined;
}

/** Whether the element has a layout box. */
export function isShown(element: Element): boolean {
  return element.getClientRects().length > 0;
}

/** Whether the event came up through such an element, even if that has been replaced since, as by its own click. */
export function cameThrough(event: Event, selector: string): boolean {
  return event.composedPath().some((node) => node instanceof Element && node.matches(selector));
}

let lastId = 0;

/** An id that no other element of the page has. */
export function uniqueId(prefix: string): string {
  lastId += 1;
  return `${prefix}-${lastId}`;
}

/** The attributes that hold sentences. */
const WORDED = new Set(['title', 'aria-label']);

function setAttributes(element: Element, attributes: Attributes): void {
  for (const [name, value] of Object.entries(attributes)) {
    if (value !== undefined) element.setAttribute(name, WORDED.has(name) ? oneFullStop(String(value)) : String(value));
  }
}

function present(children: Content[]): (Node | string)[] {
  return children
    .flat()
    .filter((child) => child !== null && child !== undefined && child !== false)
    .map((child) => (typeof child === 'string' ? oneFullStop(child) : child));
}
