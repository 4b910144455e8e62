import { runApart } from '#pages/kit/listeners';
import { readingPlace } from './reading';

/** A height in pixels, or `fill` to take the host's. */
export type Height = number | 'fill';

/** The width at which a host is drawn until it is laid out. */
export const DEFAULT_WIDTH = 560;

type Draw = (width: number) => void;

const watchers = new WeakMap<HTMLElement, ResizeObserver>();
let waiting: Map<HTMLElement, Draw> | null = null;

const sizeOf = (host: HTMLElement, width = host.clientWidth) => `${Math.floor(width)}×${Math.floor(host.clientHeight)}`;
const widthOf = (host: HTMLElement) => Math.floor(host.clientWidth) || DEFAULT_WIDTH;

/** Draws at the host's width now, and again whenever its size changes, until something else is put in it. */
export function sized(host: HTMLElement, draw: Draw): void {
  stopSizing(host);
  if (waiting) waiting.set(host, draw);
  else drawAll(new Map([[host, draw]]));
}

/**
 * Runs work that draws several charts. They are drawn once it has put them all in place: measuring one after the change
 * of another would lay the whole page out for each. What the keyboard reads in one of them, it reads on.
 */
export function sizedTogether(work: () => void): void {
  const [outer, charts] = [waiting, new Map<HTMLElement, Draw>()];
  const readOn = readingPlace();
  waiting = charts;
  try {
    work();
  } finally {
    waiting = outer;
  }
  drawAll(charts);
  readOn();
}

function drawAll(charts: ReadonlyMap<HTMLElement, Draw>): void {
  const measured = [...charts].map(([host, draw]) => ({ host, draw, width: widthOf(host) }));
  // A chart that fails leaves the others drawn.
  for (const { host, draw, width } of measured) runApart(() => keepingFocus(host, () => draw(width)));
  for (const { host, draw, width } of measured) watch(host, draw, width);
}

function keepingFocus(host: HTMLElement, draw: () => void): void {
  const hadFocus = host.contains(document.activeElement);
  const readOn = readingPlace();
  draw();
  readOn();
  if (!hadFocus || document.activeElement !== document.body) return;
  host.querySelector<SVGElement | HTMLElement>('[tabindex="0"]')?.focus({ preventScroll: true });
}

function watch(host: HTMLElement, draw: Draw, width: number): void {
  // The drawing may have given the host its height. The charts after it may have narrowed the page by a scrollbar.
  let drawnSize = sizeOf(host, width);
  let wasInPage = host.isConnected;
  const watcher = new ResizeObserver(() => {
    if (wasInPage && !host.isConnected) return stopSizing(host);
    wasInPage = host.isConnected;
    if (host.clientWidth === 0 || sizeOf(host) === drawnSize) return;
    keepingFocus(host, () => draw(widthOf(host)));
    drawnSize = sizeOf(host);
  });
  watchers.set(host, watcher);
  watcher.observe(host);
}

/** Keeps an earlier chart from drawing itself over what the host shows next. */
export function stopSizing(host: HTMLElement): void {
  waiting?.delete(host);
  watchers.get(host)?.disconnect();
  watchers.delete(host);
}

export function heightOf(host: HTMLElement, height: Height | undefined, fallback: number, min = 96): number {
  if (height !== 'fill') return height ?? fallback;
  const room = Math.floor(host.clientHeight) - 4;
  return Math.max(min, room > 0 ? room : fallback);
}
