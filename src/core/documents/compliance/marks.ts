/**
 * The status that a person gave a payment. The vault carries it to the other devices, and each writes it into its own rows
 * before it works out the rest.
 */
import { markDirtyLazy } from '#core/sharing/changed';
import { sql, transaction } from '#core/store/db';
import type { ComplianceStatus } from '#shared/bank-records';

/** Without a status, the payment is handed back to the rules. */
export function markPayment(mcId: number, transferId: string, status: ComplianceStatus | null): void {
  sql(`
    INSERT INTO compliance_marks (managed_client_id, transfer_id, status) VALUES (?, ?, ?)
    ON CONFLICT (managed_client_id, transfer_id) DO UPDATE SET status = excluded.status, updated_at = CURRENT_TIMESTAMP
  `).run(mcId, transferId, status);
  markDirtyLazy(mcId, 'payment status');
}

/** The marks come first: there are few, and a ledger is long. */
const MARKED = `
  SELECT txn.rowid FROM compliance_marks AS mark CROSS JOIN bank_transactions AS txn
    ON txn.managed_client_id = mark.managed_client_id AND txn.transfer_id = mark.transfer_id
  WHERE mark.managed_client_id = ?`;

const GIVEN = `(
  SELECT status FROM compliance_marks AS mark
  WHERE mark.managed_client_id = bank_transactions.managed_client_id AND mark.transfer_id = bank_transactions.transfer_id
)`;

/** Answers how many payments changed. */
export function applyMarks(mcId: number): number {
  return transaction(() => {
    const marked = sql(`
      UPDATE bank_transactions SET compliance_status = ${GIVEN}, compliance_source = 'manual',
        compliance_detail = '{"rule":"manual"}', compliance_computed_at = CURRENT_TIMESTAMP
      WHERE rowid IN (${MARKED} AND mark.status IS NOT NULL
        AND (txn.compliance_source IS NOT 'manual' OR txn.compliance_status IS NOT mark.status))
    `).run(mcId).changes;
    const handedBack = sql(`
      UPDATE bank_transactions SET compliance_source = NULL
      WHERE rowid IN (${MARKED} AND mark.status IS NULL AND txn.compliance_source = 'manual')
    `).run(mcId).changes;
    return marked + handedBack;
  });
}
