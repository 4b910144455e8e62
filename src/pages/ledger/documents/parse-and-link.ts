/** Takes a document from its file to the payment it belongs to. */
import type { StoredDocument } from '#core/documents/ingest/stored';
import { bridge } from '#pages/kit/bridge';
import { ipcErrorText } from '#pages/kit/format';
import { showProgressOverlay } from '#pages/kit/surfaces';
import { toast, toastError } from '#pages/kit/toast';
import type { StoredTransaction } from '#shared/bank-records';
import { READING_NOT_SET_UP } from '#shared/errors';
import { belongsTo } from './belongs';
import { CANCELLED, readOrType } from './figures';
import { isLinkedTo, linkByHand, linkConflictMessage, maybeOfferProformaSuccession } from './links';
import { openCandidatesPicker } from './review/picker';

type FlowResult = { ok: true; invoiceId: number } | { ok: false; error: string };

const UNREADABLE = 'The invoice could not be read — try again.';

/** Whether the company's documents can be read. When they cannot, the person is told. */
export async function readingIsSetUp(mcId: number): Promise<boolean> {
  const { configured } = await bridge.claudeStatus(mcId);
  if (!configured) toast(READING_NOT_SET_UP);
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

/** Reads a document and lets the person pick its payment. Without a path they choose a file first. */
export async function openInvoiceParseFlow(
  mcId: number,
  transactions: StoredTransaction[],
  filePath = '',
): Promise<void> {
  if (!(await readingIsSetUp(mcId))) return;
  try {
    const path = filePath || (await underOverlay('Choose an invoice to parse…', bridge.importChooseDoc()));
    if (!path) return;
    const stored = await readOrType(mcId, path, (work) => underOverlay('Parsing invoice…', work));
    await openCandidatesPicker(stored, transactions);
  } catch (error) {
    if (ipcErrorText(error) !== CANCELLED) toastError(error, UNREADABLE);
  }
}

async function linkTo(mcId: number, txn: StoredTransaction, stored: StoredDocument): Promise<FlowResult> {
  const [{ id: invoiceId }, transferId] = [stored, String(txn.id)];
  if (isLinkedTo(stored, mcId, transferId)) return { ok: true, invoiceId };
  const answer = await linkByHand(stored, mcId, transferId, txn);
  if (!answer) return { ok: false, error: CANCELLED };
  if (answer.ok) return { ok: true, invoiceId };
  toastError(linkConflictMessage(answer));
  return { ok: false, error: 'conflict' };
}

/**
 * Reads a document and links it to this payment. `mcId` is the payment's bank. The flow answers before a pro-forma's
 * succession is decided, so `onRetired` tells of that.
 */
export async function parseAndLinkToTransaction(
  mcId: number,
  txn: StoredTransaction,
  filePath: string,
  onRetired?: () => unknown,
): Promise<FlowResult> {
  if (!(await readingIsSetUp(mcId))) return { ok: false, error: 'no-api-key' };
  const transferId = String(txn.id);
  try {
    const words = 'Parsing & enriching transaction…';
    const stored = await readOrType(mcId, filePath, (work) => underOverlay(words, work));
    const isLinked = isLinkedTo(stored, mcId, transferId);
    if (!isLinked && !(await belongsTo(stored, txn))) return { ok: false, error: CANCELLED };
    const result = await linkTo(mcId, txn, stored);
    if (!result.ok) return result;
    toast(`Linked ${stored.vendor.name || 'invoice'} to transaction`);
    if (stored.documentType !== 'proforma') void maybeOfferProformaSuccession(mcId, stored.id, transferId, onRetired);
    return result;
  } catch (error) {
    if (ipcErrorText(error) !== CANCELLED) toastError(error, UNREADABLE);
    return { ok: false, error: ipcErrorText(error, UNREADABLE) };
  }
}
