/** The table `internal_transfers`. It is derived: every device builds it from its own ledger, and it never travels. */
import { entityMcIds } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { bankName } from '#shared/bank-kinds';
import type { MatchedBy } from './matching';

/** `pending`: the other side's account is here, but not yet its transaction. `external`: neither is. */
export type TransferKind = 'own-bank' | 'inter-company' | 'pending' | 'external';

export interface InternalTransferRow {
  /** New after every pairing pass, and never used twice. */
  id: number;
  kind: TransferKind;
  out_mc: number | null;
  out_transfer_id: string | null;
  in_mc: number | null;
  in_transfer_id: string | null;
  amount: number;
  currency: string;
  date: string;
  reference: string | null;
  narrative: string | null;
  matched_by: MatchedBy;
  doc_invoice_id: number | null;
  doc_synced_at: string | null;
}

export type PairSides = Pick<InternalTransferRow, 'out_mc' | 'out_transfer_id' | 'in_mc' | 'in_transfer_id'>;

/** A pair as one of its sides sees it. */
export interface InternalTransfer {
  id: number;
  kind: TransferKind;
  side: 'payer' | 'payee';
  otherCompany: string | null;
  otherManagedClientId: number | null;
  amount: number;
  currency: string;
  date: string;
  reference: string | null;
  matchedBy: MatchedBy;
  documentInvoiceId: number | null;
  /** On which of the two payments a document lies. The other one's may be in another app. */
  documentOn: 'both' | 'here' | 'there' | null;
  documentSyncedAt: string | null;
}

export interface InternalTransferStats {
  total: number;
  /** Pairs between two companies only. */
  paired: number;
  pending: number;
  documented: number;
  withReference: number;
}

/** The pair is found by its sides, since the table may have been built anew since it was read. */
export function stampPair({ out_mc, out_transfer_id, in_mc, in_transfer_id }: PairSides, invoiceId: number): void {
  sql(`
    UPDATE internal_transfers SET doc_invoice_id = ?, doc_synced_at = CURRENT_TIMESTAMP
    WHERE out_mc IS ? AND out_transfer_id IS ? AND in_mc IS ? AND in_transfer_id IS ?
  `).run(invoiceId, out_mc, out_transfer_id, in_mc, in_transfer_id);
}

function otherSideName(mcId: number, otherId: number): string {
  const other = managed.get(otherId);
  if (!other) return `Company ${otherId}`;
  return entityMcIds(mcId).includes(otherId) ? `Own bank · ${bankName(reportedKind(other))}` : other.label;
}

function hasDocument(mcId: number | null, transferId: string | null): boolean {
  const query = "SELECT 1 FROM document_links WHERE managed_client_id = ? AND transfer_id = ? AND status = 'active'";
  return sql(query).get(mcId, transferId) !== undefined;
}

function documentOn(isHere: boolean, isThere: boolean): InternalTransfer['documentOn'] {
  if (isHere) return isThere ? 'both' : 'here';
  return isThere ? 'there' : null;
}

export function internalTransferFor(mcId: number, transferId: string): InternalTransfer | null {
  const row = sql<InternalTransferRow>(`
    SELECT * FROM internal_transfers
    WHERE (out_mc = @mcId AND out_transfer_id = @transferId) OR (in_mc = @mcId AND in_transfer_id = @transferId)
  `).get({ mcId, transferId });
  if (!row) return null;
  const isPayer = row.out_mc === mcId && row.out_transfer_id === transferId;
  const [otherId, otherTransfer] = isPayer ? [row.in_mc, row.in_transfer_id] : [row.out_mc, row.out_transfer_id];
  return {
    id: row.id,
    kind: row.kind,
    side: isPayer ? 'payer' : 'payee',
    otherCompany: otherId === null ? null : otherSideName(mcId, otherId),
    otherManagedClientId: otherId,
    amount: row.amount,
    currency: row.currency,
    date: row.date,
    reference: row.reference,
    matchedBy: row.matched_by,
    documentInvoiceId: row.doc_invoice_id,
    documentSyncedAt: row.doc_synced_at,
    documentOn: documentOn(hasDocument(mcId, transferId), hasDocument(otherId, otherTransfer)),
  };
}

/** Over every connection when no id is given. */
export function internalTransferStats(mcId: number | null = null): InternalTransferStats {
  const counts = sql<InternalTransferStats>(`
    SELECT count(*) AS total, count(*) FILTER (WHERE kind = 'inter-company') AS paired,
      count(*) FILTER (WHERE kind = 'pending') AS pending, count(doc_invoice_id) AS documented,
      count(reference) AS withReference
    FROM internal_transfers WHERE @mcId IS NULL OR @mcId IN (out_mc, in_mc)
  `).get({ mcId });
  return counts ?? { total: 0, paired: 0, pending: 0, documented: 0, withReference: 0 };
}
