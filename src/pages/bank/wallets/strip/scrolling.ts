/** The strip scrolls sideways when it is wider than the window. */
import { ChevronLeft, ChevronRight } from 'lucide';
import { iconButton } from '#pages/kit/button';
import { el } from '#pages/kit/el';

/** Less than this is rounding, not overflow. */
const SLACK_PX = 2;
const MIN_STEP_PX = 240;

/**
 * Answers how far the strip can scroll, or 0 when a difference of at most 2 px is mere rounding.
 */
function overflowOf(strip: HTMLElement): number {
  const overflow = strip.scrollWidth - strip.clientWidth;
  return overflow > SLACK_PX ? overflow : 0;
}

/**
 * With 1000 px of tiles in a 600 px strip the overflow is 400. At scrollLeft 399 the right side
 * counts as reached, as 399 is not below 398, while the left side is open.
 */
export function updateStripShading(strip: HTMLElement): void {
  const overflow = overflowOf(strip);
  const canGoLeft = overflow > 0 && strip.scrollLeft > SLACK_PX;
  const canGoRight = overflow > 0 && strip.scrollLeft < overflow - SLACK_PX;
  strip.style.setProperty('--fade-l', canGoLeft ? '0' : '1');
  strip.style.setProperty('--fade-r', canGoRight ? '0' : '1');
  strip.parentElement?.classList.toggle('can-l', canGoLeft);
  strip.parentElement?.classList.toggle('can-r', canGoRight);
}

export function stripScroller(strip: HTMLElement): HTMLElement {
  const arrow = (direction: -1 | 1) => ({
    kind: undefined,
    title: direction < 0 ? 'Back' : 'More',
    attributes: { class: direction < 0 ? 'wallet-arrow left' : 'wallet-arrow right' },
    onClick() {
      // One press moves 80% of the visible width, so some tiles stay in sight: 800 px for a strip
      // of 1000. A strip of 200 moves 240, the minimum.
      strip.scrollBy({ left: direction * Math.max(MIN_STEP_PX, strip.clientWidth * 0.8), behavior: 'smooth' });
    },
  });
  attachStripScrolling(strip);
  return el(
    'div',
    { class: 'wallet-scroller' },
    iconButton(ChevronLeft, 'Scroll back', arrow(-1)),
    strip,
    iconButton(ChevronRight, 'Scroll on', arrow(1)),
  );
}

function attachStripScrolling(strip: HTMLElement): void {
  const onWheel = (event: WheelEvent) => {
    // The event is left to the browser when nothing overflows or the movement is mainly sideways.
    if (overflowOf(strip) === 0 || Math.abs(event.deltaY) <= Math.abs(event.deltaX)) return;
    event.preventDefault();
    strip.scrollBy({ left: event.deltaY });
  };
  // The listener must not be passive, or preventDefault would be ignored and the page would scroll
  // too.
  strip.addEventListener('wheel', onWheel, { passive: false });
  strip.addEventListener('scroll', () => updateStripShading(strip), { passive: true });
  // Watches the strip's own size, which new tiles need not change; refreshWalletStripDom therefore
  // updates the shading itself. Once the strip has left the document, the next call ends the
  // observer.
  const observer = new ResizeObserver(() => (strip.isConnected ? updateStripShading(strip) : observer.disconnect()));
  observer.observe(strip);
}
