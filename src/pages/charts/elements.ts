import './card.css';
import './drawings.css';
import './rows.css';

/** An attribute that is absent, null or false is left out. */
type Attributes = Record<string, string | number | boolean | null | undefined>;
type Styled = HTMLElement | SVGElement;

const SVG_NAMESPACE = 'http://www.w3.org/2000/svg';
let lastId = 0;

function setAttributes(element: Styled, attributes: Attributes): void {
  for (const [name, value] of Object.entries(attributes)) {
    if (value === undefined || value === null || value === false) continue;
    if (name === 'style') element.style.cssText = String(value);
    else if (name === 'text') element.textContent = String(value);
    else element.setAttribute(name, String(value));
  }
}

/** A new element of a drawing, appended to `parent` when there is one. */
export function s<Tag extends keyof SVGElementTagNameMap>(
  tag: Tag,
  attributes: Attributes = {},
  parent?: Element,
): SVGElementTagNameMap[Tag] {
  const element = document.createElementNS(SVG_NAMESPACE, tag);
  setAttributes(element, attributes);
  parent?.append(element);
  return element;
}

/** A new page element. The attribute `text` is its text, and absent children are left out. */
export function h<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  attributes: Attributes = {},
  ...children: (Node | string | null | undefined | false)[]
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  setAttributes(element, attributes);
  for (const child of children) if (child) element.append(child);
  return element;
}

export function svgText(
  parent: Element,
  x: number,
  y: number,
  text: string,
  className = 'qzc-ax',
  anchor: 'start' | 'middle' | 'end' = 'start',
): SVGTextElement {
  return s('text', { x: x.toFixed(1), y: y.toFixed(1), class: className, 'text-anchor': anchor, text }, parent);
}

/** An element id that is unique in the page. */
export function nextId(prefix: string): string {
  lastId += 1;
  return `${prefix}${lastId}`;
}

/** Sets style properties, by their CSS names. */
export function paint<Target extends Styled>(element: Target, properties: Record<string, string | null>): Target {
  for (const [name, value] of Object.entries(properties)) {
    if (value !== null) element.style.setProperty(name, value);
  }
  return element;
}

export type KeyKind = 'line' | 'bar' | 'tick' | 'dash' | 'hatch' | 'outline' | 'diamond';

/** The small mark that ties a legend entry or a tooltip line to its series. */
export function colorKey(kind: KeyKind, color: string | undefined): HTMLElement {
  const key = h('i', { class: `qzc-key qzc-key-${kind}`, 'aria-hidden': 'true' });
  return paint(key, { color: color ?? 'transparent' });
}
