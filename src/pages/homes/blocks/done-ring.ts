import { el } from '#pages/kit/el';
import type { HomeTone } from './pieces';
import { ring } from './ring';

interface DoneRing {
  size: number;
  band: number;
  /** The tone of what is still open. */
  open: HomeTone;
  /** Under the count, in capitals. */
  word: string;
  /** Follows "3 of 5" when it is read aloud. */
  spoken: string;
}

/** How many of several things are done. */
export function doneRing(
  items: readonly { done: boolean }[],
  { size, band, open, word, spoken }: DoneRing,
): HTMLElement {
  const done = items.filter((item) => item.done).length;
  const count = el('b', {}, `${done}`, el('small', {}, ` of ${items.length}`));
  const tones = items.map((item) => (item.done ? 'ok' : open));
  return ring(tones, size, band, [count, el('span', {}, word)], `${done} of ${items.length} ${spoken}`);
}
