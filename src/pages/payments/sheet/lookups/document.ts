/** The supporting document beside the payment form, and filling the form from a scanned invoice. */

import { FileText, ScanText } from 'lucide';
import { iconTile } from '#pages/kit/avatar';
import { bridge } from '#pages/kit/bridge';
import { runAction, setButtonLabel } from '#pages/kit/button';
import { dataUrlToBlobUrl } from '#pages/kit/data-url';
import { type Content, el, fill } from '#pages/kit/el';
import { fileNameOf, ipcErrorText } from '#pages/kit/format';
import { stack } from '#pages/kit/layout';
import { until } from '#pages/kit/lifetime';
import { pdfPage } from '#pages/kit/pdf-page';
import { emptyState, loadingState } from '#pages/kit/states';
import { muted, truncated } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { readableFileName } from '#shared/file-names';
import { stepEscape } from '../confirm';
import type { SheetDraft } from '../form/model';
import { tellEarlierPayment } from '../form/opening';
import type { PaymentForm } from '../form/payment-form';
import type { Lookups } from '.';

interface DocumentPane {
  element: HTMLElement;
  /**
   * Shows whatever `form.documentPath` holds now. The pane does not watch that field, so whoever
   * changes it has to call this afterwards.
   */
  renderPreview(): Promise<void>;
}

/**
 * A rejected call and an answer that is not ok end in the same message, so a failed preview never
 * rejects into `renderPreview`.
 */
async function previewOf(path: string, signal: AbortSignal): Promise<Content> {
  const preview = await bridge.docPreviewPath(path).catch(() => null);
  if (!preview?.ok) return emptyState({ icon: FileText, tone: 'bad', text: 'Could not load the document preview.' });
  if (preview.kind === 'other')
    return emptyState({ icon: FileText, text: 'Attached — no inline preview for this format.' });
  if (preview.kind === 'image') {
    const picture = el('img', { src: preview.dataUrl, alt: 'invoice document' });
    return [picture, muted('Cross-check the details on the left, then Sign & pay.')];
  }
  const address = dataUrlToBlobUrl(preview.dataUrl);
  // The address has to outlive this function, since the page shown still loads from it. It is
  // released only when `signal` ends, so after three PDFs in one sheet all three are held until
  // then.
  until(signal, () => URL.revokeObjectURL(address));
  return pdfPage(address, 'invoice PDF');
}

export function documentPane(form: PaymentForm, card: HTMLElement, signal: AbortSignal): DocumentPane {
  const { attach, documentName } = form.controls;
  const title = el('div', { class: 'pay-preview-title' });
  const body = el('div', { class: 'pay-preview-body' });
  const element = el('div', { class: 'pay-preview' }, title, body);

  async function renderPreview(): Promise<void> {
    const path = form.documentPath;
    const name = readableFileName(fileNameOf(path));
    documentName.textContent = name || 'No document attached';
    setButtonLabel(attach, path ? 'Change' : 'Attach invoice');
    fill(title, truncated(name || 'Invoice preview'));
    card.toggleAttribute('data-document', Boolean(path));
    element.hidden = !path;
    if (!path) return;
    fill(body, loadingState('Loading document…'));
    const preview = await previewOf(path, signal);
    // Another document may have been chosen during the wait. If A is still loading when B is
    // picked, A's answer finds B's path in the form and is dropped.
    if (path === form.documentPath) fill(body, preview);
  }

  async function pickDocument(): Promise<void> {
    const path = await bridge.paymentPickDocument();
    if (!path) return;
    form.documentPath = path;
    // Not awaited, so the button's action ends once the path is set and does not wait for the
    // preview to load.
    void renderPreview();
  }

  attach.addEventListener('click', () => runAction(attach, pickDocument));
  return { element, renderPreview };
}

export function scanButton(form: PaymentForm, lookups: Lookups, pane: DocumentPane): HTMLElement {
  const { mcId } = form.opening;

  function fillFromDraft(draft: SheetDraft): void {
    // Goes first, as the steps below work on the fields it fills. Setting a field's value from
    // code fires no event, so the bank lookup and the quote have to be started by hand.
    form.take(draft);
    // It named the payee before, under whom the invoice's would be saved.
    form.write({ uid: '' });
    // A draft without a path or an invoice id keeps the form's present one.
    form.documentPath = draft.documentPath || form.documentPath;
    form.sourceInvoiceId = draft.sourceInvoiceId ?? form.sourceInvoiceId;
    // `afresh` matters when the invoice has the IBAN that was looked up last: `take` has just
    // overwritten the bank fields, and a plain lookup would return early for an unchanged IBAN.
    void lookups.lookupIban({ afresh: true });
    lookups.scheduleQuote();
    void pane.renderPreview();
    // As if it had been typed, so that it isn't left without a question.
    form.element.dispatchEvent(new Event('input'));
  }

  async function scan(): Promise<void> {
    if (!(await bridge.claudeStatus(mcId)).configured) {
      return toast('Reading documents is set up by Tolvik — ask Tolvik to switch it on');
    }
    try {
      // The invoice is stored before its draft is built, so a failure in the second call, or the
      // return below, leaves a stored invoice and an untouched form.
      const stored = await bridge.invoiceParse(mcId, '');
      const draft = await bridge.paymentDraftFromInvoice(mcId, stored.id);
      // A payment that was reviewed or sent while the invoice was read stays on screen as it was.
      if (form.isLocked || form.element.inert || stepEscape.action) return;
      // The path of the file just stored takes precedence over one in the draft, so the preview
      // shows what was scanned.
      fillFromDraft({ ...draft, documentPath: stored.filePath });
      toast(`Scanned ${stored.vendor.name || 'invoice'} — check it against the preview, then pay`);
      if (stored.documentType === 'proforma') {
        toast('This is a pro-forma — fine to pay against, but keep the final invoice for VAT filing');
      }
      // Comes after the form is filled and swallows its own failure, so a failed check cannot be
      // reported below as an unreadable invoice.
      await tellEarlierPayment(mcId, draft);
    } catch (error) {
      const sentence = ipcErrorText(error, 'The invoice could not be read — try again.');
      // An error whose text is exactly "cancelled" ends the scan without a message.
      if (sentence !== 'cancelled') toast(sentence, { tone: 'error' });
    }
  }

  const control = el(
    'button',
    { type: 'button', class: 'pay-scan' },
    iconTile(ScanText, { size: 32 }),
    stack(
      { gap: 0 },
      el('strong', { class: 'k-button-label' }, 'Scan an invoice to autofill'),
      muted('Reads the payee, IBAN, amount & reference — review before you pay'),
    ),
  );
  control.addEventListener('click', () => runAction(control, scan, 'Scanning…'));
  return control;
}
