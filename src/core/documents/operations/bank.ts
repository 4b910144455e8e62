/*
 * Answers the bridge's calls about documents that a bank holds for its transfers. Ids arrive as
 * untyped input and are normalised before the work is handed on. Listing, saving and counting take
 * the id through `idOf`, while the calls that fetch or sweep documents take it through
 * `attachableBank`. Saving reports its failures as a result, whereas listing lets most errors
 * through.
 */
import type { Operations, Sender } from '#bridge/operations';
import { hasBankCode } from '#core/bank/errors';
import type { BankId } from '#core/bank/records';
import { downloadAttachment, getTransferAttachments } from '#core/bank/router';
import { safeFileName, saveChosenFile } from '#core/base/files';
import { host } from '#core/base/host';
import type { BankDocument } from '#shared/bank-records';
import { errorText } from '#shared/errors';
import { idOf, numberOrNull, text } from '#shared/values';
import { fetchTransferDocuments } from '../bank-attachments/fetch';
import {
  fetchDocumentsForUndocumented,
  pendingBankSweepCount,
  sweepBankDocuments,
  undocumentedTransferCount,
} from '../bank-attachments/sweep';
import { attachableBank } from '../rights';

/** A Mac that is not signed in to the bank shows a transaction without its attachments. */
async function attachmentsIfConnected(mcId: number, transferId: string): Promise<BankDocument[]> {
  try {
    // The `await` is needed: without it a rejection would leave the function past the `catch`
    // below.
    return await getTransferAttachments(mcId, transferId);
  } catch (error) {
    // Only these two codes mean an empty list. Other errors are rethrown, so a failed request is
    // not mistaken for a transfer without attachments.
    if (hasBankCode(error, 'NO_COOKIE', 'NO_CLIENT')) return [];
    throw error;
  }
}

async function saveAttachment(
  sender: Sender,
  mcId: number,
  attachmentId: string,
): Promise<{ ok: true; savedTo: string } | { ok: false; error: string }> {
  try {
    // Downloaded before the dialog opens, because the suggested name comes with the bytes. If the
    // person cancels, the bytes are dropped.
    const { bytes, filename } = await downloadAttachment(mcId, attachmentId);
    // An attachment with id 42 and no name of its own is suggested as `attachment-42.pdf`.
    const defaultPath = safeFileName(filename || `attachment-${attachmentId}.pdf`);
    const savedTo = await host().dialogs.saveFile({ parent: sender, defaultPath });
    // Closing the dialog is reported like a failure, with the fixed text `cancelled` by which a
    // caller can tell it apart.
    if (!savedTo) return { ok: false, error: 'cancelled' };
    await saveChosenFile(savedTo, bytes);
    return { ok: true, savedTo };
  } catch (error) {
    return { ok: false, error: errorText(error) };
  }
}

export const bankDocumentOperations = {
  bankTransferAttachments: (_sender: Sender, id: number, transferId: BankId) =>
    attachmentsIfConnected(idOf(id), text(transferId)),
  // `idOf` and `text` run before `saveAttachment` is entered, so what they throw is not turned
  // into an `ok: false` result.
  bankDownloadAttachment: (sender: Sender, id: number, attachmentId: BankId) =>
    saveAttachment(sender, idOf(id), text(attachmentId)),
  bankFetchTransferDocuments: (_sender: Sender, id: number, transferId: BankId) =>
    fetchTransferDocuments(attachableBank(id), text(transferId)),
  // A missing `max` becomes undefined rather than null, so that a default parameter can apply.
  bankFetchUndocumentedDocuments: (_sender: Sender, id: number, max?: number) =>
    fetchDocumentsForUndocumented(attachableBank(id), numberOrNull(max) ?? undefined),
  bankUndocumentedCount: (_sender: Sender, id: number) => undocumentedTransferCount(idOf(id)),
  bankSweepCount: (_sender: Sender, id: number) => pendingBankSweepCount(idOf(id)),
  bankSweepRun: (_sender: Sender, id: number, max?: number) =>
    sweepBankDocuments(attachableBank(id), numberOrNull(max) ?? undefined),
} satisfies Operations;
