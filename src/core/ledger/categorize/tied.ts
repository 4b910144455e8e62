/** Payments that are tied to a paper which says what they are, whatever the model makes of their line. */
import { documentRow } from '#core/documents/rows';
import { sql, transaction } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { ownSaleFinder } from '#core/vat/company-identity';
import type { Category } from '#shared/categories';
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
 * By the model, or by words such as "tips", which may be paid with the wages. The plus keeps SQLite from walking through the whole
 * bank for a line that has its own index.
 */
const IS_GUESSED = `+txn.managed_client_id = @mcId AND txn.direction = 'out' AND txn.category IS NOT @category
  AND (txn.category ISNULL OR txn.category_source IN ('ai', 'cache')
    OR (txn.category = 'Charter & revenue' AND txn.category_source = 'structural'))`;

const OF_PAYSLIPS = `
  SELECT DISTINCT txn.transfer_id FROM parsed_invoices AS document
  CROSS JOIN document_links AS link ON link.invoice_id = document.id AND link.status = 'active'
  CROSS JOIN bank_transactions AS txn ON txn.managed_client_id = link.managed_client_id AND txn.transfer_id = link.transfer_id
  WHERE document.document_type = 'payslip' AND ${IS_GUESSED}`;

const OF_REFUNDED_ADVANCES = `
  SELECT txn.transfer_id FROM sync_objects AS bill
  CROSS JOIN bank_transactions AS txn ON txn.qzid = bill.state ->> '$.payment.txn'
  WHERE bill.company_uid = @company AND bill.type = 'bill' AND instr(bill.state, '"apa_refund"') AND ${IS_GUESSED}`;

interface Tied {
  transfer_id: string;
  /** The document. */
  paper?: number;
}

const OF_CREDIT_NOTES = `
  SELECT txn.transfer_id, document.id AS paper FROM parsed_invoices AS document
  CROSS JOIN document_links AS link ON link.invoice_id = document.id AND link.status = 'active'
  CROSS JOIN bank_transactions AS txn ON txn.managed_client_id = link.managed_client_id AND txn.transfer_id = link.transfer_id
  WHERE document.document_type = 'credit_note' AND ${IS_GUESSED}`;

/** A supplier's credit note may be tied to a payment too, which it has lowered. */
function ourCreditNotes(): (tied: Tied) => boolean {
  const isOwnSale = ownSaleFinder();
  return ({ paper }) => {
    const document = documentRow(paper ?? 0);
    return document !== null && isOwnSale({ ...document, direction: null });
  };
}

/**
 * What a payslip is tied to is pay. What To Pay gave back of a charterer's advance was never the company's, and what its own credit
 * note gives back is no cost. Their lines name a person, or a broker who is also paid commissions, so the model could only guess.
 * The tie may come after the line, so each pass looks for it, from the few papers on.
 */
export function fileTied(mcId: number): number {
  clearFormerWages(mcId);
  const company = companyUidOf(mcId);
  const fileAs = (category: Category, query: string, isMeant: (tied: Tied) => boolean = () => true) => {
    const found = sql<Tied>(query).all({ mcId, category, company }).filter(isMeant);
    for (const { transfer_id } of found) setCategory(mcId, transfer_id, category, 'structural');
    return found.length;
  };
  const filed = transaction(
    () =>
      fileAs('Payroll & crew', OF_PAYSLIPS) +
      fileAs('Charter & revenue', OF_REFUNDED_ADVANCES) +
      fileAs('Charter & revenue', OF_CREDIT_NOTES, ourCreditNotes()),
  );
  if (filed > 0) broadcast(mcId);
  return filed;
}
