/** The building blocks of the account and card sheets. */
import './sheets.css';
import { Copy } from 'lucide';
import { iconButton } from '#pages/kit/button';
import { copyAndSay } from '#pages/kit/copy-button';
import { type Content, el } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { eyebrow } from '#pages/kit/text';
import { capitalize } from '#shared/text';
import { bankState } from '../../state';
import { closeSheet, openSideSheet, sheetOpenFor } from '../side-sheet';

interface SheetPage {
  heading: string;
  body: Content;
}

/** Opens the side sheet, which every rebuild of the strip then draws again. `draw` answers null for a thing that has gone. */
export function openFollowing(key: string, draw: () => SheetPage | null): void {
  const show = ({ heading, body }: SheetPage) =>
    openSideSheet(key, heading, body, () => {
      bankState.sheetRender = null;
    });
  const first = draw();
  if (!first) return;
  show(first);
  bankState.sheetRender = () => {
    const page = draw();
    if (page) keepingFocus(() => show(page));
    else closeSheet();
  };
}

export function redrawIfShown(key: string): void {
  if (sheetOpenFor() === key) bankState.sheetRender?.();
}

function keepingFocus(redraw: () => void): void {
  const buttons = () => [...document.querySelectorAll<HTMLElement>('.bank-side-sheet button')];
  const focused = buttons().find((control) => control.matches(':focus'));
  redraw();
  if (focused)
    buttons()
      .find((control) => control.isEqualNode(focused))
      ?.focus({ preventScroll: true });
}

export function sheetBox(label: string, end: Content, ...rows: Content[]): HTMLElement {
  return el('section', { class: 'wallet-box' }, row({ justify: 'space-between' }, eyebrow(label), end), ...rows);
}

/** A value with a button that copies it. `what` names it inside a sentence. */
export function copyable(shown: Content, what: string, copied: string): HTMLElement {
  const onClick = () => copyAndSay(copied, `${capitalize(what)} copied`);
  return row({ justify: 'space-between' }, shown, iconButton(Copy, `Copy the ${what}`, { size: 'small', onClick }));
}
