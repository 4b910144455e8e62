import type { IconNode } from 'lucide';
import { svg } from './el';

/** A drawing of the one icon set: `import { Ship } from 'lucide'`. Only imported drawings are bundled. */
export type Icon = IconNode;

/** A line icon in the colour of the text around it. Without a label it is decoration. */
export function icon(drawing: Icon, { size = 16, label }: { size?: number; label?: string } = {}): SVGSVGElement {
  const naming = label ? { role: 'img', 'aria-label': label } : { 'aria-hidden': 'true' };
  const element = svg('svg', { class: 'k-icon', viewBox: '0 0 24 24', width: size, height: size, ...naming });
  for (const [tag, attributes] of drawing) {
    const shape = document.createElementNS(element.namespaceURI, tag);
    for (const [name, value] of Object.entries(attributes)) shape.setAttribute(name, String(value));
    element.append(shape);
  }
  return element;
}
