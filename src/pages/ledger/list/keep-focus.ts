const FILTER_CONTROLS = '.txn-filters :is(input, button)';

function filterControls(list: HTMLElement): HTMLElement[] {
  return [...list.querySelectorAll<HTMLElement>(FILTER_CONTROLS)];
}

/** Repaints the ledger under the person's hands: the focus, and the caret of the search field, stay where they were. */
export function keepingFocus(list: HTMLElement, repaint: () => void): void {
  const focused = document.activeElement;
  if (!(focused instanceof HTMLElement && list.contains(focused))) {
    repaint();
    return;
  }
  const place = filterControls(list).indexOf(focused);
  const searchCaret = focused instanceof HTMLInputElement ? focused.selectionStart : null;
  repaint();
  const successor = focused.isConnected ? focused : filterControls(list)[place];
  successor?.focus({ preventScroll: true });
  if (successor instanceof HTMLInputElement && searchCaret !== null)
    successor.setSelectionRange(searchCaret, searchCaret);
}
