/**
 * The ledger has the last word on a payment. One whose answer was lost, or that was cancelled here after the bank had
 * it, counts as executed once the bank's own completed transaction for it is stored. One that the bank gave back has
 * failed, and what it paid is owed again. Only an id leads to a payment's transaction, never likeness.
 */

import { isPortalBank } from '#core/bank/capabilities';
import { PENDING_TRANSFER_STATUSES } from '#core/bank/wise/ledger/transfers';
import { background } from '#core/base/background';
import { linkDocument } from '#core/documents/links';
import { canAct } from '#core/identity/access';
import { isUnconfirmed, parseStoredOrNull, storedRecordOf } from '#core/ledger/transactions';
import { reopenUnpaid } from '#core/payroll/paid';
import { markDirtyLazy } from '#core/sharing/changed';
import { withoutHooks } from '#core/sharing/outbox/hooks';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { type BankTransaction, isSettledState, isVoidState } from '#shared/bank-records';
import { sumBy } from '#shared/collections';
import { addDays } from '#shared/days';
import { numberOr, record, text } from '#shared/values';
import { canBePaidBy, ledgerIdsOf } from './booked';
import { isTransferOfAnother, markExecuted, markFailed, noteBankRef, noteBankState, payingBankName } from './intents';
import { type PaymentRow, toOutgoing } from './records';

type Traceable = PaymentRow & { bankId: string };

/** An API bank's rows have ids of our making, and carry the bank's own as their reference. */
function apiTransactionsOf({ managed_client_id: mcId, created_at, bankId }: Traceable): BankTransaction[] {
  const stored = sql<string>(
    `SELECT data FROM bank_transactions
     WHERE managed_client_id = @mcId AND NOT unconfirmed AND date BETWEEN date(@created_at, '-1 day') AND date(@created_at, '+60 days')
       AND CASE WHEN json_valid(data) THEN data ->> 'bankReference' END IN (SELECT value FROM json_each(@ids))`,
  ).pluck();
  const found = stored.all({ mcId, created_at, ids: JSON.stringify(ledgerIdsOf(bankId)) });
  return found.flatMap((data) => parseStoredOrNull(data) ?? []);
}

function portalTransactionsOf({ managed_client_id: mcId, created_at, bankId }: Traceable): BankTransaction[] {
  const paid = isUnconfirmed(mcId, bankId) ? null : storedRecordOf(mcId, bankId);
  return paid && text(paid.date) >= addDays(created_at.slice(0, 10), -1) ? [paid] : [];
}

/** What the ledger holds of the payment: the transaction that made it, and what its bank says of that. */
function storedStandingOf(row: Traceable): { made: BankTransaction; standing: string | null } | null {
  if (isTransferOfAnother(row.bankId, row.idempotency_key)) return null;
  const found = isPortalBank(row.managed_client_id) ? portalTransactionsOf(row) : apiTransactionsOf(row);
  const made = found.find(({ direction }) => direction !== 'in');
  return made && canBePaidBy(toOutgoing(row), made) ? { made, standing: standingOf(row, found) } : null;
}

function settledTransactionOf(row: Traceable): BankTransaction | null {
  // Wise books the debit at once, and it stays in the ledger when the money comes back.
  if (isVoidState(row.bank_state) || PENDING_TRANSFER_STATUSES.includes(text(row.bank_state))) return null;
  const stored = storedStandingOf(row);
  return stored && isSettledState(stored.standing) ? stored.made : null;
}

/** A payment whose transfer was known before has its document already. */
function linkSourceDocument(row: Traceable, paid: BankTransaction): void {
  const { source_invoice_id: documentId, managed_client_id: txnMc } = row;
  if (!documentId || row.bank_transfer_id) return;
  background('[payments] linking the document', () =>
    linkDocument(documentId, text(paid.id), { by: 'auto', txnMc, isSentFor: true }),
  );
}

/** The log would refuse the entry of a person who may not pay. */
function asMayBeShared(payerId: number, move: () => void): void {
  if (canAct(payerId, 'payments.execute')) {
    move();
    markDirtyLazy(payerId, 'payments');
  } else withoutHooks(move);
}

/** The bank may have given the money back, and have been read, before this device heard of the payment. */
function failIfVoid(row: Traceable): void {
  const standing = row.status === 'pending' ? storedStandingOf(row)?.standing : null;
  if (!standing || !isVoidState(standing)) return;
  noteBankState(row.id, standing);
  asMayBeShared(row.managed_client_id, () => markFailed(row.id, whyFailed(row)));
}

export function settleFromLedger(mcId: number): void {
  const scope = scopeSql(mcId);
  const traceable = sql<Traceable>(
    `SELECT *, coalesce(bank_transfer_id, bank_ref) AS bankId FROM outgoing_payments
     WHERE ${scope.sql} AND status IN ('pending', 'cancelled') AND bankId NOTNULL`,
  ).all(...scope.args);
  for (const row of traceable) {
    const { id, managed_client_id: payer, bankId } = row;
    const paid = settledTransactionOf(row);
    if (!paid) {
      failIfVoid(row);
      continue;
    }
    asMayBeShared(payer, () => markExecuted(id, bankId));
    if (canAct(payer, 'payments.execute')) linkSourceDocument(row, paid);
  }
  reopenUnpaid(mcId);
}

/** Revolut pays on one request, so after a lost answer only its transaction, as it is read, can name the payment. */
function traceByRequestId(mcId: number, read: readonly BankTransaction[]): void {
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

const USUAL_FEE = 50;

/**
 * Whether the money came back, less what banks keep for returning it. Some pay back a fee alone, and of a payment that came
 * back in part the payee has the rest: owed again as a whole, it would be paid too much.
 */
function isGivenBack(amount: number, back: number): boolean {
  return back > amount / 2 && amount - back <= Math.max(USUAL_FEE, amount / 10);
}

/** The bank's word for the payment, from the transactions under its id. */
function standingOf({ payment_type, amount }: PaymentRow, found: readonly BankTransaction[]): string | null {
  const back = found.filter(({ direction }) => direction === 'in');
  const isBack = isGivenBack(
    amount,
    sumBy(back, (txn) => numberOr(txn.amount, 0)),
  );
  if (payment_type !== 'internal' && isBack) return 'returned';
  const made = found.find(({ direction }) => direction !== 'in');
  return made ? text(made.raw.transferStatus) || made.state : null;
}

function whyFailed({ managed_client_id: mcId, status, executed_at }: PaymentRow): string {
  const bank = payingBankName(mcId) ?? 'The bank';
  return status === 'executed' || executed_at ? `${bank} gave the money back.` : `${bank} did not make the payment.`;
}

/** The first day since then on which a payment was begun that its bank may still give back. */
export function firstReturnableDay(mcId: number, since: string): string | null {
  const first = sql<string | null>(
    `SELECT date(min(created_at), '-1 day') FROM outgoing_payments
     WHERE managed_client_id = ? AND status = 'executed' AND created_at >= ?`,
  );
  return first.pluck().get(mcId, since) ?? null;
}

/** Takes what the bank says of its payments from the transactions that were just read. */
export function followRead(mcId: number, read: readonly BankTransaction[]): void {
  traceByRequestId(mcId, read);
  const payments = sql<Traceable>(
    `SELECT *, coalesce(bank_transfer_id, bank_ref) AS bankId FROM outgoing_payments
     WHERE managed_client_id = ? AND bankId NOTNULL
       AND (status IN ('pending', 'cancelled', 'executed') OR (status = 'failed' AND executed_at ISNULL))`,
  ).all(mcId);
  if (payments.length === 0) return;
  const isPortal = isPortalBank(mcId);
  // What a portal calls its reference may be the payer's own.
  const byId = Map.groupBy(read, ({ id, bankReference }) => text(isPortal ? id : (bankReference ?? id)));
  for (const payment of payments) {
    const { id, bankId, idempotency_key: key, status, bank_state } = payment;
    const found = ledgerIdsOf(bankId).flatMap((reference) => byId.get(reference) ?? []);
    const standing = standingOf(payment, found);
    if (!standing || isTransferOfAnother(bankId, key)) continue;
    // A portal's payment is paid at one stroke, so no word of it but the last matters.
    if (standing !== bank_state && (isVoidState(standing) || !isPortal)) noteBankState(id, standing);
    if (status === 'failed') {
      // The bank may have made it after all, and its word holds over any answer that it gave before.
      const paid = settledTransactionOf({ ...payment, bank_state: standing });
      if (paid) asMayBeShared(mcId, () => markExecuted(id, bankId));
    } else if (isVoidState(standing) && status !== 'cancelled') {
      asMayBeShared(mcId, () => markFailed(id, whyFailed(payment)));
    }
  }
}
