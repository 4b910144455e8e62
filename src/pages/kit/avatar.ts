import { el, flag } from './el';
import { type Icon, icon } from './icon';
import type { Tone } from './tone';

const HUES = 8;

/** The first letters of the first two words, or a dot. */
export function initialsOf(name: string): string {
  const words = name.trim().split(/\s+/).slice(0, 2);
  const letters = words.map(([first = '']) => first);
  return letters.join('').toUpperCase() || '·';
}

interface AvatarOptions {
  size?: number;
  square?: boolean;
  /** In place of `initialsOf` the name. */
  letters?: string;
}

/** Initials on a hue that follows from the name: round for a person, `square` for a company. */
export function avatar(
  name: string,
  { size = 28, square, letters = initialsOf(name) }: AvatarOptions = {},
): HTMLElement {
  const sum = [...name].reduce((total, letter) => total + (letter.codePointAt(0) ?? 0), 0);
  const style = `--size: ${size}px; --tone: var(--series-${(sum % HUES) + 1})`;
  return el('span', { class: 'k-avatar', 'data-square': flag(square), 'aria-hidden': 'true', style }, letters);
}

/** An icon on a tinted square, to lead a row or a state. */
export function iconTile(drawing: Icon, options: { tone?: Tone; size?: number } = {}): HTMLElement {
  const { tone = 'neutral', size = 28 } = options;
  return el(
    'span',
    { class: 'k-avatar k-icon-tile', 'data-square': '', 'data-tone': tone, style: `--size: ${size}px` },
    icon(drawing, { size: size > 32 ? 20 : 16 }),
  );
}
