/** Names one transaction across all banks of a company: "<managed-client id>:<transfer id>". */
export function txnKey(mcId: number, transferId: string | number | null | undefined): string {
  return `${mcId}:${transferId ?? ''}`;
}

export function parseTxnKey(key: string): { mcId: number; transferId: string } | null {
  const colon = key.indexOf(':');
  if (colon < 1) return null;
  const head = key.slice(0, colon);
  const mcId = Number(head);
  return /^\d+$/.test(head) && mcId > 0 ? { mcId, transferId: key.slice(colon + 1) } : null;
}
