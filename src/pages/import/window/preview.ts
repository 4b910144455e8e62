/** Shows the bytes of a file that the core hands over. */
import { FileImage, FileX } from 'lucide';
import { dataUrlToBlobUrl } from '#pages/kit/data-url';
import { el } from '#pages/kit/el';
import { until } from '#pages/kit/lifetime';
import { pdfPage } from '#pages/kit/pdf-page';
import { emptyState } from '#pages/kit/states';
import type { ImportFilePreview } from '#shared/import/sessions';

/** The signal fires when the file leaves the screen, which frees its bytes. */
export function previewOf(preview: ImportFilePreview | null, signal: AbortSignal): HTMLElement {
  if (!preview) return emptyState({ icon: FileX, text: 'This file cannot be shown here.' });
  const { mime, base64 } = preview;
  if (mime === 'image/heic') {
    const text = 'A HEIC photo — kept as it is (this preview cannot show HEIC).';
    return emptyState({ icon: FileImage, text });
  }
  const address = dataUrlToBlobUrl(`data:${mime};base64,${base64}`);
  until(signal, () => URL.revokeObjectURL(address));
  return mime === 'application/pdf'
    ? pdfPage(address, 'The document')
    : el('img', { src: address, alt: 'The receipt or invoice' });
}
