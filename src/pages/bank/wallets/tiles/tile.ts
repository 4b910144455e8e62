/** What the tiles of accounts and of cards share: how they are pressed, marked and given small controls. */
import './tiles.css';
import { type Action, iconButton } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import type { Icon } from '#pages/kit/icon';

/** Keeps a control inside a tile from selecting or dragging the tile. */
export function apartFromTile(control: HTMLElement): HTMLElement {
  control.addEventListener('click', (event) => event.stopPropagation());
  control.addEventListener('mousedown', (event) => event.preventDefault());
  return control;
}

export function tileTool(drawing: Icon, title: string, onClick: Action): HTMLElement {
  return apartFromTile(iconButton(drawing, title, { size: 'small', onClick }));
}

/** A button may hold no other, so the keyboard reaches a tile through this one, which lies over it unseen. */
export function tilePress(label: string): HTMLElement {
  return el('button', { type: 'button', class: 'tile-press', 'aria-label': label });
}

export function markSelected(tile: HTMLElement, selected: boolean): void {
  tile.classList.toggle('selected', selected);
  tile.querySelector('.tile-press')?.setAttribute('aria-pressed', String(selected));
}
