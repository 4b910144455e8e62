import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { txnKey } from '#shared/txn-key';

/** Before every transaction. */
export const EARLIEST_DAY = '0000-01-01';
/** After every transaction. */
export const LATEST_DAY = '9999-12-31';

/**
 * Facts of the documents linked to each payment of a company, by `txnKey`: through an active link or the document's own
 * link columns, each document once. `columns` and `join` are our own SQL over the document `d`.
 * With `since` and `until`, only those of the payments between these days.
 */
export function linkedDocuments<Facts>(
  mcId: number,
  columns: string,
  join = '',
  since = EARLIEST_DAY,
  until = LATEST_DAY,
): Map<string, Facts[]> {
  const links = scopeSql(mcId);
  const aliases = scopeSql(mcId, 'coalesce(linked_transfer_mc, managed_client_id)');
  const recent = `WHERE (link.bank, link.transferId) IN (
    SELECT managed_client_id, transfer_id FROM bank_transactions WHERE ${links.sql} AND date BETWEEN ? AND ?
  )`;
  const period = since === EARLIEST_DAY ? { sql: '', args: [] } : { sql: recent, args: [...links.args, since, until] };
  const rows = sql<Facts & { bank: number; transferId: string }>(`
    SELECT link.bank, link.transferId, ${columns} FROM (
      SELECT managed_client_id AS bank, transfer_id AS transferId, invoice_id FROM document_links
      WHERE ${links.sql} AND status = 'active'
      UNION
      SELECT coalesce(linked_transfer_mc, managed_client_id), linked_transfer_id, id FROM parsed_invoices
      WHERE ${aliases.sql} AND linked_transfer_id IS NOT NULL
    ) link JOIN parsed_invoices d ON d.id = link.invoice_id ${join} ${period.sql}
    ORDER BY d.id
  `).all(...links.args, ...aliases.args, ...period.args);
  return Map.groupBy(rows, ({ bank, transferId }) => txnKey(bank, transferId));
}
