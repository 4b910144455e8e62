/**
 * What people have decided about documents. Passes only make and remove links through `linkDocument` and its like, which
 * ask here first, so none goes against a person. The document's log entry carries the decisions to the other devices.
 */
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { txnKey } from '#shared/txn-key';

/**
 * `unlinked` speaks of one payment, `dismissed` of all: the document belongs to none. `separate` says that it is no copy of
 * another, though it looks like one.
 */
export const DECISIONS = ['unlinked', 'dismissed', 'separate'] as const;
export type Decision = (typeof DECISIONS)[number];

/** A row of `document_decisions`. */
export interface DecisionRow {
  /** The bank of the payment or, where none is named, that of the document. */
  managed_client_id: number;
  invoice_id: number;
  /** Empty where the decision speaks of no single payment. */
  transfer_id: string;
  decision: Decision;
}

const OF_PAYMENT = `(decision = 'unlinked' AND managed_client_id = @mcId AND transfer_id = @transferId)`;

/** The documents of which a person has said that they belong to no payment. */
export const DISMISSED_DOCUMENTS = "SELECT invoice_id FROM document_decisions WHERE decision = 'dismissed'";

/** The documents that a person has kept from being folded into another. */
export const SEPARATE_DOCUMENTS = "SELECT invoice_id FROM document_decisions WHERE decision = 'separate'";

export function recordDecision(row: DecisionRow): void {
  sql(`
    INSERT OR IGNORE INTO document_decisions (managed_client_id, invoice_id, transfer_id, decision)
    VALUES (@managed_client_id, @invoice_id, @transfer_id, @decision)
  `).run(row);
}

export function dropDecision(row: DecisionRow): void {
  sql(`
    DELETE FROM document_decisions WHERE invoice_id = @invoice_id AND managed_client_id = @managed_client_id
      AND transfer_id = @transfer_id AND decision = @decision
  `).run(row);
}

export function isDismissed(invoiceId: number): boolean {
  return (
    sql("SELECT 1 FROM document_decisions WHERE invoice_id = ? AND decision = 'dismissed'").get(invoiceId) !== undefined
  );
}

/** Whether a person has taken the document off that payment, or off all. */
export function isKeptOff(invoiceId: number, mcId: number, transferId: string): boolean {
  const query = `SELECT 1 FROM document_decisions WHERE invoice_id = @invoiceId AND (decision = 'dismissed' OR ${OF_PAYMENT})`;
  return sql(query).get({ invoiceId, mcId, transferId }) !== undefined;
}

/** A person who links the document has thought again. */
export function forgetKeptOff(invoiceId: number, mcId: number, transferId: string): void {
  const query = `DELETE FROM document_decisions WHERE invoice_id = @invoiceId AND (decision = 'dismissed' OR ${OF_PAYMENT})`;
  sql(query).run({ invoiceId, mcId, transferId });
}

/**
 * Of two copies that become one, a person often kept one off the payment because the other is there. That says nothing
 * against the links of both, which the keeper must have by now. Answers what no longer holds.
 */
export function liftContradicted(keeperId: number, copyId: number): DecisionRow[] {
  return sql<DecisionRow>(`
    DELETE FROM document_decisions WHERE invoice_id IN (@keeperId, @copyId) AND decision <> 'separate' AND EXISTS (
      SELECT 1 FROM document_links AS link WHERE link.invoice_id = @keeperId AND link.status = 'active' AND (
        decision = 'dismissed' OR (link.managed_client_id, link.transfer_id) =
          (document_decisions.managed_client_id, document_decisions.transfer_id)
      )
    ) RETURNING managed_client_id, invoice_id, transfer_id, decision
  `).all({ keeperId, copyId });
}

/** The payments, by `txnKey`, that a person has taken each of the company's documents off. */
export function unlinkedPayments(mcId: number): Map<number, Set<string>> {
  const scope = scopeSql(mcId);
  const rows = sql<DecisionRow>(`
    SELECT managed_client_id, invoice_id, transfer_id, decision FROM document_decisions
    WHERE ${scope.sql} AND decision = 'unlinked'
  `).all(...scope.args);
  const byDocument = Map.groupBy(rows, (row) => row.invoice_id);
  return new Map(
    [...byDocument].map(([id, own]) => [id, new Set(own.map((row) => txnKey(row.managed_client_id, row.transfer_id)))]),
  );
}
