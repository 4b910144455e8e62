/** How much of a long list of companies is shown, and in which form. */
import { readStored, writeStored } from '#pages/kit/storage';
import { homeButton } from '../frame/header';
import { FLEET_SHOWN } from '../models/cards';

const VIEW_KEY = 'home.fleetView.v1';

export type FleetView = 'cards' | 'list';

/** The lists that can be unfolded, each for itself. */
type FoldedList = 'fleet' | 'glance' | 'where';

const unfolded = new Set<FoldedList>();

export function fleetView(): FleetView {
  return readStored(VIEW_KEY) === 'list' ? 'list' : 'cards';
}

export function setFleetView(view: FleetView): void {
  writeStored(VIEW_KEY, view);
}

/** The first entries or, once the person has unfolded the list, all of them. */
export function shownOf<Entry>(list: FoldedList, entries: readonly Entry[]): readonly Entry[] {
  return unfolded.has(list) ? entries : entries.slice(0, FLEET_SHOWN);
}

/** Unfolds a list, or folds it again. Null when all of its entries fit. */
export function foldButton(
  list: FoldedList,
  { total, noun, small, repaint }: { total: number; noun: string; small?: boolean; repaint: () => void },
): HTMLElement | null {
  if (total <= FLEET_SHOWN) return null;
  const isOpen = unfolded.has(list);
  return homeButton(isOpen ? `Show the first ${FLEET_SHOWN}` : `Show all ${total} ${noun}`, {
    small,
    onClick() {
      if (isOpen) unfolded.delete(list);
      else unfolded.add(list);
      repaint();
    },
  });
}
