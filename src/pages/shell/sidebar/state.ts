/** The sidebar's modes and the person's order, with every change that can be made to them. */
import { getStatus } from '#pages/account/identity';
import { el } from '#pages/kit/el';
import { listeners } from '#pages/kit/listeners';
import type { ModuleDefinition } from '#pages/navigation/modules';
import { clamp } from '#shared/values';
import { loadOrder, loadTabOrder, movedTo, moveInOrder, type OrderRecord, saveOrder, saveTabOrder } from './order';

const SPEAK_AFTER_MS = 30;

let editing = false;
let arranging = false;
/**
 * Stays undefined until the first `getOrder`, which reads storage once. Later changes build on
 * this copy.
 */
let order: OrderRecord | undefined;
const changeListeners = listeners();

export const onNavChange = changeListeners.add;
export const repaint = changeListeners.tell;

export function isEditing(): boolean {
  return editing;
}

export function setEditing(on: boolean): void {
  editing = on;
  document.body.classList.toggle('tcn-editing', on);
  repaint();
}

export function isArranging(): boolean {
  return arranging;
}

export function setArranging(
  on: boolean,
  spoken = 'Arrange tabs: drag a tab, or use Option and the arrow keys. Done or Escape ends it.',
): void {
  // Setting the same mode again would otherwise repeat the announcement and the repaint.
  if (on === arranging) return;
  arranging = on;
  document.body.classList.toggle('tcn-arranging', on);
  if (on) announce(spoken);
  repaint();
}

export function getOrder(): OrderRecord {
  order ??= loadOrder();
  return order;
}

export function changeOrder(change: Partial<OrderRecord>): void {
  // The merge is shallow: a `levels` or `hidden` in the change replaces the whole record, so
  // callers spread the old one into it first.
  order = { ...getOrder(), ...change };
  saveOrder(order);
  repaint();
}

export function moveCompany(level: string, siblings: readonly number[], id: number, to: number): void {
  const from = siblings.indexOf(id);
  // The target is clamped before it is compared, so moving the last of three companies to place 3
  // becomes place 2 and changes nothing.
  if (from < 0 || from === clamp(to, 0, siblings.length - 1)) return;
  // The view switches to 'mine' because the other views ignore the saved levels, and the move
  // would not show.
  changeOrder({ levels: { ...getOrder().levels, [level]: movedTo(siblings, id, to) }, view: 'mine' });
}

export function toggleHidden(key: string, id: string): void {
  const { hidden } = getOrder();
  const before = hidden[key] ?? [];
  const after = before.includes(id) ? before.filter((other) => other !== id) : [...before, id];
  changeOrder({ hidden: { ...hidden, [key]: after } });
}

/** Whose order of tabs is in use. Nobody signed in, no order. */
export function arrangingPerson(): string | null {
  return getStatus()?.person?.uid.toLowerCase() ?? null;
}

export function savedTabOrder(): string[] | null {
  // Read anew on each call, unlike `order`, because the person signed in can change.
  return loadTabOrder(arrangingPerson());
}

/** Answers whether the tab moved. */
export function moveTab(tabs: readonly ModuleDefinition[], id: string, to: number): boolean {
  const ids = tabs.map((tab) => tab.id);
  const from = ids.indexOf(id);
  const place = clamp(to, 0, ids.length - 1);
  const person = arrangingPerson();
  if (from < 0 || from === place || !person) return false;
  // `ids` holds just the tabs on screen, while the saved order may also name tabs that this
  // company lacks, so the move is worked into the saved order instead of replacing it.
  saveTabOrder(person, moveInOrder(savedTabOrder(), ids, id, place));
  announce(`${tabs[from]?.title} moved to place ${place + 1} of ${ids.length}`);
  repaint();
  return true;
}

export function resetTabs(): void {
  const person = arrangingPerson();
  if (person) saveTabOrder(person, []);
  announce('Tabs back in Tolvik’s order');
  repaint();
}

/** The region is emptied first, so that a repeated sentence is spoken again. */
function announce(text: string): void {
  const region =
    document.getElementById('tcn-live') ??
    document.body.appendChild(el('div', { id: 'tcn-live', class: 'sr-only', role: 'status', 'aria-live': 'polite' }));
  region.textContent = '';
  // A pending timer is not cancelled by a later announcement. Each one replaces the region's whole
  // content, so the last sentence stands.
  setTimeout(() => region.replaceChildren(text), SPEAK_AFTER_MS);
}
