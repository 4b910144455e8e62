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
