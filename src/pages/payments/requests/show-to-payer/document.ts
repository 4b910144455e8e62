/*
 * Opens a sheet at once with a loading state, then asks the bridge for the document and replaces
 * that state with the result. A refusal, an answer without data, a PDF and an image each get their
 * own view. The blob URL made for the data belongs to the sheet and ends with it.
 */
import { FileText } from 'lucide';
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { dataUrlToBlobUrl } from '#pages/kit/data-url';
import { el, fill } from '#pages/kit/el';
import { until } from '#pages/kit/lifetime';
import { pdfPage } from '#pages/kit/pdf-page';
import { openSheet } from '#pages/kit/sheets';
import { sheetCard } from '#pages/kit/sheets/card';
import { emptyState, failedState, loadingState } from '#pages/kit/states';

const CANNOT_SHOW = 'This file can’t be shown here — it is with the company’s documents in Records.';

/** Shows a request's bill or a payment's confirmation, by its document id or its SHA-256. */
export async function openDocument(mcId: number, document: string, title: string): Promise<void> {
  const view = el('div', { class: 'pay-document' }, loadingState('Opening…'));
  // `sheet` is declared on the next line; the handler reads it only when pressed, by which time it
  // is set.
  const footer = button('Done', { kind: 'primary', onClick: () => sheet.close() });
  const sheet = openSheet({ card: sheetCard({ title, body: view, footer, width: 640 }) });

  const answer = await orRefusal(bridge.payreqDocument(mcId, document));
  if (!answer.ok) return fill(view, failedState(answer.error));
  if (!answer.dataUrl) return fill(view, emptyState({ icon: FileText, text: CANNOT_SHOW }));
  const address = dataUrlToBlobUrl(answer.dataUrl);
  // A blob URL holds its data in memory until it is revoked, so it is tied to the sheet's signal
  // and not released earlier, while the view may still load from it.
  until(sheet.signal, () => URL.revokeObjectURL(address));
  const isPdf = answer.kind === 'pdf';
  fill(view, isPdf ? pdfPage(address, title) : el('img', { src: address, alt: title }));
}
