/** Takes a document from its file to the payment it belongs to, and keeps pro-formas and final invoices in order. */
import type { StoredDocument } from '#core/documents/ingest/stored';
import type { LinkResult } from '#core/documents/links';
import type { DocumentLinkDto } from '#core/documents/links/lists';
import { bridge } from '#pages/kit/bridge';
import { ipcErrorText } from '#pages/kit/format';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { showProgressOverlay } from '#pages/kit/surfaces';
import { toast, toastError } from '#pages/kit/toast';
import type { BankMoney, StoredTransaction } from '#shared/bank-records';
import { type DocumentTotal, exceedsPayment } from './allocation';
import { NOT_SET_UP } from './library/model';
import { isLinkedTo, linkedBankOf } from './linked';
import { openCandidatesPicker } from './review/picker';

type FlowResult = { ok: true; invoiceId: number } | { ok: false; error: string };

const UNREADABLE = 'The invoice could not be read — try again.';
const CANCELLED = 'cancelled';

/** Whether the company's documents can be read. When they cannot, the person is told. */
export async function readingIsSetUp(mcId: number): Promise<boolean> {
  const { configured } = await bridge.claudeStatus(mcId);
  if (!configured) toast(NOT_SET_UP);
  return configured;
}

async function underOverlay<Answer>(words: string, work: Promise<Answer>): Promise<Answer> {
  const overlay = showProgressOverlay(words);
  try {
    return await work;
  } finally {
    overlay.remove();
  }
}

export function linkConflictMessage({ conflict, error }: LinkResult): string {
  if (!conflict) return error || 'Could not link invoice to transaction';
  return `That transaction already holds a primary document (#${conflict.existingInvoiceId}). Unlink it, or link manually from the drawer to record a deliberate split.`;
}

/** Reads a document and lets the person pick its payment. Without a path the core asks for a file. */
export async function openInvoiceParseFlow(
  mcId: number,
  transactions: StoredTransaction[],
  filePath = '',
): Promise<void> {
  if (!(await readingIsSetUp(mcId))) return;
  try {
    const words = filePath ? 'Parsing invoice…' : 'Choose an invoice to parse…';
    const stored = await underOverlay(words, bridge.invoiceParse(mcId, filePath));
    await openCandidatesPicker(stored, transactions);
  } catch (error) {
    if (ipcErrorText(error) !== CANCELLED) toastError(error, UNREADABLE);
  }
}

async function linkTo(mcId: number, transferId: string, stored: StoredDocument): Promise<FlowResult> {
  const { id: invoiceId, linkedTransferId } = stored;
  if (isLinkedTo(stored, mcId, transferId)) return { ok: true, invoiceId };
  if (linkedTransferId) {
    const message = `This invoice is already linked to transaction ${linkedTransferId}. Re-link to this transaction instead?`;
    const agreed = await confirmSheet({ title: 'Re-link invoice', message, confirmLabel: 'Re-link' });
    if (!agreed) return { ok: false, error: CANCELLED };
  }
  const answer = await bridge.invoiceLink(invoiceId, transferId, mcId);
  if (!answer.ok) {
    toastError(linkConflictMessage(answer));
    return { ok: false, error: 'conflict' };
  }
  if (linkedTransferId) await unlinkFrom(linkedBankOf(stored), linkedTransferId, invoiceId);
  return { ok: true, invoiceId };
}

/** Takes a document off one payment, which it must not go on documenting. Its other links stay. */
export async function unlinkFrom(mcId: number, transferId: string, invoiceId: number): Promise<void> {
  const links = await bridge.docLinksForTransfer(mcId, transferId);
  const left = links.find((link) => link.invoiceId === invoiceId);
  if (left) await bridge.docLinksRemove(left.id);
}

/**
 * Reads a document and links it to this payment. `mcId` is the payment's bank. The flow answers before a pro-forma's
 * succession is decided, so `onRetired` tells of that.
 */
export async function parseAndLinkToTransaction(
  mcId: number,
  transferId: string,
  filePath: string,
  onRetired?: () => unknown,
): Promise<FlowResult> {
  if (!(await readingIsSetUp(mcId))) return { ok: false, error: 'no-api-key' };
  try {
    const stored = await underOverlay('Parsing & enriching transaction…', bridge.invoiceParse(mcId, filePath));
    const result = await linkTo(mcId, transferId, stored);
    if (!result.ok) return result;
    toast(`Linked ${stored.vendor.name || 'invoice'} to transaction`);
    if (stored.documentType !== 'proforma') void maybeOfferProformaSuccession(mcId, stored.id, transferId, onRetired);
    return result;
  } catch (error) {
    toastError(error, UNREADABLE);
    return { ok: false, error: ipcErrorText(error, UNREADABLE) };
  }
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
    () => toast(`Pro-forma covers more than this payment — allocated ${paid.toFixed(2)} ${txn.currency} to it`),
    // The link stands either way, and can be limited by hand.
    () => undefined,
  );
}
