/** A document's hosting state, which is kept both in its own row and in its hosting row. */
import { sql, transaction } from '#core/store/db';

/**
 * Both rows change in one transaction. unpublishedDocuments goes by the hosting row, so a
 * half-made change could show a document as uploaded and still send it again.
 */
export function markHosted(invoiceId: number, digest: string): void {
  transaction(() => {
    sql(`
      UPDATE hosted_documents SET uploaded = 1, uploaded_at = CURRENT_TIMESTAMP, last_error = NULL, content_hash = ?
      WHERE invoice_id = ?
    `).run(digest, invoiceId);
    sql(
      "UPDATE parsed_invoices SET host_status = 'uploaded', hosted_at = CURRENT_TIMESTAMP, host_error = NULL WHERE id = ?",
    ).run(invoiceId);
  });
}

export function markHostFailed(invoiceId: number, reason: string): void {
  const words = reason.slice(0, 200);
  transaction(() => {
    sql('UPDATE hosted_documents SET attempts = attempts + 1, last_error = ? WHERE invoice_id = ?').run(
      words,
      invoiceId,
    );
    // host_attempts may be null, and null + 1 stays null in SQL; with coalesce the first failure
    // gives 1.
    sql(`
      UPDATE parsed_invoices SET host_status = 'failed', host_error = ?, host_attempts = coalesce(host_attempts, 0) + 1
      WHERE id = ?
    `).run(words, invoiceId);
  });
}
