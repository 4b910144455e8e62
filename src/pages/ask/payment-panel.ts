/** One payment of an answer, opened beside the chat. */
import { X } from 'lucide';
import type { TxnDetail } from '#core/ask/display';
import { bridge } from '#pages/kit/bridge';
import { button, iconButton } from '#pages/kit/button';
import { dataUrlToBlobUrl } from '#pages/kit/data-url';
import { type Child, el, fill } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { until } from '#pages/kit/lifetime';
import { pdfPage } from '#pages/kit/pdf-page';
import { failedState, loadingState } from '#pages/kit/states';
import type { Surface } from '#pages/kit/surfaces';
import { openDocumentFile } from '#pages/ledger/documents/open-file';
import { openDocLightbox } from '#pages/ledger/documents/review/lightbox';
import { openInShell } from '#pages/navigation/routes/open-in-shell';
import { amountEl } from './answer-card';
import { shortDate, signedMoney } from './words';

interface PanelOptions {
  surface: Surface;
  mcId: number;
  /** Puts the beginning of a question into the field. */
  beginQuestion(words: string): void;
}

/**
 * The button beside the picture does the opening, so a document without a picture still has
 * something to press.
 */
function openable(title: string, open: () => unknown, label: string, picture?: Child): Child[] {
  const opener = el('button', { type: 'button', class: 'ask-preview-opener', title }, el('span', {}, label));
  opener.addEventListener('click', open);
  return [picture, opener];
}

/**
 * Answers with the content for the preview box. A failed read, a refused one, or one that arrives
 * after the peek has closed gives the bare label; a kind that cannot be drawn gives a button that
 * opens the file; a PDF or an image gives a picture with a button for the lightbox.
 */
async function previewOf({ invoiceId, label }: TxnDetail['documents'][number], signal: AbortSignal): Promise<Child[]> {
  const preview = await bridge.docPreview(invoiceId).catch(() => null);
  if (signal.aborted || !preview?.ok) return [label];
  if (preview.kind === 'other') return openable('Open the document', () => openDocumentFile(invoiceId), label);
  const { kind, dataUrl } = preview;
  const source = kind === 'pdf' ? dataUrlToBlobUrl(dataUrl) : dataUrl;
  // A blob URL holds its memory until it is revoked, so it lives as long as the peek. Nothing is
  // awaited between the test of the signal above and this line, so the signal cannot have been
  // aborted in between.
  if (kind === 'pdf') until(signal, () => URL.revokeObjectURL(source));
  const picture = kind === 'pdf' ? pdfPage(source, label) : el('img', { src: source, alt: '' });
  // Inert content takes neither clicks nor focus, which leaves the button as the one control.
  picture.inert = true;
  return openable(`${label} — click to open`, () => openDocLightbox(source, kind), label, picture);
}

/**
 * Tries the shell's own tab first, and otherwise loads the ledger's focus code. The payment may
 * belong to another company than the panel: with the panel on 3 and the payment on 5,
 * focusTransactionIn gets 5, while a payment of 3 is looked up by its row alone.
 */
async function showInBanking({ surface, mcId }: PanelOptions, payment: TxnDetail): Promise<void> {
  const { transferId } = payment;
  // Closed before anything is focused, or the sheet would still lie over the ledger.
  if (surface.kind === 'sheet') surface.close();
  if (openInShell('bankTxn', payment.mcId, { transferId })) return;
  const { focusTransactionIn, focusTransactionRow } = await import('#pages/ledger/focus');
  if (payment.mcId === mcId) focusTransactionRow(transferId);
  else focusTransactionIn(payment.mcId, transferId);
}

/**
 * Builds the body of a peek at once and lets the document follow. The signal is the peek's own and
 * goes on to previewOf.
 */
function detailView(options: PanelOptions, payment: TxnDetail, signal: AbortSignal): Child[] {
  const [main] = payment.documents;
  // Only the first document is previewed. Its label stands here until the preview has been read.
  const preview = el('div', { class: 'ask-preview' }, main?.label ?? 'No document yet');
  if (main) void previewOf(main, signal).then((content) => fill(preview, content));
  const toward = payment.direction === 'in' ? 'from' : 'to';
  // Ends in a colon and a space so that the person can type straight on. An incoming payment reads
  // "About the payment from …", any other "to …".
  const opening = `About the payment ${toward} ${payment.name} on ${shortDate(payment.date)} (${signedMoney(payment)}): `;
  return [
    el('div', {}, el('h3', {}, payment.name), el('div', { class: 'ask-sub' }, payment.when)),
    amountEl(payment, 'ask-figure'),
    keyValues([
      ['Category', payment.categoryLine],
      ['Paid with', payment.paidWith],
      ['Document', payment.documentLine],
      ['VAT', payment.vat],
    ]),
    preview,
    el(
      'div',
      { class: 'ask-panel-acts' },
      button('Ask about this payment', { kind: 'primary', onClick: () => options.beginQuestion(opening) }),
      button('Show it in Banking', { onClick: () => showInBanking(options, payment) }),
    ),
  ];
}

/**
 * One element serves each peek in turn. `opened` ties the marked row to the controller whose abort
 * ends that peek's reads and its blob URL, so both are replaced together.
 */
export function paymentPanel(options: PanelOptions) {
  const element = el('aside', { class: 'ask-panel', 'aria-label': 'Opened transaction', hidden: '' });
  let opened: { row: HTMLElement; life: AbortController } | null = null;

  // May be called with nothing open, as the close button, the next peek, the screen and the
  // closing surface all use it.
  function hide(): void {
    opened?.life.abort();
    opened?.row.removeAttribute('aria-current');
    opened = null;
    element.hidden = true;
  }

  async function openPeek(key: string, row: HTMLElement): Promise<void> {
    // Ends the former peek before a new controller is made, so a slow read for the former row
    // finds its signal aborted.
    hide();
    opened = { row, life: new AbortController() };
    const { signal } = opened.life;
    const close = () => {
      hide();
      // The close button is hidden with the panel, so the focus goes back to the row that opened
      // it.
      row.focus();
    };
    const top = el(
      'div',
      { class: 'ask-panel-top' },
      'Opened from the answer',
      iconButton(X, 'Close', { onClick: close }),
    );
    const body = el('div', { class: 'ask-panel-body' }, loadingState('Opening…'));
    row.setAttribute('aria-current', 'true');
    fill(element, top, body);
    element.hidden = false;
    try {
      const payment = await bridge.askTxnDetail(options.mcId, key);
      // A peek closed during the read must not go on to build its details and start reading a
      // document.
      if (signal.aborted) return;
      fill(
        body,
        payment ? detailView(options, payment, signal) : 'This payment is no longer in the records on this Mac.',
      );
    } catch (error) {
      // A retry is a complete new peek with its own controller and body, not a second read into
      // this one.
      fill(body, failedState(error, { onRetry: () => openPeek(key, row) }));
    }
  }

  options.surface.onClose(hide);
  return { element, hide, openPeek };
}
