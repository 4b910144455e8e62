/**
 * When a screen may be drawn. A field says "change" as the person leaves it, in the middle of a click or a Tab; drawn
 * at once, the screen would take away the very control that they are going to.
 */
import { runApart } from '../listeners';

interface Waiting {
  draw(): void;
  /** Waits for an act, whose control has to stay as it is until the act ends. */
  isHeld: boolean;
}

/** The newest drawing of each host. */
const waiting = new Map<HTMLElement, Waiting>();
let isPressed = false;
let isCommitting = false;
let isWatching = false;

/** Draws now, or once the click or Tab under way has landed. */
export function whenLanded(host: HTMLElement, draw: () => void): void {
  watchPresses();
  waiting.delete(host);
  if (!isPressed && !isCommitting) {
    draw();
    return;
  }
  const { isConnected, firstChild } = host;
  const drawUnlessTaken = () => {
    // Meanwhile the host may have left the page, or have been given something else to show.
    if ((host.isConnected || !isConnected) && host.firstChild === firstChild) draw();
  };
  waiting.set(host, { draw: drawUnlessTaken, isHeld: false });
  drawWaitingSoon();
}

/** Reports a field's "change". */
export function committing(report: () => void): void {
  isCommitting = true;
  try {
    report();
  } finally {
    isCommitting = false;
  }
}

/** Runs an act. A drawing from before it waits until it ends, or it would swap the busy button for a fresh one. */
export function acting(act: () => unknown): unknown {
  const earlier = [...waiting.values()];
  const answer = act();
  if (!(answer instanceof Promise)) return answer;
  for (const entry of earlier) entry.isHeld = true;
  return answer.finally(() => {
    for (const entry of earlier) entry.isHeld = false;
    drawWaitingSoon();
  });
}

function drawWaitingSoon(): void {
  setTimeout(() => {
    for (const [host, { draw, isHeld }] of waiting) {
      if (isPressed || isHeld) continue;
      waiting.delete(host);
      runApart(draw);
    }
  });
}

function watchPresses(): void {
  if (isWatching) return;
  isWatching = true;
  const press = ({ button, target }: PointerEvent) => {
    // The list of a select swallows the release.
    isPressed = button === 0 && !(target instanceof HTMLSelectElement);
  };
  const release = () => {
    if (isPressed) drawWaitingSoon();
    isPressed = false;
  };
  window.addEventListener('pointerdown', press, true);
  for (const type of ['pointerup', 'pointercancel', 'keydown']) window.addEventListener(type, release, true);
  window.addEventListener('pointermove', ({ buttons }) => buttons === 0 && release(), true);
  window.addEventListener('blur', release);
}
