import { X } from 'lucide';
import { iconButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Content, el, fill } from '#pages/kit/el';

/** The panel beside the list, which shows one document or the profile at a time. */
export function sidePanel(onClose: () => void) {
  const element = el('aside', { class: 'tax-side', hidden: '', tabindex: -1 });

  function close(): void {
    if (element.hidden) return;
    element.hidden = true;
    fill(element);
    onClose();
  }

  function show(title: string, content: Content, action?: HTMLElement): void {
    element.hidden = false;
    element.setAttribute('aria-label', title);
    fill(element, card({ title, actions: [action, iconButton(X, 'Close', { onClick: close })] }, content));
    element.focus({ preventScroll: true });
  }

  return { element, show, close };
}
