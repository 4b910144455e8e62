/** Payments that are tied to a payslip are pay, whatever else is known of them. */
import { sql, transaction } from '#core/store/db';
import { clearCategory, setCategory } from '../transactions';
import { broadcast } from './notice';

/** What a person has taken off its payslip is decided anew, since nothing else said that it was pay. */
function clearFormerWages(mcId: number): void {
  const former = sql<string>(`
    SELECT DISTINCT txn.transfer_id FROM parsed_invoices AS document
    JOIN document_decisions AS taken ON taken.invoice_id = document.id AND taken.decision = 'unlinked'
    JOIN bank_transactions AS txn ON txn.managed_client_id = taken.managed_client_id AND txn.transfer_id = taken.transfer_id
    WHERE document.document_type = 'payslip' AND txn.managed_client_id = ?
      AND txn.category = 'Payroll & crew' AND txn.category_source = 'structural' AND NOT EXISTS (
        SELECT 1 FROM document_links AS link JOIN parsed_invoices AS other ON other.id = link.invoice_id
        WHERE link.managed_client_id = txn.managed_client_id AND link.transfer_id = txn.transfer_id
          AND link.status = 'active' AND other.document_type = 'payslip')
  `);
  for (const key of former.pluck().all(mcId)) clearCategory(mcId, key);
}

/**
 * What a payslip is tied to is pay. Its line names a person, and at some banks nothing else, so the model could only guess. The
 * link may come after the line, so each pass looks for it, from the few payslips on.
 */
export function fileWages(mcId: number): number {
  clearFormerWages(mcId);
  const wages = sql<string>(`
    SELECT DISTINCT txn.transfer_id FROM parsed_invoices AS document
    CROSS JOIN document_links AS link ON link.invoice_id = document.id AND link.status = 'active'
    CROSS JOIN bank_transactions AS txn ON txn.managed_client_id = link.managed_client_id AND txn.transfer_id = link.transfer_id
    WHERE document.document_type = 'payslip' AND txn.managed_client_id = ? AND txn.direction = 'out'
      AND txn.category IS NOT 'Payroll & crew' AND (txn.category ISNULL OR txn.category_source IN ('ai', 'cache'))
  `)
    .pluck()
    .all(mcId);
  if (wages.length === 0) return 0;
  transaction(() => {
    for (const key of wages) setCategory(mcId, key, 'Payroll & crew', 'structural');
  });
  broadcast(mcId);
  return wages.length;
}
