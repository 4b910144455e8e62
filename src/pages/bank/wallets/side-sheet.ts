/** The sheet at the right edge that shows one account or card. It is not modal: strip and ledger stay usable. */
import './side-sheet.css';
import { X } from 'lucide';
import { iconButton } from '#pages/kit/button';
import { type Content, el, fill } from '#pages/kit/el';
import { scrollPlace } from '#pages/kit/redraw/places';
import { isModalOpen } from '#pages/kit/sheets';
import { eyebrow } from '#pages/kit/text';
import { region } from '#pages/navigation/frame';

interface SideSheet {
  element: HTMLElement;
  heading: HTMLElement;
  body: HTMLElement;
  life: AbortController;
  key?: string;
  onClose?: () => void;
}

let open: SideSheet | null = null;

export function openSideSheet(key: string, heading: string, body: Content, onClose: () => void): void {
  open ??= createSheet();
  const isRedraw = open.key === key;
  if (!isRedraw) open.body.scrollTop = 0;
  const returnToPlace = scrollPlace(open.body);
  Object.assign(open, { key, onClose });
  open.element.ariaLabel = heading;
  open.heading.textContent = heading;
  fill(open.body, body);
  returnToPlace();
  // The whole ledger lies between a tile and this sheet in the order of the Tab key.
  if (!isRedraw) open.element.focus({ preventScroll: true });
}

export function closeSheet(): void {
  if (!open) return;
  const { element, life, onClose } = open;
  open = null;
  life.abort();
  if (element.matches(':focus-within')) document.querySelector<HTMLElement>('.selected > .tile-press')?.focus();
  element.remove();
  onClose?.();
}

export function sheetOpenFor(): string | null {
  return open?.key ?? null;
}

function createSheet(): SideSheet {
  const life = new AbortController();
  const heading = eyebrow();
  const body = el('div', { class: 'sheet-body', tabindex: 0 });
  const head = el('div', { class: 'bank-side-head' }, heading, iconButton(X, 'Close', { onClick: closeSheet }));
  const element = el('div', { class: 'bank-side-sheet', role: 'dialog', tabindex: -1 }, head, body);
  const onKey = ({ key }: KeyboardEvent) => {
    if (key === 'Escape' && !isModalOpen()) closeSheet();
  };
  window.addEventListener('keydown', onKey, { signal: life.signal });
  // Inside the panel, so that it goes when the person leaves Banking.
  region('panel-portal').append(element);
  return { element, heading, body, life };
}
