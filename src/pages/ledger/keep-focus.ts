/**
 * Repaints a part of the ledger under the person's hands. When the focused control is replaced, the one of `controls`
 * that takes its place gets the focus, and the caret of a field stays where it was.
 */
export function keepingFocus(part: HTMLElement, controls: string, repaint: () => void): void {
  const focused = document.activeElement;
  if (!(focused instanceof HTMLElement && part.contains(focused))) {
    repaint();
    return;
  }
  const inOrder = () => [...part.querySelectorAll<HTMLElement>(controls)];
  const place = inOrder().indexOf(focused);
  const caret = focused instanceof HTMLInputElement ? focused.selectionStart : null;
  repaint();
  const successor = focused.isConnected ? focused : inOrder()[place];
  successor?.focus({ preventScroll: true });
  if (successor instanceof HTMLInputElement && caret !== null) successor.setSelectionRange(caret, caret);
}
