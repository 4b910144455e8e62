/** The pane that shows the file of the document chosen in the review queue. */

import { FileText, FileX, Maximize2 } from 'lucide';
import type { StoredDocument } from '#core/documents/ingest/stored';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { dataUrlToBlobUrl } from '#pages/kit/data-url';
import { type Content, el, fill } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { until } from '#pages/kit/lifetime';
import { pdfPage } from '#pages/kit/pdf-page';
import { emptyState, loadingState } from '#pages/kit/states';
import { muted, strong, truncated } from '#pages/kit/text';
import { openDocumentFile } from '../open-file';
import { openDocLightbox } from './lightbox';

/**
 * Taken from the bridge's own answer, so the checks on `ok` and `kind` below narrow to what it
 * really returns.
 */
type Preview = Awaited<ReturnType<typeof bridge.docPreview>>;

/**
 * Chooses what the pane shows and what goes beside the name in its head. `signal` matters only to
 * a PDF, the one case that holds something to be released.
 */
function fileView(id: number, preview: Preview | null, signal: AbortSignal): { view: Content; aside?: Content } {
  // A failed read arrives as null and is shown like an answer that is not `ok`.
  if (!preview?.ok) return { view: emptyState({ icon: FileX, text: 'No document available to preview.' }) };
  if (preview.kind === 'other') {
    const actions = button('Open document', { onClick: () => openDocumentFile(id) });
    // "application/zip" becomes "zip", while "text/plain" stays whole. An empty type falls back to
    // "document".
    const title = preview.mime.replace(/^application\//, '') || 'document';
    return { view: emptyState({ icon: FileText, title, actions }) };
  }
  if (preview.kind === 'image') {
    const image = el('img', { src: preview.dataUrl, alt: 'invoice document' });
    const view = el('button', { type: 'button', class: 'review-image', title: 'Click to zoom' }, image);
    view.addEventListener('click', () => openDocLightbox(preview.dataUrl, 'image'));
    return { view, aside: muted('Click image to zoom') };
  }
  // A blob URL keeps the file in memory until it is revoked, so its end is tied to the signal that
  // ends this preview. The enlarged view uses the same URL and depends on it being alive.
  const url = dataUrlToBlobUrl(preview.dataUrl);
  until(signal, () => URL.revokeObjectURL(url));
  return {
    view: pdfPage(url, 'invoice PDF'),
    aside: button('Enlarge', { size: 'small', icon: Maximize2, onClick: () => openDocLightbox(url, 'pdf') }),
  };
}

/** `signal` fires when another document takes the pane, so that a late answer is dropped. */
export async function showPreview(pane: HTMLElement, doc: StoredDocument, signal: AbortSignal): Promise<void> {
  // The head is drawn twice: alone while the file loads, so that the name is there at once, and
  // then with the action that suits the file.
  const head = (aside?: Content) =>
    row(
      { justify: 'space-between', class: 'review-preview-head' },
      strong(truncated(doc.vendor.name || '(document)')),
      aside,
    );
  fill(pane, head(), loadingState('Loading document…'));
  // A failure becomes null and ends as an empty state, so the pane does not stay on "Loading".
  const preview = await bridge.docPreview(doc.id).catch(() => null);
  // Checked before `fileView`, which would otherwise make a URL for a pane that now belongs to
  // another document, and before the pane is filled over that document.
  if (signal.aborted) return;
  const { view, aside } = fileView(doc.id, preview, signal);
  fill(pane, head(aside), view);
}
