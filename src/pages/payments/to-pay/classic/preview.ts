/** The bill's own document, at the top of the aside. */

import { orNull } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { dataUrlToBlobUrl } from '#pages/kit/data-url';
import { el, fill } from '#pages/kit/el';
import { pdfPage } from '#pages/kit/pdf-page';
import type { BillDetail, BillDoc } from '#shared/bills/detail';
import type { Screen } from './screen';

/**
 * A blob URL keeps its data in memory until it is revoked. Setting null afterwards makes a second
 * call harmless.
 */
export function freePreview(screen: Screen): void {
  if (screen.previewUrl) URL.revokeObjectURL(screen.previewUrl);
  screen.previewUrl = null;
}

export function preview(screen: Screen, { bill, docs }: BillDetail): HTMLElement {
  // The invoice is preferred over the other documents; without one, the first document is shown,
  // and with no documents the box says so.
  const doc = docs.find(({ role }) => role === 'invoice') ?? docs[0];
  const box = el('div', { class: 'tp-preview', 'data-empty': doc ? undefined : '' });
  fill(box, doc ? 'Opening the document…' : 'No document');
  // The box is returned at once with its waiting words, and the document fills it later.
  if (doc) void showDocument(screen, box, bill, doc);
  return box;
}

async function showDocument(screen: Screen, box: HTMLElement, bill: string, doc: BillDoc): Promise<void> {
  const file = await orNull(bridge.billDocument(screen.mcId, bill, doc.sha256));
  // The box leaves the page when the aside is drawn anew. Checking that before the blob URL is
  // made means a late file neither creates one nor replaces the preview now on show.
  if (!file || screen.signal.aborted || !box.isConnected) return;
  if (!file.ok) return fill(box, file.error);
  if (!file.dataUrl) return fill(box, `${doc.name ?? 'Document'} · open it from Records`);
  const url = dataUrlToBlobUrl(file.dataUrl);
  const name = doc.name ?? 'The document';
  // The earlier URL has to be released before the new one is stored, because the screen remembers
  // just one and the old one could no longer be revoked.
  freePreview(screen);
  screen.previewUrl = url;
  fill(box, file.kind === 'pdf' ? pdfPage(url, name) : el('img', { src: url, alt: name }));
}
