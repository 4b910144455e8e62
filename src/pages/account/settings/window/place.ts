/** A room is drawn afresh after each change, and the person should find themselves where they were. */

import { scrollPlace } from '#pages/kit/redraw/places';

const CONTROLS = 'button, input, select';

function nameOf(control: Element): string {
  return control.ariaLabel ?? (control.closest('label') ?? control).textContent;
}

/** Notes the scroll position and the focused control, and answers the action that brings both back. */
export function rememberPlace(room: HTMLElement): () => void {
  const toScroll = scrollPlace(room);
  const focused = document.activeElement;
  if (!(focused instanceof HTMLElement && room.contains(focused))) return toScroll;
  const name = nameOf(focused);
  const namesakes = () => [...room.querySelectorAll<HTMLElement>(CONTROLS)].filter((each) => nameOf(each) === name);
  const index = namesakes().indexOf(focused);
  return () => {
    toScroll();
    if (document.activeElement === document.body) (namesakes()[index] ?? room).focus({ preventScroll: true });
  };
}
