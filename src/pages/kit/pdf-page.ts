import { el } from './el';

/** A PDF as bare paper that fills its holder, without the toolbar and the thumbnails of the browser's viewer. */
export function pdfPage(address: string, title: string): HTMLElement {
  return el('div', { class: 'k-pdf-page' }, el('iframe', { src: `${address}#toolbar=0&navpanes=0&view=FitH`, title }));
}
