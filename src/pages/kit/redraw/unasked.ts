/** For drawings that the person did not ask for. */
import { whenLanded } from './timing';

const FIELD = 'textarea, input:not([type="checkbox"], [type="radio"])';

/**
 * Tells whether a field of the page holds something that was typed since. What is typed inside `data-lasting`, a form that every
 * drawing takes over as it stands, doesn't count: such a form may stay open for hours.
 */
export function typedTextIn(page: HTMLElement, signal?: AbortSignal): () => boolean {
  const typedIn = new WeakSet<Element>();
  const note = ({ target }: Event) => {
    if (target instanceof Element && !target.closest('[data-lasting]')) typedIn.add(target);
  };
  page.addEventListener('input', note, { capture: true, signal });
  const fields = () => [...page.querySelectorAll<HTMLInputElement>(FIELD)];
  return () => fields().some((field) => typedIn.has(field) && field.value !== '');
}

/**
 * Lets a click under way land first, and leaves the drawing out while a field of the page holds typed text: the person's
 * own next step draws what was read meanwhile.
 */
export function sparingTypedText(page: HTMLElement, draw: () => void): () => void {
  const holdsTypedText = typedTextIn(page);
  return () => whenLanded(page, () => holdsTypedText() || draw());
}
