/**
 * The sheet of a record. It is opened once and then refilled, so it neither flickers nor loses the person's place. Escape loses nothing
 * that was typed.
 */
import { X } from 'lucide';
import { iconButton } from '../button';
import { el } from '../el';
import { redraw } from '../redraw/redraw';
import { openSheet, type SheetHandle } from '../sheets';
import { sheetContent } from '../sheets/card';
import { drawNodes } from './draw';
import { type Handlers, leadingText, type Sheet } from './nodes';

const WIDTH = 560;
/**
 * The list has no ranking: `querySelector` takes the first match in document order, so a field in
 * the body comes before a primary button in the footer.
 */
const FIRST_FOCUS = ':is(input:not([readonly]), textarea, select, .btn-sm.primary):enabled';

type Content<Act> = Omit<Sheet<Act>, 'close'>;

export interface RecordSheet extends SheetHandle {
  refill<Act>(content: Content<Act>, handlers: Handlers<Act>): void;
  refillActs<Act>(content: Content<Act>, handlers: Handlers<Act>): void;
}

/**
 * Without `onDismiss`, dismissing closes the sheet. With it, the callback decides, and the sheet
 * stays until `close` is called.
 */
export function openRecordSheet<Act>(
  first: Content<Act>,
  firstHandlers: Handlers<Act>,
  onDismiss?: () => void,
): RecordSheet {
  const body = el('div', { class: 'sheet-body k-screen' });
  const footer = el('div', { class: 'sheet-footer' });
  const card = el('div', { class: 'modal sheet', 'data-form': '' }, body, footer);
  const firstFocus = () => card.querySelector<HTMLElement>(FIRST_FOCUS) ?? undefined;

  const refillActs: RecordSheet['refillActs'] = ({ acts }, handlers) => redraw(footer, () => drawNodes(acts, handlers));

  const refill: RecordSheet['refill'] = (content, handlers) => {
    card.ariaLabel = leadingText(content.title) ?? 'Sheet';
    card.style.width = `${content.width ?? WIDTH}px`;
    redraw(body, () =>
      sheetContent({
        eyebrow: content.eyebrow,
        title: drawNodes(content.title, handlers),
        headActions: iconButton(X, 'Close', { onClick: () => sheet.dismiss() }),
        body: drawNodes(content.c, handlers),
      }),
    );
    refillActs(content, handlers);
    // A redraw that removes the focused element drops focus to the page's body, so it is put back
    // in the sheet; focus held elsewhere is left alone. The first fill skips this, as the card is
    // not attached yet.
    if (card.isConnected && document.activeElement === document.body) firstFocus()?.focus({ preventScroll: true });
  };

  // Filling comes before opening, as `openSheet` is given the label and the first field. The Close
  // button reads `sheet` only when clicked, once it is set.
  refill(first, firstHandlers);
  const sheet = openSheet({ card, onDismiss, label: card.ariaLabel ?? undefined, focus: firstFocus() });
  return { ...sheet, refill, refillActs };
}
