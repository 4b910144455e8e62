/** The links to payments that a document's entry names. */
import { syncAliasColumns } from '#core/documents/links';
import { announceLinks, followUpNewLink } from '#core/documents/links/notices';
import { documentRow, type LinkRow } from '#core/documents/rows';
import type { LogEntry } from '#core/network/entry';
import type { CompanyContext } from '#core/sharing/context';
import { transferResolver } from '#core/store/companies/connections';
import { sql, transaction } from '#core/store/db';
import { txnKey } from '#shared/txn-key';
import { numberOrNull, records, text } from '#shared/values';
import type { EntryState } from '../../apply/result';
import { docKeyOfEntry, docRowOf } from './rows';

const TAKE_OVER = `UPDATE SET role = @role, allocated_amount = @amount, allocated_currency = @currency,
    status = 'active', superseded_by_invoice_id = NULL
  WHERE (role, allocated_amount, allocated_currency, status) IS NOT (@role, @amount, @currency, 'active')`;

/** Answers the payments that the links name, by `txnKey`, and the links that were added or changed. */
function writeDocLinks(primaryId: number, invoiceId: number, links: unknown, overwrite: boolean) {
  const resolve = transferResolver(primaryId);
  const named = new Set<string>();
  const written: LinkRow[] = [];
  for (const link of records(links).filter(({ transfer_id }) => text(transfer_id))) {
    const { mcId, transferId } = resolve(text(link.transfer_id));
    named.add(txnKey(mcId, transferId));
    const row = sql<LinkRow>(
      `INSERT INTO document_links
         (managed_client_id, invoice_id, transfer_id, role, allocated_amount, allocated_currency, status, created_by)
       VALUES (@mcId, @invoiceId, @transferId, @role, @amount, @currency, 'active', @by)
       ON CONFLICT (invoice_id, managed_client_id, transfer_id) DO ${overwrite ? TAKE_OVER : 'NOTHING'}
       RETURNING *`,
    ).get({
      mcId,
      invoiceId,
      transferId,
      role: text(link.role) || 'invoice',
      amount: numberOrNull(link.allocated_amount),
      currency: text(link.allocated_currency) || null,
      by: text(link.by) || 'network',
    });
    if (row) written.push(row);
  }
  return { named, written };
}

/** The document's short-cut, its fiscal verdict and its payments' statuses are derived on each device, so no entry brings them. */
function linksChanged(invoiceId: number, links: LinkRow[]): void {
  if (links.length === 0) return;
  syncAliasColumns(invoiceId);
  announceLinks(links);
  const document = documentRow(invoiceId);
  if (document) for (const link of links) followUpNewLink(document.managed_client_id, link.managed_client_id);
}

/** Makes the links follow the body. Of those that it no longer names, only the network's own go. */
export function applyDocLinks({ primaryId }: CompanyContext, invoiceId: number, state: EntryState): void {
  if (primaryId === null || !Array.isArray(state?.links)) return;
  const { named, written } = writeDocLinks(primaryId, invoiceId, state.links, true);
  const dropped = sql<LinkRow>(
    "SELECT * FROM document_links WHERE invoice_id = ? AND status = 'active' AND created_by = 'network'",
  )
    .all(invoiceId)
    .filter((link) => !named.has(txnKey(link.managed_client_id, link.transfer_id)));
  for (const { id } of dropped) sql('DELETE FROM document_links WHERE id = ?').run(id);
  linksChanged(invoiceId, [...written, ...dropped]);
}

/** Adds the links that the company's document lacks, leaves the others as they are, and answers how many it added. */
export function addDocLinksOnly(ctx: CompanyContext, entry: LogEntry, state: EntryState): number {
  const { primaryId } = ctx;
  const key = docKeyOfEntry(entry, state);
  const document = key && docRowOf(ctx, key);
  if (primaryId === null || !document) return 0;
  return transaction(() => {
    const { written } = writeDocLinks(primaryId, document.id, state?.links, false);
    linksChanged(document.id, written);
    return written.length;
  });
}
