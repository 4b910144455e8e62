import { isPickKey, stepIndex, takeKey } from '#pages/charts/keys';
import { readBy } from '#pages/charts/reading';
import { onPointer, posIn, posOf, type TooltipRow } from '#pages/charts/tooltip';
import type { Plot } from './plot';

/** One period of a bar chart: its part of the drawing and its tooltip. */
export type ChartSlot = { group: SVGGElement; head: string; rows: TooltipRow[] };

/** Lets the pointer and the step keys read the slots of a bar chart. `onPick` is Enter or Space on the current one. */
export function readSlots(plot: Plot, slots: readonly ChartSlot[], onPick?: (index: number) => void): void {
  const { svg, card, tip } = plot;
  let current = -1;

  const moveTo = (index: number) => {
    slots[current]?.group.classList.remove('qzc-current');
    current = index;
    const slot = slots[index];
    if (!slot) return tip.hide();
    slot.group.classList.add('qzc-current');
    const { x, y } = posOf(card, slot.group);
    tip.show(x, y, slot.head, slot.rows);
  };

  for (const slot of slots) {
    onPointer(slot.group, (event) => {
      const { x, y } = posIn(card, event);
      tip.show(x, y, slot.head, slot.rows);
    });
    slot.group.addEventListener('pointerleave', tip.hide);
  }
  readBy(svg, { place: () => current, readAt: moveTo });
  svg.addEventListener('blur', () => moveTo(-1));
  svg.addEventListener('keydown', (event) => {
    const next = stepIndex(event.key, current, slots.length);
    if (next !== null) {
      takeKey(event);
      moveTo(next);
    } else if (onPick && isPickKey(event)) {
      takeKey(event);
      if (current >= 0) onPick(current);
    } else if (event.key === 'Escape') {
      tip.hide();
    }
  });
}
