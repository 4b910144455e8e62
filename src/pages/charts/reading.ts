/** What the keyboard reads in a chart or a grid goes on when that is drawn anew. */

/** A drawing that is read place by place, or at -1 while nothing is read. */
export interface Reader {
  place(): number;
  readAt(place: number): void;
}

const readers = new WeakMap<Element, Reader>();

export function readBy(drawing: Element, reader: Reader): void {
  readers.set(drawing, reader);
}

/**
 * Notes the drawing or the grid's cell that has the focus, and answers the action that reads on in its successor. Charts are
 * drawn once they are in place, at the end of `sizedTogether`, so that action comes after it.
 */
export function readingPlace(): () => void {
  const focused = document.activeElement;
  const name = focused && nameOf(focused);
  const place = (focused && readers.get(focused)?.place()) ?? -1;
  return () => {
    // Meanwhile the person may have gone elsewhere.
    if (!name || document.activeElement !== document.body) return;
    const alike = document.querySelectorAll<HTMLElement | SVGElement>('svg[tabindex], td[tabindex]');
    const successor = [...alike].find((element) => nameOf(element) === name);
    successor?.focus({ preventScroll: true });
    if (successor && place >= 0) readers.get(successor)?.readAt(place);
  };
}

/** Without the figures, which the news may have changed: a drawing's name gives them after its title. */
function nameOf(element: Element): string | null {
  const card = element.closest('section')?.ariaLabel;
  if (element instanceof SVGSVGElement) return `${card} · ${element.ariaLabel?.split(/[.:]/, 1)[0]}`;
  if (!(element instanceof HTMLTableCellElement)) return null;
  return `${card} · ${element.closest('tr')?.querySelector('th')?.textContent} · ${element.cellIndex}`;
}
