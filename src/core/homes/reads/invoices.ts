/** The purchase invoices that still have to be paid. */
import { guarded } from '#core/company/overview/guarded';
import { hasFiledBills } from '#core/documents/lists';
import type { DocumentRow } from '#core/documents/rows';
import { placeholders, sql } from '#core/store/db';
import { addDays } from '#shared/days';

export type OpenInvoice = Pick<
  DocumentRow,
  'id' | 'vendor_name' | 'invoice_number' | 'parsed_at' | 'vision_parsed_at'
> & { due_date: string; total: number; currency: string };

/** Nothing was paid for them, and no payment is under way. Bills are paid in To Pay, which files their documents here. */
const IS_OPEN = `
  coalesce(nullif(document_type, ''), 'invoice') = 'invoice' AND total > 0 AND currency <> ''
  AND coalesce(source, '') NOT IN ('network_invoice', 'bill') AND coalesce(linked_transfer_id, '') = ''
  AND NOT EXISTS (SELECT 1 FROM document_links AS link WHERE link.invoice_id = document.id AND link.status = 'active')
  AND NOT EXISTS (
    SELECT 1 FROM outgoing_payments AS payment WHERE payment.source_invoice_id = document.id
      AND payment.status IN ('executed', 'posted', 'pending', 'awaiting_owner', 'awaiting_bank', 'scheduled')
  )
  AND NOT EXISTS (
    SELECT 1 FROM vat_determinations AS vat WHERE vat.invoice_id = document.id
      AND iif(json_valid(vat.body), vat.body ->> 'direction', NULL) = 'sale'
  )`;

/** The document of a paid bill may have come by another road. */
const OF_NO_PAID_BILL = 'id NOT IN (SELECT invoice_id FROM bill_documents)';

/** By the day on which they fall due. */
export function openInvoices(
  ids: readonly number[],
  { from, to, atMost }: { from: string; to?: string; atMost: number },
): OpenInvoice[] {
  const until = to ? addDays(to, 1) : '~';
  const query = `
    SELECT id, vendor_name, invoice_number, parsed_at, vision_parsed_at, substr(due_date, 1, 10) AS due_date, total, currency
    FROM parsed_invoices AS document
    WHERE managed_client_id IN (${placeholders(ids)}) AND due_date >= ? AND due_date < ? AND ${IS_OPEN}
      ${hasFiledBills() ? `AND ${OF_NO_PAID_BILL}` : ''}
    ORDER BY document.due_date, id LIMIT ?`;
  return guarded('the invoices to pay', () => sql<OpenInvoice>(query).all(...ids, from, until, atMost)) ?? [];
}
