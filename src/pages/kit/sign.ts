import {
  Check,
  ChevronLeft,
  Circle,
  CircleCheck,
  CircleDashed,
  Contrast,
  Diamond,
  Minus,
  Plus,
  RotateCw,
  TriangleAlert,
  X,
} from 'lucide';
import { isKeyOf } from '#shared/values';
import type { Content } from './el';
import { icon } from './icon';

/** The signs that a label may begin with. As letters, each would come from whichever font happens to have it. */
const SIGNS = {
  '+': Plus,
  '×': X,
  '‹': ChevronLeft,
  '↻': RotateCw,
  '✓': Check,
  '⚠': TriangleAlert,
  '◈': Diamond,
  '●': CircleCheck,
  '◐': Contrast,
  '○': Circle,
  '◌': CircleDashed,
  '–': Minus,
};

/** Parts a label such as "+ Add document" into its sign, drawn as an icon, and its words. It is spoken as before. */
export function splitSign(label: Content, size: number): { sign?: SVGSVGElement; words: Content } {
  const [first, ...rest] = [label].flat();
  if (typeof first !== 'string' || first.charAt(1) !== ' ') return { words: label };
  const letter = first.charAt(0);
  if (!isKeyOf(letter, SIGNS)) return { words: label };
  return { sign: icon(SIGNS[letter], { size, label: letter }), words: [first.slice(2), ...rest] };
}
