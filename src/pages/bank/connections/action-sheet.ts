/*
 * Builds a sheet with a cancel and a primary button around the given content. Cancel closes it,
 * while confirming hands the close function to onConfirm, which can keep the sheet open, for
 * instance after a failed save.
 */
import { button } from '#pages/kit/button';
import { onEnterKey } from '#pages/kit/field';
import { openSheet } from '#pages/kit/sheets';
import { type SheetCardOptions, sheetCard } from '#pages/kit/sheets/card';

interface ActionSheet extends Omit<SheetCardOptions, 'footer'> {
  cancelLabel?: string;
  confirmLabel: string;
  /** Decides for itself whether the sheet closes. */
  onConfirm: (close: () => void) => unknown;
}

/** A sheet with one action. Answers what closes it. */
export function actionSheet({ cancelLabel = 'Cancel', confirmLabel, onConfirm, ...content }: ActionSheet): () => void {
  const close = () => sheet.close();
  const confirm = button(confirmLabel, { kind: 'primary', onClick: () => onConfirm(close) });
  const card = sheetCard({ ...content, footer: [button(cancelLabel, { onClick: close }), confirm] });
  // Enter in an input clicks the button, so both ways run the same handler.
  for (const input of card.querySelectorAll('input')) onEnterKey(input, () => confirm.click());
  const sheet = openSheet({ card });
  return close;
}
