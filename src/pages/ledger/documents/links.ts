/** A document's links to payments, and the order between a payment's pro-formas and its final invoice. */

import type { StoredDocument } from '#core/documents/ingest/stored';
import type { LinkResult } from '#core/documents/links';
import type { DocumentLinkDto } from '#core/documents/links/lists';
import { bridge } from '#pages/kit/bridge';
import { chooseSheet, confirmSheet } from '#pages/kit/sheets/ask';
import { toast, toastError } from '#pages/kit/toast';
import type { BankMoney } from '#shared/bank-records';
import { plainAmount } from '#shared/written-money';
import { type DocumentTotal, exceedsPayment } from './allocation';

/** The bank of the payment that a document is linked to. */
export function linkedBankOf(doc: StoredDocument): number {
  return doc.linkedTransferMc ?? doc.managedClientId;
}

/** The bank counts too, since two banks may number their transfers alike. */
export function isLinkedTo(doc: StoredDocument, mcId: number, transferId: string): boolean {
  return doc.linkedTransferId === transferId && linkedBankOf(doc) === mcId;
}

export function linkConflictMessage({ conflict, error }: LinkResult): string {
  if (!conflict) return error || 'Could not link invoice to transaction';
  return `That transaction already holds a primary document (#${conflict.existingInvoiceId}). Unlink it, or link manually from the drawer to record a deliberate split.`;
}

/** Takes a document off one payment, which it must not go on documenting. Its other links stay. */
export async function unlinkFrom(mcId: number, transferId: string, invoiceId: number): Promise<void> {
  const links = await bridge.docLinksForTransfer(mcId, transferId);
  // It may have been folded into its copy since the screen was drawn.
  const standing = await bridge.invoiceGet(invoiceId);
  const left = links.find((link) => link.invoiceId === standing?.id);
  if (left) await bridge.docLinksRemove(left.id);
}

/**
 * Links a document by hand. Of one that another payment has, the person first says whether that was wrong or paid a part of it.
 * Null when they leave it where it is.
 */
export async function linkByHand(
  doc: StoredDocument,
  mcId: number,
  transferId: string,
  txn: BankMoney | undefined,
  link: () => Promise<LinkResult> = () => bridge.invoiceLink(doc.id, transferId, mcId),
): Promise<LinkResult | null> {
  // A colleague or a pass may have linked it since the screen was drawn, or it came a second time, as another scan.
  const standing = (await bridge.invoiceGet(doc.id)) ?? doc;
  const linked = standing.linkedTransferId ? standing : ((await bridge.invoicePaidCopy(doc.id)) ?? standing);
  const { linkedTransferId } = linked;
  const isHere = (await activeLinks(mcId, transferId)).some(({ invoiceId }) => invoiceId === linked.id);
  const isPart = txn !== undefined && exceedsPayment(doc, txn);
  const place = linkedTransferId && !isHere ? await askWhichPayment(linkedTransferId, isPart) : 'both';
  if (!place) return null;
  const answer = await link();
  if (answer.ok && linkedTransferId && place === 'this') {
    await unlinkFrom(linkedBankOf(linked), linkedTransferId, linked.id);
  }
  return answer;
}

/** `isPart`: this one has paid less than the invoice asks for, so the other is likely to have paid the rest. */
function askWhichPayment(linkedTransferId: string, isPart: boolean): Promise<'this' | 'both' | null> {
  const both = { value: 'both', label: 'Link to both' } as const;
  const instead = { value: 'this', label: 'Re-link' } as const;
  return chooseSheet({
    title: 'Re-link invoice',
    message: `This invoice is already linked to transaction ${linkedTransferId}. Re-link to this transaction instead? If each has paid a part of it, link it to both.`,
    answers: isPart ? [instead, both] : [both, instead],
  });
}

async function activeLinks(mcId: number, transferId: string): Promise<DocumentLinkDto[]> {
  const links = await bridge.docLinksForTransfer(mcId, transferId).catch(() => []);
  return links.filter(({ status }) => status === 'active');
}

function askIfFinal({ doc }: DocumentLinkDto): Promise<boolean> {
  const label = doc.invoiceNumber ? `pro-forma ${doc.invoiceNumber}` : 'the pro-forma';
  const vendor = doc.vendorName ? ` from ${doc.vendorName}` : '';
  return confirmSheet({
    title: 'Final invoice',
    message: `Final invoice for ${label}${vendor}? It stays in the chain history, and this invoice becomes the primary document across every payment it covered.`,
    confirmLabel: 'Mark as final',
  });
}

async function retire(mcId: number, proforma: DocumentLinkDto, final: DocumentLinkDto): Promise<void> {
  const { payments } = await bridge.docLinksSupersede(proforma.invoiceId, final.invoiceId);
  for (const { txnMc, transferId } of payments) {
    if (txnMc === mcId && transferId === final.transferId) continue;
    const options = { role: final.role, by: 'manual', force: true, txnMc } as const;
    const answer = await bridge.docLinksCreate(final.invoiceId, transferId, options);
    if (!answer.ok) throw new Error(linkConflictMessage(answer));
  }
  const covered = payments.length;
  toast(covered > 1 ? `Pro-forma retired — invoice now covers ${covered} payments` : 'Pro-forma retired to history');
}

/** After a final invoice or receipt was linked to a payment, offers to retire each of that payment's pro-formas. */
export async function maybeOfferProformaSuccession(
  mcId: number,
  invoiceId: number,
  transferId: string,
  onRetired?: () => unknown,
): Promise<void> {
  const links = await activeLinks(mcId, transferId);
  const final = links.find((link) => link.invoiceId === invoiceId);
  if (final?.role !== 'invoice' && final?.role !== 'receipt') return;
  for (const proforma of links.filter(({ role }) => role === 'proforma')) {
    if (await askIfFinal(proforma)) await retire(mcId, proforma, final).finally(onRetired).catch(toastError);
  }
}

/** After a pro-forma was linked, limits the link to what was paid when the pro-forma asks for more. */
export async function autoAllocateProforma(
  mcId: number,
  invoiceId: number,
  transferId: string,
  txn: BankMoney | null | undefined,
  docTotal: DocumentTotal,
): Promise<void> {
  if (!txn || !exceedsPayment(docTotal, txn)) return;
  const paid = Math.abs(txn.amount);
  const link = (await activeLinks(mcId, transferId)).find((active) => active.invoiceId === invoiceId);
  if (!link || link.allocatedAmount !== null) return;
  await bridge.docLinksSetAllocation(link.id, paid, txn.currency).then(
    () => toast(`Pro-forma covers more than this payment — allocated ${plainAmount(paid, txn.currency)} to it`),
    // The link stands either way, and can be limited by hand.
    () => undefined,
  );
}
