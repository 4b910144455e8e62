/** Holding a tab to arrange the tabs, and dragging it to its new place. */
import type { ModuleDefinition } from '#pages/navigation/modules';
import { arrangingPerson, isArranging, moveTab, repaint, setArranging } from './state';

const HOLD_MS = 500;
const HOLD_SLACK_PX = 6;

let dragging = false;
let swallowClick = false;

export function isDragging(): boolean {
  return dragging;
}

/** Whether a click is only the end of a hold or a drag. */
export function isClickSwallowed(): boolean {
  return swallowClick;
}

/**
 * While arranging, a press starts the drag at once; otherwise the pointer must stay down and
 * nearly still for `HOLD_MS`. Without a signed-in person there is nowhere to keep an order, so
 * nothing starts.
 */
export function holdToArrange(press: PointerEvent, tabs: readonly ModuleDefinition[], id: string): void {
  if (press.button !== 0 || dragging || !arrangingPerson()) return;
  if (isArranging()) {
    startDrag(tabs, id, press.pointerId, press.clientY);
    return;
  }
  // One abort ends the wait as a whole: it removes the window listeners and clears the timer.
  const hold = new AbortController();
  const listening = { signal: hold.signal };
  // The pointer may drift within the slack during the hold. Starting the drag from its last height
  // keeps the row from jumping.
  let lastY = press.clientY;
  const timer = setTimeout(() => {
    hold.abort();
    setArranging(true, 'Arrange tabs: drag the tab, or use Option and the arrow keys. Done or Escape ends it.');
    startDrag(tabs, id, press.pointerId, lastY);
  }, HOLD_MS);
  hold.signal.addEventListener('abort', () => clearTimeout(timer));
  const onMove = ({ clientX, clientY }: PointerEvent) => {
    lastY = clientY;
    if (Math.hypot(clientX - press.clientX, clientY - press.clientY) > HOLD_SLACK_PX) hold.abort();
  };
  window.addEventListener('pointermove', onMove, listening);
  for (const type of ['pointerup', 'pointercancel']) window.addEventListener(type, () => hold.abort(), listening);
}

function startDrag(tabs: readonly ModuleDefinition[], id: string, pointerId: number, startY: number): void {
  // Rows and tabs are matched by position, so the rows on the page must be in the same order as
  // `tabs`.
  const rows = [...document.querySelectorAll<HTMLElement>('#tc-nav .tcn-tab')];
  const from = tabs.findIndex((tab) => tab.id === id);
  const row = rows[from];
  if (!row) return;
  // Measured once, before any row is shifted, because a bounding rectangle includes the
  // translation.
  const middles = rows.map(middleOf);
  const [startMiddle, step] = [middleOf(row), row.offsetHeight];
  const drag = new AbortController();
  let to = from;

  function onDragMove(event: PointerEvent): void {
    if (event.pointerId !== pointerId) return;
    const distance = event.clientY - startY;
    // Counts the other rows whose middle lies above the dragged one's. With middles at 20, 60, 100
    // and 140, dragging row 1 down by 50 gives 110; rows 0 and 2 lie above it, so `to` is 2.
    to = middles.filter((middle, place) => place !== from && middle < startMiddle + distance).length;
    rows.forEach((other, place) => {
      other.style.translate = `0 ${place === from ? distance : step * shiftOf(place, from, to)}px`;
    });
  }

  function onDragEnd(event: PointerEvent): void {
    if (event.pointerId !== pointerId) return;
    // Also drops the other end listeners, so the lost capture that follows a release does not end
    // the drag twice.
    drag.abort();
    dragging = false;
    // The browser sends the click after the release, so the flag must outlive this handler.
    setTimeout(() => {
      swallowClick = false;
    }, 0);
    // A tab dropped where it started is not moved, but a repaint is still needed to clear the
    // shifted rows.
    if (!moveTab(tabs, id, to)) repaint();
  }

  row.setPointerCapture(pointerId);
  dragging = true;
  swallowClick = true;
  row.classList.add('dragged');
  row.setAttribute('aria-grabbed', 'true');
  row.addEventListener('pointermove', onDragMove, { signal: drag.signal });
  for (const type of ['pointerup', 'pointercancel', 'lostpointercapture'] as const) {
    window.addEventListener(
      type,
      (event) => {
        if (type !== 'lostpointercapture' || event.target === row) onDragEnd(event);
      },
      { signal: drag.signal },
    );
  }
}

function middleOf(row: HTMLElement): number {
  const { top, height } = row.getBoundingClientRect();
  return top + height / 2;
}

/** Which way a row gives way to the dragged one. */
function shiftOf(place: number, from: number, to: number): number {
  // Dragging from place 1 to 3 moves rows 2 and 3 up by one step; from 3 to 1, rows 1 and 2 move
  // down.
  if (place > from && place <= to) return -1;
  return place < from && place >= to ? 1 : 0;
}
