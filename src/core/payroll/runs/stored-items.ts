import { sql } from '#core/store/db';
import type { PayItem } from '#shared/payroll/records';

/** The company's pay items in the order of their entry: of one month, or of all. */
export function storedItems(mcId: number, period: string | null = null): PayItem[] {
  return sql<Omit<PayItem, 'taxable'> & { taxable: number }>(
    `SELECT id, contract_id AS contractId, period, kind, label, amount, taxable, notes FROM payroll_pay_items
     WHERE managed_client_id = @mcId AND (@period ISNULL OR period = @period) ORDER BY id`,
  )
    .all({ mcId, period })
    .map((row) => ({ ...row, taxable: Boolean(row.taxable) }));
}
