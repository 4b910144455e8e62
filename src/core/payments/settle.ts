/**
 * The ledger has the last word on a payment. One whose answer was lost, or that was cancelled here after the bank had
 * it, counts as executed once the bank's own completed transaction for it is stored. Only ids decide, never likeness.
 */

import { transferReference } from '#core/bank/wise/ledger/rows';
import { DEAD_TRANSFER_STATUSES } from '#core/bank/wise/ledger/transfers';
import { background } from '#core/base/background';
import { linkDocument } from '#core/documents/links';
import { canAct } from '#core/identity/access';
import { parseStoredOrNull, storedRecordOf } from '#core/ledger/transactions';
import { markDirtyLazy } from '#core/sharing/changed';
import { withoutHooks } from '#core/sharing/outbox/hooks';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { isPortalKind } from '#shared/bank-kinds';
import { type BankTransaction, isSettledState } from '#shared/bank-records';
import { record, text } from '#shared/values';
import { markExecuted, noteBankRef } from './intents';
import type { PaymentRow } from './records';

type Traceable = PaymentRow & { bankId: string };

/** An API bank's rows have ids of our making, and carry the bank's own as their reference. */
function apiTransactionOf({ managed_client_id: mcId, created_at, bankId }: Traceable): BankTransaction | null {
  const data = sql<string>(
    `SELECT data FROM bank_transactions
     WHERE managed_client_id = @mcId AND date BETWEEN date(@created_at, '-1 day') AND date(@created_at, '+60 days')
       AND CASE WHEN json_valid(data) THEN data ->> 'bankReference' END IN (@bankId, @wiseReference)`,
  )
    .pluck()
    .get({ mcId, created_at, bankId, wiseReference: transferReference({ id: bankId }) });
  return data ? parseStoredOrNull(data) : null;
}

function settledTransactionOf(row: Traceable): BankTransaction | null {
  // The debit of a refunded transfer stays in the ledger.
  if (DEAD_TRANSFER_STATUSES.includes(text(row.bank_state))) return null;
  const mcId = row.managed_client_id;
  const paid = isPortalKind(managed.get(mcId)?.bank_kind) ? storedRecordOf(mcId, row.bankId) : apiTransactionOf(row);
  return isSettledState(paid?.state) ? paid : null;
}

/** A payment whose transfer was known before has its document already. */
function linkSourceDocument(row: Traceable, paid: BankTransaction): void {
  const { source_invoice_id: documentId, managed_client_id: txnMc } = row;
  if (!documentId || row.bank_transfer_id) return;
  background('[payments] linking the document', () => linkDocument(documentId, text(paid.id), { by: 'auto', txnMc }));
}

export function settleFromLedger(mcId: number): void {
  const scope = scopeSql(mcId);
  const traceable = sql<Traceable>(
    `SELECT *, coalesce(bank_transfer_id, bank_ref) AS bankId FROM outgoing_payments
     WHERE ${scope.sql} AND status IN ('pending', 'cancelled') AND bankId NOTNULL`,
  ).all(...scope.args);
  for (const row of traceable) {
    const paid = settledTransactionOf(row);
    if (!paid) continue;
    const { id, managed_client_id: payer, bankId } = row;
    if (canAct(payer, 'payments.execute')) {
      markExecuted(id, bankId);
      linkSourceDocument(row, paid);
      markDirtyLazy(payer, 'payments');
    } else {
      // The log would refuse this person's entry.
      withoutHooks(() => markExecuted(id, bankId));
    }
  }
}

/** Revolut pays on one request, so after a lost answer only its transaction, as it is read, can name the payment. */
export function traceByRequestId(mcId: number, read: readonly BankTransaction[]): void {
  const untraced = sql<string>(
    `SELECT idempotency_key FROM outgoing_payments
     WHERE managed_client_id = ? AND status IN ('pending', 'cancelled') AND bank_transfer_id ISNULL AND bank_ref ISNULL`,
  );
  const keys = new Set(untraced.pluck().all(mcId));
  for (const { raw, bankReference } of read) {
    const key = text(record(raw).request_id);
    if (bankReference && keys.has(key)) noteBankRef(key, bankReference);
  }
}
