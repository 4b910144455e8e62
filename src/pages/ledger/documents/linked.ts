import type { StoredDocument } from '#core/documents/ingest/stored';

/** The bank of the payment that a document is linked to. */
export function linkedBankOf(doc: StoredDocument): number {
  return doc.linkedTransferMc ?? doc.managedClientId;
}

/** The bank counts too, since two banks may number their transfers alike. */
export function isLinkedTo(doc: StoredDocument, mcId: number, transferId: string): boolean {
  return doc.linkedTransferId === transferId && linkedBankOf(doc) === mcId;
}
