/** What the bank was asked about each transfer, and whether it may be asked about more. */
import { isPortalBank } from '#core/bank/capabilities';
import { bankRequestsToSpare } from '#core/bank/request-budget';
import { sql } from '#core/store/db';

/**
 * Decides which transactions the bank is to be asked about, and records when each was asked and
 * how many files were found. The conditions are SQL fragments that expect bank_transactions under
 * the alias txn, which countWhere and newestWhere give it. What writeProbe stores is what the
 * conditions test, so a fresh probe takes its transfer out of them. The request budget stands
 * apart from them: a caller has to check it through mustLeaveRequests.
 */
export const KEPT_FOR_PAYMENTS = 'Tolvik keeps its last bank requests for payments, and can ask for more later';

/**
 * Ends inside its WHERE clause, so that further tests on the probe can be added with AND before
 * the bracket of EXISTS closes.
 */
const PROBE = `SELECT 1 FROM bank_attachment_probes AS probe
  WHERE probe.managed_client_id = txn.managed_client_id AND probe.transfer_id = txn.transfer_id`;
const IS_RECENT = "probe.probed_at > datetime(CURRENT_TIMESTAMP, '-14 days')";

/** Never asked, or found empty a while ago and young enough for someone to attach a file still. */
export const DUE = `NOT EXISTS (${PROBE}
  AND (probe.count > 0 OR ${IS_RECENT} OR txn.date < date(CURRENT_TIMESTAMP, '-60 days')))`;

/** Also those whose files did not all arrive, once a day. */
export const DUE_OR_INCOMPLETE = `(${DUE} OR EXISTS (${PROBE}
  AND probe.probed_at < datetime(CURRENT_TIMESTAMP, '-1 day') AND probe.count > (
    SELECT count(*) FROM transaction_links AS file
    WHERE file.managed_client_id = txn.managed_client_id AND file.transfer_id = txn.transfer_id
      AND file.link_type = 'bank_attachment'
  )))`;

/**
 * A transfer probed 3 days ago is left out, and one probed 20 days ago is in again, even if files
 * were found then, as long as no active link exists.
 */
export const UNDOCUMENTED = `wallet_kind = 'account' AND direction = 'out' AND NOT EXISTS (${PROBE} AND ${IS_RECENT})
  AND NOT EXISTS (
    SELECT 1 FROM document_links AS link
    WHERE link.managed_client_id = txn.managed_client_id AND link.transfer_id = txn.transfer_id AND link.status = 'active'
  )`;

export function countWhere(condition: string, mcId: number): number {
  // The condition becomes part of the SQL text, so it must be a fixed fragment and never outside
  // input. It may hold no placeholders, as only the client is bound.
  const query = `SELECT count(*) FROM bank_transactions AS txn WHERE managed_client_id = ? AND ${condition}`;
  return sql<number>(query).pluck().get(mcId) ?? 0;
}

export function newestWhere(condition: string, mcId: number, limit: number): string[] {
  // The newest come first, so that a small limit is spent on recent transfers. SQLite refuses a
  // fractional LIMIT, hence the truncation: 25.7 becomes 25.
  const query = `SELECT transfer_id FROM bank_transactions AS txn WHERE managed_client_id = ? AND ${condition}
    ORDER BY date DESC, time DESC LIMIT ?`;
  return sql<string>(query).pluck().all(mcId, Math.trunc(limit));
}

/**
 * Keeps one row for each transfer. The count is replaced, not added to: 2 and then 0 leaves 0.
 */
export function writeProbe(mcId: number, transferId: string, count: number): void {
  sql(`
    INSERT INTO bank_attachment_probes (managed_client_id, transfer_id, probed_at, count) VALUES (?, ?, CURRENT_TIMESTAMP, ?)
    ON CONFLICT (managed_client_id, transfer_id) DO UPDATE SET probed_at = excluded.probed_at, count = excluded.count
  `).run(mcId, transferId, count);
}

export function holdsAttachments(mcId: number): boolean {
  return isPortalBank(mcId);
}

export function mustLeaveRequests(mcId: number): boolean {
  return holdsAttachments(mcId) && bankRequestsToSpare(mcId) === 0;
}
