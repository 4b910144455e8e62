/** The aside beside the board, which shows one bill or one request. */
import { type Content, fill } from '#pages/kit/el';
import { freePreview } from './preview';
import { type Mode, type Screen, takeTurn } from './screen';

/** Gives the aside to something new. The bill that was there, and any read of it, is dropped. */
export function showInAside(screen: Screen, ...content: Content[]): void {
  freePreview(screen);
  screen.open = null;
  screen.drawnRequest = null;
  screen.turns.bill += 1;
  screen.slots.aside.hidden = content.length === 0;
  refill(screen, screen.slots.aside, ...content);
}

/** A step's button goes once the step is taken; the keyboard then stays in the aside. */
export function refill({ slots }: Screen, host: HTMLElement, ...content: Content[]): void {
  const focused = document.activeElement;
  const hadFocus = focused instanceof HTMLElement && host.contains(focused);
  fill(host, ...content);
  if (hadFocus) (focused.isConnected ? focused : slots.aside).focus({ preventScroll: true });
}

export function hideAside(screen: Screen): void {
  showInAside(screen);
}

export function closeAside(screen: Screen): void {
  const { selected } = screen.mode === 'bills' ? screen.bills : screen.requests;
  screen.bills.selected = null;
  screen.requests.selected = null;
  hideAside(screen);
  screen.paintMain();
  screen.slots.list
    .querySelector<HTMLElement>(`[data-key="${CSS.escape(selected ?? '')}"]`)
    ?.focus({ preventScroll: true });
}

/** Also drops the answer that the list before still waits for, which would take the aside. */
export function setMode(screen: Screen, mode: Mode): void {
  if (mode !== screen.mode) {
    hideAside(screen);
    takeTurn(screen, 'list');
  }
  screen.mode = mode;
}
