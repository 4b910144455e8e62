/** A height in pixels, or `fill` to take the host's. */
export type Height = number | 'fill';

/** The width at which a host is drawn until it is laid out. */
export const DEFAULT_WIDTH = 560;

const watchers = new WeakMap<HTMLElement, ResizeObserver>();

const sizeOf = (host: HTMLElement) => `${Math.floor(host.clientWidth)}×${Math.floor(host.clientHeight)}`;

/** Draws at the host's width now, and again whenever its size changes, until something else is put in it. */
export function sized(host: HTMLElement, draw: (width: number) => void): void {
  stopSizing(host);
  let drawnSize = '';
  let wasInPage = host.isConnected;

  const redraw = () => {
    const hadFocus = host.contains(document.activeElement);
    draw(Math.floor(host.clientWidth) || DEFAULT_WIDTH);
    // Measured afterwards, because the drawing itself may have given the host its height.
    drawnSize = sizeOf(host);
    if (hadFocus) host.querySelector<SVGElement | HTMLElement>('[tabindex="0"]')?.focus({ preventScroll: true });
  };
  const watcher = new ResizeObserver(() => {
    if (wasInPage && !host.isConnected) return stopSizing(host);
    wasInPage = host.isConnected;
    if (host.clientWidth > 0 && sizeOf(host) !== drawnSize) redraw();
  });

  redraw();
  watchers.set(host, watcher);
  watcher.observe(host);
}

/** Keeps an earlier chart from drawing itself over what the host shows next. */
export function stopSizing(host: HTMLElement): void {
  watchers.get(host)?.disconnect();
  watchers.delete(host);
}

export function heightOf(host: HTMLElement, height: Height | undefined, fallback: number, min = 96): number {
  if (height !== 'fill') return height ?? fallback;
  const room = Math.floor(host.clientHeight) - 4;
  return Math.max(min, room > 0 ? room : fallback);
}
