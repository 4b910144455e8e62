/*
 * Builds a card of head, optional subtitle, body and footer, opens it as a sheet, and returns the
 * sheet's handle together with the two parts a caller can refill.
 */
import { X } from 'lucide';
import { iconButton } from './button';
import { type Content, el } from './el';
import { openSheet, type SheetHandle } from './sheets';

interface DrawerOptions {
  title: string;
  subtitle?: Content;
  body?: Content;
  footer?: Content;
  width?: number;
}

/** The details of one thing, on a sheet at the right edge of the window. Redraw it through `body` and `footer`. */
export function openDrawer(options: DrawerOptions): SheetHandle & { body: HTMLElement; footer: HTMLElement } {
  const { title, subtitle, width = 460 } = options;
  const body = el('div', { class: 'sheet-body', tabindex: 0 }, options.body);
  const footer = el('div', { class: 'sheet-footer' }, options.footer);
  // The click handler names `sheet` before its declaration, which works because it runs only on a
  // click, after `openSheet` has returned. While the sheet is busy, the button does nothing.
  const close = el(
    'div',
    { class: 'sheet-head-actions' },
    iconButton(X, 'Close', { onClick: () => sheet.isBusy() || sheet.dismiss() }),
  );
  const card = el(
    'div',
    { class: 'modal sheet k-drawer', style: `width: ${width}px` },
    el('div', { class: 'sheet-head' }, el('h3', {}, title), close),
    subtitle && el('div', { class: 'sheet-subtitle' }, subtitle),
    body,
    footer,
  );
  const sheet = openSheet({ card, focus: card });
  return { ...sheet, body, footer };
}
