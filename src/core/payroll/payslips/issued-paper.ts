import { IS_WAGES_PAPER } from '#core/documents/rights';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';

/**
 * What payroll has issued under a number, which a scan or a bill may bear: a salary is paid by that, or else through a payroll
 * company. Where two devices have issued it, one paper stands.
 */
export function issuedPaper(mcId: number, number: string | null): number | null {
  const { sql: isOfCompany, args } = scopeSql(mcId);
  const issued = sql<number>(
    `SELECT id FROM parsed_invoices WHERE invoice_number = ? AND document_type = 'payslip' AND ${isOfCompany}
     ORDER BY id IN (SELECT document_id FROM payroll_payslips UNION ALL SELECT document_id FROM payroll_settlements) DESC`,
  );
  return issued.pluck().get(number, ...args) ?? null;
}

/**
 * Gives the payslip what was sent for a scan of it, as by a device that the payslip had not reached. Else it would stay owed, and
 * could not be paid.
 */
export function takePaymentsOfScans(mcId: number): void {
  const { sql: isOfCompany, args } = scopeSql(mcId, 'payment.managed_client_id');
  const scans = sql<{ payment: number; number: string }>(
    `SELECT payment.id AS payment, invoice_number AS number
     FROM outgoing_payments AS payment JOIN parsed_invoices AS scan ON scan.id = source_invoice_id
     WHERE ${isOfCompany} AND ${IS_WAGES_PAPER} AND document_type IS NOT 'payslip'`,
  );
  for (const { payment, number } of scans.all(...args)) {
    const paper = issuedPaper(mcId, number);
    if (paper) sql('UPDATE outgoing_payments SET source_invoice_id = ? WHERE id = ?').run(paper, payment);
  }
}
