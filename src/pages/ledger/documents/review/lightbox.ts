/** A document's picture or PDF, as large as the window. */
import { Minus, Plus, X } from 'lucide';
import { button, iconButton } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { openSheet } from '#pages/kit/sheets';
import { clamp } from '#shared/values';
import './review.css';

const SMALLEST_SCALE = 0.25;
const LARGEST_SCALE = 6;
const BUTTON_STEP = 0.25;
const WHEEL_STEP = 0.2;

/**
 * Puts the picture into `area` and returns the buttons for the toolbar. The wheel, a click and the
 * buttons all go through `zoomTo`, so the scale and the styles cannot drift apart.
 */
function zoomable(source: string, area: HTMLElement): HTMLElement[] {
  const image = el('img', { src: source, alt: 'invoice document' });
  /** Null while the picture is fitted to the window. */
  let scale: number | null = null;
  function zoomTo(wanted: number | null): void {
    // At 0.25 a further step out changes nothing, and neither does a step in at 6.
    scale = wanted === null ? null : clamp(wanted, SMALLEST_SCALE, LARGEST_SCALE);
    image.classList.toggle('scaled', scale !== null);
    // The scale is of the picture's own width: 2000 pixels at 0.5 give 1000px. The empty string
    // removes the inline width, so the style sheet fits the picture again.
    image.style.width = scale === null ? '' : `${image.naturalWidth * scale}px`;
  }
  // From the fitted state the steps start at 1, whatever size the picture has on screen: one press
  // on plus gives 1.25.
  const zoomBy = (step: number) => zoomTo((scale ?? 1) + step);
  const onWheel = (event: WheelEvent) => {
    event.preventDefault();
    // A sideways scroll has a `deltaY` of 0 and would otherwise count as zooming out.
    if (event.deltaY !== 0) zoomBy(event.deltaY < 0 ? WHEEL_STEP : -WHEEL_STEP);
  };
  image.addEventListener('click', () => zoomTo(scale === null ? 1 : null));
  // `preventDefault` in `onWheel` has an effect only in a listener that is not passive.
  area.addEventListener('wheel', onWheel, { passive: false });
  area.append(image);
  return [
    iconButton(Minus, 'Zoom out', { onClick: () => zoomBy(-BUTTON_STEP) }),
    button('Fit', { kind: 'quiet', onClick: () => zoomTo(null) }),
    iconButton(Plus, 'Zoom in', { onClick: () => zoomBy(BUTTON_STEP) }),
  ];
}

export function openDocLightbox(source: string, kind: 'pdf' | 'image'): void {
  // `sheet` is declared further down. That works because `close` first runs on a click, after
  // `openSheet` has returned.
  const close = () => sheet.close();
  const area = el('div', { class: 'lightbox-area' });
  const zoomButtons = kind === 'image' && zoomable(source, area);
  if (kind === 'pdf') area.append(el('iframe', { src: source, title: 'document' }));
  const tools = el('div', { class: 'lightbox-tools' }, zoomButtons, iconButton(X, 'Close (Esc)', { onClick: close }));
  const card = el('div', { class: 'lightbox' }, tools, area);
  // Only clicks on the bare surroundings close the sheet. One on the picture or a button has
  // another target, though it bubbles up to here.
  card.addEventListener('click', ({ target }) => {
    if (target === card || target === area) close();
  });
  const sheet = openSheet({ card, label: 'Document' });
}
