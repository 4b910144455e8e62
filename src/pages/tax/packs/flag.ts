import { FileText, Flag, Globe } from 'lucide';
import { el } from '#pages/kit/el';
import { icon } from '#pages/kit/icon';
import { flagOf, isCountryCode } from './words';

let drawsFlags: boolean | undefined;

/** A system without an emoji font draws a flag as two empty boxes, twice as wide as one of its letters. */
function systemDrawsFlags(): boolean {
  const context = el('canvas').getContext('2d');
  const [letter = ''] = flagOf('MT');
  return context !== null && context.measureText(flagOf('MT')).width < context.measureText(letter).width * 1.9;
}

/** A country's flag, or a page for a document of no country. */
export function flagMark(country: string | null): HTMLElement {
  drawsFlags ??= systemDrawsFlags();
  const emoji = country ? flagOf(country) : '📄';
  const drawing = !country ? FileText : country !== 'XX' && isCountryCode(country) ? Flag : Globe;
  const attributes = { class: 'tax-flag', 'aria-hidden': 'true' };
  return el('span', attributes, drawsFlags ? emoji : icon(drawing));
}
