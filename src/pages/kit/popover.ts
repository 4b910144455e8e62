import { type Attributes, type Content, classes, el } from './el';
import { swallow } from './keys';
import { openersPlace } from './redraw/places';

const GAP = 6;
const EDGE = 8;

/** The control a popover hangs from, or the point of a right click. */
export type Anchor = HTMLElement | { x: number; y: number };

export interface PopoverOptions {
  label: string;
  /** Which edge lines up with the anchor's; "start" unless given. */
  align?: 'start' | 'end';
  onClose?: () => void;
  attributes?: Attributes;
}

export interface Popover {
  element: HTMLElement;
  signal: AbortSignal;
  close(): void;
}

let open: { anchor: Anchor; popover: Popover } | null = null;

export function isPopoverOpen(anchor?: Anchor): boolean {
  return open !== null && (anchor === undefined || open.anchor === anchor);
}

export function closePopover(): void {
  open?.popover.close();
}

/** For a part of the window that is taken down. What hangs from a control elsewhere, as from the sidebar's, stays. */
export function closePopoverOf(part: Element): void {
  const anchor = open?.anchor;
  if (!(anchor instanceof HTMLElement) || !anchor.isConnected || part.contains(anchor)) closePopover();
}

/** A light layer by its anchor. One is open at a time; Escape or a press outside closes it. */
export function openPopover(anchor: Anchor, content: Content, options: PopoverOptions): Popover {
  closePopover();
  const control = anchor instanceof HTMLElement ? anchor : null;
  const returnFocus = openersPlace();
  const names = classes('k-popover', options.attributes?.class?.toString());
  const element = el(
    'div',
    {
      role: 'dialog',
      'aria-label': options.label,
      tabindex: -1,
      ...options.attributes,
      class: names,
      popover: 'manual',
    },
    content,
  );
  const life = new AbortController();
  const close = () => {
    if (life.signal.aborted) return;
    life.abort();
    open = null;
    const hadFocus = element.contains(document.activeElement);
    element.remove();
    control?.setAttribute('aria-expanded', 'false');
    if (hadFocus) returnFocus();
    options.onClose?.();
  };
  const popover = { element, signal: life.signal, close };
  open = { anchor, popover };

  // Inside a dialog it has to be part of the dialog, or Tab and screen readers could not reach it.
  (control?.closest('[aria-modal="true"]') ?? document.body).append(element);
  element.showPopover();
  control?.setAttribute('aria-expanded', 'true');
  keepPlaced(popover, anchor, options.align);
  closeOnLeaving(popover, control);
  element.focus();
  return popover;
}

function keepPlaced({ element, signal }: Popover, anchor: Anchor, align: PopoverOptions['align']): void {
  const isControl = anchor instanceof HTMLElement;
  const box = isControl ? anchor.getBoundingClientRect() : new DOMRect(anchor.x, anchor.y);
  const place = () => {
    const { offsetWidth: width, offsetHeight: height } = element;
    const lowest = innerHeight - EDGE - height;
    const below = isControl ? box.bottom + GAP : box.bottom;
    const above = box.top - GAP;
    const isAbove = isControl && below > lowest && above - height >= EDGE;
    const left = Math.min(align === 'end' ? box.right - width : box.left, innerWidth - EDGE - width);
    // It grows away from its control, so that an entry which arrives late moves none from under the pointer.
    element.style.top = isAbove ? 'auto' : `${Math.max(EDGE, Math.min(below, lowest))}px`;
    element.style.bottom = isAbove ? `${innerHeight - above}px` : 'auto';
    element.style.left = `${Math.max(EDGE, left)}px`;
  };
  place();
  const observer = new ResizeObserver(place);
  observer.observe(element);
  signal.addEventListener('abort', () => observer.disconnect());
}

function closeOnLeaving({ element, signal, close }: Popover, control: HTMLElement | null): void {
  const isOutside = ({ target }: Event) =>
    !(target instanceof Node && (element.contains(target) || control?.contains(target)));
  const onOutside = (event: Event) => {
    if (isOutside(event)) close();
  };
  const onKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    swallow(event);
    close();
  };
  const listening = { capture: true, signal };
  window.addEventListener('keydown', onKey, listening);
  for (const type of ['pointerdown', 'focusin', 'wheel']) window.addEventListener(type, onOutside, listening);
  window.addEventListener('resize', close, { signal });
}
