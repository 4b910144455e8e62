import { button } from '#pages/kit/button';
import type { Content } from '#pages/kit/el';
import { dismissSheets, openSheet, type SheetHandle } from '#pages/kit/sheets';
import { sheetCard } from '#pages/kit/sheets/card';

/** The sheet of the account screens. It takes the place of any other, except the Settings window. */
export function sheet(title: string, width: number, body: Content, footer?: Content): SheetHandle {
  dismissSheets('.tc-settings');
  return sheetOnTop(title, width, body, footer);
}

/** The same sheet for a question that another sheet waits on, and so must outlive. */
export function sheetOnTop(title: string, width: number, body: Content, footer?: Content): SheetHandle {
  const buttons = footer ?? button('Done', { kind: 'primary', onClick: () => opened.close() });
  const card = sheetCard({ title, width, body, footer: buttons });
  // One step of an account follows the other, and an address is soon typed again.
  card.toggleAttribute('data-let-go', true);
  const focus = card.querySelector<HTMLElement>('[data-first-focus]') ?? undefined;
  const opened = openSheet({ card, focus });
  return opened;
}

/** Marks the control that has the focus when its sheet opens. */
export function focusFirst(control: HTMLElement): void {
  control.toggleAttribute('data-first-focus', true);
}
