import type { Slot } from '#shared/chart-series/categories';

const SERIES_SLOTS = [2, 3, 4, 5, 6, 7] as const;

export type { Slot };

/** The colours that belong to a meaning and not to a series. */
export const COLORS = {
  in: 'var(--qz-c-in)',
  out: 'var(--qz-c-out)',
  ref: 'var(--qz-ref)',
  ink: 'var(--qz-ink)',
  label: 'var(--qz-label)',
} as const;

export function slotColor(slot: Slot | null | undefined): string {
  if (slot === 'total') return 'var(--qz-c-total)';
  return SERIES_SLOTS.some((known) => known === slot) ? `var(--qz-c${slot})` : 'var(--qz-c-other)';
}

/** The colour of a budget group, which is never the total's. */
export function groupColor(slot: number | null | undefined): string {
  return slotColor(slot ?? 'other');
}

/** A colour for each key by its place in the list, so that a series keeps it whichever others are drawn. */
export function fixedSlots(keys: readonly string[]): Map<string, Slot> {
  return new Map(keys.map((key, place) => [key, SERIES_SLOTS[place] ?? 'other']));
}
