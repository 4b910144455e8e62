/** The way from pro-forma through payment to the final document, and an entry for each document on it. */

import type { TxnCompliance } from '#core/documents/compliance/reports';
import type { DocumentLinkDto } from '#core/documents/links/lists';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Content, classes, el } from '#pages/kit/el';
import { docSourceLabel } from '#pages/kit/format';
import { row, spacer } from '#pages/kit/layout';
import { progressBar } from '#pages/kit/progress';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { muted, strong, truncated } from '#pages/kit/text';
import { roleCaption } from '#shared/document-kinds';
import { vatSuggestBox } from '../../vat-suggestion';
import { askAgain } from '../force';
import { openDocumentFile } from '../open-file';
import { openAttachSheet } from './attach';
import type { ChainContext, WriteMode } from './context';
import {
  amountLine,
  chainGroups,
  entryTitle,
  isExempt,
  promptWords,
  type RailNode,
  railNodes,
  suggestedRoleFor,
  vatMark,
} from './model';

/**
 * `as const` keeps the two values as literal types when they are spread into the options of a
 * button, rather than widening them to string.
 */
const ENTRY_BUTTON = { kind: 'quiet', size: 'small' } as const;

/**
 * The rail and the entries are both drawn from the same record: railNodes sums it up in steps, and
 * chainGroups gives the order of the entries. Nothing is kept between calls, so a change shows
 * only once the caller paints again.
 */
export function buildTimeline(ctx: ChainContext, record: TxnCompliance, mode: WriteMode): Content {
  const { proformas, primaries, rest } = chainGroups(record);
  const entry = (link: DocumentLinkDto) => docEntry(ctx, link, mode);
  // The prompt needs only a mode other than "none", while changing an entry needs "full". A mode
  // in between can therefore add a document but not unlink one.
  const isAwaited = primaries.length === 0 && !isExempt(record) && mode !== 'none';
  // The prompt stands where the final document would be, after the pro-formas and before payment
  // proofs and other files.
  const entries = [
    ...[...proformas, ...primaries].map(entry),
    ...(isAwaited ? [addPrompt(ctx, record)] : []),
    ...rest.map(entry),
  ];
  return [
    el('ol', { class: 'chain-rail' }, railNodes(record, ctx.isCard, ctx.txn?.date).map(node)),
    entries.length > 0 && el('div', { class: 'chain-entries' }, entries),
  ];
}

function node({ state, label, caption }: RailNode): HTMLElement {
  return el('li', { 'data-state': state }, el('span', { class: 'chain-dot' }), strong(label), muted(caption));
}

function addPrompt(ctx: ChainContext, record: TxnCompliance): HTMLElement {
  const { label, hint } = promptWords(record, ctx.isCard);
  // The sheet opens with the role that fits the payment, receipt for a card and invoice otherwise,
  // which is the same choice the label makes.
  const onClick = () => openAttachSheet(ctx, suggestedRoleFor(ctx));
  return row({ wrap: true, class: 'chain-prompt' }, button(label, { size: 'small', onClick }), muted(hint));
}

function docEntry(ctx: ChainContext, link: DocumentLinkDto, mode: WriteMode): HTMLElement {
  const isActive = link.status === 'active';
  const { isClosed } = link.doc;
  // A superseded link is history and stays as it is, and so does a closed document. For a closed
  // one the amount and the preview are left out too, while a superseded document can still be
  // previewed.
  const mayChange = isActive && mode === 'full' && !isClosed;
  const amount = isClosed ? null : amountLine(link);
  // "Check again" appears only on a link that already has a verification result. The bar is tested
  // against undefined because a share of 0 is a real value and should still draw an empty bar. The
  // VAT suggestion is offered on active invoices and receipts alone.
  return el(
    'div',
    { class: classes('chain-entry', !isActive && 'superseded') },
    row({ wrap: true, gap: 1 }, entryChips(link)),
    strong(truncated(entryTitle(link))),
    row(
      { wrap: true, gap: 1 },
      amount && muted(amount.words),
      spacer(),
      row(
        { gap: 0, class: 'chain-entry-actions' },
        !isClosed && button('Preview', { ...ENTRY_BUTTON, onClick: () => openDocumentFile(link.invoiceId) }),
        mayChange && link.verifyStatus ? checkAgainButton(ctx, link) : null,
        mayChange && button('Unlink', { ...ENTRY_BUTTON, onClick: () => unlink(ctx, link) }),
      ),
    ),
    amount?.share !== undefined && progressBar({ label: amount.words, value: amount.share }),
    isActive &&
      (link.role === 'invoice' || link.role === 'receipt') &&
      vatSuggestBox(link.invoiceId, ctx.managedId, ctx.repaint),
  );
}

/**
 * Only a failed verification gets a chip; other results show nothing here. The source chip is left
 * out when the source has no label.
 */
function entryChips(link: DocumentLinkDto): Content {
  const vat = vatMark(link);
  const source = docSourceLabel(link.doc.source);
  return [
    el('span', { class: 'chain-role' }, roleCaption(link.role)),
    chip(vat.text, vat.tone, { title: vat.title }),
    source && chip(source, 'neutral', { title: `Added from ${source}` }),
    link.status === 'superseded' && chip('superseded'),
    link.verifyStatus === 'failed' && chip('verification failed', 'bad'),
  ];
}

function checkAgainButton({ managedId, repaint }: ChainContext, { transferId }: DocumentLinkDto): HTMLElement {
  return button('Check again', {
    ...ENTRY_BUTTON,
    title: 'Tolvik’s AI checks this document against the payment once more (a few cents)',
    busyLabel: 'Checking…',
    async onClick() {
      // The request names the payment by its transfer and carries no document id. Painting waits
      // for the answer, so that the chain is drawn after the check and not before it.
      await askAgain({ task: 'check.chain', mcId: managedId, transferId }, 'Could not check it again');
      await repaint();
    },
  });
}

/**
 * Declining the question ends here with nothing changed. What is removed is the link, by its own
 * id and not by the invoice's, which is why the document survives. If the removal rejects, the
 * chain is not painted again.
 */
async function unlink({ repaint }: ChainContext, link: DocumentLinkDto): Promise<void> {
  const message = 'Remove this document from the transaction? The document itself is kept.';
  if (!(await confirmSheet({ title: 'Remove document', message, confirmLabel: 'Remove', danger: true }))) return;
  await bridge.docLinksRemove(link.id);
  await repaint();
}
