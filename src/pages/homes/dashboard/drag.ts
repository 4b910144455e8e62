/** Arranging the grid by the pointer: a long press begins the edit, and widgets are dragged to their place. */
import { delay } from '#pages/kit/lifetime';
import type { LayoutEditor } from './editor';

/** By which a widget from the shelf is told from anything else that is dragged over the page. */
const WIDGET_DATA = 'application/x-tolvik-widget';

const LONG_PRESS_MS = 500;
const STILL_PX = 8;
const HELD_AT = { x: 24, y: 16 };

interface Spot {
  cell: HTMLElement | null;
  slot: HTMLElement | null;
  /** The pointer is over the cell's right half. */
  isAfter: boolean;
}

function closest(target: EventTarget | null, selector: string): HTMLElement | null {
  return target instanceof Element ? target.closest<HTMLElement>(selector) : null;
}

export function carryWidget(event: DragEvent, id: string): void {
  if (!event.dataTransfer) return;
  event.dataTransfer.setData(WIDGET_DATA, id);
  event.dataTransfer.setData('text/plain', id);
  event.dataTransfer.effectAllowed = 'copy';
}

function spotUnder({ target, clientX }: DragEvent): Spot {
  const cell = closest(target, '.db-cell');
  const box = cell?.getBoundingClientRect();
  return {
    cell,
    slot: closest(target, '.db-slot'),
    isAfter: box !== undefined && clientX >= box.left + box.width / 2,
  };
}

/** Lets widgets be dragged over the grid. `isDragging` holds until the drag has ended, and then `onEnd` runs. */
export function wireDragging(
  grid: HTMLElement,
  editor: LayoutEditor,
  signal: AbortSignal,
  onEnd: () => void,
): { isDragging(): boolean } {
  let moving: string | null = null;

  function mark(spot?: Spot): void {
    for (const marked of grid.querySelectorAll('[data-drop]')) marked.removeAttribute('data-drop');
    if (spot?.slot) spot.slot.dataset.drop = 'here';
    else if (spot?.cell && spot.cell.dataset.widget !== moving) {
      spot.cell.dataset.drop = spot.isAfter ? 'after' : 'before';
    }
  }

  function onStart(event: DragEvent): void {
    const cell = closest(event.target, '.db-handle') && closest(event.target, '.db-cell');
    if (!cell || !event.dataTransfer) return;
    moving = cell.dataset.widget ?? null;
    event.dataTransfer.setData('text/plain', moving ?? '');
    event.dataTransfer.effectAllowed = 'move';
    event.dataTransfer.setDragImage(cell, HELD_AT.x, HELD_AT.y);
  }

  function onOver(event: DragEvent): void {
    const isFromShelf = event.dataTransfer?.types.includes(WIDGET_DATA);
    if (!event.dataTransfer || !(isFromShelf || moving)) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = isFromShelf ? 'copy' : 'move';
    mark(spotUnder(event));
  }

  function onDrop(event: DragEvent): void {
    const added = event.dataTransfer?.getData(WIDGET_DATA);
    if (!added && !moving) return;
    event.preventDefault();
    const { cell, slot, isAfter } = spotUnder(event);
    const place = cell ? editor.indexOf(cell.dataset.widget ?? '') + Number(isAfter) : editor.layout.length;
    mark();
    if (added) editor.add(added, place);
    else if (moving && (cell || slot)) editor.move(moving, place);
  }

  grid.addEventListener('dragstart', onStart, { signal });
  grid.addEventListener('dragover', onOver, { signal });
  grid.addEventListener('dragleave', ({ relatedTarget }) => closest(relatedTarget, '.db-grid') !== grid && mark(), {
    signal,
  });
  grid.addEventListener('drop', onDrop, { signal });
  document.addEventListener(
    'dragend',
    () => {
      moving = null;
      mark();
      onEnd();
    },
    { signal },
  );
  return { isDragging: () => moving !== null };
}

/** Runs the action when the primary button is held still, and keeps the release from pressing what is under it. */
export function onLongPress(grid: HTMLElement, signal: AbortSignal, isWanted: () => boolean, action: () => void): void {
  let press: AbortController | undefined;
  const stop = () => press?.abort();

  function onDown({ button, target, clientX, clientY }: PointerEvent): void {
    stop();
    if (button !== 0 || closest(target, 'input, select, textarea') || !isWanted()) return;
    press = new AbortController();
    const held = AbortSignal.any([press.signal, signal]);
    grid.addEventListener(
      'pointermove',
      (event) => Math.hypot(event.clientX - clientX, event.clientY - clientY) > STILL_PX && stop(),
      { signal: held },
    );
    delay(held, LONG_PRESS_MS, () => {
      stop();
      swallowRelease();
      action();
    });
  }

  function swallowRelease(): void {
    const life = new AbortController();
    const until = AbortSignal.any([life.signal, signal]);
    const onClick = (event: Event) => {
      event.preventDefault();
      event.stopPropagation();
    };
    grid.addEventListener('click', onClick, { capture: true, signal: until });
    // The click, if there is one, follows the release at once.
    const onRelease = () => delay(until, 0, () => life.abort());
    for (const type of ['pointerup', 'pointercancel']) window.addEventListener(type, onRelease, { signal: until });
  }

  grid.addEventListener('pointerdown', onDown, { signal });
  for (const type of ['pointerup', 'pointercancel', 'pointerleave']) grid.addEventListener(type, stop, { signal });
}
