/** What the tables say of one managed client. A figure that cannot be read counts as none. */

import { refusedCount } from '#core/sharing/outbox/refused';
import { pendingCount } from '#core/sharing/outbox/rows';
import { recordSyncSummary } from '#core/sharing/records/state';
import { isPrimary, primaryOf } from '#core/store/companies';
import { sql } from '#core/store/db';
import { orElse } from '#core/store/guarded';
import { companyUidOf } from '#core/store/managed-clients';
import { textSetting } from '#core/store/settings';
import { sumBy } from '#shared/collections';
import { maxIso } from '#shared/stamps';
import { list, parseJson, record, text } from '#shared/values';
import type { BankMerge, DataClass, HostedDocuments, OwnerViewPublication, SyncNeed } from './record';

const MERGES_SHOWN = 5;
const PAYMENT_KINDS = ['payment', 'beneficiary'];
/**
 * Crew profiles and certificates are counted under payroll too. A record kind missing from both
 * lists appears in neither row of `classes`.
 */
const PAYROLL_KINDS = [
  'payroll_employee',
  'payroll_contract',
  'payroll_provider',
  'payroll_run',
  'payroll_payslip',
  'payroll_settlement',
  'payroll_pay_item',
  'payroll_rule_verification',
  'crew_profile',
  'crew_certificate',
];

/**
 * Rows come in three sorts. What the push carries has no mark of its own, so it shows 0 pending
 * and the time of the last good push. Notes and budgets have their waiting rows counted in the
 * tables, and payroll and payments take their figures from the record summaries.
 */
export function classes(mcId: number, pushOkAt: string | null): DataClass[] {
  // Only the id is bound; expression, table and condition become part of the SQL text, so they
  // must stay literals written in this function. A table that cannot be read gives null, which
  // `count` turns into 0.
  function aggregate<Value>(expression: string, table: string, condition: string): Value | null {
    const query = `SELECT ${expression} FROM ${table} WHERE managed_client_id = ? AND ${condition}`;
    return orElse(null, () => sql<Value>(query).pluck().get(mcId) ?? null);
  }
  const count = (table: string, condition = 'TRUE') => aggregate<number>('count(*)', table, condition) ?? 0;
  const pushed = (rows: number) => ({ count: rows, pending: 0, syncedAt: pushOkAt, via: 'push' as const });
  // Fetched once and then filtered for both payroll and payments.
  const summaries = recordSyncSummary(mcId);
  function recordsOf(kinds: string[]) {
    const group = summaries.filter(({ kind }) => kinds.includes(kind));
    return {
      count: sumBy(group, ({ total }) => total),
      pending: sumBy(group, ({ pending }) => pending),
      syncedAt: maxIso(...group.map(({ lastSyncedAt }) => lastSyncedAt)),
      via: 'records' as const,
    };
  }

  // A deleted note leaves `count` but stays in `pending` until it is synced, because the deletion
  // has to be shared as well. With 3 live notes synced and 1 deletion unsent, the row says 3 and
  // 1.
  return [
    { key: 'transactions', label: 'Transactions & wallets', ...pushed(count('bank_transactions')) },
    { key: 'documents', label: 'Documents & links', ...pushed(count('document_links', "status = 'active'")) },
    {
      key: 'notes',
      label: 'Notes',
      count: count('transaction_notes', 'deleted_at IS NULL'),
      pending: count('transaction_notes', 'synced_at IS NULL'),
      syncedAt: aggregate<string>('max(synced_at)', 'transaction_notes', 'TRUE'),
      via: 'outbox',
    },
    {
      key: 'budget',
      label: 'Budgets',
      count: count('budget_plans'),
      pending: count('sync_outbox', "entity = 'budget'"),
      syncedAt: pushOkAt,
      via: 'outbox',
    },
    { key: 'company', label: 'Company card', ...pushed(count('company_documents') + count('company_profile')) },
    { key: 'payroll', label: 'Payroll', ...recordsOf(PAYROLL_KINDS) },
    { key: 'payments', label: 'Payments & beneficiaries', ...recordsOf(PAYMENT_KINDS) },
  ];
}

/** The company's log entries that are queued, or refused and the person's to settle. They count on its first bank. */
export function unsharedEntries(mcId: number): number {
  // The log belongs to the company, so a further bank answers 0 and does not repeat the first
  // one's entries.
  const uid = isPrimary(mcId) ? companyUidOf(mcId) : null;
  return uid ? pendingCount(uid) + refusedCount(uid) : 0;
}

export function hostedDocuments(mcId: number): HostedDocuments {
  // Documents are long rows, so only those that wait are looked up.
  const query = `SELECT count(*) AS total, count(*) FILTER (WHERE uploaded = 1) AS sealed,
      count(*) FILTER (WHERE verify_status = 'lost') AS lost, max(verified_at) AS checkedAt,
      count(*) FILTER (WHERE uploaded = 0 AND EXISTS (
        SELECT 1 FROM parsed_invoices WHERE id = invoice_id AND download_status = 'ok' AND file_path <> ''
      )) AS onlyHere
    FROM hosted_documents WHERE managed_client_id = ?`;
  // Stands in when the read fails. A client without documents still gets a row from the query,
  // since an aggregate without grouping returns one with zero counts.
  const none = { total: 0, sealed: 0, lost: 0, checkedAt: null, onlyHere: 0 };
  return orElse(none, () => sql<HostedDocuments>(query).get(mcId) ?? none);
}

/**
 * A missing row and an unreadable table look alike: not ok, never published and without an error.
 * Under the older keys that is enough for the owner's view not to count as current.
 */
export function ownerViewPublication(mcId: number): OwnerViewPublication {
  const row = orElse(undefined, () =>
    sql<{ published_at: string | null; ok: number; last_error: string | null }>(
      'SELECT published_at, ok, last_error FROM lanternwick_publish_state WHERE managed_client_id = ?',
    ).get(mcId),
  );
  return { publishedAt: row?.published_at ?? null, ok: row?.ok === 1, lastError: row?.last_error ?? null };
}

export function receiptQueueNeed(mcId: number): SyncNeed | null {
  // Kept under the company's primary, so all its banks report the same failure.
  const stored = orElse(null, () => textSetting(`receipt_queue_error:${primaryOf(mcId)}`).get());
  if (stored === null) return null;
  // A stored value means there was a failure, even if no reason can be taken from it; the sentence
  // then stands alone.
  const reason = text(record(parseJson(stored)).error);
  const sentence = 'A receipt from Mossbinder could not be queued';
  return { kind: 'receipt_queue', text: reason ? `${sentence} — ${reason}` : sentence, action: null };
}

/** The newest merges that kept this managed client; undefined when there is none. */
export function bankMerges(mcId: number): BankMerge[] | undefined {
  // Ids rise with each merge, so descending order puts the newest first, and the limit keeps the
  // list short. A failed read is treated as no merges.
  const rows = orElse([], () =>
    sql<{ created_at: string; reason: string; summary: string; set_aside: string | null }>(
      'SELECT created_at, reason, summary, set_aside FROM bank_merge_log WHERE kept_mc = ? ORDER BY id DESC LIMIT ?',
    ).all(mcId, MERGES_SHOWN),
  );
  if (rows.length === 0) return undefined;
  return rows.map(({ created_at, reason, summary, set_aside }) => {
    const labels = record(record(parseJson(summary)).labels);
    // Turns the stored time into an ISO stamp in UTC: the space becomes `T`, and an ending of
    // `08:30:00` becomes `08:30:00Z`. The optional `Z` in the pattern keeps a stamp that already
    // has one from getting a second.
    return {
      at: created_at.replace(' ', 'T').replace(/Z?$/, 'Z'),
      kept: text(labels.kept),
      dropped: text(labels.dropped),
      reason,
      setAside: list(parseJson(set_aside)).length,
    };
  });
}
