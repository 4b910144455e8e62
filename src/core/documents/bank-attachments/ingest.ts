/** Turns downloaded bank attachments into documents, linked to their transfers. */
import type { ParsedDocument } from '#core/ai/reading/record';
import { emptyParsed, emptyParty } from '#core/ai/reading/validate';
import { parseStoredOrNull } from '#core/ledger/transactions';
import { databaseNow, sql } from '#core/store/db';
import type { BankTransaction } from '#shared/bank-records';
import { scheduleConsolidate } from '../consolidate';
import { contentShaOfFile, recordAlias, resolveDocRef, twinOf } from '../consolidate/identity';
import { mimeFor } from '../files';
import { linkDocument, linksOf } from '../links';
import { type DocumentColumns, documentRow, insertDocument, updateDocument } from '../rows';
import type { TransactionLinkRow } from '../transaction-links';
import { roleRespectingPrimary } from './roles';

/**
 * Files each stored bank attachment as a document and links it to its transfer. The rows of
 * transaction_links come joined with their transactions; for each, documentFor finds, reuses or
 * inserts a document, and the loop then adds a link unless the document was dismissed or had a
 * link to that transfer before. A new document carries figures taken from the transaction. The
 * attachment's id makes the reference by which a later run looks for the same document again.
 */
type Attachment = TransactionLinkRow & { file_path: string };

/** Until the file has been read, the document says what its transaction says. */
function provisionalColumns(attachment: Attachment, txn: BankTransaction): DocumentColumns {
  // Drops the last extension only: "Invoice_12.v2.pdf" becomes "Invoice 12.v2". It names the
  // vendor only where the transaction has neither a partner nor a merchant, and an empty name
  // falls through just as a missing one does.
  const fromFileName = attachment.display_name?.replace(/\.[^.]+$/, '').replaceAll('_', ' ');
  // A payment of -120.5 gives a total of 120.5, since the sign tells the direction of the money
  // and not the sum on the paper. The empty reading is spread first, so that the fields below it
  // win.
  const reading: ParsedDocument = {
    ...emptyParsed(),
    vendor: { ...emptyParty(), name: txn.partnerName || txn.merchant || fromFileName || 'Bank document' },
    issueDate: txn.date ?? null,
    currency: txn.currency || 'EUR',
    total: Math.abs(txn.amount),
    documentType: 'invoice',
    confidence: 1,
  };
  // The JSON and the plain columns are filled from one reading and so agree. Whoever changes a
  // figure must change it in the reading, not in one of the two.
  return {
    file_path: attachment.file_path,
    file_name: attachment.display_name,
    mime_type: mimeFor(attachment.file_path),
    parsed_json: JSON.stringify(reading),
    vendor_name: reading.vendor.name,
    total: reading.total,
    currency: reading.currency,
    issue_date: reading.issueDate,
    document_type: reading.documentType,
    confidence: reading.confidence,
    download_status: 'ok',
    strict_checked_at: databaseNow(),
  };
}

interface FiledAttachment {
  id: number;
  isNew: boolean;
  /** A person has said since that it belongs to no payment. */
  isDismissed?: boolean;
}

/**
 * Tries three ways in order: the attachment's own reference, then a document with the same
 * content, and only then a new row. A new row first would file the same paper twice.
 */
function documentFor(attachment: Attachment, txn: BankTransaction): FiledAttachment {
  const mcId = attachment.managed_client_id;
  // Attachment 7 gives "bank-att:7" and "bankatt:7". The spellings differ by a hyphen, and stored
  // rows are looked up by them, so neither can be changed alone.
  const refs = { external_ref: `bank-att:${attachment.id}`, file_hash: `bankatt:${attachment.id}` };
  const columns = provisionalColumns(attachment, txn);

  const knownId = resolveDocRef(mcId, refs.external_ref);
  if (knownId !== null) {
    const known = documentRow(knownId);
    // Provisional figures are renewed only while the document came from the bank and is unread.
    // Without both conditions, a finished reading or a document from another channel would be
    // overwritten with guesses from the transaction.
    if (known?.source === 'bank_attachment' && !known.vision_parsed_at) updateDocument(knownId, columns);
    return { id: knownId, isNew: false, isDismissed: known?.linked_by === 'dismissed' };
  }
  // The file is hashed only once its reference has proved unknown, which spares the work for
  // attachments filed before.
  const sha = contentShaOfFile(attachment.file_path);
  const twinId = twinOf(mcId, sha);
  if (twinId !== null) {
    // Both references are recorded against the twin, whose own columns stay as they are: it may
    // hold a better reading than the transaction can give.
    for (const ref of Object.values(refs)) recordAlias(mcId, ref, twinId, 'the bank holds the same file');
    return { id: twinId, isNew: false };
  }
  const origin = { managed_client_id: mcId, source: 'bank_attachment', content_sha256: sha } as const;
  return { id: insertDocument({ ...origin, ...refs, ...columns }), isNew: true };
}

/** Superseded links count: to link a pro forma again would put it beside the invoice that has replaced it. */
function hasLinkTo(mcId: number, transferId: string, invoiceId: number): boolean {
  return linksOf(invoiceId).some((link) => link.managed_client_id === mcId && link.transfer_id === transferId);
}

export function activelyLinkedTo(mcId: number, transferId: string): number[] {
  const query = `SELECT invoice_id FROM document_links
    WHERE managed_client_id = ? AND transfer_id = ? AND status = 'active' ORDER BY id`;
  return sql<number>(query).pluck().all(mcId, transferId);
}

/** `ingested` counts the new documents. Nothing is superseded here: the pro-forma chain check does that. */
export function ingestBankAttachments(
  mcId: number,
  onlyTransferId?: string | null,
): { ingested: number; superseded: number } {
  // The join leaves out attachments whose transaction is not stored, and the test on file_path
  // drops NULL as well as empty paths. A null or empty onlyTransferId takes all transfers of the
  // client.
  const attachments = sql<Attachment & { data: string }>(`
    SELECT link.*, txn.data FROM transaction_links AS link JOIN bank_transactions AS txn USING (managed_client_id, transfer_id)
    WHERE managed_client_id = @mcId AND link_type = 'bank_attachment' AND file_path <> ''
      ${onlyTransferId ? 'AND transfer_id = @onlyTransferId' : ''}
    ORDER BY link.id
  `).all({ mcId, onlyTransferId });

  let ingested = 0;
  for (const attachment of attachments) {
    // A transaction that cannot be parsed costs only its own attachments; the loop goes on with
    // the others.
    const txn = parseStoredOrNull(attachment.data);
    if (!txn) continue;
    const { id, isNew, isDismissed } = documentFor(attachment, txn);
    if (isNew) ingested++;
    const transferId = attachment.transfer_id;
    if (isDismissed || hasLinkTo(mcId, transferId, id)) continue;
    linkDocument(id, transferId, {
      by: 'auto',
      txnMc: mcId,
      role: roleRespectingPrimary(mcId, transferId, id, 'receipt'),
    });
  }
  // Scheduled once after the loop, and even if no document was new, because known ones may have
  // had their columns renewed or gained a link.
  if (attachments.length > 0) scheduleConsolidate(mcId);
  return { ingested, superseded: 0 };
}
