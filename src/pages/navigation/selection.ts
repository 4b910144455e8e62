/** The managed client that the screens act on. The main panel sets it from the route. */
import { listeners } from '#pages/kit/listeners';

let selected: number | null = null;
const selectionListeners = listeners<[id: number | null]>();

export const onSelectedChange = selectionListeners.add;

export function getSelectedManagedClient(): number | null {
  return selected;
}

export function setSelectedManagedClient(id: number | null): void {
  if (id === selected) return;
  selected = id;
  selectionListeners.tell(id);
}
