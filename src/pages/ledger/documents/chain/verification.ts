/** Beside the chain: the QR code that opens a hosted document, or why there is none yet. */

import { Check, CircleAlert, CloudUpload, FileX, Upload } from 'lucide';
import type { TxnCompliance } from '#core/documents/compliance/reports';
import type { DocumentLinkDto } from '#core/documents/links/lists';
import { iconTile } from '#pages/kit/avatar';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { copyAndSay } from '#pages/kit/copy-button';
import { type Content, el, fill } from '#pages/kit/el';
import { icon } from '#pages/kit/icon';
import { row } from '#pages/kit/layout';
import { svgPicture } from '#pages/kit/qr';
import { muted, strong, toned } from '#pages/kit/text';
import { toastError } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import { roleCaption } from '#shared/document-kinds';
import { joinPresent } from '#shared/text';
import { openDocumentFile } from '../open-file';
import type { ChainContext, WriteMode } from './context';
import { activeLinks, hosting, isExempt, placeholderWords, roleSentence } from './model';

/**
 * Only the kinds with something to ask for have an `action`, and verifyPlaceholder draws its
 * button by testing for that key. A new placeholder kind needs an entry here, or the lookup by
 * kind does not compile.
 */
const PLACEHOLDER_LOOK = {
  covered: { drawing: Check, tone: 'ok' },
  publishing: { drawing: CloudUpload, tone: 'busy', action: 'Check now' },
  unfiled: { drawing: FileX, tone: 'neutral' },
  failed: { drawing: CircleAlert, tone: 'warn', action: 'Retry' },
  drop: { drawing: Upload, tone: 'neutral' },
} as const;

/**
 * There are three outcomes: a panel with the QR code when something is hosted, a placeholder when
 * a document is still expected or on its way, and null when the column has nothing to say.
 */
export function verificationColumn(ctx: ChainContext, record: TxnCompliance, mode: WriteMode): HTMLElement | null {
  const { hosted } = hosting(record);
  const [first] = hosted;
  if (!first) {
    // The address of what is published is kept from those who may not see it.
    const isWithheld = activeLinks(record).some(({ doc }) => doc.hostStatus === 'uploaded');
    // An uploaded document gets this far only if it came without its address, since hosting leaves
    // such links out. Without this check the placeholder would call it publishing or without a
    // file, though it is already up.
    return isExempt(record) || mode === 'none' || isWithheld ? null : verifyPlaceholder(ctx, record);
  }

  const panel = el('div', { class: 'chain-verify-panel' });
  const choices = hosted.map((link) =>
    button(roleCaption(link.role), {
      kind: 'quiet',
      size: 'small',
      title: joinPresent([link.doc.vendorName, link.doc.invoiceNumber]),
      onClick: () => show(link),
    }),
  );
  // The buttons were made from `hosted` in the same order, so a shared index ties each one to its
  // link. Sorting or filtering one list alone would mark the wrong button as pressed.
  function show(link: DocumentLinkDto): void {
    fill(panel, verifyPanel(link));
    for (const [index, choice] of choices.entries()) choice.ariaPressed = String(hosted[index] === link);
  }
  // This call must stay below `choices`, which `show` reads; made earlier it would throw, because
  // the constant is not yet set. The first link is the best ranked, so an invoice opens before a
  // receipt.
  show(first);
  const picker = hosted.length > 1 && row({ wrap: true, gap: 1, justify: 'center' }, choices);
  return el('div', { class: 'chain-verify' }, panel, picker);
}

function verifyPanel({ invoiceId, role, doc }: DocumentLinkDto): Content {
  // Every hosted link has an address, so the empty fallback only satisfies the type.
  const copyLink = () => copyAndSay(doc.capabilityUrl ?? '', 'Document link copied');
  return [
    qrBox(invoiceId),
    toned('ok', icon(Check, { size: 12 }), 'Hosted · scan to verify'),
    strong(joinPresent([roleSentence(role), doc.invoiceNumber], ' ')),
    doc.vendorName && muted(doc.vendorName),
    el('small', {}, `Opens the document on ${SERVICE_NAME} with its signature checked.`),
    row(
      { gap: 1 },
      button('Copy link', { size: 'small', title: 'Copy the hosted link', onClick: copyLink }),
      button('Preview', { size: 'small', onClick: () => openDocumentFile(invoiceId) }),
    ),
  ];
}

/**
 * The box is returned at once with a dot placeholder and filled when the drawing arrives. A failed
 * request is turned into an empty drawing first, so both end as "QR unavailable". Each panel has
 * its own box, so a late answer cannot land in the panel of another document.
 */
function qrBox(invoiceId: number): HTMLElement {
  const box = el('div', { class: 'chain-qr', title: 'Scan to open the hosted document on a phone' }, '…');
  void bridge
    .docQrSvg(invoiceId)
    .catch(() => '')
    .then((drawing) => fill(box, drawing ? svgPicture(drawing, 'QR code of the hosted document') : 'QR unavailable'));
  return box;
}

function verifyPlaceholder(ctx: ChainContext, record: TxnCompliance): HTMLElement {
  const { kind, title, note } = placeholderWords(record, ctx.isCard);
  const look = PLACEHOLDER_LOOK[kind];
  // Painting follows whether publishing works or rejects, so the placeholder shows the new state
  // either way.
  const onClick = () => publish(hosting(record).pending).finally(ctx.repaint);
  return el(
    'div',
    { class: 'chain-verify chain-verify-panel', 'data-kind': kind },
    iconTile(look.drawing, { tone: look.tone, size: 32 }),
    strong(title),
    el('small', {}, note),
    'action' in look && button(look.action, { size: 'small', busyLabel: 'Publishing…', onClick }),
  );
}

async function publish(pending: readonly DocumentLinkDto[]): Promise<void> {
  // Nothing is pending when the active documents have files but no address yet, as hosting lists
  // only those with one. The general flush is then the way to move them on.
  if (pending.length === 0) await bridge.docHostFlush();
  let failure: string | null = null;
  for (const { invoiceId } of pending) {
    const { ok, error } = await bridge.docPublishNow(invoiceId);
    // A refusal does not stop the documents after it, though a rejected call does. Only the last
    // message is kept, so several refusals give one toast, and a refusal without a message gives
    // none.
    if (!ok && error) failure = error;
  }
  if (failure) toastError(`Not published — ${failure}`);
}
