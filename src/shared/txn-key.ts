/** Names one transaction across all banks of a company: "<managed-client id>:<transfer id>". */
export function txnKey(mcId: number, transferId: string | number | null | undefined): string {
  return `${mcId}:${transferId ?? ''}`;
}

interface Linked {
  managedClientId: number;
  linkedTransferId: string | null;
  /** The payment's bank; null for the document's own. */
  linkedTransferMc: number | null;
}

/** Names the payment that a document is linked to; null for one without. */
export function linkedTxnKey({ managedClientId, linkedTransferId, linkedTransferMc }: Linked): string | null {
  return linkedTransferId ? txnKey(linkedTransferMc ?? managedClientId, linkedTransferId) : null;
}

export function parseTxnKey(key: string): { mcId: number; transferId: string } | null {
  const colon = key.indexOf(':');
  if (colon < 1) return null;
  const head = key.slice(0, colon);
  const mcId = Number(head);
  return /^\d+$/.test(head) && mcId > 0 ? { mcId, transferId: key.slice(colon + 1) } : null;
}
