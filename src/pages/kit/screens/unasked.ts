/** For drawings that the person did not ask for. */
import { whenLanded } from './timing';

/**
 * Lets a click under way land first, and leaves the drawing out while a field of the page holds typed text: the person's
 * own next step draws what was read meanwhile. What is typed inside `data-lasting`, a form that every drawing takes over as
 * it stands, holds none back: such a form may stay open for hours.
 */
export function sparingTypedText(page: HTMLElement, draw: () => void): () => void {
  const typedIn = new WeakSet<Element>();
  const note = ({ target }: Event) => {
    if (target instanceof Element && !target.closest('[data-lasting]')) typedIn.add(target);
  };
  page.addEventListener('input', note, { capture: true });
  const fields = () =>
    page.querySelectorAll<HTMLInputElement>('textarea, input:not([type="checkbox"], [type="radio"])');
  const holdsTypedText = () => [...fields()].some((field) => typedIn.has(field) && field.value !== '');
  return () => whenLanded(page, () => holdsTypedText() || draw());
}
