/** What people have decided about a document, as its entry names it. */
import { syncAliasColumns } from '#core/documents/links';
import {
  DECISIONS,
  type DecisionRow,
  dropDecision,
  forgetKeptOff,
  recordDecision,
} from '#core/documents/links/decisions';
import { announceLinks } from '#core/documents/links/notices';
import type { DocumentRow, LinkRow } from '#core/documents/rows';
import type { CompanyContext } from '#core/sharing/context';
import { type LocalTransfer, transferResolver } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import { txnKey } from '#shared/txn-key';
import { oneOf, records, text } from '#shared/values';
import type { EntryState } from '../../apply/result';

type Document = Pick<DocumentRow, 'id' | 'managed_client_id'>;

function keyOf({ managed_client_id, transfer_id, decision }: DecisionRow): string {
  return [decision, managed_client_id, transfer_id].join('|');
}

function namedDecisions(primaryId: number, document: Document, state: EntryState): Map<string, DecisionRow> {
  const resolve = transferResolver(primaryId);
  const rows = records(state?.decisions).flatMap(({ transfer_id, decision: named }) => {
    const decision = oneOf(named, DECISIONS);
    const networkId = text(transfer_id);
    if (!decision || (decision === 'unlinked') !== (networkId !== '')) return [];
    const payment = networkId ? resolve(networkId) : { mcId: document.managed_client_id, transferId: '' };
    return [{ invoice_id: document.id, managed_client_id: payment.mcId, transfer_id: payment.transferId, decision }];
  });
  return new Map(rows.map((row) => [keyOf(row), row]));
}

/** A colleague's device may have linked the document before it heard. */
function dropContradicted({ id }: Document): void {
  const dropped = sql<LinkRow>(`
    DELETE FROM document_links WHERE invoice_id = @id AND status = 'active' AND created_by <> 'manual' AND EXISTS (
      SELECT 1 FROM document_decisions AS said WHERE said.invoice_id = @id AND (said.decision = 'dismissed' OR (
        said.decision = 'unlinked' AND said.managed_client_id = document_links.managed_client_id
        AND said.transfer_id = document_links.transfer_id
      ))
    ) RETURNING *
  `).all({ id });
  announceLinks(dropped);
}

/** Whether people have said that the document is none of its likenesses. */
export function isNamedSeparate(state: EntryState): boolean {
  return records(state?.decisions).some(({ decision }) => decision === 'separate');
}

function paymentsLinkedByPeople(primaryId: number, state: EntryState): Map<string, LocalTransfer> {
  const resolve = transferResolver(primaryId);
  const links = [...records(state?.links), ...records(state?.taken_over)].filter(({ by }) => by === 'manual');
  const payments = links.map((link) => resolve(text(link.transfer_id)));
  return new Map(payments.map((payment) => [txnKey(payment.mcId, payment.transferId), payment]));
}

/**
 * Makes the change from the log's `previous` body to this one, as for the links. An entry that names no decisions may come
 * from an earlier release, and takes none back. A person's new link ends what was said against it.
 */
export function applyDocDecisions(
  { primaryId }: CompanyContext,
  document: Document,
  state: EntryState,
  previous: EntryState,
): void {
  if (primaryId === null) return;
  const linkedBefore = paymentsLinkedByPeople(primaryId, previous);
  for (const [key, { mcId, transferId }] of paymentsLinkedByPeople(primaryId, state)) {
    if (!linkedBefore.has(key)) forgetKeptOff(document.id, mcId, transferId);
  }
  const before = namedDecisions(primaryId, document, previous);
  const named = namedDecisions(primaryId, document, state);
  for (const [key, row] of named) if (!before.has(key)) recordDecision(row);
  if (named.size > 0) for (const [key, row] of before) if (!named.has(key)) dropDecision(row);
  dropContradicted(document);
  syncAliasColumns(document.id);
}
