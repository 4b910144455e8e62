/** The network service links phone receipts itself, by a shared record. Removing such a link has to retire that too. */
import { isSha } from '#core/base/hash';
import { hooksActive, queueRecord, revToStore } from '#core/sharing/outbox/hooks';
import { recQzid } from '#core/sharing/program-ids';
import { type RecordRow, writeRecord } from '#core/sharing/records/local/rows';
import { entityMcIds } from '#core/store/companies';
import { networkTransferId } from '#core/store/companies/connections';
import { placeholders, sql } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { unique } from '#shared/collections';
import { docQzid } from '#shared/doc-qzid';
import { isOneOf, parseJson, record, text, trimmedOrNull } from '#shared/values';
import { documentRow, type LinkRow } from '../rows';

export const UNLINKED_CODE = 'unlinked';
export const UNLINKED_REASON = 'the link Tolvik made was removed here — link it in the invoice library';

/**
 * A document can bear two hashes, and a record may name it by either. Both are trimmed and
 * lower-cased first, so equal ones give one id, and whatever is no hash drops out.
 */
function programIdsOf(invoiceId: number): string[] {
  const document = documentRow(invoiceId);
  const hashes = [document?.content_sha256, document?.file_hash].map((hash) => text(hash).trim().toLowerCase());
  return unique(hashes.filter(isSha)).map(docQzid);
}

/** Another company may have the same file, with links of its own. */
function linkRecordsOf(programIds: string[], mcIds: number[]): RecordRow[] {
  // The CASE keeps json_extract away from a body that is not valid JSON, which would otherwise
  // fail the whole query and with it the removal. Such a row yields NULL and is not selected.
  return sql<RecordRow>(`
    SELECT * FROM records
    WHERE kind = 'link' AND deleted_at IS NULL AND managed_client_id IN (${placeholders(mcIds)})
      AND CASE WHEN json_valid(body) THEN lower(json_extract(body, '$.doc')) END IN (SELECT value FROM json_each(?))
  `).all(mcIds, JSON.stringify(programIds));
}

/**
 * The document has been matched by the query already. A record that names no transfer counts as a
 * match, while one that names another is left: with ['t'], 'another' is refused.
 */
function isReceiptLinkTo(row: RecordRow, transferIds: string[]): boolean {
  const body = record(parseJson(row.body));
  const transferId = trimmedOrNull(body.transfer_id);
  return text(body.by).trim() === 'tolvik' && (transferId === null || transferIds.includes(transferId));
}

/**
 * The row is marked as deleted, not dropped, and the same copy is stored and queued, so both carry
 * one revision and one time. Marked rows are no longer selected, so a later removal does not
 * retire them twice.
 */
function retire(row: RecordRow): void {
  const at = nowIso();
  const rev = revToStore(row.managed_client_id, recQzid(row.record_id), row.rev);
  const retired = { ...row, deleted_at: at, client_updated_at: at, rev };
  writeRecord(retired);
  queueRecord(retired);
}

/** Runs inside the removal's transaction, and answers how many records it retired. */
export function tolvikLinkRemoved(link: LinkRow): number {
  // One that a person has confirmed since may have been the service's too.
  if (!isOneOf(link.created_by, ['tolvik', 'manual']) || !hooksActive()) return 0;
  const programIds = programIdsOf(link.invoice_id);
  // Without an id no record can be matched, and the receipts below stay as they are too.
  if (programIds.length === 0) return 0;
  // A payment can be known by its network id or by the one the link was stored under, so records
  // and receipts are compared with both.
  const transferIds = [networkTransferId(link.managed_client_id, link.transfer_id), link.transfer_id];
  const receiptLinks = linkRecordsOf(programIds, entityMcIds(link.managed_client_id)).filter((row) =>
    isReceiptLinkTo(row, transferIds),
  );
  for (const row of receiptLinks) retire(row);
  // This runs even when no record was retired. Only receipts still linked to this very payment go
  // back to review; those of the document's other payments keep their state.
  sql(`
    UPDATE external_receipts SET match_status = 'review', match_code = ?, transfer_id = NULL, reason = ?
    WHERE invoice_id = ? AND match_status = 'linked' AND transfer_id IN (?, ?)
  `).run(UNLINKED_CODE, UNLINKED_REASON, link.invoice_id, ...transferIds);
  // Counts the records alone, not the receipts.
  return receiptLinks.length;
}
